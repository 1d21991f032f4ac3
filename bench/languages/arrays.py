def primes(limit):
    composite = []
    for i in range(limit + 1): composite.append(False)
    count = 0
    for i in range(2, limit + 1):
        if composite[i]: continue
        count += 1
        for j in range(i * i, limit + 1, i): composite[j] = True
    return count

def matrix(size, seed):
    rows = []
    for i in range(size):
        row = []
        for j in range(size): row.append((i * seed + j) % 10)
        rows.append(row)
    return rows

def multiply(a, b, size):
    product = []
    for i in range(size):
        row = a[i]
        sums = []
        for j in range(size):
            sum = 0
            for k in range(size): sum += row[k] * b[k][j]
            sums.append(sum)
        product.append(sums)
    return product

def main():
    size = 120
    product = multiply(matrix(size, 3), matrix(size, 7), size)
    trace = 0
    for i in range(size): trace += product[i][i]
    print(primes(1000000), trace)
main()
