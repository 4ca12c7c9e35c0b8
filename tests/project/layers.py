"""A folder includes only its own headers and those of the folders it names with USES; any other header only
through its upcalls.h. No folder includes another's upcalls.h, except to define what base/upcalls.h declares."""
import pathlib
import re
import sys

src = pathlib.Path(sys.argv[1], "src")
faults = []
for folder in sorted(path for path in src.iterdir() if path.is_dir()):
    uses = re.search(r"USES ([a-z_\s]+)", (folder / "CMakeLists.txt").read_text())
    allowed = {folder.name, "base", *(uses[1].split() if uses else [])}
    for file in sorted([*folder.glob("*.h"), *folder.glob("*.cpp")]):
        for other, header in re.findall(r'^#include "(\w+)/(.+)"', file.read_text(), re.M):
            if other not in allowed and file.name != "upcalls.h":
                faults.append(f"{file}: includes {other}/{header}; that goes through {folder.name}/upcalls.h")
            elif header == "upcalls.h" and other not in (folder.name, "base"):
                faults.append(f"{file}: includes {other}/upcalls.h, which is that folder's own")
print("\n".join(faults))
sys.exit(bool(faults))
