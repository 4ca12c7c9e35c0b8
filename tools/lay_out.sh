#!/bin/sh
# lay_out.sh PROGRAMS DIRECTORY: makes DIRECTORY an installation. The programs are always renewed; of the default
# installation in data/ only what is missing is copied, so that a site's own changes stay.
set -eu
tree=$(cd "$(dirname "$0")/.." && pwd)
mkdir -p "$2"
(cd "$tree/data" && tar -cf - .) | tar -xf - -C "$2" --skip-old-files --no-same-owner
for program in "$1"/parlevo*; do
    # Beside it, then over it: a program that is running cannot be written to.
    cp "$program" "$2/program.new"
    mv "$2/program.new" "$2/$(basename "$program")"
done
[ -e "$2/user_fields.dat" ] || cp "$2/user_fields.eg" "$2/user_fields.dat"
cp "$tree/data/user_fields.eg" "$2/user_fields.default"
# A site that has users already gets no default group, which would override the rights that they have.
groups=permission_groups.eg
[ ! -e "$2/users.dat" ] || groups=permission_groups.eg2
[ -e "$2/permission_groups.dat" ] || cp "$2/$groups" "$2/permission_groups.dat"
# The release's own language files: an upgrade takes new phrases from them, and sees by them what the site has edited.
mkdir -p "$2/lang/original"
cp "$tree"/data/lang/* "$2/lang/original"
