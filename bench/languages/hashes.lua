local random = 42
local visits, pages = {}, {}
for i = 1, 600000 do
    random = (random * 1103515245 + 12345) & 0x7fffffff
    local page = "page" .. (random >> 8) % 50000
    local visitor = random % 100003
    if pages[page] then pages[page] = pages[page] + 1 else pages[page] = 1 end
    if visits[visitor] then visits[visitor] = visits[visitor] + 1 else visits[visitor] = 1 end
end
local busy, most, sum = 0, 0, 0
for page, count in pairs(pages) do
    if count > most then most = count end
    sum = sum + count * #page
end
for visitor, count in pairs(visits) do if count > 5 then busy = busy + 1 end end
for i = 0, 49999, 2 do pages["page" .. i] = nil end
local function size(t) local n = 0 for _ in pairs(t) do n = n + 1 end return n end
print(size(pages) .. " " .. size(visits) .. " " .. busy .. " " .. most .. " " .. sum)
