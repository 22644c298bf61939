"""Reads georegister's lines, and prints for each the frame, whether it is registered, the corrected
azimuth, elevation and roll, and the mean longitude and latitude of the corrected footprint. A frame
without a correction has zeros."""

import json
import sys

for line in map(json.loads, sys.stdin):
    if corrected := line.get("corrected"):
        assert "azimuth" in line and len(line["footprint"]) == len(corrected["footprint"]) == 4
    names = "azimuth", "elevation", "roll"
    print(line["frame"], int(bool(corrected and corrected["registered"])),
          *(corrected[name] if corrected else 0 for name in names),
          *(sum(side) / 4 for side in zip(*corrected["footprint"])) if corrected else (0, 0))
