"""Classifies the cells of a made-up frame in NumPy.

usage: pca_reference.py FOLDER

FOLDER gets a character `model`, and a frame in `colour` (RGB) and `grey`. Each printed line is a
case: the frame's name, the cell's left and top edge, the search radius, whether the data is
inverted, the class that stands for an 8, and the class found, or -1.
"""

import sys

import numpy as np

WIDTH, HEIGHT = 320, 240
W, H, CLASSES, COMPONENTS = 10, 14, 10, 3
OFFSETS = [(0, 0), (0, -1), (0, 1), (-1, 0), (1, 0), (-1, -1), (1, -1), (-1, 1), (1, 1),
           (0, -2), (0, 2), (-2, 0), (2, 0), (-1, -2), (1, -2), (-1, 2), (1, 2),
           (-2, -1), (2, -1), (-2, 1), (2, 1), (-2, -2), (2, -2), (-2, 2), (2, 2)]


def without_ground(mean, components, cell):
    """What an even ground, and the variation that is not the character's own, leave of a cell."""
    character = mean - mean.mean()
    character /= np.linalg.norm(character)
    varied = components - np.outer(components @ character, character)
    ground = np.vstack([np.ones(mean.size), varied]).T
    return cell - ground @ np.linalg.lstsq(ground, cell, rcond=None)[0]


def classify(means, components, grey, x, y, radius, inverted, eight):
    cells = []
    for dx, dy in OFFSETS[:(2 * radius + 1) ** 2]:
        u, v = x + dx, y + dy
        if u < 0 or v < 0 or u + W > WIDTH or v + H > HEIGHT:
            break
        cell = grey[v:v + H, u:u + W].ravel() / 255
        cells.append(1 - cell if inverted else cell)

    patterns = [without_ground(*model, model[0]) for model in zip(means, components)]
    has_trace = any(pattern @ cell >= 0.4 * pattern @ pattern for pattern in patterns for cell in cells)
    best = second = 1e8
    winner = likely = None
    for reach in range(radius + 1):
        first, end = max(0, 2 * reach - 1) ** 2, (2 * reach + 1) ** 2
        for cell in cells[first:end]:
            for i in range(CLASSES):
                centred = cell - means[i]
                residual = centred - components[i].T @ (components[i] @ centred)
                distance = residual @ residual
                if distance < best:
                    if winner != i:
                        second = best
                    best, winner, best_cell = distance, i, cell
                elif distance < second and winner != i:
                    second = distance
        is_clear = best < (0.75 if winner == eight else 0.5) * second
        rest = without_ground(means[winner], components[winner], best_cell)
        if is_clear and best < 0.2 * rest @ rest:
            return winner
        if likely is not None and likely == winner:
            return winner
        if radius == 0 or len(cells) < end:
            return winner if is_clear else -1
        likely = winner if is_clear else None
        if likely is None and not has_trace:
            return -1
    return -1


def main(folder):
    rng = np.random.default_rng(3)
    means = np.kron(rng.random((CLASSES, H // 2, W // 2)), np.ones((2, 2)))
    means[7:9] = 0.7 * means[7:9] + 0.3 * means[3]  # resemble another class
    components = np.linalg.qr(rng.normal(size=(CLASSES, H * W, COMPONENTS)))[0].transpose(0, 2, 1)
    components *= 0.9  # a model need not be orthonormal

    frame = rng.integers(0, 256, (HEIGHT, WIDTH, 3)).astype(float)
    places = [(x, y) for y in range(1, HEIGHT - H, H + 5) for x in range(1, WIDTH - W, W + 5)]
    for number, (x, y) in enumerate(places):
        first, other = rng.integers(CLASSES, size=2)
        share = rng.uniform(0, 0.5)
        cell = (1 - share) * means[first] + share * means[other]
        cell = 255 * (1 - cell if number % 4 == 3 else cell)
        frame[y:y + H, x:x + W] = cell[..., None] + (40, -40, 0) + rng.normal(0, 12, (H, W, 3))
    frame = np.clip(frame, 0, 255).astype(np.uint8)
    grey = frame.sum(axis=2, dtype=int) // 3

    with open(f"{folder}/model", "wb") as file:
        file.write(b"OCR PCA " + np.array([1, CLASSES, COMPONENTS, W, H], "<u4").tobytes())
        file.write(means.astype("<f4").tobytes() + components.astype("<f4").tobytes())
    frame.tofile(f"{folder}/colour")
    grey.astype(np.uint8).tofile(f"{folder}/grey")
    means = means.reshape(CLASSES, -1)
    for number, (x, y) in enumerate(places):
        shift = rng.integers(-3, 4, 2) * (number % 3 > 0)
        x, y = max(0, x + shift[0]), max(0, y + shift[1])
        case = x, y, number // 5 % 3, int(number % 4 == 3), 7 + number // 7 % 2
        print(("grey", "colour")[number % 2], *case, classify(means, components, grey, *case))


main(sys.argv[1])
