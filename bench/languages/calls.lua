local function fib(n) if n < 2 then return n end return fib(n - 1) + fib(n - 2) end
local function ackermann(m, n)
    if m == 0 then return n + 1 end
    if n == 0 then return (ackermann(m - 1, 1)) end
    return (ackermann(m - 1, ackermann(m, n - 1)))
end
local is_odd
local function is_even(n) if n == 0 then return 1 end return (is_odd(n - 1)) end
function is_odd(n) if n == 0 then return 0 end return (is_even(n - 1)) end

local even = 0
for i = 0, 19999 do even = even + is_even(i % 100) end
print(fib(32) .. " " .. ackermann(2, 700) .. " " .. even)
