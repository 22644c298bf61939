"""Burns numbers without an outline into a photograph, and codes it strongly.

usage: burn_numbers.py FOLDER PHOTOGRAPH FONT

FOLDER gets `frames`, raw RGB of 320 x 240; `template.xml`, whose items have cells for each line of
text; and `texts`, what those show, one after another.
"""

import io
import pathlib
import subprocess
import sys

import numpy as np
from PIL import Image, ImageDraw, ImageFont

FRAMES, LINES, LENGTH = 12, 14, 6
WIDTH, HEIGHT, PITCH, CELL, SIZE = 320, 240, 8, 12, 14
TRAINER = pathlib.Path(__file__).parents[5] / "examples" / "train_ocr.py"


def main(folder, photograph, font):
    recognizer = subprocess.run(
        [sys.executable, TRAINER, f"{folder}/letters", "--font", font, "--size", str(SIZE),
         "--cell", f"{PITCH}x{CELL}", "--characters", "0123456789.-"],
        stdout=subprocess.PIPE, stderr=subprocess.DEVNULL, check=True, text=True).stdout
    rows = [8 + i * (CELL + 4) for i in range(LINES)]
    items = "".join(
        f'<Item name="{i}" xOrigin="16" yOrigin="{y}" pitch="{PITCH}"><Subitem>' +
        "".join(f'<Character recognizer="letter" position="{k}"/>' for k in range(LENGTH)) +
        "</Subitem></Item>" for i, y in enumerate(rows))
    pathlib.Path(folder, "template.xml").write_text(f"<OCR>{recognizer}{items}</OCR>")

    font = ImageFont.truetype(font, SIZE)
    top = min(font.getbbox(digit)[1] for digit in "0123456789") - 1  # a pixel above the text
    ground = Image.open(photograph).convert("RGB")
    rng = np.random.default_rng(1)
    with open(f"{folder}/frames", "wb") as video, open(f"{folder}/texts", "w") as texts:
        for i in range(FRAMES):
            x, y = (int(rng.integers(length)) for length in (ground.width - WIDTH, ground.height - HEIGHT))
            picture = ground.crop((x, y, x + WIDTH, y + HEIGHT))
            for line, row in enumerate(rows):
                number = rng.integers(100000, 1000000)
                text = str(number) if line % 4 < 2 else f"{-number / 1000:.1f}"
                for k, letter in enumerate(text):
                    ImageDraw.Draw(picture).text((16 + k * PITCH, row - top), letter, font=font)
                print(text, file=texts)
            file = io.BytesIO()
            picture.save(file, "JPEG", quality=50)
            video.write(Image.open(file).tobytes())


main(*sys.argv[1:])
