#!/bin/sh
# bench/run.sh [NAME...]: builds and runs the benchmarks (all, or "base" for base_bench.cpp and so on).
# Each measures Parlevo and its peer side by side in one run; use a machine that does nothing else.
set -eu
cd "$(dirname "$0")/.."
. tools/packages.sh
need_packages $build_packages $test_packages nginx-light ngircd libsqlite3-dev libxapian-dev dict-gcide iproute2
tests/peers/fetch.sh
cmake --preset release --log-level=WARNING >/dev/null
cmake --build --preset release --target benchmarks
[ $# -gt 0 ] || set -- $(basename -s _bench.cpp bench/*_bench.cpp)
for name in "$@"; do
    echo "== $name"
    "build/release/bin/${name}_bench"
done
