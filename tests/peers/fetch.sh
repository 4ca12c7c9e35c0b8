#!/bin/sh
# fetch.sh: unpacks the servers that the tests here talk to into build/peers/, with the libraries that they need and
# this machine lacks. Nothing is installed. It does nothing when they are there already.
set -eu
cd "$(dirname "$0")/../.."
. tools/packages.sh
cache=$PWD/build/peers
[ "$(cat "$cache/packages" 2>/dev/null)" != "$peer_unpacked_packages" ] || exit 0

download() {
    libraries=$(for package in $peer_unpacked_packages; do
        apt-get install -s --no-install-recommends "$package" | awk '/^Inst (lib|lua)[^ ]* \(/ { print $2 }'
    done)
    apt-get download -qq -o APT::Sandbox::User=root $peer_unpacked_packages $libraries
}

echo "Unpacking: $peer_unpacked_packages"
rm -rf "$cache"
mkdir -p "$cache"
cd "$cache"
download || { apt-get update -qq && download; }
for package in *.deb; do dpkg -x "$package" .; done
rm ./*.deb
[ ! -d lib ] || cp -a lib usr  # only usr/ is laid over the machine's
echo "$peer_unpacked_packages" >packages
