#!/usr/bin/env bash
# run.sh WORK: makes the data files of all networks for fingers again, out of nothing but drawn prints.
#
# Takes 12 GB, and some six hours on four free cores. FEW=1 tries all steps in some minutes. Weights that WORK has
# already, such as ../minutiae.pt, are where learning begins.
set -euo pipefail
home=$(cd "$(dirname "$0")/../../.." && pwd)
mkdir -p "$1"/{scales,usual}
work=$(realpath "$1")
export OMP_WAIT_POLICY=passive OPENBLAS_NUM_THREADS=1
fingers=250 minutes=(240 45 20 10 20)
[ -z "${FEW:-}" ] || fingers=5 minutes=(1 1 1 1 1)

"$home/scripts/build" release draw
draw() { # FOLDER SETS FIRST_FINGER IMPRESSIONS LEAST_SCALE MOST_SCALE
  nice "$home/build/release/models/draw" 90000 40 3 "$work/$1/check" "$5" "$6"
  for ((i = 0; i < $2; i++)); do
    echo $(($3 + i * fingers)) $fingers "$4" "$work/$1/s$i" "$5" "$6"
  done | xargs -P 4 -L 1 nice "$home/build/release/models/draw"
}
draw scales 48 20000 5 0.70 1.16 # the SDK looks for minutiae at 450 to 625 pixels per inch
draw usual 6 200000 3 0.94 1.06  # and for all else at 500

cd "$home/models"
for name in minutiae mirrored ridges patterns slaps; do
  nice /usr/bin/python3 -m fingers.$name "$work" "${minutes[0]}"
  minutes=("${minutes[@]:1}")
done
nice /usr/bin/python3 -m fingers.neutral
