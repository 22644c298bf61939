"""Independent answers for the tests of the map clients.

reference.py degrees     turns each line "x y" of Mercator half-circumferences into "lon lat"
reference.py gif FOLDER  writes N.gif, and the picture that it holds as N.png
"""
import math
import sys


def degrees():
    import pyproj
    transformer = pyproj.Transformer.from_crs("EPSG:3857", "EPSG:4326", always_xy=True)
    for line in sys.stdin:
        x, y = (float(word) * math.pi * 6378137 for word in line.split())
        print(*transformer.transform(x, y))


def gif(folder):
    from PIL import Image
    photograph = Image.open("/usr/share/doc/opencv-doc/examples/data/aero1.jpg")
    cases = [((256, 320), 256, False), ((256, 320), 3, True), ((19, 21), 16, True)]
    for number, (size, colours, interlace) in enumerate(cases):
        picture = photograph.resize(size).quantize(colours)
        picture.save(f"{folder}/{number}.gif", interlace=interlace, comment="skipped")
        picture.convert("RGB").save(f"{folder}/{number}.png")


{"degrees": degrees, "gif": gif}[sys.argv[1]](*sys.argv[2:])
