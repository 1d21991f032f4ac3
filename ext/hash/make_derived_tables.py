#!/usr/bin/env python3
"""Writes derived_tables.h: the tables of MD2, HAVAL, Tiger and Blowfish, each by the rule of its designers.

    python3 make_derived_tables.py > derived_tables.h
"""

MASK = 2**64 - 1


def pi(one):
    """pi * one, by Machin's formula."""
    def arctan(inverse, one):
        term = total = one // inverse
        n, sign = 3, -1
        while term:
            term //= inverse * inverse
            total += sign * (term // n)
            n, sign = n + 2, -sign
        return total
    guard = 2**64
    return (16 * arctan(5, one * guard) - 4 * arctan(239, one * guard)) // guard


def md2_substitution():
    """0 to 255, shuffled by the decimal digits of pi."""
    digits = map(int, str(pi(10**800)))

    def below(n):
        while True:
            number, top = next(digits), 10
            while n > top:
                number, top = number * 10 + next(digits), top * 10
            if number < n * (top // n):
                return number % n
    table = list(range(256))
    for i in range(1, 256):
        j = below(i + 1)
        table[i], table[j] = table[j], table[i]
    return table


def pi_fraction(count):
    """The first words of pi's fraction."""
    fraction = pi(2**(32 * count))
    return [fraction >> 32 * (count - 1 - i) & 0xffffffff for i in range(count)]


def tiger_boxes():
    """Columns of bytes, all 0 to 255 at first, shuffled by the state that the boxes so far make of one message."""
    message = b"Tiger - A Fast New Hash Function, by Ross Anderson and Eli Biham"
    boxes = [i % 256 * 0x0101010101010101 for i in range(1024)]
    state = [0x0123456789abcdef, 0xfedcba9876543210, 0xf096a5b4c3b2e187]

    def schedule(x):
        x[0] = x[0] - (x[7] ^ 0xa5a5a5a5a5a5a5a5) & MASK
        x[1] ^= x[0]
        x[2] = x[2] + x[1] & MASK
        x[3] = x[3] - (x[2] ^ (x[1] ^ MASK) << 19) & MASK
        x[4] ^= x[3]
        x[5] = x[5] + x[4] & MASK
        x[6] = x[6] - (x[5] ^ (x[4] ^ MASK) >> 23) & MASK
        x[7] ^= x[6]
        x[0] = x[0] + x[7] & MASK
        x[1] = x[1] - (x[0] ^ (x[7] ^ MASK) << 19) & MASK
        x[2] ^= x[1]
        x[3] = x[3] + x[2] & MASK
        x[4] = x[4] - (x[3] ^ (x[2] ^ MASK) >> 23) & MASK
        x[5] ^= x[4]
        x[6] = x[6] + x[5] & MASK
        x[7] = x[7] - (x[6] ^ 0x0123456789abcdef) & MASK

    def compress():
        x = [int.from_bytes(message[i:i + 8], "little") for i in range(0, 64, 8)]
        v = list(state)
        for number, multiplier in enumerate((5, 7, 9)):
            if number:
                schedule(x)
            for i in range(8):
                a, b, c = ((i + k - number) % 3 for k in range(3))
                v[c] ^= x[i]
                byte = v[c].to_bytes(8, "little")
                v[a] = v[a] - (boxes[byte[0]] ^ boxes[256 + byte[2]] ^ boxes[512 + byte[4]] ^ boxes[768 + byte[6]]) & MASK
                v[b] = v[b] + (boxes[768 + byte[1]] ^ boxes[512 + byte[3]] ^ boxes[256 + byte[5]] ^ boxes[byte[7]]) & MASK
                v[b] = v[b] * multiplier & MASK
        state[:] = state[0] ^ v[0], v[1] - state[1] & MASK, state[2] + v[2] & MASK

    for turn in range(5 * 1024):
        if turn % 3 == 0:
            compress()
        table, one = turn % 4 * 256, turn // 4 % 256
        for bit in range(0, 64, 8):
            other = state[turn % 3] >> bit & 255
            change = (boxes[table + one] ^ boxes[table + other]) & 255 << bit
            if one != other:
                boxes[table + one] ^= change
                boxes[table + other] ^= change
    return boxes


def write(comment, kind, name, words, form):
    print(f"\n// {comment}\ninline constexpr {kind} {name}[{len(words)}] = {{")
    line = "   "
    for word in words:
        text = f" {word:{form}},"
        if len(line + text) > 120:
            print(line)
            line = "   "
        line += text
    print(line + "\n};")


print("#pragma once\n\n// Made by make_derived_tables.py.\n\n#include <cstdint>\n\n// clang-format off")
write("MD2's substitution.", "uint8_t", "kiv_md2_substitution", md2_substitution(), "d")
write("Tiger's four boxes, one after the other.", "uint64_t", "kiv_tiger_boxes", tiger_boxes(), "#018x")
write("The fraction of pi. HAVAL takes 8 words to start from and 32 for each pass after the first; Blowfish takes all:\n"
      "// 18 subkeys, then its four boxes.", "uint32_t", "kiv_pi_fraction", pi_fraction(18 + 4 * 256), "#010x")
