def main():
    line = 'The Quick brown fox jumps over the lazy dog, and NOBODY knows why; the end.'
    counts = {}
    length = 0
    for i in range(40000):
        plain = (line + ' Line ' + str(i % 1000)).lower().replace(',', '').replace(';', '').replace('.', '')
        words = plain.split(' ')
        for word in words:
            if word in counts: counts[word] += 1
            else: counts[word] = 1
        length += len('-'.join(words))
    report = []
    for word in sorted(counts): report.append('%s: %d\n' % (word, counts[word]))
    report = ''.join(report)
    print(len(report), length, report[-20:], end='')
main()
