def place(row, size, columns, rising, falling):
    if row == size: return 1
    count = 0
    for column in range(size):
        up = row + column
        down = row - column + size
        if columns[column] or rising[up] or falling[down]: continue
        columns[column] = rising[up] = falling[down] = True
        count += place(row + 1, size, columns, rising, falling)
        columns[column] = rising[up] = falling[down] = False
    return count

size = 11
print(place(0, size, [False] * 2 * size, [False] * 2 * size, [False] * 2 * size))
