#!/usr/bin/python3
"""Trains the character model with which an OCR template reads the text burned into a video.

From a font, over textures or over pictures of your own:
    train_ocr.py letters --font LiberationMono-Bold.ttf --size 20 --cell 12x20 --outline 1
From text that you have read off some frames yourself:
    train_ocr.py letters --samples labels.txt --cell 12x20 --pitch 12.5

Each line of the labels gives a picture, the left and top edge of the first character's cell, and
the text, such as "frame7.png 16 44 51:30:12.5N"; a blank in the text skips a cell.

The model is the file named first; the template's "Recognizer" element is printed. The same
arguments and seed give the same model.
"""

import argparse
import io
import os
import pathlib
import struct
import sys
from xml.sax.saxutils import escape

os.environ.setdefault("OPENBLAS_NUM_THREADS", "1")  # its threads slow small matrices down
import numpy as np
from PIL import Image, ImageColor, ImageDraw, ImageFont

PAGE = (640, 480)
FEW = 8  # labelled samples of a character leave out most backgrounds
SAMPLES = 400  # drawn of a character, which show what varies in its cells


def positive(text):
    number = int(text)
    if number < 1:
        raise ValueError
    return number


def size(text):
    width, height = map(positive, text.split("x"))
    return width, height


def grey(picture):
    """The intensities that are read off a frame: the plain mean of red, green and blue."""
    return np.asarray(picture.convert("RGB"), dtype=np.float32).mean(axis=2)


