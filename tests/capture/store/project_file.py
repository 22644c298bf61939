"""A project with every table filled, as h5py writes and reads it.

usage: project_file.py write FILE MINOR_VERSION [DAMAGE]
       project_file.py check FILE        exits with 0 when FILE holds exactly that project
"""
import sys

import h5py
import numpy as np

TEXT = h5py.string_dtype("ascii")
INTS = h5py.vlen_dtype("i4")


def record(size, *members):
    names, formats, offsets = zip(*members)
    return np.dtype({"names": names, "formats": formats, "offsets": offsets, "itemsize": size})


def vector(kind, *shape):
    return np.dtype([("data", kind, shape)])


def floats(names):
    return [(name, "f4", 4 * i) for i, name in enumerate(names.split())]


ID32, ID64 = np.dtype([("value", "<u4")]), np.dtype([("value", "<u8")])
IMAGE = record(16, ("first", ID64, 0), ("second", ID32, 8))
IMAGE_AND_ID64 = record(24, ("first", IMAGE, 0), ("second", ID64, 16))
TRIPLE = record(24, ("first", ID64, 0), ("second", ID32, 8), ("third", ID64, 16))
POSE = record(96, ("R", vector("f8", 3, 3), 0), ("t", vector("f8", 3), 72))
A_POSE = (([[1, 2, 3], [4, 5, 6], [7, 8, 9]],), ([10, 11, 12],))
METRICS = record(16, *floats(
    "m_AspectRatioConsistency m_DistanceFromRest m_Ellipseness m_ReconstructionQuality"))
FRAME, SENSOR, POINT, STRUCTURE = (1234567,), (2,), (2**40,), (1000,)

# name: (first minor version, key type, keys, row type, rows)
TABLES = {
    "Frames": (0, ID64, [(7,), FRAME], None, None),
    "Points": (0, ID64, [POINT], ID32, [(3,)]),
    "CameraIntrinsics": (0, ID32, [SENSOR], record(
        56, ("FocalLength", "f8", 0), ("PrincipalPoint", vector("f8", 2), 8),
        ("RadialCentre", vector("f8", 2), 24), ("RadialParams", vector("f8", 2), 40)),
        [(900, ([1, 2],), ([3, 4],), ([5, 6],))]),
    "CaddyStructures": (0, ID32, [SENSOR], ID32, [STRUCTURE]),
    "SensorOrientations": (0, ID32, [SENSOR], "f8", [90.5]),
    "HeadBarPoints": (0, ID64, [POINT], vector("f8", 3), [([1, 2, 3],)]),
    "PointProperties": (0, ID64, [POINT], record(
        48, ("Color", ("f8", 3), 0), ("BannedSensors", ("u4", 4), 24), ("Score", "f8", 40)),
        [([1, 0.5, 0], [0, 1, 0, 0], 0.25)]),
    "CameraExtrinsics": (0, record(24, ("first", IMAGE, 0), ("second", ID32, 16)),
                         [((FRAME, SENSOR), STRUCTURE)], POSE, [A_POSE]),
    "TransformData": (0, record(16, ("first", ID32, 0), ("second", ID64, 8)), [((4,), FRAME)],
                      POSE, [A_POSE]),
    "MotionGroupTransforms": (0, record(8, ("first", ID32, 0), ("second", ID32, 4)),
                              [(STRUCTURE, (3,))], ID32, [(4,)]),
    "Points3D": (0, TRIPLE, [(FRAME, STRUCTURE, POINT)], record(
        64, ("Point", vector("f8", 3), 0), ("Type", "i4", 24), ("TimelyMetrics", METRICS, 28)),
        [(([1, 2, 3],), 2, (4, 5, 6, 7))]),
    "Sensors": (0, ID32, [SENSOR], record(
        24, ("Name", TEXT, 0), ("AspectRatio", "f8", 8), ("Width", "u4", 16), ("Height", "u4", 20)),
        [(b"left", 1.5, 1280, 720)]),
    "MotionGroups": (0, ID32, [(3,)], record(16, ("Name", TEXT, 0), ("Type", "i4", 8)),
                     [(b"Face", 1)]),
    "Transforms": (0, ID32, [(4,)], record(
        16, ("Name", TEXT, 0), ("Animated", "i4", 8), ("Parent", "i4", 12)), [(b"Head", 1, 9)]),
    "Structures": (0, ID32, [STRUCTURE], TEXT, [b"Global"]),
    "ImageFileSpecs": (0, ID32, [SENSOR], record(
        16, ("FileSpec", TEXT, 0), ("MultiFile", "i4", 8), ("StartFrame", "i4", 12)),
        [(b"take.vesk", 1, 10)]),
    "ImageSequenceDrops": (0, ID32, [(1,), SENSOR], INTS, [[], [1, 3, 5]]),
    "Sequences": (0, ID32, [(0,)], INTS, [[1234567, 7, -1]]),
    "TargetTrackKeys": (3, TRIPLE, [(POINT, SENSOR, FRAME)], record(
        32, ("Search", vector("i4", 4), 0), ("Patch", vector("i4", 4), 16)),
        [(([1, 2, 3, 4],), ([5, 6, 7, 8],))]),
    "TargetTrackScores": (3, TRIPLE, [(POINT, SENSOR, FRAME)], "f8", [0.75]),
    "PointLabels": (8, ID64, [(7,), (3,), (9,)], TEXT, [b"B", b"A", b"C"]),
    "Sticks": (9, ID32, [(6,)], record(
        48, ("PointA", ID64, 0), ("PointB", ID64, 8), ("Color", vector("f8", 4), 16)),
        [(POINT, (3,), ([1, 2, 3, 4],))]),
    "StabilizationTransforms": (15, ID32, [STRUCTURE], ID32, [(4,)]),
    "TrackData": (0, IMAGE_AND_ID64, [((FRAME, SENSOR), POINT)], ID64, [(5,)]),
}

