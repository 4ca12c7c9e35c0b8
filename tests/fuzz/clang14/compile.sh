#!/bin/sh
# compile.sh COMMAND...: the compiler launcher of the fuzz build.
#
# Clang 14 lacks parts of C++20 that the tree uses freely (range views, for one). What it cannot compile goes to g++:
# such a file is still checked by the sanitizers, but the fuzzer gets no coverage from it to steer by. So when a file
# that parses outside input is named in a build's output, rewrite its line that clang refuses.
complaint=$("$@" 2>&1) && exit 0

for argument; do
    shift
    source=$argument
    case $argument in
    */clang++*) set -- "$@" g++ ;;
    -fsanitize=fuzzer-no-link) ;;
    *) set -- "$@" "$argument" ;;
    esac
done
"$@" || exit 1
echo "No coverage from $source: $(echo "$complaint" | grep 'error:' | tail -1)"
