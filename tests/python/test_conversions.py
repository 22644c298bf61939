"""PyFenraExport's functions, against SciPy."""

import unittest

import numpy as np
import PyFenraExport as export
from numpy.testing import assert_allclose
from scipy.optimize import brentq
from scipy.spatial.transform import Rotation

IDENTITY = np.eye(3).tolist()


class Rotations(unittest.TestCase):
    def test_agree_with_scipy(self):
        for rotation in Rotation.random(200, random_state=1):
            quaternion, matrix = rotation.as_quat(), rotation.as_matrix()
            assert_allclose(export.quaternion_to_matrix(quaternion), matrix, atol=1e-14)
            angles = export.quaternion_to_euler_static_xyz(3 * quaternion)
            assert_allclose(angles, rotation.as_euler("xyz"), atol=1e-12)

            quaternion *= np.sign(quaternion[np.abs(quaternion).argmax()])
            for form in (matrix, matrix.tolist(), np.column_stack([matrix, [1, 2, 3]])):
                assert_allclose(export.matrix_to_quaternion(form), quaternion, atol=1e-14)

    def test_gimbal_lock_folds_z_into_x(self):
        rotation = Rotation.from_euler("xyz", [0.5, np.pi / 2, 0.2])
        angles = export.quaternion_to_euler_static_xyz(rotation.as_quat())
        assert_allclose(angles, [0.3, np.pi / 2, 0], atol=1e-7)

    def test_exact_cases(self):
        self.assertEqual(export.quaternion_to_euler_static_xyz((0, 0, 0, 0)), [0, 0, 0])
        self.assertEqual(export.quaternion_to_matrix((0, 0, 0, 2, 9)), (4 * np.eye(3)).tolist())
        self.assertEqual(export.matrix_to_quaternion(IDENTITY), [0, 0, 0, 1])
        self.assertEqual(export.matrix_to_quaternion(np.diag([1, -1, -1])), [1, 0, 0, 0])

    def test_a_matrix_may_be_scaled_but_must_rotate(self):
        quaternion = np.array([1, -2, 3, 4])
        matrix = np.array(export.quaternion_to_matrix(quaternion))
        assert_allclose(export.matrix_to_quaternion(matrix), quaternion, atol=1e-12)
        for other in (matrix @ np.diag([1, 1, -1]), matrix @ np.diag([1, 1, 2]), 0 * matrix,
                      np.nan * matrix):  # fmt: skip
            with self.assertRaisesRegex(RuntimeError, "no rotation"):
                export.matrix_to_quaternion(other)

    def test_bad_input_raises(self):
        for vector in ([], 7, None, "abcd", [0, 0, 1], [0, 0, 0, "1"], np.zeros((4, 4))):
            with self.subTest(vector), self.assertRaisesRegex(RuntimeError, "object to vector."):
                export.quaternion_to_matrix(vector)
        ragged, text = IDENTITY[:2] + [[1, 0]], IDENTITY[:2] + [[0, 0, "1"]]
        for matrix in (7, [], [1, 2, 3], IDENTITY[:1], ragged, text, np.eye(2), np.ones(9)):
            with self.subTest(matrix), self.assertRaisesRegex(RuntimeError, "object to matrix."):
                export.matrix_to_quaternion(matrix)


class Lens(unittest.TestCase):
    def test_agrees_with_the_polynomial_and_its_root(self):
        k0, k1, *centre = lens = (2e-7, 3e-13, 640, 360)
        corrected = lambda r: r * (1 + k0 * r**2 + k1 * r**4)
        for point in np.random.default_rng(1).uniform(0, 1280, (50, 2)):
            offset = point - centre
            radius = np.linalg.norm(offset)
            root = brentq(lambda r: corrected(r) - radius, 0, radius)
            for function, expected in ((export.pandrel_radial_correct, corrected(radius)),
                                       (export.pandrel_radial_distort, root)):  # fmt: skip
                for form in (lens, (lens[:2], lens[2:]), np.reshape(lens, (2, 2))):
                    found = function(form, point)
                    assert_allclose(found, centre + offset * expected / radius, 0, 1e-5)

    def test_what_the_lens_cannot_show_is_nan(self):
        lens = (-3.7e-7, 0, 640, 360)  # Shows nothing beyond 633 pixels from the centre.
        found = [export.pandrel_radial_distort(lens, (640 + x, 360)) for x in (-630, 635, 5000)]
        assert_allclose(export.pandrel_radial_correct(lens, found[0]), (10, 360), atol=1e-4)
        self.assertTrue(np.isnan(found[1:]).all())

    def test_short_input_raises(self):
        for function in (export.pandrel_radial_correct, export.pandrel_radial_distort):
            for lens in ((0, 0, 1), (0, 1), ((0, 0), (1,)), 7):
                self.assertRaises(RuntimeError, function, lens, (1, 2))
            self.assertRaises(RuntimeError, function, (0, 0, 1, 1), (1,))


if __name__ == "__main__":
    unittest.main()