TIMECODE = record(
    48, ("TickFrequencyOrLtcFrequencyCode", "i4", 0), ("FramePeriodInTicksOrLtcMultipler", "i4", 4),
    ("StartCaptureFrameNumber", "u4", 8), ("JamsyncTimecodeHours", "u1", 12),
    ("JamsyncTimecodeMinutes", "u1", 13), ("JamsyncTimecodeSeconds", "u1", 14),
    ("JamsyncTimecodeFrames", "u1", 15), ("BurnInFrame0", "i4", 16), ("TimecodeStandard", "i4", 20),
    ("SystemFrameRate", "i4", 24), ("IsJamSynced", "i4", 28), ("LtcRateProperty", TEXT, 32),
    ("SystemFrameRateProperty", TEXT, 40))
ORIGIN = ("HowWasItGenerated", "i4", 76)
BLOB_V1 = record(80, *floats("x y width height termX termY termXY"), ORIGIN)
BLOB_V2 = record(80, *floats("x y width height angle termX termY termXY"),
                 ("tor_blobness", "f8", 32), ("tor_bwthresh", "u4", 40),
                 ("tor_radii_idx", vector("i4", 3), 44), ("tor_pos_nms", vector("f8", 2), 56),
                 ("tor_pixel_count", "u4", 72), ORIGIN)
BLOB_V3 = record(28, *floats("x y width height angle score"), ("DetectionColor", "u1", 24),
                 ("DetectionMethod", "u1", 25), ("LocalizationStatus", "u1", 26))


def array(kind, rows):
    values = np.zeros(len(rows), kind)
    for i, row in enumerate(rows):
        values[i] = np.array(row, "i4") if kind is INTS else row
    return values


def detections(minor):
    keys = array(IMAGE_AND_ID64, [((FRAME, SENSOR), (5,))])
    if minor < 6:
        blobs = array(BLOB_V1, [(1, 2, 3, 4, 2, 1, 0.5, 4)])
        blobs.view("f8")[4] = 0.75  # the score has no name
        return {"Detections/key": keys, "Detections/data": blobs}
    blobs = array(BLOB_V3, [(1, 2, 6, 8, 0.5, 0.75, 1, 2, 1)])
    if minor < 12:
        blobs = array(BLOB_V2, [(1, 2, 6, 8, 0.5, 0, 0, 0, 0.75, 0, ([0] * 3,), ([0] * 2,), 0, 4)])
    return {"Temporal/Frames": array(ID64, TABLES["Frames"][2]),
            "Temporal/Frame_000007/Detections/key": keys[:0],
            "Temporal/Frame_000007/Detections/data": blobs[:0],
            "Temporal/Frame_1234567/Detections/key": keys,
            "Temporal/Frame_1234567/Detections/data": blobs}


