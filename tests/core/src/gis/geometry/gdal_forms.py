"""Reads geometries, a line each as text or hexadecimal binary, and prints GDAL's ISO forms of them:
big-endian binary, little-endian binary and text."""
import sys

from osgeo import ogr

ogr.UseExceptions()
for line in sys.stdin.read().splitlines():
    if line.startswith("0"):
        geometry = ogr.CreateGeometryFromWkb(bytes.fromhex(line))
    else:
        geometry = ogr.CreateGeometryFromWkt(line)
    print(geometry.ExportToIsoWkb(ogr.wkbXDR).hex(), geometry.ExportToIsoWkb(ogr.wkbNDR).hex(),
          geometry.ExportToIsoWkt())
