#!/bin/sh
# Starts Vuzo in the version that the file "current" names. After an update that file also names the version before,
# which watches the new one's first start.
program=$0
[ -L "$program" ] && program=$(readlink -f "$program")
here=$(cd "${program%/*}" && pwd)
# On macOS the script is in a folder of its own.
[ -f "$here/current" ] || here=${here%/*}
read -r version earlier < "$here/current"
if [ -n "$earlier" ]; then
  set -- --after-update "$version" "$@"
  version=$earlier
fi
folder=$here/versions/$version
# Linux would keep the memory of threads that have ended: 70 MB after a day's work.
export MALLOC_ARENA_MAX="${MALLOC_ARENA_MAX:-2}"
exec "$folder/node" --env-file="$folder/services.env" "$folder/dist/backend/main.mjs" "$@"
