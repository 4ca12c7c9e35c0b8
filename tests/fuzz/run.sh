#!/bin/sh
# tests/fuzz/run.sh NAME [SECONDS]: builds NAME_fuzz.cpp and runs it, for a minute unless told otherwise.
# It starts from the samples in tests/fuzz/NAME_seeds/ and the words in tests/fuzz/NAME.dict, where those exist, and
# from what earlier runs learnt. A finding is written to build/fuzz/findings/; to see it again, give that file to
# build/fuzz/bin/NAME_fuzz.
set -eu
cd "$(dirname "$0")/../.."
if [ $# -lt 1 ] || [ ! -f "tests/fuzz/$1_fuzz.cpp" ]; then
    echo "Usage: $0 NAME [SECONDS], with NAME one of:" $(basename -s _fuzz.cpp tests/fuzz/*_fuzz.cpp) >&2
    exit 2
fi
name=$1
seconds=${2:-60}

. tools/packages.sh
need_packages $build_packages clang libclang-rt-dev zlib1g-dev
cmake --preset fuzz --log-level=WARNING >/dev/null
cmake --build build/fuzz --target "${name}_fuzz"

out=$PWD/build/fuzz
mkdir -p "$out/corpus/$name" "$out/findings"
set -- "$out/corpus/$name"
[ ! -d "tests/fuzz/${name}_seeds" ] || set -- "$@" "$PWD/tests/fuzz/${name}_seeds"
if [ -f "tests/fuzz/$name.dict" ]; then
    cp "tests/fuzz/$name.dict" "$out/$name.dict"
    # Commands and fields are found by their hash, from which a fuzzer learns no names.
    [ "$name" != request ] || grep -rhoP '(\{[a-z_:]+, \d+, |form_\w+\()"\K\w+' src |
        sort -u | sed 's/.*/"\&&="/; p; s/&\(.*\)=/cmd=\1\&/' >>"$out/$name.dict"
    set -- "$@" "-dict=$out/$name.dict"
fi
# -close_fd_mask silences the server's own console; the fuzzer and the sanitizers still report.
exec "$out/bin/${name}_fuzz" -max_total_time="$seconds" -timeout=20 -close_fd_mask=3 -print_final_stats=1 \
    -artifact_prefix="$out/findings/$name-" "$@"
