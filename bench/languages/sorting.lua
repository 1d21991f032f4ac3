local random = 7
local people = {}
for i = 0, 59999 do
    random = (random * 1103515245 + 12345) & 0x7fffffff
    people[i + 1] = {id = i, age = (random >> 8) % 90, city = "city" .. (random >> 16) % 500}
end
table.sort(people, function(a, b)
    if a.age ~= b.age then return a.age < b.age end
    if a.city ~= b.city then return a.city < b.city end
    return a.id < b.id
end)
local sum = 0
for i = 1, 60000 do sum = (sum * 31 + people[i].id) % 1000000007 end
print(people[1].id .. " " .. people[60000].city .. " " .. sum)
