local byte, char, sub = string.byte, string.char, string.sub
local function rotate(text, by)
    local rotated = {}
    for i = 1, #text do
        local b = byte(text, i)
        if b >= 97 and b <= 122 then b = (b - 97 + by) % 26 + 97 end
        rotated[i] = char(b)
    end
    return table.concat(rotated)
end

local parts = {}
for i = 0, 29999 do parts[#parts + 1] = "item " .. i .. " of the list, " end
local text = table.concat(parts)
local secret = rotate(text, 13)
local sum, i = 0, 0
while i + 8 < #secret do
    if sub(secret, i + 1, i + 4) < "gur " then sum = sum + i % 7 end
    i = i + 3
end
print(#secret .. " " .. sum .. " " .. (rotate(sub(secret, 1, 12), 13) == sub(text, 1, 12) and "same" or "other"))
