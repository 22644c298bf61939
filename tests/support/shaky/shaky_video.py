"""Makes and measures shaky video, as raw YUV 4:2:0 frames of 1280 x 720.

    make PHOTOGRAPH FRAMES PAN OUT   a view that moves PAN pixels a frame, and shakes
    jitter FILE                      how much the motion changes between frames, in pixels (RMS)
"""

import sys

import cv2
import numpy as np

WIDTH, HEIGHT = 1280, 720


def make(photograph, frames, pan, out):
    scene = cv2.resize(cv2.imread(photograph), (1920, 1280), interpolation=cv2.INTER_CUBIC)
    random = np.random.default_rng(1)
    with open(out, "wb") as file:
        for number in range(int(frames)):
            view = cv2.getRotationMatrix2D((WIDTH / 2, HEIGHT / 2), random.uniform(-0.3, 0.3), 1)
            view[:, 2] += random.uniform(-8, 8, 2) + (100 + number * float(pan), 280)
            flags = cv2.INTER_LINEAR | cv2.WARP_INVERSE_MAP
            frame = cv2.warpAffine(scene, view, (WIDTH, HEIGHT), flags=flags)
            file.write(cv2.cvtColor(frame, cv2.COLOR_BGR2YUV_I420).tobytes())


def jitter(path):
    luma = np.fromfile(path, np.uint8).reshape(-1, HEIGHT * 3 // 2, WIDTH)[:, :HEIGHT]
    middles = luma[:, 232:488, 512:768].astype(np.float32)
    window = cv2.createHanningWindow((256, 256), cv2.CV_32F)
    middles = (middles - middles.mean(axis=(1, 2), keepdims=True)) * window
    steps = np.array([cv2.phaseCorrelate(a, b)[0] for a, b in zip(middles, middles[1:])])
    print(np.sqrt((np.diff(steps, axis=0) ** 2).sum(axis=1).mean()))


if __name__ == "__main__":
    cv2.setNumThreads(1)
    {"make": make, "jitter": jitter}[sys.argv[1]](*sys.argv[2:])
