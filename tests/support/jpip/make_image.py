"""Writes a PNM file of a photograph, mirrored to fill the size given:

    make_image.py PATH WIDTH HEIGHT [DETAIL]

A ".pgm" is grey. With DETAIL, only a square of that size in the middle is not flat.
"""
import sys

import numpy
from PIL import Image

path, width, height = sys.argv[1], int(sys.argv[2]), int(sys.argv[3])
rows, columns = [int(sys.argv[4])] * 2 if len(sys.argv) > 4 else (height, width)
photograph = Image.open("/usr/share/doc/opencv-doc/examples/data/aero1.jpg")
pixels = numpy.atleast_3d(photograph.convert("L" if path.endswith(".pgm") else "RGB"))
pixels = numpy.pad(pixels, ((0, rows), (0, columns), (0, 0)), "symmetric")[:rows, :columns]
margins = [((height - rows) // 2,) * 2, ((width - columns) // 2,) * 2, (0, 0)]
with open(path, "wb") as file:
    file.write(b"P%d\n%d %d\n255\n" % (5 if pixels.shape[2] == 1 else 6, width, height))
    file.write(numpy.pad(pixels, margins, constant_values=128).tobytes())
