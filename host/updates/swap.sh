#!/bin/bash
# Waits for the application's end, then puts the new bundle in the place of the installed one.
pid=$1 new=$2 installed=$3 staging=$4 log=$5
limit=300
previous="$installed.previous-$$"
exec >>"$log" 2>&1

say() { echo "$(date -u +%Y-%m-%dT%H:%M:%SZ) $*"; }

say "Swap: waiting for pid $pid to exit."
polls=0
while kill -0 "$pid" 2>/dev/null; do
  if [ "$polls" -ge $((limit * 5)) ]; then
    say "Swap: Tavrix did not quit within ${limit}s. Update abandoned."
    rm -rf "$staging"
    exit 1
  fi
  polls=$((polls + 1))
  sleep 0.2
done

if ! mv "$installed" "$previous"; then
  say "Swap: could not move the installed app aside. Update abandoned."
  rm -rf "$staging"
  open "$installed"
  exit 1
fi
if ! mv "$new" "$installed"; then
  say "Swap: could not move the new app into place. Restoring the old one."
  # A move between disks may have left a part.
  rm -rf "$installed"
  mv "$previous" "$installed"
  rm -rf "$staging"
  open "$installed"
  exit 1
fi
rm -rf "$previous" "$staging"
xattr -dr com.apple.quarantine "$installed" 2>/dev/null
say "Swap: installed. Reopening."
open "$installed"
