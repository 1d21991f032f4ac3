def rotate(text, by):
    rotated = []
    for i in range(len(text)):
        byte = ord(text[i])
        if byte >= 97 and byte <= 122: byte = (byte - 97 + by) % 26 + 97
        rotated.append(chr(byte))
    return ''.join(rotated)

def main():
    parts = []
    for i in range(30000): parts.append('item ' + str(i) + ' of the list, ')
    text = ''.join(parts)
    secret = rotate(text, 13)
    sum = i = 0
    while i + 8 < len(secret):
        if secret[i:i + 4] < 'gur ': sum += i % 7
        i += 3
    print(len(secret), sum, 'same' if rotate(secret[:12], 13) == text[:12] else 'other')
main()
