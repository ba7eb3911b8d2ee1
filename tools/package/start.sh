#!/bin/sh
# Starts Vuzo in the version that the file "current" names. After an update that file also names the version before,
# which watches the new one's first start.
program=$0
[ -L "$program" ] && program=$(readlink -f "$program")
here=$(cd "${program%/*}" && pwd)
# On macOS the script is in a folder of its own.
[ -f "$here/current" ] || here=${here%/*}
# There, an update inside of the signed application would break its seal. So a copy outside runs, and is updated. It is
# made again when somebody installs a newer application.
case $here in *.app/Contents)
  app=${here%.app/Contents}
  copy="$HOME/Library/Application Support/${app##*/} program"
  read -r own _ < "$here/current"
  stored=
  [ -f "$copy/current" ] && read -r stored _ < "$copy/current"
  newest=$(printf '%s\n%s\n' "$stored" "$own" | sort -t . -k 1,1n -k 2,2n -k 3,3n | tail -n 1)
  mkdir -p "$copy/MacOS" "$copy/versions" && ln -sf "$here/MacOS/vuzo" "$copy/MacOS/vuzo"
  if [ "$own" != "$stored" ] && [ "$own" = "$newest" ]; then
    new="$copy/versions/new-$$"
    if cp -R "$here/versions/$own" "$new"; then
      # macOS has checked the application as a whole.
      xattr -cr "$new" 2> /dev/null
      rm -rf "$copy/versions/$own"
      mv "$new" "$copy/versions/$own" && echo "$own" > "$copy/current.new" && mv "$copy/current.new" "$copy/current"
    else
      rm -rf "$new"
    fi
  fi
  [ -f "$copy/current" ] && here=$copy
esac
read -r version earlier < "$here/current"
if [ -n "$earlier" ]; then
  set -- --after-update "$version" "$@"
  version=$earlier
fi
folder=$here/versions/$version
# Linux would keep the memory of threads that have ended: 70 MB after a day's work.
export MALLOC_ARENA_MAX="${MALLOC_ARENA_MAX:-2}"
exec "$folder/node" --env-file="$folder/services.env" "$folder/dist/backend/main.mjs" "$@"
