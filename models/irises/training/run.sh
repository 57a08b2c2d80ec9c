#!/usr/bin/env bash
# Makes irises.kdf again, on two free cores in about an hour:   run.sh RESULTS [PHOTO...]
#
# With photos of anything but eyes, the judges of the detection confidence learn again, too, and become a header of
# the SDK. FEW=1 tries all steps in some minutes.
set -euo pipefail
home=$(cd "$(dirname "$0")/../../.." && pwd)
mkdir -p "$1"
results=$(realpath "$1")
shift
export PYTHONPATH=$home/models
run() { nice /usr/bin/python3 -m "irises.$@"; }
eyes=12000 places=2200 minutes=(35 25 20)
[ -z "${FEW:-}" ] || eyes=300 places=100 minutes=(0.5 0.5 0.5)

"$home/scripts/build" release iris_lessons
lessons=$home/build/release/models/iris_lessons
for first in 1 100001; do nice "$lessons" $first $eyes "$results" & done
wait
run training.train contour "${minutes[0]}" "$results" &
run training.train bbox "${minutes[1]}" "$results"
run training.train angle "${minutes[2]}" "$results"
run training.lids "$results"
wait
run make "$results"

[ $# -gt 0 ] || exit 0
nice "$lessons" judges $places "$results/judges.bin" "$@"  # it finds the new file
run training.judges "$results/judges.bin"
