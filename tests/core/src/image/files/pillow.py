"""Reads and makes image files with Pillow.

read FILE...   prints the files' pixels as RGBA, top row first
make FOLDER    writes sample files, each with its RGBA pixels beside it as NAME.rgba
"""
import struct
import sys
from pathlib import Path

import numpy as np
from PIL import Image, ImageCms


def rgba(path):
    image = Image.open(path)
    if image.mode != "P":  # There it is one colour, which keeps its place.
        image.info.pop("transparency", None)
    return image.convert("RGBA").tobytes()


def with_version_5_header(bitmap):
    """The same BMP with an information header of 124 bytes."""
    extra = 124 - 40
    head = bytearray(bitmap[:54])
    struct.pack_into("<I4xII", head, 2, len(bitmap) + extra, 54 + extra, 124)
    return bytes(head) + bytes(extra) + bitmap[54:]


def make(folder):
    pixels = np.random.default_rng(1).integers(0, 256, (33, 37, 4), np.uint8)
    pixels[0, :3, :3] = [0], [0], [255]
    alpha = Image.fromarray(pixels)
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
        "greykey.png": (grey, {"transparency": grey.getpixel((3, 4))}),
        "rgbkey.png": (rgb, {"transparency": rgb.getpixel((3, 4))}),
        "rgb.tif": (rgb, {"compression": "tiff_lzw"}),
        "alpha.tif": (alpha, {}),
        "grey.tif": (grey, {}),
        "greyalpha.tif": (alpha.convert("LA"), {}),
        "infrared.tif": (Image.frombytes("RGBX", alpha.size, alpha.tobytes()), {}),
        "palette.tif": (palette, {}),
        "fax.tif": (grey.convert("1"), {"compression": "group3"}),
        "runs.tif": (grey.convert("1"), {"compression": "packbits"}),
        "rgb.jp2": (rgb, {}),
        "grey.j2k": (grey, {}),
        "rgb.jpg": (rgb, {"progressive": True}),
    }
    for name, (image, options) in samples.items():
        image.save(folder / name, **options)
    (folder / "v5.bmp").write_bytes(with_version_5_header((folder / "rgb.bmp").read_bytes()))
    for name in [*samples, "v5.bmp"]:
        (folder / f"{name}.rgba").write_bytes(rgba(folder / name))

    # Optimised, the transforms go by a coarse table.
    srgb, lab, exact = ImageCms.createProfile("sRGB"), ImageCms.createProfile("LAB"), 0x100
    in_lab = ImageCms.profileToProfile(rgb, srgb, lab, outputMode="LAB", flags=exact)
    in_lab.save(folder / "lab.tif")
    back = ImageCms.profileToProfile(in_lab, lab, srgb, outputMode="RGB", flags=exact)
    (folder / "lab.tif.rgba").write_bytes(back.convert("RGBA").tobytes())

    # Temperatures, some of which are missing.
    levels = np.array(grey)
    kelvin = 280 + levels.astype(np.float32) * 30 / 255
    for name, missing in [("kelvin.tif", "9999"), ("depths.tif", "-9999.9")]:  # no 32-bit float
        kelvin.flat[0] = float(missing)
        Image.fromarray(kelvin).save(folder / name, tiffinfo={42113: missing})
        (folder / f"{name}.rgba").write_bytes(Image.fromarray(levels).convert("RGBA").tobytes())

    # Hundredths of kelvin from freezing to boiling.
    counts = np.round(27315 + levels * (10000 / 255)).astype(np.uint16)
    Image.fromarray(counts).save(folder / "counts.tif")
    (folder / "counts.tif.rgba").write_bytes(Image.fromarray(levels).convert("RGBA").tobytes())

    alpha.save(folder / "alpha.jp2")
    (folder / "alpha.jp2.rgba").write_bytes(rgb.convert("RGBA").tobytes())
    Image.frombytes("CMYK", alpha.size, alpha.tobytes()).save(folder / "cmyk.jpg")
    ink = Image.open(folder / "cmyk.jpg")
    (folder / "cmyk.jpg.rgba").write_bytes(ink.convert("RGB").convert("RGBA").tobytes())


if sys.argv[1] == "make":
    make(Path(sys.argv[2]))
else:
    sys.stdout.buffer.write(b"".join(map(rgba, sys.argv[2:])))
