#!/usr/bin/python3
"""Processes a facial take, from its four capture files to a C3D file.

The take is rendered first: a performer with 135 dots painted on the face speaks, blinks and touches
a cheek. So the result can be compared with the truth. Run it from a checkout:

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
from solved_rom import require, write_rom

# The test suite's synthetic performer and its C3D reader stand in for a studio.
SUPPORT = Path(__file__).resolve().parents[1] / "tests" / "support"
sys.path += [str(SUPPORT), str(SUPPORT / "capture")]
from c3d_reader import C3D

WARNINGS = 3

# For dots of 2 to 3 mm, 42 pixels apart. docs/capture-python.md says why.
SETTINGS = {
    "BlobParameters.BlackMinRadius": 3,
    "BlobParameters.BlackMaxRadius": 10,
    "BlobParameters.BlackThreshold": 0.5,
    "TrackingParameters.TPSPredictionDistance": 10,
    "TrackingParameters.OutlierRemovalThreshold2D": 2,
    "TrackingParameters.OutlierRemovalThreshold3D": 3,
    "TrackingParameters.BlobSizeDifferenceThreshold": 1,
}


def process(capture_files, rom, folder):
    """All that a user does. `rom` is a project that holds a solved range-of-motion trial."""
    project = PyFenraProcess.FenraProcess()
    require(project.import_vesk_files(capture_files))
    for name, value in SETTINGS.items():  # after the import, which brings the recorder's
        require(project.set_property(name, value))
    require(project.initialize_from_ROM(rom, 0, 0, False))
    require(project.track())
    require(project.export_c3d(folder / "take.c3d", False, True))  # no brim, with timecode
    require(project.save(folder / "take.fenra"))


def record_rom(rig, folder):
    """The face at rest, whose dots somebody would point at in the first pictures."""
    rig.write_calibration(folder / "rig.xcp")
    captures = rig.record(folder, "rom", frames=2, at_rest=True)
    write_rom(folder / "rom.fenra", captures, folder / "rig.xcp", rig.labelled_dots(), SETTINGS)
    return folder / "rom.fenra"


def write_truth(path, labels, truth):
    with open(path, "w", newline="") as file:
        table = csv.writer(file, lineterminator="\n")
        table.writerow(["frame", "label", "x", "y", "z"])
        for frame, positions in enumerate(truth, start=1):
            table.writerows([frame, label, *xyz] for label, xyz in zip(labels, positions.round(6)))


def report_error(path, labels, truth):
    c3d = C3D(path)
    exported = c3d.points[:, [c3d.labels().index(label) for label in labels]]
    errors = np.linalg.norm(exported - truth, axis=2)
    print(f"Exported {np.isfinite(errors).sum()} of {errors.size} marker positions", end=" ")
    print(f"in {len(errors)} frames")
    rms, median = np.sqrt(np.nanmean(errors**2)), np.nanmedian(errors)
    print(f"RMS error: {rms:.3f} mm, median {median:.3f} mm")


def run(folder, frames, seed=1):
    from head_rig import Rig  # Only rendering needs OpenCV, which loads slowly.

    PyVantrace.set_global_log_level(WARNINGS)  # by default, an export logs every position
    folder.mkdir(parents=True, exist_ok=True)
    print(f"Rendering {frames} frames for four cameras", flush=True)
    rig = Rig(seed)
    rom = record_rom(rig, folder)
    capture_files = rig.record(folder, "take", frames)
    labels = [f"Face:{name}" for name in rig.labelled_dots()]
    truth = np.array([rig.positions(frame) for frame in range(frames)])
    write_truth(folder / "truth.csv", labels, truth)

    process(capture_files, rom, folder)
    report_error(folder / "take.c3d", labels, truth)


if __name__ == "__main__":
    parser = argparse.ArgumentParser(description=__doc__.splitlines()[0])
    parser.add_argument("folder", type=Path, metavar="DIR", help="where the files go")
    parser.add_argument("--frames", type=int, default=60, help="length of the take (default 60)")
    parser.add_argument("--seed", type=int, default=1, help="of the performer (default 1)")
    arguments = parser.parse_args()
    if arguments.frames < 1 or arguments.seed < 0:
        parser.error("a take has at least one frame, and its seed is not negative")
    try:
        run(arguments.folder.resolve(), arguments.frames, arguments.seed)
    except OSError as error:
        sys.exit(f"capture_session.py: {error}")
