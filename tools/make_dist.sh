#!/bin/sh
# make_dist.sh [PROGRAMS [DIRECTORY]]: packs data/, the manual and the programs into the archive that an administrator
# unpacks and installs from, and prints its path last. Without PROGRAMS they are built first. DIRECTORY is build/.
set -eu
tree=$(cd "$(dirname "$0")/.." && pwd)
if [ $# -gt 0 ]; then
    programs=$(cd "$1" && pwd)
else
    programs=$tree/build/run/bin
    (cd "$tree" && . tools/packages.sh && build_programs) >&2
fi
mkdir -p "${2:-$tree/build}"
out=$(cd "${2:-$tree/build}" && pwd)
version=$("$programs/parlevosvr" -version | sed -n 's/.* Version \([^ ]*\) .*/\1/p')
name=parlevo-$version-$(uname -m)
work=$(mktemp -d)
trap 'rm -rf "$work"' EXIT
dist=$work/$name
mkdir "$dist"

fail() { echo "make_dist.sh: $*" >&2 && exit 1; }

# What is packed is taken out of this copy, so that nothing of data/ can be forgotten.
cp -R "$tree/data" "$work/rest"
mkdir -p "$work/rest/docs"
cp -R "$tree/docs/manual" "$tree"/docs/formats.md "$tree"/docs/pages.md "$tree"/docs/templates.md \
    "$tree"/docs/translating.md "$work/rest/docs"
cd "$work/rest"

# The distribution is flat.
take() {
    [ ! -e "$dist/${1##*/}" ] || fail "two files are called ${1##*/}"
    mv "$1" "$dist"
}

# pile DIRECTORY NAME: each file behind a head of 80 bytes (docs/formats.md).
pile() {
    (cd "$1" && find . -type f -printf '%P %s\n' | sort) | while read -r file size; do
        [ "$size" -gt 0 ] && [ ${#file} -lt 70 ] || fail "$1/$file: a pile holds no empty file, blank or long name"
        printf '%-79s\0' "$file $size"
        cat "$1/$file"
    done >"$dist/$2"
    rm -r "$1"
}

for file in lang/* ads/ads.txt ads/*_ad.htm; do take "$file"; done
pile tpl/Blue tpl_blue.dat
pile img/UPPERCASE img_uppercase.dat
pile ads img_ads.dat
for set in tpl tplzk help img sounds; do pile $set $set.dat; done

# In files.txt, 1 is a file that the site may edit, and 2 one that every upgrade replaces.
find . -type f -printf '%P\n' | sort | while read -r file; do
    case $file in
    css/* | js/*) printf '1 %s\n2 %s\n' "$file" "${file%/*}/Original/${file##*/}" ;;
    docs/* | *.eg* | misc.txt | vars.txt) echo "2 $file" ;;
    *) echo "1 $file" ;;
    esac
    take "$file"
done >"$dist/files.txt"

cp "$programs"/parlevo* "$dist"
tar -czf "$out/$name.tar.gz" -C "$work" --owner=0 --group=0 --mode=a+rX,go-w "$name"
echo "$out/$name.tar.gz"
