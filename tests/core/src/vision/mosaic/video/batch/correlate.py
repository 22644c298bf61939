"""Fits a homography from a mosaic to a photograph with OpenCV, and prints their correlation and the
share of the photograph that the mosaic covers.

usage: correlate.py MOSAIC PHOTOGRAPH
"""

import sys

import cv2
import numpy as np

mosaic, photograph = (cv2.imread(path) for path in sys.argv[1:])
detector = cv2.ORB_create(3000)
(points, descriptors), (targets, target_descriptors) = (
    detector.detectAndCompute(image, None) for image in (mosaic, photograph))
matches = cv2.BFMatcher(cv2.NORM_HAMMING, crossCheck=True).match(descriptors, target_descriptors)
H, _ = cv2.findHomography(np.float32([points[match.queryIdx].pt for match in matches]),
                          np.float32([targets[match.trainIdx].pt for match in matches]), cv2.RANSAC)

warped = cv2.warpPerspective(mosaic, H, photograph.shape[1::-1])
covered = cv2.erode(np.uint8(warped.any(axis=2)), np.ones((3, 3))) > 0
print(np.corrcoef(warped[covered].ravel(), photograph[covered].ravel())[0, 1], covered.mean())
