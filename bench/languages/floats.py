def main():
    size = 400
    inside = total = 0
    for row in range(size):
        ci = 2.0 * row / size - 1.0
        for column in range(size):
            cr = 2.0 * column / size - 1.5
            r = i = rr = ii = 0.0
            step = 0
            while step < 100 and rr + ii < 4.0:
                i = 2.0 * r * i + ci
                r = rr - ii + cr
                rr = r * r
                ii = i * i
                step += 1
            if step == 100: inside += 1
            total += step
    print(inside, total)
main()
