"""Reads a mosaic of the synthetic flight through GDAL, and prints how many pixels lie where the
scene has the middle of a track between its fields, and the share of them that has its colour.

usage: find_tracks.py MOSAIC
"""

import sys

import numpy as np
from osgeo import gdal
from pyproj import Geod

LATITUDE, LONGITUDE = 52.53, 5.62
FIELD_WIDTH, FIELD_LENGTH, TRACK_WIDTH = 130, 90, 4
TRACK_COLOUR = (196, 190, 176)

mosaic = gdal.Open(sys.argv[1])
pixels = np.moveaxis(mosaic.ReadAsArray(), 0, -1).astype(int)
west, across, _, north, _, down = mosaic.GetGeoTransform()
rows, columns = np.indices(pixels.shape[:2]) + 0.5


def degree_length(east, up):
    return 1000 * Geod(ellps="WGS84").inv(
        LONGITUDE, LATITUDE, LONGITUDE + east / 1000, LATITUDE + up / 1000)[2]


x = (west + across * columns - LONGITUDE) * degree_length(1, 0)
y = (north + down * rows - LATITUDE) * degree_length(0, 1)
on_track = pixels.any(axis=2) & ((abs(x % FIELD_WIDTH - TRACK_WIDTH / 2) < 0.5)
                                 | (abs(y % FIELD_LENGTH - TRACK_WIDTH / 2) < 0.5))
print(on_track.sum(), (abs(pixels[on_track] - TRACK_COLOUR).max(axis=1) < 50).mean())
