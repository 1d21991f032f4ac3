local line = "The Quick brown fox jumps over the lazy dog, and NOBODY knows why; the end."
local counts = {}
local length = 0
for i = 0, 39999 do
    local plain = (line .. " Line " .. i % 1000):lower():gsub("[,;.]", "")
    local words = {}
    for word in plain:gmatch("[^ ]+") do words[#words + 1] = word end
    for _, word in ipairs(words) do
        if counts[word] then counts[word] = counts[word] + 1 else counts[word] = 1 end
    end
    length = length + #table.concat(words, "-")
end
local names = {}
for word in pairs(counts) do names[#names + 1] = word end
table.sort(names)
local report = {}
for _, word in ipairs(names) do report[#report + 1] = string.format("%s: %d\n", word, counts[word]) end
report = table.concat(report)
io.write(#report, " ", length, " ", report:sub(-20))
