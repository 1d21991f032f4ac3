local function place(row, size, columns, rising, falling)
    if row == size then return 1 end
    local count = 0
    for column = 0, size - 1 do
        local up, down = row + column, row - column + size
        if not (columns[column] or rising[up] or falling[down]) then
            columns[column], rising[up], falling[down] = true, true, true
            count = count + place(row + 1, size, columns, rising, falling)
            columns[column], rising[up], falling[down] = false, false, false
        end
    end
    return count
end

local size = 11
local columns, rising, falling = {}, {}, {}
for i = 0, 2 * size - 1 do columns[i], rising[i], falling[i] = false, false, false end
print(place(0, size, columns, rising, falling))
