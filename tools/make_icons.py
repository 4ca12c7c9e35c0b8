#!/usr/bin/env python3
"""make_icons.py: draws the small signs of data/img that the desktop client gets with its download.

Each is a list of lines on a square of 16 pixels, in one colour, with edges that blend into white.
"""
import math
import struct
from pathlib import Path

SIZE, SHADES = 16, 8
GREEN, RED, BLUE, GREY = (0x3D, 0x9A, 0x5F), (0xB3, 0x40, 0x2A), (0x2F, 0x66, 0x90), (0x66, 0x70, 0x80)


def arc(x, y, width, height, first=0, last=360):
    return [(x + width * math.cos(math.radians(a)), y + height * math.sin(math.radians(a))) for a in range(first, last + 1, 15)]


TICK = [[(3, 8.5), (6.5, 12), (13, 4.5)]]
ICONS = {  # name: colour, thickness, lines
    "tick.gif": (GREEN, 2.2, TICK),
    "cross.gif": (RED, 2.2, [[(4, 4), (12, 12)], [(12, 4), (4, 12)]]),
    "encrypted.gif": (BLUE, 1.4, [[(3.5, 7.5), (12.5, 7.5), (12.5, 14.5), (3.5, 14.5), (3.5, 7.5)], [(8, 10), (8, 12)],
                                  [(5.2, 7.5), *arc(8, 4.8, 2.8, 3, 180), (10.8, 7.5)]]),
    "signature.gif": (BLUE, 1.4, [arc(8, 6, 4.2, 4.2), [(5.5, 9.5), (4.5, 14.5), (8, 12.5), (11.5, 14.5), (10.5, 9.5)]]),
    "watch.gif": (BLUE, 1.4, [arc(8, 8, 6.8, 4.2), arc(8, 8, 1.4, 1.4)]),
    "ignore.gif": (GREY, 1.6, [arc(8, 8, 6, 6), [(4, 4), (12, 12)]]),
    # Shows that a language can have pictures of its own.
    "UPPERCASE/tick.gif": (GREEN, 4, TICK),
}


def distance(point, start, end):
    along, to_point = complex(*end) - complex(*start), complex(*point) - complex(*start)
    return abs(to_point - along * min(1, max(0, (to_point / along).real)))


def shade(point, thickness, lines):
    nearest = min(distance(point, start, end) for line in lines for start, end in zip(line, line[1:]))
    return round((SHADES - 1) * min(1, max(0, thickness / 2 + 0.5 - nearest)))


def gif(colour, pixels):
    """Colour 0 is transparent. A clear code before every two pixels keeps all codes at four bits."""
    palette = bytes(255 - (255 - part) * n // (SHADES - 1) for n in range(SHADES) for part in colour)
    clear, end = SHADES, SHADES + 1
    codes = [code for at in range(0, len(pixels), 2) for code in (clear, *pixels[at:at + 2])] + [end, 0]
    data = bytes(low | high << 4 for low, high in zip(codes[::2], codes[1::2]))
    return (b"GIF89a" + struct.pack("<HHBBB", SIZE, SIZE, 0xA2, 0, 0) + palette + b"!\xf9\x04\x01\0\0\0\0," +
            struct.pack("<HHHHBBB", 0, 0, SIZE, SIZE, 0, 3, len(data)) + data + b"\0;")


for name, (colour, thickness, lines) in ICONS.items():
    path = Path(__file__).resolve().parents[1] / "data/img" / name
    path.parent.mkdir(exist_ok=True)
    path.write_bytes(gif(colour, [shade((x + 0.5, y + 0.5), thickness, lines) for y in range(SIZE) for x in range(SIZE)]))
