"""NumPy simulations of the ground points that uncertain cameras see in images of 640 x 480."""

import numpy as np
from scipy.spatial.transform import Rotation

AXES = np.array([6378137.0, 6378137.0, 6356752.314245])
CENTRE = np.array([320.0, 240.0])
SAMPLES = 40000


def north_east_down(latitude, longitude):
    """Its columns are the local axes, Earth-centred."""
    return Rotation.from_euler("ZY", [longitude, -90 - latitude], degrees=True).as_matrix()


def earth_centred(latitude, longitude, height):
    up = -north_east_down(latitude, longitude)[:, 2]
    return AXES**2 * up / np.linalg.norm(AXES * up) + height * up


def rays(pixels, horizontal, vertical, sampled):
    """Right, down and forward, for the sampled horizontal fields of view. All are in radians."""
    acute = np.arcsin(np.sin(sampled) * np.sin(vertical) / np.sin(horizontal))
    fields = np.c_[sampled, acute if vertical < np.pi / 2 else np.pi - acute]
    return np.c_[(pixels - CENTRE) / CENTRE * np.tan(fields / 2), np.ones(len(pixels))]


def spread(points):
    return points.mean(axis=0), np.cov(points.T)


def intersect(pose, covariance, pixel):
    """With the ellipsoid. The covariance is of the camera, its altitude and the pixel."""
    *location, horizontal, vertical, azimuth, elevation, roll = pose.ravel()
    local = north_east_down(*location[:2])
    mean = np.r_[earth_centred(*location), horizontal, azimuth, elevation, roll, 0, pixel.ravel()]
    states = np.random.default_rng(1).multivariate_normal(mean, covariance, SAMPLES)
    seen = rays(states[:, 8:], *np.radians([horizontal, vertical]), np.radians(states[:, 3]))
    attitudes = Rotation.from_euler("ZYX", states[:, 4:7], degrees=True)
    direction = attitudes.apply(seen[:, [2, 0, 1]]) @ local.T / AXES
    start = (states[:, :3] - np.outer(states[:, 7], local[:, 2])) / AXES
    a, b, c = (direction**2).sum(1), (direction * start).sum(1), (start**2).sum(1) - 1
    return spread((start + direction * ((-b - np.sqrt(b * b - a * c)) / a)[:, None]) * AXES)


def triangulate(poses, covariance, pixels, pixel_deviation):
    """The point nearest to all the rays."""
    random = np.random.default_rng(1)
    errors = random.multivariate_normal(np.zeros(len(covariance)), covariance, SAMPLES)
    normal, right = 0, 0
    for pose, pixel, error in zip(poses, pixels, np.split(errors, len(poses), axis=1)):
        *location, horizontal, vertical, azimuth, elevation, roll = pose
        body = Rotation.from_euler("ZYX", [azimuth, elevation, roll], degrees=True).as_matrix()
        to_camera = (north_east_down(*location[:2]) @ body)[:, [1, 2, 0]].T
        turned = Rotation.from_rotvec(Rotation.from_matrix(to_camera).as_rotvec() + error[:, 3:6])
        fields = np.radians([horizontal, vertical])
        noisy = random.normal(pixel, pixel_deviation.item(), (SAMPLES, 2))
        direction = turned.inv().apply(rays(noisy, *fields, fields[0] + error[:, 6]))
        direction /= np.linalg.norm(direction, axis=1)[:, None]
        across = np.eye(3) - direction[:, :, None] * direction[:, None, :]
        normal = normal + across
        right = right + across @ (earth_centred(*location) + error[:, :3])[:, :, None]
    return spread(np.linalg.solve(normal, right)[:, :, 0])
