"""Burns twelve texts of a hundred characters in all into frames that pan over a photograph.

usage: burn.py FOLDER PHOTOGRAPH FONT FRAMES

FOLDER gets `frames`, grey and of 640 x 480; `texts`, with a line for each text; `model`, which
knows their characters; and `template.xml`, which reads them with it.
"""

import io
import pathlib
import subprocess
import sys

import numpy as np
from PIL import Image, ImageDraw, ImageFont

WIDTH, HEIGHT = 640, 480
CELL_WIDTH, CELL_HEIGHT = 12, 20
LENGTHS = [11, 8, 10, 11, 7, 6, 6, 7, 8, 9, 10, 7]
ALPHABET = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ"
TRAINER = pathlib.Path(__file__).parents[2] / "examples" / "train_ocr.py"


def main(folder, photograph, font, frames):
    recognizer = subprocess.run(
        [TRAINER, f"{folder}/model", "--font", font, "--size", str(CELL_HEIGHT), "--outline", "1",
         "--cell", f"{CELL_WIDTH}x{CELL_HEIGHT}", "--characters", ALPHABET],
        stdout=subprocess.PIPE, stderr=subprocess.DEVNULL, check=True, text=True).stdout
    places = [(20 + 420 * (i % 2), 20 + 36 * (i // 2)) for i in range(len(LENGTHS))]
    with open(f"{folder}/template.xml", "w") as file:
        print("<OCRTemplate>", recognizer, file=file)
        for (x, y), length in zip(places, LENGTHS):
            cells = "".join(f'<Character recognizer="letter" position="{i}"/>'
                            for i in range(length))
            print(f'<Item name="{x} {y}" xOrigin="{x}" yOrigin="{y}" pitch="{CELL_WIDTH}">'
                  f"<Subitem>{cells}</Subitem></Item>", file=file)
        print("</OCRTemplate>", file=file)

    rng = np.random.default_rng(1)
    font = ImageFont.truetype(font, CELL_HEIGHT)
    above = font.getbbox("0", stroke_width=1)[1] - 1  # A cell begins a pixel above its text.
    ground = Image.open(photograph).convert("L").resize((WIDTH + 80, HEIGHT + 80))
    with open(f"{folder}/frames", "wb") as video, open(f"{folder}/texts", "w") as texts:
        for i in range(int(frames)):
            frame = ground.crop((8 * i, 8 * i, 8 * i + WIDTH, 8 * i + HEIGHT))
            draw = ImageDraw.Draw(frame)
            for number, ((x, y), length) in enumerate(zip(places, LENGTHS)):
                text = "".join(rng.choice(list(ALPHABET), length))
                print(text, file=texts)
                if number % 4 < 2:  # half of the texts lie on a box
                    draw.rectangle((x - 6, y - 4, x + length * CELL_WIDTH + 5, y + CELL_HEIGHT + 3),
                                   fill=0)
                for k, letter in enumerate(text):
                    draw.text((x + k * CELL_WIDTH, y - above), letter, font=font, fill=255, stroke_width=1,
                              stroke_fill=0)
            coded = io.BytesIO()
            frame.save(coded, "JPEG", quality=75)
            video.write(Image.open(coded).tobytes())


main(*sys.argv[1:])
