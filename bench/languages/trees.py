class Tree:
    __slots__ = 'left', 'right'
    def __init__(self):
        self.left = self.right = None

def grow(depth):
    tree = Tree()
    if depth > 0:
        tree.left = grow(depth - 1)
        tree.right = grow(depth - 1)
    return tree
def size(tree): return 1 + size(tree.left) + size(tree.right) if tree.left else 1

def main():
    kept = grow(16)
    sum = 0
    for depth in range(4, 17, 4):
        for i in range(1 << 16 - depth): sum += size(grow(depth))
    print(size(kept), sum)
main()
