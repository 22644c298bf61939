"""Follows every link of a KML document, and prints each image with its north and west edges."""
import sys
from pathlib import Path
from urllib.parse import unquote
from xml.etree import ElementTree

from osgeo import gdal


def follow(path, root):
    document = ElementTree.parse(path)
    for overlay in document.iterfind(".//{*}GroundOverlay"):
        image = (path.parent / unquote(overlay.findtext(".//{*}href"))).resolve()
        gdal.Open(str(image)).ReadRaster()
        edges = (float(overlay.findtext(".//{*}" + side)) for side in ("north", "west"))
        print(image.relative_to(root), *(f"{edge:g}" for edge in edges))
    for link in document.iterfind(".//{*}Link/{*}href"):
        follow(path.parent / unquote(link.text), root)


gdal.UseExceptions()
follow(Path(sys.argv[1]), Path(sys.argv[1]).parent.resolve())
