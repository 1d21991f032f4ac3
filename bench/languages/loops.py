def main():
    longest = best = sum = 0
    for start in range(1, 100000):
        n = start
        steps = 0
        while n != 1:
            if n & 1: n = 3 * n + 1
            else: n >>= 1
            steps += 1
        sum += steps
        if steps > longest:
            longest = steps
            best = start
    print(best, longest, sum)
main()
