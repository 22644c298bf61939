"""Films photographs draped over a hill, without any code of the SDK.

Writes into FOLDER:
    dted/      the terrain
    flight.ts  H.264 video, 640 x 360, with UAS Datalink sets whose angles are off
    truth.txt  for each frame: azimuth, elevation and roll, and then for each of nine pixels its
               x and y, and the latitude, longitude and height of the ground there

Heights are rendered as if the geoid were the ellipsoid, which lifts the scene as a whole.
"""

import argparse
import os
import struct
import subprocess
import sys

os.environ["OPENBLAS_NUM_THREADS"] = "1"
sys.dont_write_bytecode = True
sys.path.append(os.path.join(os.path.dirname(__file__), "../../examples/read_stream"))

import cv2
import numpy as np
import pyproj
from osgeo import gdal, osr
from scipy.ndimage import map_coordinates
from scipy.spatial.transform import Rotation

import add_klv

WIDTH, HEIGHT, NODE_SPACING = 640, 360, 20
HORIZONTAL_FOV = 20
FOCAL_LENGTH = WIDTH / 2 / np.tan(np.radians(HORIZONTAL_FOV / 2))
VERTICAL_FOV = np.degrees(2 * np.arctan(HEIGHT / 2 / FOCAL_LENGTH))

SOUTH, WEST, POSTS = 46, 7, 1200
CENTRE = np.array([46.5, 7.5])
METRES_PER_DEGREE = np.array([111160, 76760])
PLAIN, ALTITUDE = 400, 1450
PHOTOGRAPHS = "aero1.jpg", "baboon.jpg", "aero3.jpg", "graf1.png", "board.jpg"

TO_EARTH_CENTRED = pyproj.Transformer.from_crs(4979, 4978)
TO_GEODETIC = pyproj.Transformer.from_crs(4978, 4979)


def north_and_east(latitude, longitude):
    return ((latitude - CENTRE[0]) * METRES_PER_DEGREE[0],
            (longitude - CENTRE[1]) * METRES_PER_DEGREE[1])


def write_terrain(folder, hill):
    north, east = north_and_east(np.linspace(SOUTH + 1, SOUTH, POSTS + 1)[:, None],
                                 np.linspace(WEST, WEST + 1, POSTS + 1))
    heights = np.round(PLAIN + hill * np.exp(-(north**2 + east**2) / (2 * 350**2)))
    cell = gdal.GetDriverByName("MEM").Create("", POSTS + 1, POSTS + 1, 1, gdal.GDT_Int16)
    cell.SetGeoTransform([WEST - 0.5 / POSTS, 1 / POSTS, 0, SOUTH + 1 + 0.5 / POSTS, 0, -1 / POSTS])
    cell.SetProjection(osr.GetWellKnownGeogCSAsWKT("WGS84"))
    cell.GetRasterBand(1).WriteArray(heights)
    os.makedirs(f"{folder}/dted/E007")
    gdal.GetDriverByName("DTED").CreateCopy(f"{folder}/dted/E007/N46.dt1", cell)
    return heights


def patchwork(random):
    pictures = [cv2.imread(f"/usr/share/doc/opencv-doc/examples/data/{name}", cv2.IMREAD_GRAYSCALE)
                for name in PHOTOGRAPHS]
    return np.block([[np.rot90(pictures[random.integers(len(pictures))][-400:, :400],
                               random.integers(4)) for _ in range(9)] for _ in range(9)])


def pose_at(seconds, options):
    """The aircraft flies north at 30 m/s, and its camera sweeps the ground to the east."""
    flown = seconds - np.clip(seconds - options.hover[0], 0, options.hover[1] - options.hover[0])
    place = CENTRE + np.array([30 * (flown - options.seconds / 2), -800]) / METRES_PER_DEGREE
    azimuth = 90 + 5 * np.sin(seconds / 4) + 45 * (seconds >= options.cut)
    return (*place, ALTITUDE), np.array([azimuth, -52 + 2 * np.sin(seconds / 3), 2 * np.sin(seconds / 5)])


def ground_at(x, y, place, angles, heights):
    """The latitudes, longitudes and heights that points of the image show."""
    north_east_down_to_earth = Rotation.from_euler("ZY", [place[1], -90 - place[0]], degrees=True)
    attitude = Rotation.from_euler("ZYX", angles, degrees=True)
    rays = attitude.apply(np.c_[np.full(x.size, FOCAL_LENGTH), x.ravel() - WIDTH / 2, y.ravel() - HEIGHT / 2])
    steps = north_east_down_to_earth.apply(rays / rays[:, 2:])  # each goes down by a metre
    points = TO_EARTH_CENTRED.transform(*place) + steps * (ALTITUDE - PLAIN)
    for _ in range(5):
        latitude, longitude, height = TO_GEODETIC.transform(*points.T)
        terrain = map_coordinates(heights, [(SOUTH + 1 - latitude) * POSTS, (longitude - WEST) * POSTS], order=1)
        points += steps * (height - terrain)[:, None]
    return np.array([latitude, longitude, terrain]).reshape(3, *x.shape)


