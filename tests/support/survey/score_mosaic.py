"""Compares GeoTIFF tiles with the ground that they should show.

Usage: score_mosaic.py GROUND LATITUDE LONGITUDE NEXT_LATITUDE NEXT_LONGITUDE TILE...
The two places are the centres of the ground's pixels (0, 0) and (1, 1). Prints the correlation,
the largest displacement in pixels of the ground, the opaque share and the pixels in holes.
"""
import sys

import numpy as np
from osgeo import gdal
from scipy import ndimage

PATCH = 96


def displacement(a, b):
    window = np.outer(np.hanning(PATCH), np.hanning(PATCH))
    first, second = (np.fft.rfft2((patch - patch.mean()) * window) for patch in (a, b))
    cross = first * second.conj()
    surface = np.fft.fftshift(np.fft.irfft2(cross / (np.sqrt(np.abs(cross)) + 1e-9)))
    return np.hypot(*(np.array(np.unravel_index(surface.argmax(), surface.shape)) - PATCH // 2))


def main():
    gdal.UseExceptions()
    ground = gdal.Open(sys.argv[1]).ReadAsArray().mean(axis=0, dtype=np.float32)
    latitude, longitude, next_latitude, next_longitude = map(float, sys.argv[2:6])
    mosaic = gdal.BuildVRT("", sys.argv[6:])
    assert mosaic.GetSpatialRef().GetAuthorityCode(None) == "4326"
    bands = mosaic.ReadAsArray()
    opaque = bands[3] > 0
    holes = np.count_nonzero(ndimage.binary_fill_holes(opaque) & ~opaque)

    west, dx, _, north, _, dy = mosaic.GetGeoTransform()
    places = [np.arange(size) for size in ground.shape]
    rows = (latitude + places[0] * (next_latitude - latitude) - north) / dy - 0.5
    columns = (longitude + places[1] * (next_longitude - longitude) - west) / dx - 0.5
    grid = np.meshgrid(rows, columns, indexing="ij")
    shown = ndimage.map_coordinates(bands[:3].mean(axis=0, dtype=np.float32), grid, order=1)
    seen = ndimage.map_coordinates(opaque.astype(np.float32), grid, order=1) > 0.999

    patches = [np.s_[y:y + PATCH, x:x + PATCH] for y in range(0, ground.shape[0] - PATCH, PATCH)
               for x in range(0, ground.shape[1] - PATCH, PATCH)]
    shifts = [displacement(shown[patch], ground[patch]) for patch in patches
              if seen[patch].all() and ground[patch].std() > 10]
    print(np.corrcoef(shown[seen], ground[seen])[0, 1], max(shifts), opaque.mean(), holes)


main()
