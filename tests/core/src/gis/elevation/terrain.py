"""Writes elevation files into a folder with GDAL, and prints heights that GDAL reads back.

Each line is: kind latitude longitude nearest-sample.
"""

import os
import subprocess
import sys

import numpy as np
from osgeo import gdal, osr

gdal.UseExceptions()
folder = sys.argv[1]
random = np.random.default_rng(1)


def write_cell(kind, driver, name, south, west, rows, columns):
    latitude, longitude = np.meshgrid(np.linspace(south + 1, south, rows + 1),
                                      np.linspace(west, west + 1, columns + 1), indexing="ij")
    heights = np.round(900 * np.sin(latitude * 37) + 700 * np.cos(np.radians(longitude) * 3000))
    source = gdal.GetDriverByName("MEM").Create("", columns + 1, rows + 1, 1, gdal.GDT_Int16)
    source.SetGeoTransform([west - 0.5 / columns, 1 / columns, 0, south + 1 + 0.5 / rows, 0, -1 / rows])
    source.SetProjection(osr.GetWellKnownGeogCSAsWKT("WGS84"))
    source.GetRasterBand(1).WriteArray(heights)
    path = f"{folder}/{kind}/{name}"
    os.makedirs(os.path.dirname(path), exist_ok=True)
    gdal.GetDriverByName(driver).CreateCopy(path, source)

    points = random.uniform(0, 1, (40, 2)) + (west, south)
    located = subprocess.run(["gdallocationinfo", "-valonly", "-geoloc", path], check=True, text=True,
                             input="".join(f"{x} {y}\n" for x, y in points), capture_output=True)
    for (x, y), value in zip(points, located.stdout.split(), strict=True):
        print(kind, y, x, value)


# Across the antimeridian, and across the parallel at which DTED halves its meridians.
for south, columns in ((49, 1200), (50, 600)):
    for west, name in ((179, "E179"), (-180, "W180")):
        write_cell("dted", "DTED", f"{name}/N{south}.dt1", south, west, 1200, columns)
        write_cell("Srtm", "SRTMHGT", f"N{south}{name}.hgt", south, west, 1200, 1200)
# Both sides of the other zone borders, in both hemispheres.
for degrees, columns in ((69, 60), (70, 40), (74, 40), (75, 30), (79, 30), (80, 20)):
    write_cell("dted", "DTED", f"E010/N{degrees}.dt0", degrees, 10, 120, columns)
    write_cell("dted", "DTED", f"E010/S{degrees + 1}.dt0", -degrees - 1, 10, 120, columns)
write_cell("dted", "DTED", "w001/s50.dt0", -50, -1, 120, 120)
os.rename(f"{folder}/Srtm/N50W180.hgt", f"{folder}/Srtm/n50w180.hgt")
os.rename(f"{folder}/Srtm/N49W180.hgt", f"{folder}/Srtm/N49W180.HGT")

geoid = gdal.Open("/usr/share/proj/egm96_15.gtx").ReadAsArray()
np.round(np.roll(geoid, 720, axis=1) * 100).astype(">i2").tofile(f"{folder}/egm96")
