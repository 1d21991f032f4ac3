local function primes(limit)
    local composite = {}
    for i = 0, limit do composite[i] = false end
    local count = 0
    for i = 2, limit do
        if not composite[i] then
            count = count + 1
            for j = i * i, limit, i do composite[j] = true end
        end
    end
    return count
end

local function matrix(size, seed)
    local rows = {}
    for i = 1, size do
        local row = {}
        for j = 1, size do row[j] = ((i - 1) * seed + j - 1) % 10 end
        rows[i] = row
    end
    return rows
end

local function multiply(a, b, size)
    local product = {}
    for i = 1, size do
        local row, sums = a[i], {}
        for j = 1, size do
            local sum = 0
            for k = 1, size do sum = sum + row[k] * b[k][j] end
            sums[j] = sum
        end
        product[i] = sums
    end
    return product
end

local size = 120
local product = multiply(matrix(size, 3), matrix(size, 7), size)
local trace = 0
for i = 1, size do trace = trace + product[i][i] end
print(primes(1000000) .. " " .. trace)
