"""Describes the intermediate files of a batch mosaicker, without any code of the SDK.

usage: read_stages.py DIRECTORY
"""

import os
import sys

import numpy as np
from PIL import Image

PAIR = np.dtype([("first", "<u8"), ("second", "<u8"), ("H", "<f8", (3, 3))])

os.chdir(sys.argv[1])
print("roi", *np.fromfile("roi.bin", "<f8").astype(int))
print("mask", *Image.open("mask.bin").size)
metadata = np.loadtxt("metadata.csv", delimiter=",", skiprows=1)
print("metadata", len(metadata), int(metadata[1, 0]), *metadata[1, 1:3].round(5))

centre = np.array([160, 120, 1])
for first, second, H in np.fromfile("trackingData.bin", PAIR):
    moved = H @ centre
    print("pair", first, second, *(moved / moved[2] - centre)[:2].round().astype(int))
