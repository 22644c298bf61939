"""Prints the seconds that GDAL takes to read FILE into interleaved pixels, without its start-up."""

import sys
import time

from osgeo import gdal, gdal_array

gdal.UseExceptions()
start = time.perf_counter()
dataset = gdal.Open(sys.argv[1])
pixels = gdal_array.DatasetReadAsArray(dataset, interleave="pixel")
print(time.perf_counter() - start)
