local longest, best, sum = 0, 0, 0
for start = 1, 99999 do
    local n, steps = start, 0
    while n ~= 1 do
        if n & 1 ~= 0 then n = 3 * n + 1 else n = n >> 1 end
        steps = steps + 1
    end
    sum = sum + steps
    if steps > longest then
        longest = steps
        best = start
    end
end
print(best .. " " .. longest .. " " .. sum)
