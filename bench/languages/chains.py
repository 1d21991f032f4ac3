class Node:
    __slots__ = 'value', 'next'
    def __init__(self, value, next):
        self.value = value
        self.next = next

def reverse(list):
    reversed = None
    while list:
        reversed = Node(list.value, reversed)
        list = list.next
    return reversed

def main():
    sum = 0
    for round in range(10):
        list = None
        for i in range(60000): list = Node(i, list)
        list = reverse(reverse(list))
        node = list
        while node:
            sum = (sum * 3 + node.value) % 1000003
            node = node.next
    print(sum)
main()
