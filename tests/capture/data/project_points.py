"""Prints a camera's rotation matrix, then a point's ideal and distorted image, by OpenCV.

Arguments: fx fy cx cy, k0 k1 (per pixel), rotation vector, camera centre, point.
"""
import sys

import cv2
import numpy as np

values = np.array(sys.argv[1:], float)
fx, fy, cx, cy, k0, k1 = values[:6]
rotation_vector, centre, point = values[6:].reshape(3, 3)

rotation = cv2.Rodrigues(rotation_vector)[0]
camera = np.array([[fx, 0, cx], [0, fy, cy], [0, 0, 1]])
print(*rotation.ravel())
for lens in ([0, 0, 0, 0], [k0 * fx**2, k1 * fx**4, 0, 0]):
    image = cv2.projectPoints(point, rotation_vector, -rotation @ centre, camera, np.array(lens, float))
    print(*image[0].ravel())
