#!/bin/sh
# phrases.sh [PARLEVOSVR]: brings data/lang/ up to date with the sources, and lists what is not translated.
#
# English.txt and Blank.txt are made anew by the server's language build. Every other language keeps its translations
# and replace_word rules, loses the phrases that are gone and gains the new ones with an empty translation.
# Without an argument the server is built first.
set -eu
tree=$(cd "$(dirname "$0")/.." && pwd)
if [ $# -gt 0 ]; then
    server=$(realpath "$1")
else
    server=$tree/build/release/bin/parlevosvr
    (cd "$tree" && cmake --preset release --log-level=WARNING && cmake --build build/release --target parlevosvr) >&2
fi
cd "$tree"

# The build writes into its installation, so it gets a copy. There is no previous release to compare with.
work=$(mktemp -d)
trap 'rm -rf "$work"' EXIT
cp -R data/. "$work"
touch "$work/lang/EnglishPrevious.txt" "$work/lang/EnglishPrevious.dat"
echo "path $work" >"$work/parlevosvr.ini"
"$server" -ini "$work/parlevosvr.ini" -langbuild >"$work/report" || { cat "$work/report" >&2; exit 1; }
grep -E 'WARNING|ERROR|^Found' "$work/report" | sed "s|$work|data|" >&2
cp "$work/lang_out/English.txt" "$work/lang_out/Blank.txt" data/lang/

# The data file is what makes a language.
for data in data/lang/*.dat; do
    language=$(basename "$data" .dat)
    [ "$language" != English ] || continue
    file=data/lang/$language.txt
    touch "$file"
    awk -v language="$language" -v out="$work/merged" '
        function after_colon() { return substr($0, index($0, ":") + 1) }
        { sub(/\r$/, "") }
        /^[SCHWD]+:/ { phrase = after_colon() }
        FILENAME == ARGV[1] {
            if (/^replace_word/) rules = rules $0 "\n"
            if (/^:./ && !(phrase in known)) known[phrase] = after_colon()
            next
        }
        FNR == 1 { $0 = "# Modify this file for translating any " language " phrases" }
        /^[SCHWD]+:/ && rules != "" { print rules >out; rules = "" }
        /^:/ && !(phrase in known) { print language ": " phrase; missing++ }
        /^:/ { $0 = ":" known[phrase] }
        { print >out }
        END { printf "%s: %d untranslated\n", language, missing >"/dev/stderr" }
    ' "$file" data/lang/English.txt
    cp "$work/merged" "$file"
done
