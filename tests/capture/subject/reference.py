"""Prints seeded cases with their answers by Python, NumPy and SciPy. usage: reference.py TOPIC"""
import math
import random
import sys


def show(*arrays):
    print(*(repr(float(value)) for array in arrays for value in array.ravel()))


def expressions():
    def make(depth):
        if depth == 0:
            return random.choice(["x", "y", f"{random.uniform(0.1, 9):.3f}", "25e-2"])
        a, b = make(depth - 1), make(random.randrange(depth))
        return random.choice([f"({a}+{b})", f"({a} - {b})", f"({a}*{b} - {a}/3)", f"(-{a})",
                              f"({a}/(2+sin({b})))", f"((2+cos({a}))^1.5)", f"tan({a}/1e3)"])

    for _ in range(200):
        text = make(4)
        print(eval(text.replace("^", "**"), vars(math) | {"x": 1.25, "y": -3.0}), text)


def rotations():
    import numpy as np
    from scipy.spatial.transform import Rotation

    for vector in np.random.default_rng(1).normal(0, 3, (20, 3)):
        rotation = Rotation.from_rotvec(vector)
        show(vector, rotation.as_matrix(), rotation.as_rotvec(),
             2 * Rotation.from_rotvec(rotation.as_rotvec()).as_quat())


def hull():
    import numpy as np
    from scipy.spatial import ConvexHull

    points = np.random.default_rng(2).normal(size=(50, 3))
    result = ConvexHull(points)
    show(points, np.array([len(result.vertices), result.volume]))


random.seed(3)
globals()[sys.argv[1]]()
