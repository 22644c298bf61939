"""Reads and makes image files with Pillow.

read FILE...   prints the files' pixels as RGBA, top row first
make FOLDER    writes sample files, each with its RGBA pixels beside it as NAME.rgba
"""
import struct
import sys

import numpy as np
from PIL import Image


def rgba(path):
    return Image.open(path).convert("RGBA").tobytes()


def with_version_5_header(bitmap):
    """The same BMP with an information header of 124 bytes."""
    extra = 124 - 40
    head = bytearray(bitmap[:54])
    struct.pack_into("<I4xII", head, 2, len(bitmap) + extra, 54 + extra, 124)
    return bytes(head) + bytes(extra) + bitmap[54:]


def make(folder):
    alpha = Image.fromarray(np.random.default_rng(1).integers(0, 256, (33, 37, 4), np.uint8))
    rgb = alpha.convert("RGB")
    grey = rgb.convert("L")
    palette = rgb.quantize(16)
    samples = {
        "rgb.bmp": (rgb, {}),
        "rgb.png": (rgb, {}),
        "alpha.png": (alpha, {}),
        "grey.png": (grey, {}),
        "bits.png": (grey.convert("1"), {}),
        "greyalpha.png": (alpha.convert("LA"), {}),
        "palette.png": (palette, {}),
        "clear.png": (palette, {"transparency": bytes([0, 100, 200])}),
        "rgb.tif": (rgb, {"compression": "tiff_lzw"}),
        "alpha.tif": (alpha, {}),
        "grey.tif": (grey, {}),
        "palette.tif": (palette, {}),
        "rgb.jp2": (rgb, {}),
        "grey.j2k": (grey, {}),
        "rgb.jpg": (rgb, {"progressive": True}),
    }
    for name, (image, options) in samples.items():
        image.save(f"{folder}/{name}", **options)
    with open(f"{folder}/rgb.bmp", "rb") as source, open(f"{folder}/v5.bmp", "wb") as target:
        target.write(with_version_5_header(source.read()))
    for name in [*samples, "v5.bmp"]:
        with open(f"{folder}/{name}.rgba", "wb") as target:
            target.write(rgba(f"{folder}/{name}"))


if sys.argv[1] == "make":
    make(sys.argv[2])
else:
    sys.stdout.buffer.write(b"".join(map(rgba, sys.argv[2:])))
