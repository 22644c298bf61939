"""Judges the C3D files of C3DTest.cpp: check_c3d.py FILE CHECK [ARGUMENT...]

Exits with 0 when the file passes the check, which is one of the functions below.
"""

import sys
from pathlib import Path

import numpy as np
from numpy.testing import assert_allclose

sys.path.append(str(Path(__file__).resolve().parents[2] / "support"))
from c3d_reader import C3D

FRAMES, POINTS = 20, 300


def trial(c3d, processor, scale):
    """The whole trial, stored for that processor and in units of `scale`, or as floats if < 0."""
    scale = np.float32(scale)
    assert (c3d.processor, c3d.scale) == (int(processor), scale)
    assert (c3d.first_frame, c3d.last_frame, c3d.rate) == (1, FRAMES, 60)
    assert c3d.labels() == ["Face:p"] * POINTS + ["JawForce", "JawMoment"]

    frame, point = np.mgrid[:FRAMES, : POINTS + 2]
    positions = np.stack([point * 10.01, frame - 7.3, np.full(frame.shape, -3200)], axis=-1)
    positions[((frame + point) % 7 == 0) | (point >= POINTS)] = np.nan
    assert_allclose(c3d.points, positions, rtol=1e-7, atol=max(scale, 0))
    assert 0.19 < c3d.residuals[0, 1] <= 0.25
    assert c3d.analog[6:8].tolist() == [[1, 2, 3, 4, 5, 6, -3], [0] * 6 + [500]]

    parameters = c3d.parameters
    assert parameters["EVENT:TIMES"] == [[2, 5.5]] * 255
    assert parameters["EVENT:CONTEXTS"][:2] == ["Left", ""]
    assert parameters["TIMECODE:TIMECODES"] == [[1, 2, 3, 4]]
    assert parameters["POINT:TYPE_GROUPS"] == [["FORCES", "FORCE"], ["MOMENTS", "MOMENT"]]


def ordered(c3d):
    """The points with the most frames come first, and those that do not overlap are joined."""
    assert c3d.labels()[:-2] == ["early", "late", "*2"]
    assert c3d.points[9, 2, 0] > 20 and c3d.points[12, 2, 0] == 0
    assert c3d.residuals[18, 2] == -1


def empty(c3d):
    assert c3d.scale == 1


if __name__ == "__main__":
    path, check, *arguments = sys.argv[1:]
    globals()[check](C3D(path), *arguments)
