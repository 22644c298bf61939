#!/usr/bin/python3
"""Processes a facial take, from its four capture files to a C3D file.

The take is rendered first, so the result can be compared with the truth. Run it from a checkout:

    PYTHONPATH=build/release/python examples/capture_session.py DIR

It leaves take.c3d, take.fenra and truth.csv in DIR, beside the recordings.
"""

import argparse
import csv
import sys
from pathlib import Path

import numpy as np
import PyFenraProcess
import PyVantrace

# The test suite's synthetic performer and its C3D reader stand in for a studio.
SUPPORT = Path(__file__).resolve().parents[1] / "tests" / "support"
sys.path += [str(SUPPORT), str(SUPPORT / "capture")]
from c3d_reader import C3D
from face_rig import FACE_NAMES, Rig, face_positions, require

WARNINGS = 3
LABELS = [f"Face:{name}" for name in FACE_NAMES]


def process(capture_files, rom, folder):
    """All that a user does. `rom` is a project that holds a solved range-of-motion trial."""
    project = PyFenraProcess.FenraProcess()
    require(project.import_vesk_files(capture_files))
    require(project.detect_blobs())
    require(project.initialize_from_ROM(rom, 0, 0, False))
    require(project.track())
    require(project.export_c3d(folder / "take.c3d", False, True))  # no brim, with timecode
    require(project.save(folder / "take.fenra"))


def write_truth(path, truth):
    with open(path, "w", newline="") as file:
        table = csv.writer(file, lineterminator="\n")
        table.writerow(["frame", "label", "x", "y", "z"])
        for frame, positions in enumerate(truth, start=1):
            table.writerows([frame, label, *xyz] for label, xyz in zip(LABELS, positions.round(6)))


def report_error(path, truth):
    c3d = C3D(path)
    exported = c3d.points[:, [c3d.labels().index(label) for label in LABELS]]
    errors = np.linalg.norm(exported - truth, axis=2)
    print(f"Exported {np.isfinite(errors).sum()} of {errors.size} marker positions", end=" ")
    print(f"in {len(errors)} frames")
    print(f"RMS error: {np.sqrt(np.nanmean(errors**2)):.3f} mm")


def run(folder, frames):
    PyVantrace.set_global_log_level(WARNINGS)  # by default, an export logs every position
    folder.mkdir(parents=True, exist_ok=True)
    print(f"Rendering {frames} frames for four cameras", flush=True)
    rig = Rig()
    rom = rig.write_solved_rom(folder)
    capture_files = rig.record(folder, "take", frames)
    truth = np.array([face_positions(frame) for frame in range(frames)])
    write_truth(folder / "truth.csv", truth)

    process(capture_files, rom, folder)
    report_error(folder / "take.c3d", truth)


if __name__ == "__main__":
    parser = argparse.ArgumentParser(description=__doc__.splitlines()[0])
    parser.add_argument("folder", type=Path, metavar="DIR", help="where the files go")
    parser.add_argument("--frames", type=int, default=60, help="length of the take (default 60)")
    arguments = parser.parse_args()
    run(arguments.folder.resolve(), arguments.frames)
