-- For wrk: the requests come from a hundred visitors, each with the cookie of a session.
local requests = {}

function init()
    for visitor = 1, 100 do
        requests[visitor] = wrk.format(nil, nil, {Cookie = string.format("KIVSESSID=%032x", visitor)})
    end
    math.randomseed(tonumber(tostring(requests):match("0x%x+")))
end

function request() return requests[math.random(#requests)] end
