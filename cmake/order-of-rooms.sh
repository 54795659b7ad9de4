#!/bin/sh
# Finds includes from a room into one below it. Arguments: the folders of each room, bottom up.
# Messages stand above all rooms; OpenFst's log bridge leads to ours by design.
status=0
while [ $# -gt 1 ]; do
  here=$1
  shift
  below=$(echo "$*" | sed 's#src/##g; s# #|#g')
  ! find $here \( -name '*.h' -o -name '*.cc' \) ! -path '*/platform/openfst/*' 2>/dev/null |
    xargs -r grep -nE "^#include \"($below)/" | grep -v '\.pb\.h"' || status=1
done
exit $status
