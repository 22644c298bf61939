"""Cuts five walkers out of a video, and follows them with OpenCV's CSRT.

usage: follow.py VIDEO FRAMES

FRAMES gets their pictures, in planar 4:2:0. Prints for each a line with the walker's number, their
box, the middle of CSRT's box, and the seconds of processor time that it took.
"""

import itertools
import sys
import time

import cv2
import numpy as np

# The first frame, where the walker is in it, and for how many frames they walk alone.
WALKERS = [(603, (336, 501), 66), (629, (633, 288), 46), (504, (572, 287), 36),
           (245, (228, 192), 54), (425, (732, 330), 30)]


def read(video):
    source = cv2.VideoCapture(video)
    while (frame := source.read()[1]) is not None:
        yield frame


def middle(box):
    x, y, width, height = box
    return x + width / 2, y + height / 2


def soften(frame):
    return cv2.blur(cv2.cvtColor(frame, cv2.COLOR_BGR2GRAY), (5, 5))


def find(frame, scene, place):
    """The box of what differs from the empty scene nearest to the place."""
    changed = cv2.absdiff(soften(frame), soften(scene)) > 20
    mask = cv2.morphologyEx(changed.astype(np.uint8), cv2.MORPH_CLOSE, np.ones((9, 5)))
    things = cv2.connectedComponentsWithStats(mask)[2][1:]
    return min((thing[:4].tolist() for thing in things if thing[4] > 400),
               key=lambda box: np.hypot(*np.subtract(middle(box), place)))


def main(video, output):
    cv2.setNumThreads(1)
    sample = list(itertools.islice(read(video), 0, None, 16))
    scene = np.median(sample, axis=0).astype(np.uint8)
    with open(output, "wb") as pictures:
        for number, (first, place, count) in enumerate(WALKERS):
            tracker = None
            for frame in itertools.islice(read(video), first, first + count):
                box = find(frame, scene, place)
                place = middle(box)
                start = time.process_time()
                if tracker:
                    followed = tracker.update(frame)[1]
                else:
                    tracker = cv2.TrackerCSRT_create()
                    tracker.init(frame, box)
                    followed = box
                print(number, *box, *middle(followed), time.process_time() - start)
                pictures.write(cv2.cvtColor(frame, cv2.COLOR_BGR2YUV_I420).tobytes())


main(*sys.argv[1:])
