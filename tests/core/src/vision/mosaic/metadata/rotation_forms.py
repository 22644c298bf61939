"""Prints by how many radians the rotation in each document differs from a quaternion.

Usage: rotation_forms.py A B C D DOCUMENT...
"""
import sys
from xml.etree import ElementTree

from scipy.spatial.transform import Rotation


def numbers(element):
    return [float(word) for word in element.text.split()]


def rotation(form):
    if form.tag.endswith("quaternion"):
        v = numbers(form)
        return Rotation.from_quat(v + [max(0, 1 - sum(x * x for x in v)) ** 0.5])
    if form.tag.endswith("rotationMatrix3x3"):
        return Rotation.from_matrix([numbers(row) for row in form]).inv()
    return Rotation.from_euler("ZXY", [numbers(angle)[0] for angle in form], degrees=True)


a, b, c, d = map(float, sys.argv[1:5])
for path in sys.argv[5:]:
    found = rotation(ElementTree.parse(path).find(".//{*}orientation")[0])
    print((found * Rotation.from_quat([b, c, d, a]).inv()).magnitude())
