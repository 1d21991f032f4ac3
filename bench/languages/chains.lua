local Node = {}
Node.__index = Node
function Node.new(value, next) return setmetatable({value = value, next = next}, Node) end

local function reverse(list)
    local reversed = nil
    while list do
        reversed = Node.new(list.value, reversed)
        list = list.next
    end
    return reversed
end

local sum = 0
for round = 1, 10 do
    local list = nil
    for i = 0, 59999 do list = Node.new(i, list) end
    list = reverse(reverse(list))
    local node = list
    while node do
        sum = (sum * 3 + node.value) % 1000003
        node = node.next
    end
end
print(sum)
