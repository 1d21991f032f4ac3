import sys
sys.setrecursionlimit(10000)

def fib(n): return n if n < 2 else fib(n - 1) + fib(n - 2)
def ackermann(m, n):
    if m == 0: return n + 1
    if n == 0: return ackermann(m - 1, 1)
    return ackermann(m - 1, ackermann(m, n - 1))
def is_even(n): return 1 if n == 0 else is_odd(n - 1)
def is_odd(n): return 0 if n == 0 else is_even(n - 1)

def main():
    even = 0
    for i in range(20000): even += is_even(i % 100)
    print(fib(32), ackermann(2, 700), even)
main()
