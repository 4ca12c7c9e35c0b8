# packages.sh: what the machine needs, and how it gets it. Read by run.sh, test.sh and bench/run.sh.

build_packages="g++ cmake ninja-build libssl-dev libcrypt-dev libiksemel-dev"
test_packages="libgtest-dev zlib1g-dev python3 curl openssl procps util-linux mount"
browser_packages="chromium-headless-shell fonts-dejavu-core"
# For tests/peers/. The servers are only unpacked (tests/peers/fetch.sh): installed, they would bring users and
# services of their own, and each mail server would push out the machine's.
peer_client_packages="iproute2 suck slrnpull tin tshark"
peer_unpacked_packages="nginx apache2-bin inn2 inn2-inews postfix exim4-daemon-light dovecot-core dovecot-pop3d libpython3.11-testsuite prosody lua5.4"
# For running a download of the desktop client. They take 700 MB, so only CI installs them by itself.
wine_packages="wine wine64 clang lld llvm"

# need_packages NAME...: installs those that are missing; says what to do and fails when it cannot.
need_packages() {
    if ! command -v dpkg-query >/dev/null; then
        echo "This is not a Debian system: make sure yourself that you have the equivalents of: $*" >&2
        return 0
    fi
    missing=""
    for package in "$@"; do
        [ "$(dpkg-query -W -f='${db:Status-Status}' "$package" 2>/dev/null)" = installed ] || missing="$missing $package"
    done
    [ -n "$missing" ] || return 0

    echo "Installing:$missing"
    as_root=""
    [ "$(id -u)" = 0 ] || as_root=sudo
    if $as_root apt-get update -qq &&
        $as_root env DEBIAN_FRONTEND=noninteractive apt-get install -y -qq --no-install-recommends $missing >/dev/null; then
        return 0
    fi
    echo "Could not install them. Run this as root, then try again:  apt-get install$missing" >&2
    return 1
}

# build_programs: the programs as they are run for real, in build/run/bin. Call it at the top of the tree.
build_programs() {
    need_packages $build_packages
    [ -e build/run/build.ninja ] ||
        cmake --preset release -B build/run -DBUILD_TESTING=OFF -DPARLEVO_WERROR=OFF --log-level=WARNING >/dev/null
    cmake --build build/run --target programs
}
