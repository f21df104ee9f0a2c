#!/bin/sh
# The library $1 exports exactly the functions that the headers in $2 declare.
set -e
declared=$(cat "$2"/qorcv.h "$2"/qorcv/*.h | grep -oE '\bqor(cv|i)[A-Za-z0-9_]+\(' | tr -d '(' | LC_ALL=C sort -u)
exported=$(nm -D --defined-only "$1" | cut -d' ' -f3 | LC_ALL=C sort -u)
[ "$declared" = "$exported" ] && exit
for name in $declared; do echo "$exported" | grep -qx "$name" || echo "declared, not exported: $name"; done
for name in $exported; do echo "$declared" | grep -qx "$name" || echo "exported, not declared: $name"; done
exit 1
