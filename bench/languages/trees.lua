local function grow(depth)
    local tree = {}
    if depth > 0 then
        tree.left = grow(depth - 1)
        tree.right = grow(depth - 1)
    end
    return tree
end
local function size(tree) return tree.left and 1 + size(tree.left) + size(tree.right) or 1 end

local kept = grow(16)
local sum = 0
for depth = 4, 16, 4 do
    for i = 1, 1 << 16 - depth do sum = sum + size(grow(depth)) end
end
print(size(kept) .. " " .. sum)