def datalink_set(microseconds, place, angles, centre):
    def unsigned(value, low, span, bits):
        return round((value - low) / span * (2**bits - 1))

    def signed(value, limit):
        return round(value / limit * (2**31 - 1))

    items = [
        (2, "Q", microseconds), (5, "H", 0), (6, "h", 0), (7, "h", 0),
        (13, "i", signed(place[0], 90)), (14, "i", signed(place[1], 180)),
        (15, "H", unsigned(place[2], -900, 19900, 16)),
        (16, "H", unsigned(HORIZONTAL_FOV, 0, 180, 16)), (17, "H", unsigned(VERTICAL_FOV, 0, 180, 16)),
        (18, "I", unsigned(angles[0] % 360, 0, 360, 32)), (19, "i", signed(angles[1], 180)),
        (20, "I", unsigned(angles[2] % 360, 0, 360, 32)),
        (23, "i", signed(centre[0], 90)), (24, "i", signed(centre[1], 180)),
        (25, "H", unsigned(centre[2], -900, 19900, 16))]
    return add_klv.framed(b"".join(struct.pack(f">BB{layout}", tag, struct.calcsize(layout), value)
                                   for tag, layout, value in items))


def multiplex(video, sets):
    """Puts each set, where there is one, before its picture."""
    sets = iter(sets)
    for start in range(0, len(video), add_klv.PACKET):
        packet = video[start:start + add_klv.PACKET]
        if (pts := add_klv.video_pts(packet)) is not None and (klv := next(sets)):
            yield add_klv.transport_packet(0xFC, klv, pts)
        yield packet


def parse_options():
    parser = argparse.ArgumentParser()
    parser.add_argument("folder")
    parser.add_argument("--seconds", type=float, default=40)
    parser.add_argument("--rate", type=int, default=30)
    parser.add_argument("--noise", type=float, default=0.5, help="degrees, on each angle of each frame")
    parser.add_argument("--bias", type=float, default=0, help="degrees, on each angle")
    parser.add_argument("--hill", type=float, default=80, help="metres")
    parser.add_argument("--unknown-height", action="store_true", help="the frame centre's is 0")
    parser.add_argument("--hover", type=float, nargs=2, default=(0, 0), help="from and to")
    parser.add_argument("--gap", type=float, nargs=2, default=(0, 0), help="without metadata")
    parser.add_argument("--cut", type=float, default=np.inf, help="when the view jumps")
    parser.add_argument("--picture", help="covers the ground, mirrored at its edges")
    return parser.parse_args()


def main(options):
    cv2.setNumThreads(1)
    gdal.UseExceptions()
    random = np.random.default_rng(1)
    heights = write_terrain(options.folder, options.hill)
    texture = cv2.imread(options.picture, cv2.IMREAD_GRAYSCALE) if options.picture else patchwork(random)
    metres_per_texel = 0.75

    # Rays are cast through the centres of coarse pixels, with one more of them on every side.
    x, y = np.meshgrid(*((np.arange(-1, side / NODE_SPACING + 1) + 0.5) * NODE_SPACING
                         for side in (WIDTH, HEIGHT)))
    inside = np.s_[NODE_SPACING:-NODE_SPACING, NODE_SPACING:-NODE_SPACING]
    path = f"{options.folder}/flight.ts"
    encoder = subprocess.Popen(
        f"ffmpeg -v error -f rawvideo -pix_fmt gray -s {WIDTH}x{HEIGHT} -r {options.rate} -i - -threads 1"
        " -pix_fmt yuv420p -c:v libx264 -preset superfast -bf 0 -crf 23".split() + [path],
        stdin=subprocess.PIPE)

    truth, sets = [], []
    for seconds in np.arange(round(options.seconds * options.rate)) / options.rate:
        place, angles = pose_at(seconds, options)
        ground = ground_at(x, y, place, angles, heights)
        north, east = north_and_east(*ground[:2])
        texels = np.float32(np.dstack([east, -north]) / metres_per_texel + np.divide(texture.shape[::-1], 2))
        texels = cv2.resize(texels, None, fx=NODE_SPACING, fy=NODE_SPACING)[inside]
        encoder.stdin.write(cv2.remap(texture, texels, None, cv2.INTER_LINEAR, borderMode=cv2.BORDER_REFLECT).tobytes())

        ties = np.array([x, y, *ground])[:, 3::7, 4::13]
        truth.append([*angles, *ties.reshape(5, 9).T.ravel()])
        received = angles + options.bias + random.normal(0, options.noise, 3)
        is_lost = options.gap[0] <= seconds < options.gap[1]
        centre = ground[:, 10, 17] * [1, 1, not options.unknown_height]
        sets.append(None if is_lost else datalink_set(round(seconds * 1e6), place, received, centre))

    encoder.stdin.close()
    assert encoder.wait() == 0
    with open(path, "rb") as file:
        video = file.read()
    with open(path, "wb") as file:
        file.writelines(multiplex(video, sets))
    np.savetxt(f"{options.folder}/truth.txt", truth, "%.9f")


main(parse_options())
