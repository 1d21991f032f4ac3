local size = 400
local inside, total = 0, 0
for row = 0, size - 1 do
    local ci = 2.0 * row / size - 1.0
    for column = 0, size - 1 do
        local cr = 2.0 * column / size - 1.5
        local r, i, rr, ii, step = 0.0, 0.0, 0.0, 0.0, 0
        while step < 100 and rr + ii < 4.0 do
            i = 2.0 * r * i + ci
            r = rr - ii + cr
            rr = r * r
            ii = i * i
            step = step + 1
        end
        if step == 100 then inside = inside + 1 end
        total = total + step
    end
end
print(inside .. " " .. total)
