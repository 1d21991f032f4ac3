#!/usr/bin/env python3
"""Writes info_logos.h: the pictures on the information page, drawn here.

Run it again when one is to change: ./make_info_logos.py > info_logos.h
"""
import base64
import struct
import textwrap
import zlib
from math import cos, hypot, radians, sin

STEPS = 7  # shades between two colours


def line(ax, ay, bx, by):
    """The distance to a line from a to b."""
    dx, dy = bx - ax, by - ay

    def distance(x, y):
        t = max(0, min(1, ((x - ax) * dx + (y - ay) * dy) / (dx * dx + dy * dy)))
        return hypot(x - ax - t * dx, y - ay - t * dy)

    return distance


def ring(cx, cy, radius, part=lambda x, y: True):
    """The distance to a circle, or to the part of it where part says yes."""
    return lambda x, y: abs(hypot(x - cx, y - cy) - radius) if part(x - cx, y - cy) else 99


# Letters one unit high, y downwards.
LETTERS = {
    "K": [line(0, 0, 0, 1), line(0.62, 0, 0.04, 0.54), line(0.22, 0.38, 0.68, 1)],
    "I": [line(0, 0, 0, 1)],
    "V": [line(0, 0, 0.39, 1), line(0.39, 1, 0.78, 0)],
    "O": [ring(0.5, 0.5, 0.5)],
    "R": [line(0, 0, 0, 1), line(0, 0, 0.3, 0), line(0, 0.54, 0.3, 0.54), ring(0.3, 0.27, 0.27, lambda x, y: x >= 0),
          line(0.3, 0.54, 0.6, 1)],
    "N": [line(0, 1, 0, 0), line(0, 0, 0.68, 1), line(0.68, 1, 0.68, 0)],
}


def letter(name, left, top, height, turned=0):
    """A letter's distance in pixels, turned about its middle by some degrees."""
    c, s = cos(radians(turned)), sin(radians(turned))

    def distance(x, y):
        x, y = (x - left) / height - 0.35, (y - top) / height - 0.5
        x, y = c * x + s * y + 0.35, c * y - s * x + 0.5
        return height * min(part(x, y) for part in LETTERS[name])

    return distance


def badge(width, height, corner):
    """How far outside a box with round corners."""

    def distance(x, y):
        x, y = abs(x - width / 2) - width / 2 + corner, abs(y - height / 2) - height / 2 + corner
        return hypot(max(x, 0), max(y, 0)) + min(max(x, y), 0) - corner

    return distance


def covered(distance):
    return max(0, min(1, 0.5 - distance))


def png(width, height, ground, ink, background, strokes, thickness):
    """Strokes on a ground, with a palette: the ground's edge fades out, the ink fades into the ground."""
    palette = [ground] * (STEPS + 1)
    palette += [[round(g + (i - g) * n / STEPS) for g, i in zip(ground, ink)] for n in range(1, STEPS + 1)]
    rows = b""
    for y in range(height):
        row = []
        for x in range(width):
            at = x + 0.5, y + 0.5
            inked = round(STEPS * covered(min(stroke(*at) for stroke in strokes) - thickness / 2))
            row.append(STEPS + inked if inked else round(STEPS * covered(background(*at))))
        row += [0] * (width % 2)
        rows += b"\0" + bytes(a << 4 | b for a, b in zip(row[::2], row[1::2]))

    def chunk(kind, data):
        return struct.pack(">I", len(data)) + kind + data + struct.pack(">I", zlib.crc32(kind + data))

    return (b"\x89PNG\r\n\x1a\n" + chunk(b"IHDR", struct.pack(">IIBBBBB", width, height, 4, 3, 0, 0, 0))
            + chunk(b"PLTE", bytes(sum(map(list, palette), [])))
            + chunk(b"tRNS", bytes(round(255 * n / STEPS) for n in range(STEPS + 1)))
            + chunk(b"IDAT", zlib.compress(rows, 9)) + chunk(b"IEND", b""))


NAVY, WHITE, ORANGE, SLATE = (38, 44, 92), (255, 255, 255), (226, 112, 28), (84, 88, 112)
LOGOS = {
    "kiv": png(112, 56, NAVY, WHITE, badge(112, 56, 14),
               [letter("K", 25, 15, 26), letter("I", 54, 15, 26), letter("V", 66, 15, 26)], 5.5),
    "kiv_april": png(112, 56, ORANGE, WHITE, badge(112, 56, 14),
                     [letter("K", 22, 16, 24, -12), letter("I", 51, 12, 24, 14), letter("V", 66, 18, 24, 9)], 5.5),
    "vorn": png(112, 40, SLATE, WHITE, badge(112, 40, 20),
                [letter("V", 19, 12, 16), letter("O", 38, 12, 16), letter("R", 62, 12, 16), letter("N", 80, 12, 16)],
                3),
}

print("// Made by make_info_logos.py: PNG files as data URIs have them.")
print("#pragma once\n")
for name, picture in LOGOS.items():
    text = base64.b64encode(picture).decode()
    print(f"inline constexpr char {name}_logo[] =")
    print("\n".join(f'    "{part}"' for part in textwrap.wrap(text, 112)) + ";")
