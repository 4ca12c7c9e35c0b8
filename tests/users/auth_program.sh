#!/bin/sh
# An external authentication program for tests. It notes every request in the file "asked" of the directory that it is
# given. The password, or the cookie, says how it is to answer.
cd "$1" || exit
set -f
hold() { until [ -e go ] || [ ! -e asked ]; do sleep 0.05; done; }
while read -r line; do
    printf '%s\n' "$line" >> asked
    set -- $line
    case "$1 $3" in
    "exit ") exit ;;
    "set "*) echo "+OK $2 x" ;;
    "lookup ")
        if [ "$2" = held ]; then hold; fi
        if [ "$2" = taken ]; then echo "+OK $2 x"; else echo "-ERR unknown"; fi ;;
    "check pondfox") printf '+OK %s x\r\n' "$2" ;;
    "check fields") echo "+OK $2 x y mail=\"ann@outside.example\" display=\"Ann Outside\"" ;;
    "check held") hold; echo "+OK $2 x" ;;
    "check halves") printf '+O'; sleep 0.2; echo "K $2 x" | tr a-z A-Z ;;
    "check twice") echo "+OK $2 x"; sleep 0.2; echo "+OK $2 x"; : > said_twice ;;
    "check noisy") head -c 200000 /dev/zero >&2; echo "+OK $2 x" ;;
    "check stranger") echo "+OK somebody x" ;;
    "check bare") echo "+OK $2" ;;
    "check chatter") echo hello ;;
    "check silence") ;;
    "check death") exit ;;
    "cookie_check biscuit") echo "+OK $2 x cy pondfox" ;;
    "cookie_check stale") echo "+OK 17 x cy pondfox" ;;
    *) echo "-ERR no" ;;
    esac
done
