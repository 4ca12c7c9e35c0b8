#!/bin/sh
# ./run.sh [DIRECTORY [PORT]]: installs what is missing, builds, and runs a server in the foreground.
# DIRECTORY (default: run/ in this tree) gets the default installation, and keeps what has been edited there.
# The server listens on PORT (default 8132) and, with TLS, on the next one. Ctrl-C stops it.
set -eu
tree=$(cd "$(dirname "$0")" && pwd)
port=${2:-}
refuse() {
    echo "Usage: $0 [DIRECTORY [PORT]]   (\"$1\" is not $2)" >&2
    exit 2
}
case ${1:-} in
-*) refuse "$1" "a directory" ;;
esac
case $port in
0* | *[!0-9]* | ??????*) port=65535 ;;
esac
[ "${port:-1}" -lt 65535 ] || refuse "$2" "a port number from 1 to 65534"
mkdir -p "${1:-$tree/run}"
dir=$(cd "${1:-$tree/run}" && pwd)

cd "$tree"
. tools/packages.sh
mkdir -p build
(
    flock 9  # several servers may be started at once
    build_programs
    tools/lay_out.sh build/run/bin "$dir"
) 9>build/run.lock

settings=$dir/parlevosvr.ini
[ -e "$settings" ] || (umask 077 && : >"$settings")  # it will hold passwords

has() { grep -Eq "^$1([[:space:]]|\$)" "$settings"; }
value() { sed -n "s/^$1[[:space:]]\{1,\}//p" "$settings" | head -n 1 | tr -d '\r'; }
put() {
    [ "$(value "$1")" != "$2" ] || return 0
    sed -i -E "/^$1([[:space:]]|\$)/d" "$settings"
    [ -z "$(tail -c 1 "$settings")" ] || echo >>"$settings"  # an unfinished last line
    printf '%s %s\n' "$1" "$2" >>"$settings"
}

put path "$dir"
has domain || put domain localhost
if [ -n "$port" ]; then
    put port "$port"
    put extra_ports "$port"
    put ssl_port $((port + 1))
    put extra_ssl_ports $((port + 1))
    has jabber_gateways_enabled || put jabber_gateways_enabled false  # they listen on a port of their own
fi
port=$(value port)

# Unless the settings ask for it, a server that dies is not restarted: the new one would be out of Ctrl-C's reach.
set -- -ini "$settings" -nodetach
has error_auto_restart || set -- "$@" -set error_auto_restart false

echo
echo "Point your browser at http://localhost:${port:-8132}/"
echo "The first account that is created becomes the administrator. Ctrl-C stops the server."
echo
exec "$dir/parlevosvr" "$@"