def texture(rng):
    """A random picture with as much coarse as fine detail: harder to read text on than most."""
    layers = sum(
        np.asarray(Image.fromarray(rng.normal(0, 40, (PAGE[1] // cell + 2, PAGE[0] // cell + 2))
                                   .astype(np.float32)).resize(PAGE, Image.BICUBIC))
        for cell in (2, 8, 32, 128))
    return np.clip(rng.uniform(40, 215) + layers * rng.uniform(0.1, 0.8), 0, 255)


def coded(page, rng):
    """The page as a lossy codec and a noisy sensor leave it."""
    page = np.clip(page + rng.normal(0, rng.uniform(0, 6), page.shape), 0, 255).astype(np.uint8)
    file = io.BytesIO()
    Image.fromarray(page).save(file, "JPEG", quality=int(rng.integers(40, 95)))
    return np.asarray(Image.open(file), dtype=np.float32)


def place_in_cell(font, options):
    """Where to draw a character from its cell's corner: as in a cell that was measured on a frame,
    the characters are centred, with a pixel to spare above the highest."""
    boxes = np.array([font.getbbox(letter, stroke_width=options.outline)
                      for letter in options.characters if letter.strip()])
    left, top, right = boxes[:, 0].min(), boxes[:, 1].min(), boxes[:, 2].max()
    return (options.cell[0] - left - right) // 2, 1 - top


def samples_of_font(options, rng):
    """Pages full of random text, cut into (character, cell) pairs."""
    try:
        font = ImageFont.truetype(options.font, options.size)
    except OSError:
        sys.exit(f"{options.font}: not a font file")
    x, y = place_in_cell(font, options)
    ink = sum(ImageColor.getrgb(options.colour)[:3]) // 3
    edge = 0 if ImageColor.getcolor(options.colour, "L") > 127 else 255
    width, height = options.cell
    letters = list(options.characters)
    places = [(left, top) for top in range(4, PAGE[1] - height - 4, height + 6)
              for left in range(4, PAGE[0] - width - 4, width)]
    if not places:
        sys.exit("The cell is too large.")
    for number in range(options.pages or -(-SAMPLES * len(letters) // len(places))):
        if options.pictures:
            picture = Image.open(options.pictures[number % len(options.pictures)])
            ground = grey(picture.convert("RGB").resize(PAGE))
        else:
            ground = texture(rng)
        page = Image.fromarray(ground.astype(np.uint8))
        draw = ImageDraw.Draw(page)
        cells = []
        for left, top in places:
            letter = letters[rng.integers(len(letters))]
            draw.text((left + x, top + y), letter, font=font, fill=ink,
                      stroke_width=options.outline, stroke_fill=edge)
            cells.append((letter, left, top))
        page = coded(np.asarray(page), rng)
        for letter, left, top in cells:
            yield letter, page[top:top + height, left:left + width]


def samples_of_labels(options, rng):
    """The labelled cells, each also as noise would have left it."""
    width, height = options.cell
    folder = pathlib.Path(options.samples).parent
    for line in open(options.samples, encoding="utf-8"):
        if not line.strip():
            continue
        try:
            name, left, top, text = line.rstrip("\n").split(" ", 3)
            left, top = int(left), int(top)
        except ValueError:
            sys.exit(f"Not a picture, two numbers and a text: {line.rstrip()}")
        frame = grey(Image.open(folder / name))
        for i, letter in enumerate(text):
            x = left + int(i * options.pitch + 0.5)
            cell = frame[top:top + height, x:x + width]
            if cell.shape != (height, width):
                sys.exit(f"The text leaves the picture: {line.rstrip()}")
            if letter != " ":
                for _ in range(options.copies):
                    yield letter, cell + rng.normal(0, 4, cell.shape)


def train(cells, components):
    """The mean of a class, and the directions in which its cells vary most."""
    mean = cells.mean(axis=0)
    _, _, directions = np.linalg.svd(cells - mean, full_matrices=False)
    found = np.zeros((components, mean.size))  # some of them, when there are few cells
    found[:len(directions)] = directions[:components]
    return mean, found


def share_read(model, letters, cells, truth):
    """How much of `truth` the model reads without doubt, and how much it mistakes."""
    distances = []
    for mean, components in model:
        centred = cells - mean
        distances.append(((centred - centred @ components.T @ components) ** 2).sum(axis=1))
    order = np.argsort(distances, axis=0)
    best, second = np.take_along_axis(np.array(distances), order[:2], axis=0)
    answers = np.array(letters)[order[0]]
    sure = best < np.where(answers == "8", 0.75, 0.5) * second
    return (sure & (answers == truth)).mean(), (sure & (answers != truth)).mean()


def main():
    parser = argparse.ArgumentParser(description=__doc__,
                                     formatter_class=argparse.RawDescriptionHelpFormatter)
    parser.add_argument("model", help="the file to write")
    parser.add_argument("--cell", type=size, required=True, help="width x height in pixels")
    parser.add_argument("--components", type=positive,
                        help="for each character; the larger the cell, the more by default")
    parser.add_argument("--seed", type=int, default=1)
    source = parser.add_mutually_exclusive_group(required=True)
    source.add_argument("--font", help="a font file")
    source.add_argument("--samples", help="a file of labels")
    parser.add_argument("--size", type=positive, default=20, help="the font's, in pixels")
    parser.add_argument("--outline", type=int, default=0, help="its width in pixels")
    parser.add_argument("--colour", default="white",
                        help="of the text, such as #00FF00; dark text gets a white outline")
    parser.add_argument("--characters", default="0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ.:-+")
    parser.add_argument("--pictures", nargs="*", help="what the text lies on in the video")
    parser.add_argument("--pages", type=positive,
                        help=f"pictures of text to draw; by default for {SAMPLES} of each character")
    parser.add_argument("--pitch", type=float, help="from one labelled cell to the next")
    parser.add_argument("--copies", type=positive, default=8, help="noisy copies of a labelled cell")
    options = parser.parse_args()
    if not options.characters.strip():
        parser.error("--characters names none")
    options.pitch = options.pitch or options.cell[0]
    # Large cells show more of the ground, and more of it varies.
    options.components = options.components or min(max(options.cell[0] * options.cell[1] // 15, 16), 64)

    rng = np.random.default_rng(options.seed)
    samples = list((samples_of_font if options.font else samples_of_labels)(options, rng))
    if not samples:
        sys.exit("There are no characters to learn.")
    truth = np.array([letter for letter, _ in samples])
    cells = np.array([cell.ravel() for _, cell in samples]) / 255
    # The characters' given order, in which digits need no "Map" elements; then any others.
    letters = sorted(set(truth), key=lambda letter: (options.characters + letter).index(letter))
    width, height = options.cell

    model = [train(cells[truth == letter], options.components) for letter in letters]
    with open(options.model, "wb") as file:
        file.write(b"OCR PCA " + struct.pack("<5I", 1, len(letters), options.components, width,
                                             height))
        for part in zip(*model):
            file.write(np.array(part, dtype="<f4").tobytes())

    print(f'<Recognizer name="letter" type="pca" dataFile="{escape(options.model)}">')
    for i, letter in enumerate(letters):
        print(f'  <Map class="{i}">{escape(letter)}</Map>')
    print("</Recognizer>")
    if options.samples:
        rare = [letter for letter in letters if (truth == letter).sum() < FEW * options.copies]
        if rare:
            print("These may be misread; label more of them, over other backgrounds:", *rare,
                  file=sys.stderr)
    read, mistaken = share_read(model, letters, cells, truth)
    print(f"Of {len(cells)} samples, {read:.1%} are read and {mistaken:.2%} mistaken.",
          file=sys.stderr)


if __name__ == "__main__":
    try:
        main()
    except (OSError, ValueError) as error:
        sys.exit(f"train_ocr.py: {error}")
