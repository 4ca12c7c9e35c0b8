"""The compiler accepts these printf directives, but our engine (base/pf_snprintf) prints "???????" for them."""
import pathlib
import re
import sys

unknown = re.compile(r"%[-+0-9.*]*(?:z[udx]|h+[udx]|j[ud]|#[0-9]*[xo]|i\b)")
faults = [
    f"{file}:{number}: {match[0]} is not known to the printf engine; use %d, %u, %ld or %lu"
    for file in sorted(pathlib.Path(sys.argv[1], "src").rglob("*.cpp"))
    for number, line in enumerate(file.read_text().splitlines(), 1)
    for literal in re.findall(r'"(?:[^"\\]|\\.)*"', line)
    for match in unknown.finditer(literal)
]
print("\n".join(faults))
sys.exit(bool(faults))
