#!/bin/sh
# lay_out.sh PROGRAMS DIRECTORY: makes DIRECTORY an installation of this tree, or brings one up to date. The programs
# are always renewed, and so is every file of data/ that the site has not edited. What it has edited stays.
set -eu
tree=$(cd "$(dirname "$0")/.." && pwd)
mkdir -p "$2"
dir=$(cd "$2" && pwd)

# Beside it, then over it: a program that is running cannot be written to.
renew() { cp "$1" "$dir/file.new" && mv "$dir/file.new" "$dir/$2"; }

# Whether we put it there: last time, by the list of that, or from an older commit, which kept no list.
is_unedited() {
    sha1sum "$1" | grep -sqxFf - laid_out.sha1 ||
        git -C "$tree" cat-file -e "$(git hash-object --no-filters "$1")" 2>/dev/null
}

for program in "$1"/parlevo*; do renew "$program" "${program##*/}"; done
(cd "$tree/data" && tar -cf - .) | tar -xf - -C "$dir" --skip-old-files --no-same-owner
(cd "$tree/data" && find . -type f -exec sha1sum {} +) >"$dir/laid_out.new"
cd "$dir"
LC_ALL=C sha1sum -c --quiet laid_out.new 2>/dev/null | sed -n 's/: FAILED$//p' | while read -r file; do
    if is_unedited "$file"; then
        renew "$tree/data/$file" "$file"
        echo "Renewed ${file#./}"
    else
        echo "Kept ${file#./}, which was edited here. This version's is $tree/data/${file#./}"
    fi
done
mv laid_out.new laid_out.sha1

[ -e user_fields.dat ] || cp user_fields.eg user_fields.dat
cp "$tree/data/user_fields.eg" user_fields.default
# A site that has users already gets no default group, which would override the rights that they have.
groups=permission_groups.eg
[ ! -e users.dat ] || groups=permission_groups.eg2
[ -e permission_groups.dat ] || cp "$groups" permission_groups.dat
# The release's own language files: an upgrade takes new phrases from them, and sees by them what the site has edited.
mkdir -p lang/original
cp "$tree"/data/lang/* lang/original
# And its own pages, with which an upgrade compares the new ones for changes.txt.
for set in tpl tpl/Blue tplzk help css js; do
    rm -rf "$set/Original"
    mkdir "$set/Original"
    (cd "$tree/data/$set" && tar -cf - --exclude=./Blue .) | tar -xf - -C "$set/Original" --no-same-owner
done
