#!/bin/sh
# ./test.sh [CTEST OPTIONS]: installs what is missing, builds, and runs every test twice: in the release build and
# under the sanitizers. "./test.sh -R Logs" runs only the tests with Logs in their name.
set -eu
cd "$(dirname "$0")"
. tools/packages.sh
need_packages $build_packages $test_packages
need_packages $browser_packages || echo "Going on without a browser: the tests that need one will be skipped." >&2
need_packages $peer_client_packages && tests/peers/fetch.sh ||
    echo "Going on without other people's servers: the tests that need them will be skipped." >&2
[ "${CI:-}" != true ] || need_packages $wine_packages

for preset in release debug; do
    cmake --preset $preset --log-level=WARNING >/dev/null
    cmake --build --preset $preset
done

# One run over both builds. Most of the slow tests wait for a timer of the server, so more run at once than there
# are cores.
printf 'subdirs(release)\nsubdirs(debug)\n' >build/CTestTestfile.cmake
exec ctest --test-dir build --output-on-failure --no-tests=error -j $(($(nproc) * 3)) "$@"
