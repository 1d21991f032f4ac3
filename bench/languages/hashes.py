def main():
    random = 42
    visits, pages = {}, {}
    for i in range(600000):
        random = (random * 1103515245 + 12345) & 0x7fffffff
        page = 'page' + str((random >> 8) % 50000)
        visitor = random % 100003
        if page in pages: pages[page] += 1
        else: pages[page] = 1
        if visitor in visits: visits[visitor] += 1
        else: visits[visitor] = 1
    busy = most = sum = 0
    for page, count in pages.items():
        if count > most: most = count
        sum += count * len(page)
    for visitor, count in visits.items():
        if count > 5: busy += 1
    for i in range(0, 50000, 2): pages.pop(f'page{i}', None)
    print(len(pages), len(visits), busy, most, sum)
main()
