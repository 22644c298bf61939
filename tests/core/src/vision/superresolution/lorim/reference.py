"""Steps of super-resolution in NumPy, on 8-bit planes from standard input."""
import sys

import numpy as np


def write(values):
    sys.stdout.buffer.write(np.clip(values * 255 + 0.5, 0, 255).astype(np.uint8).tobytes())


def deblur(pixels, width, sigma, smoothness):
    image = pixels.reshape(-1, int(width)) / 255
    offsets = np.arange(-int(3 * sigma), int(3 * sigma) + 1)
    bell = np.exp(-(offsets[:, None] ** 2 + offsets ** 2) / (2 * sigma ** 2))
    kernel, dx, dy = np.zeros((3, *image.shape))
    kernel[np.ix_(offsets, offsets)] = bell / bell.sum()
    dx[0, :2] = dy[:2, 0] = -1, 1
    K, Dx, Dy = np.fft.fft2([kernel, dx, dy])
    blurred = np.fft.ifft2(np.fft.fft2(image) * K).real
    for ours, theirs in (image.T, blurred.T), (image, blurred):
        for k in range(int(6 * sigma + 1)):
            lines = [k, -1 - k]
            ours[lines] += np.exp(-k * k / (8 * sigma ** 2)) * (theirs[lines] - ours[lines])
    power = abs(K) ** 2 + 0.01 * smoothness * (abs(Dx) ** 2 + abs(Dy) ** 2)
    write(np.fft.ifft2(np.fft.fft2(image) * K / power).real)


def line(pixels):
    x, y = pixels.reshape(2, -1).astype(float)
    points, state, lines = np.stack([x, y, np.ones_like(x)], axis=1), 428207, []

    def draw():
        nonlocal state
        state = state * 16807 % 2 ** 32 % 2147483647
        return int(state / 2147483647 * (len(x) - 1))

    for _ in range(250):
        i, j = draw(), draw()
        while j == i:
            j = draw()
        through = np.linalg.svd(points[[i, j]])[2][-1]
        lines.append(through / np.hypot(*through[:2]))
    errors = abs(points @ np.transpose(lines)).mean(axis=0)
    a, b, c = lines[errors.argmin()]
    print(-b / a, -c / a, abs(y - x).mean() / 2 ** 0.5, errors.min())


def resample(pixels, size, smoothness, *shifts):
    """Chunks of `size` x `size` on a grid of that size, which lies in them at half scale."""
    size = int(size)
    grid, rows, values = np.arange(size), [], []
    for chunk, (dx, dy) in zip(pixels.reshape(-1, size, size), np.reshape(shifts, (-1, 2))):
        for (y, x), value in np.ndenumerate(chunk):
            X, Y = 2 * (x - dx), 2 * (y - dy)
            if 1 <= min(X, Y) and max(X, Y) <= size - 1:
                rows.append(np.outer((1 - abs(grid - Y)).clip(0), (1 - abs(grid - X)).clip(0)))
                values.append(value / 255)
    for y, x in np.ndindex(size - 2, size - 2):
        for u, v in (1, 0), (0, 1), (1, 1), (1, -1):
            row = np.zeros((size, size))
            row[[y + 1 - v, y + 1, y + 1 + v], [x + 1 - u, x + 1, x + 1 + u]] = -0.5, 1, -0.5
            rows.append(smoothness * row / np.hypot(u, v))
            values.append(0)
    write(np.linalg.lstsq(np.reshape(rows, (len(rows), -1)), values, rcond=None)[0])


globals()[sys.argv[1]](np.frombuffer(sys.stdin.buffer.read(), np.uint8), *map(float, sys.argv[2:]))
