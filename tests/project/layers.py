"""Calls run downward: a folder of src/ uses those that stand before it in src/CMakeLists.txt. The few calls that go
the other way are listed here, each with its reason. A new one wants another place for the code first, then a row in a
table that the upper folder registers, and only then a line here."""
import collections
import pathlib
import re
import subprocess
import sys

# (file, the header above it, what it calls there, why)
PERMITTED = [
    ("messages/cmd_msg_compose.cpp", "discussion_pages/cmd_group_post.h", "cmd_show_article_draft",
     "an article's draft lies among the messages, and opens in the form of articles"),
]

source, build = pathlib.Path(sys.argv[1], "src"), pathlib.Path(sys.argv[2], "src")
folders = re.search(r"foreach\(folder ([^)]*)\)", (source / "CMakeLists.txt").read_text())[1].split()
rank = {folder: place for place, folder in enumerate(folders)}
permitted = {(file, header) for file, header, _, _ in PERMITTED}
calls_permitted = {(file, name) for file, _, names, _ in PERMITTED for name in names.split()}
faults = []

# What each file includes
for file in sorted(source.glob("*/*.[ch]*")):
    name = f"{file.parent.name}/{file.name}"
    for header in re.findall(r'^#include "(\w+/.+)"', file.read_text(), re.M):
        above = rank.get(header.split("/")[0], -1) > rank[file.parent.name]
        if above and (name, header) not in permitted:
            faults.append(f"{name} includes {header}, which stands above it")

# What each object file wants, and only a folder above it defines
objects = [path for folder in folders for path in sorted((build / folder / f"CMakeFiles/{folder}.dir").glob("*.o"))]
names = subprocess.run(["nm", "-A", "-P", *objects], capture_output=True, text=True, check=True).stdout
home, wanted = {}, collections.defaultdict(set)
for path, symbol, kind in re.findall(r"^(.+): (\S+) (\w)", names, re.M):
    file = "/".join((path.split("/")[-4], path.split("/")[-1][:-2]))
    if kind == "U":
        wanted[symbol].add(file)
    elif kind in "TDBR":
        home[symbol] = file
upward = sorted((file, symbol) for symbol, files in wanted.items() if symbol in home for file in files
                if rank[home[symbol].split("/")[0]] > rank[file.split("/")[0]])
plain = subprocess.run(["c++filt", "-p"], input="\n".join(symbol for _, symbol in upward), capture_output=True, text=True,
                       check=True).stdout.splitlines()
calls = {(file, re.sub(r"\[.*|\(.*", "", name)): home[symbol] for (file, symbol), name in zip(upward, plain)}
faults += [f"{file} calls {name} in {above}, which stands above it"
           for (file, name), above in calls.items() if (file, name) not in calls_permitted]
faults += [f"{file} no longer calls {name}: take it off the list" for file, name in sorted(calls_permitted - set(calls))]

if not objects:
    faults.append(f"no object files in {build}")
print("\n".join(faults) or f"{len(calls)} calls go upward, all of them listed")
sys.exit(bool(faults))
