#!/bin/sh
# ./run.sh [DIRECTORY [PORT]]: installs what is missing, builds, and runs a server in the foreground.
# DIRECTORY (default: run/ in this tree) gets what it lacks of the default installation and keeps what it has.
# The server listens on PORT (default 8132) and, with TLS, on the next one. Ctrl-C stops it.
set -eu
tree=$(cd "$(dirname "$0")" && pwd)
port=${2:-}
case $port in
*[!0-9]*) echo "Usage: $0 [DIRECTORY [PORT]]   (\"$port\" is not a port number)" >&2; exit 2 ;;
esac
mkdir -p "${1:-$tree/run}"
dir=$(cd "${1:-$tree/run}" && pwd)

cd "$tree"
. tools/packages.sh
need_packages $build_packages
cmake --preset release -B build/run -DBUILD_TESTING=OFF -DPARLEVO_WERROR=OFF --log-level=WARNING >/dev/null
cmake --build build/run --target programs
tools/lay_out.sh build/run/bin "$dir"

settings=$dir/parlevosvr.ini
if [ ! -e "$settings" ]; then
    (umask 077 && printf 'path %s\ndomain localhost\n' "$dir" >"$settings")
    port=${port:-8132}
fi
if [ -n "$port" ]; then
    sed -i -E '/^(port|extra_ports|ssl_port|extra_ssl_ports)([[:space:]]|$)/d' "$settings"
    printf 'port %d\nextra_ports %d\nssl_port %d\nextra_ssl_ports %d\n' "$port" "$port" $((port + 1)) $((port + 1)) >>"$settings"
fi
port=$(sed -n 's/^port[[:space:]]\{1,\}//p' "$settings" | head -n 1)

echo
echo "Point your browser at http://localhost:${port:-8132}/"
echo "The first account that is created becomes the administrator. Ctrl-C stops the server."
echo
exec "$dir/parlevosvr" -ini "$settings" -nodetach
