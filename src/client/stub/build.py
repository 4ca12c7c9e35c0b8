#!/usr/bin/env python3
"""build.py [OUTPUT]: compiles the stub into stub.bin, which is committed so that a server's build needs no compiler for
Windows. Needs the packages clang, lld and llvm. The same sources and compiler give the same bytes.

The server knows two numbers of it (sfx.cpp): its size, and where the icon lies.
"""
import math
import re
import struct
import subprocess
import sys
import tempfile
from pathlib import Path

HERE = Path(__file__).resolve().parent
STUB_BYTES, ICON_AT = 25600, 22790  # of the icon file's byte 32
RESOURCES_AT = 22528
IMAGE_AT = ICON_AT - 10 - RESOURCES_AT  # among the resources; the image begins at byte 22 of the icon file


def icon():
    """The speech bubble of data/img/icon.svg with three dots: 32 by 32 pixels, 256 colours."""
    def inside(x, y):
        radius = 2.5 if x < 16 and y > 16 else 9.5
        return math.hypot(*(max(abs(v - 16) - (15 - radius), 0) for v in (x, y))) <= radius

    def whiteness(x, y):
        return round(255 * min(1, max(0, 3 - min(math.hypot(x - dot, y - 16) for dot in (9, 16, 23)))))

    rows = [[(x + 0.5, y + 0.5) for x in range(32)] for y in reversed(range(32))]
    shades = [bytes(part + (255 - part) * n // 255 for part in (0x90, 0x66, 0x2F)) + b"\0" for n in range(1, 256)]
    pixels = bytes(max(1, whiteness(*point)) if inside(*point) else 0 for row in rows for point in row)
    mask = b"".join(int("".join("0" if inside(*point) else "1" for point in row), 2).to_bytes(4, "big") for row in rows)
    image = struct.pack("<IiiHH24x", 40, 32, 64, 1, 8) + bytes(4) + b"".join(shades) + pixels + mask
    return struct.pack("<3H4B2H2I", 0, 1, 1, 32, 32, 0, 0, 1, 8, len(image), 22) + image


def link(work, sources, declarations, *more):
    """A Windows program without a C library, which begins at start(). `declarations` is C, as in windows.h."""
    def tool(*words):
        subprocess.run(words, cwd=work, check=True)

    for library in "KERNEL32", "USER32":
        names = re.findall(rf"^{library} .*?(\w+)\(", declarations, re.M)
        (work / "imports.def").write_text("\n".join([f"LIBRARY {library}.dll", "EXPORTS", *names, ""]))
        tool("lld-link", "/machine:x64", "/def:imports.def", f"/out:{library}.lib")
    tool("clang", "--target=x86_64-pc-windows-msvc", "-std=c11", "-Os", "-Wall", "-Werror", "-ffreestanding",
         "-fno-stack-protector", "-I", HERE, "-c", *sources)
    tool("lld-link", "/entry:start", "/subsystem:windows", "/nodefaultlib", "/Brepro", "/out:program.exe",
         *(source.stem + ".o" for source in sources), "KERNEL32.lib", "USER32.lib", *more)
    return (work / "program.exe").read_bytes()


def pin(program, icon_file):
    """Moves the resources, which are the last section, and the icon within them to their fixed places."""
    section = program.index(b".rsrc\0") + 8
    _, address, size, offset = struct.unpack_from("<4I", program, section)
    assert offset + size == len(program) and offset <= RESOURCES_AT, "the code is too large"
    resources, image = program[offset:], icon_file[22:]
    image_at, group_at = resources.index(image), resources.index(icon_file[:18])
    tables, group = resources[:min(image_at, group_at)], resources[group_at:group_at + 20]
    for old, new, content in (image_at, IMAGE_AT, image), (group_at, IMAGE_AT + len(image), group):
        tables = tables.replace(*(struct.pack("<II", address + at, len(content)) for at in (old, new)))
    size = STUB_BYTES - RESOURCES_AT
    code = program[:section] + struct.pack("<4I", size, address, size, RESOURCES_AT) + program[section + 16:offset]
    return (code.ljust(RESOURCES_AT, b"\0") + tables.ljust(IMAGE_AT, b"\0") + image + group).ljust(STUB_BYTES, b"\0")


def main():
    with tempfile.TemporaryDirectory() as name:
        work = Path(name)
        (work / "stub.ico").write_bytes(icon())
        (work / "stub.rc").write_text('1 ICON "stub.ico"\n')
        subprocess.run(["llvm-rc", "-no-preprocess", "stub.rc"], cwd=work, check=True)
        program = link(work, [HERE / "stub.c", HERE / "inflate.c"], (HERE / "windows.h").read_text(), "stub.res")
    stub = pin(program, icon())
    assert len(stub) == STUB_BYTES and stub.index(icon()[32:]) == stub.rindex(icon()[32:]) == ICON_AT
    Path(sys.argv[1] if len(sys.argv) > 1 else HERE / "stub.bin").write_bytes(stub)


if __name__ == "__main__":
    main()
