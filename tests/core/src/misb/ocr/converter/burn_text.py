"""Burns changing telemetry into frames that pan over a photograph.

usage: burn_text.py FOLDER PHOTOGRAPH FONT FRAMES

FOLDER gets `frames`, raw RGB of 640 x 480; `texts`, with a line for each frame and in it the text
of each item between tabs; and `template.xml`, which reads them with the model `letters`.
"""

import pathlib
import subprocess
import sys

import numpy as np
from PIL import Image, ImageDraw, ImageFont

WIDTH, HEIGHT = 640, 480
PITCH, CELL, SIZE = 12, 17, 20
CHARACTERS = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ.:- "  # a blank that is read leaves nothing
TRAINER = pathlib.Path(__file__).parents[6] / "examples" / "train_ocr.py"

# The name of an item, its place, its field in either set, and its text, in which a bar parts two
# subitems. The text may lie on a black box, where cells can be found blank.
ITEMS = [
    ("time", 16, 16, "UNIX Timestamp", "User Defined Time Stamp",
     lambda t: f"2012-03-04|23:59:{12 + t:05.2f}"),
    ("mission", 430, 16, "Mission ID", "Episode Number", lambda t: "ORBIT-07"),
    ("latitude", 16, 44, "Sensor Latitude", "Device Latitude", lambda t: f"51:30:{12.5 + t:04.1f}|N"),
    ("longitude", 16, 68, "Sensor Longitude", "Device Longitude",
     lambda t: f"000:07:{39.2 - t:04.1f}|W"),
    ("altitude", 16, 92, "Sensor True Altitude", "Device Altitude", lambda t: f"{1234.5 + t:06.1f}"),
    ("heading", 430, 44, "Platform Heading Angle", "Platform Heading Angle",
     lambda t: f"{(359 + t) % 360:5.1f}"),
    ("pitch", 430, 68, "Platform Pitch Angle", "Platform Pitch Angle", lambda t: f"{t - 1:5.1f}"),
    ("range", 430, 92, "Slant Range", "Slant Range", lambda t: f"{97 * 10 ** t:5.0f}"),
    ("width", 430, 116, "Target Width", "Target Width", lambda t: f"{640 + 7 * t:04.0f}"),
    ("sensor", 16, 440, "Image Source Sensor", "Image Source Device", lambda t: "IR-NARROW"),
    ("target latitude", 430, 440, "Frame Center Latitude", "Frame Center Latitude",
     lambda t: f"30UXC99310{10163 + 25 * t:05.0f}"),
    ("target longitude", 430, 440, "Frame Center Longitude", "Frame Center Longitude",
     lambda t: f"30UXC99310{10163 + 25 * t:05.0f}"),
]
BOXED = ["heading", "range"]
EXTRAS = {
    "time": 'format="%1%T%2%"',
    "latitude": 'format="%1%:%2%"',
    "longitude": 'format="%1%:%2%"',
    "range": f'x="0" y="0" w="{5 * PITCH}" h="{CELL}" sTrim="0" eTrim="0"',
}
SCRIPTS = {
    "target latitude": "<Script>convertMGRS(value)[0]</Script>",
    "target longitude": "<Script>convertMGRS(value)[1]</Script>",
}


def subitem(first, length, blanks=0):
    cells = "".join(f'<Character recognizer="letter" position="{i}"'
                    f' mandatory="{"no" if i - first < blanks else "yes"}"/>'
                    for i in range(first, first + length))
    return f"<Subitem>{cells}</Subitem>"


def layout(name, text):
    if name == "range":  # ends at the same place, whatever its length
        return "".join(subitem(5 - length, length) for length in range(1, 6))
    if name == "heading":
        return subitem(0, 5, blanks=2)
    first, _, second = text.partition("|")
    return subitem(0, len(first)) + (subitem(len(first) + 1, len(second)) if second else "")


def train(model, font):
    """Gives the element for the template."""
    return subprocess.run(
        [sys.executable, TRAINER, model, "--font", font, "--size", str(SIZE), "--outline", "1",
         "--cell", f"{PITCH}x{CELL}", "--pages", "8", "--characters", CHARACTERS],
        stdout=subprocess.PIPE, stderr=subprocess.DEVNULL, check=True, text=True).stdout


def write_template(path, recognizer):
    items = "".join(
        f'<Item name="{name}" xOrigin="{x}" yOrigin="{y}" pitch="{PITCH}" {EXTRAS.get(name, "")}'
        f' uasDatalinkMetadataItem="{datalink}" predatorMetadataItem="{predator}">'
        f'{layout(name, text(0))}{SCRIPTS.get(name, "")}</Item>\n'
        for name, x, y, datalink, predator, text in ITEMS)
    with open(path, "w") as file:
        file.write(f"<OCRTemplate>\n{recognizer}{items}</OCRTemplate>\n")


def burn(frame, time, font):
    picture = Image.fromarray(frame)
    draw = ImageDraw.Draw(picture)
    above = font.getbbox("0", stroke_width=1)[1] - 1  # A cell begins a pixel above its text.
    for name, x, y, _, _, text in ITEMS:
        if name in BOXED:
            draw.rectangle((x - 4, y - 2, x + 5 * PITCH + 3, y + CELL + 1), fill="black")
        for i, letter in enumerate(text(time).replace("|", " ")):
            draw.text((x + i * PITCH, y - above), letter, font=font, fill="white", stroke_width=1,
                      stroke_fill="black")
    return picture.tobytes()


def expected(name, text):
    """What the template makes of a text."""
    return text.strip().replace("|", "T" if name == "time" else ":")


def main(folder, photograph, font, frames):
    write_template(f"{folder}/template.xml", train(f"{folder}/letters", font))
    font = ImageFont.truetype(font, SIZE)
    ground = np.asarray(Image.open(photograph).convert("RGB").resize((WIDTH + 80, HEIGHT + 80)))
    with open(f"{folder}/frames", "wb") as video, open(f"{folder}/texts", "w") as texts:
        for i in range(int(frames)):
            shift = i % 80
            view = np.ascontiguousarray(ground[shift:shift + HEIGHT, shift:shift + WIDTH])
            video.write(burn(view, i / 25, font))
            print(*(expected(name, text(i / 25)) for name, *_, text in ITEMS), sep="\t", file=texts)


main(*sys.argv[1:])