def datasets(minor):
    found = detections(minor)
    for name, (since, key_type, keys, row_type, rows) in TABLES.items():
        if minor >= since:
            found[f"{name}/key"] = array(key_type, keys)
            if rows:
                found[f"{name}/data"] = array(row_type, rows)
    found["Properties"] = array(record(16, ("first", TEXT, 0), ("second", TEXT, 8)),
                                [(b"Radius", b"8")])
    if minor >= 4:
        found["HeadBarSVG"] = array(TEXT, [b"<svg/>"])
    if minor >= 5:
        found["TimecodeData"] = array(TIMECODE, [(1, 2, 3, 4, 5, 6, 7, 8, 3, 9, 1, b"30", b"60")])
    return found


def attributes(minor):
    return {"Global": {"Version.Major": 0, "Version.Minor": minor, "WrittenBy": "a test"},
            "Misc": {"ActiveRange.StartIndex": -1, "ActiveRange.EndIndex": 2,
                     "ViewRange.StartIndex": 3, "ViewRange.EndIndex": 4}}


def write(file, minor, damage=None):
    contents = datasets(int(minor))
    contents |= {"short": {"TrackData/data": array(ID64, [])},
                 "rank": {"TrackData/data": np.zeros((1, 1), ID64)},
                 "type": {"TrackData/data": array(TEXT, [b"five"])},
                 "repeat": {"PointLabels/data": array(TEXT, [b"B", b"B", b"C"])},
                 "round": {"Detections/data": array(BLOB_V1, [(1, 2, 3, 3, 2, 2, 0, 3)])},
                 }.get(damage, {})
    for path, values in contents.items():
        file.create_dataset(path, data=values, dtype=values.dtype)
    for group, values in attributes(int(minor)).items():
        for name, value in values.items():
            file.require_group(group).attrs.create(
                name, [value], dtype=TEXT if isinstance(value, str) else "i4")
    if damage == "huge":
        del file["TrackData/key"]
        file.create_dataset("TrackData/key", (2**40,), IMAGE_AND_ID64, chunks=(16,))
    elif damage == "link":
        with h5py.File(file.filename + ".other", "w") as other:
            file.copy("Sticks", other)
        del file["Sticks"]
        file["Sticks"] = h5py.ExternalLink(file.filename + ".other", "Sticks")
    elif damage == "external":
        del file["Frames/key"]
        file.create_dataset("Frames/key", (2,), ID64, external=[(__file__, 0, 16)])
    elif damage == "shared":
        del file["Temporal"]
        file["Temporal/Frames"] = array(ID64, [(i,) for i in range(50)])
        for name, kind in ("key", IMAGE_AND_ID64), ("data", BLOB_V3):
            file.create_dataset(f"Shared/Detections/{name}", (10000,), kind)
        for i in range(50):
            file[f"Temporal/Frame_{i:06}"] = file["Shared"]
    elif damage and damage.startswith("/"):
        del file[damage]


def check(file):
    expected = datasets(15)
    found = {}
    file.visititems(lambda path, item: found.update({path: item}))
    assert {path for path in found if isinstance(found[path], h5py.Dataset)} == set(expected)
    for path, values in expected.items():
        dataset = found[path]
        assert dataset.dtype == values.dtype and dataset.chunks is None, (path, dataset.dtype)
        assert repr(dataset[:].tolist()) == repr(values.tolist()), (path, dataset[:])
        if not values.dtype.hasobject and len(values):  # the padding too
            stored = np.fromfile(file.filename, "u1", values.nbytes, offset=dataset.id.get_offset())
            assert stored.tobytes() == values.view("u1").tobytes(), path
    for group, values in attributes(15).items():
        assert {name: list(value) for name, value in file[group].attrs.items()} == \
            {name: [value] for name, value in values.items()}


command, path, *arguments = sys.argv[1:]
version = "latest" if "latest" in arguments else "earliest"
with h5py.File(path, "w" if command == "write" else "r", libver=version) as opened:
    globals()[command](opened, *arguments)
