"""Independent answers for the numeric tests. Matrices travel as lines of "rows cols entries..."."""

import os
import runpy
import sys

os.environ["OPENBLAS_NUM_THREADS"] = "1"

import numpy as np


def svd(M):
    return np.linalg.svd(M, compute_uv=False), np.linalg.pinv(M, 1e-12)


def eigenvalues(A):
    return (np.linalg.eigvalsh(A),)


def pseudo_inverses(*matrices):
    return [np.linalg.pinv(A, 1e-12, hermitian=True) for A in matrices]


def lsqr(A, b, settings):
    from scipy.sparse import linalg

    damping, tolerance, limit = settings.ravel()
    x, code, count, _, residual, _, condition, *_ = linalg.lsqr(
        A, b.ravel(), damping, tolerance, tolerance, conlim=0, iter_lim=int(limit)
    )
    return x, [code, count, residual, condition, np.linalg.norm(x)]


def rotation_and_fit(omega, source, target):
    from scipy.spatial.transform import Rotation

    fit, _ = Rotation.align_vectors(target - target.mean(0), source - source.mean(0))
    return Rotation.from_rotvec(omega.ravel()).as_matrix(), fit.as_matrix()


def correct_matches(F, first, second):
    import cv2

    return [points[0] for points in cv2.correctMatches(F, first[None], second[None])]


def fundamental_matrices(first, second):
    import cv2

    method = cv2.FM_7POINT if len(first) == 7 else cv2.FM_8POINT
    return cv2.findFundamentalMat(first, second, method)[0].reshape(-1, 3, 3)


def essential_matrices(first, second, K):
    import cv2

    return cv2.findEssentialMat(first, second, K)[0].reshape(-1, 3, 3)


def three_point_poses(ideal, world):
    import cv2

    _, turns, shifts = cv2.solveP3P(world, ideal, np.eye(3), None, cv2.SOLVEPNP_P3P)
    return [np.hstack([cv2.Rodrigues(r)[0], t]) for r, t in zip(turns, shifts)]


def camera_factors(P):
    from scipy.linalg import rq

    K, R = rq(P[:, :3])
    signs = np.sign(np.diag(K))
    return K * signs / abs(K[2, 2]), signs[:, None] * R, -np.linalg.solve(P[:, :3], P[:, 3])


def rotations(twists):
    from scipy.spatial.transform import Rotation

    turns = Rotation.from_rotvec(twists)
    return turns.as_matrix().reshape(-1, 9), turns.as_quat()


def factors_and_solution(A, b):
    return np.linalg.cholesky(A.T @ A).T, np.linalg.qr(A, "r"), np.linalg.lstsq(A, b, None)[0]


def hulls_and_overlaps(*clouds):
    """For each two clouds of points, the areas of their hulls and of what those share, by GEOS."""
    from shapely.geometry import MultiPoint

    hulls = [MultiPoint(cloud.tolist()).convex_hull for cloud in clouds]
    return ([[a.area, b.area, a.intersection(b).area] for a, b in zip(hulls[::2], hulls[1::2])],)


def nearest_point(seen, weights, *cameras):
    from scipy.optimize import least_squares

    def residuals(point):
        images = np.array(cameras) @ np.append(point, 1)
        return (weights * (images[:, :2] / images[:, 2:] - seen)).ravel()

    fit = least_squares(residuals, np.zeros(3), ftol=1e-15, xtol=1e-15, gtol=1e-15)
    return fit.x, [np.sqrt(np.mean(fit.fun**2))]


def correlations(patch, image):
    windows = np.lib.stride_tricks.sliding_window_view(image, patch.shape)
    return ([[np.corrcoef(w.ravel(), patch.ravel())[0, 1] for w in row] for row in windows],)


def convolutions(image, kernel):
    from scipy.signal import convolve2d

    return convolve2d(image, kernel.T, "valid"), convolve2d(image, kernel, "valid")


def least_cost(settings, poses, points, seen):
    """Adjusts a rig whose every camera sees every point. Consecutive cameras form a rigid block."""
    from scipy.optimize import least_squares
    from scipy.spatial.transform import Rotation

    focal, k1, fixed, per_block = settings.ravel()
    fixed, per_block = int(fixed), int(per_block)
    n_motions = 6 * len(poses) // per_block
    seen = seen.reshape(len(points), len(poses), 2)
    correction = 1 + k1 * (seen**2).sum(2, keepdims=True)

    def residuals(x):
        motions = x[:n_motions].reshape(-1, 6)
        world = np.vstack([points[:fixed], x[n_motions:].reshape(-1, 3)])
        views = []
        for camera, pose in enumerate(poses):
            motion = motions[camera // per_block]
            moved = Rotation.from_rotvec(motion[:3]).apply(world) + motion[3:]
            local = Rotation.from_quat(pose[:4]).inv().apply(moved - pose[4:])
            views.append(focal * local[:, :2] / local[:, 2:])
        return (np.stack(views, 1) / correction - seen).ravel()

    start = np.concatenate([np.zeros(n_motions), points[fixed:].ravel()])
    return ([2 * least_squares(residuals, start, method="lm", ftol=1e-12, xtol=1e-12).cost],)


def thin_plate_spline(sources, destinations, queries):
    from scipy.interpolate import RBFInterpolator

    return (RBFInterpolator(sources, destinations, kernel="thin_plate_spline")(queries),)


def least_assignment_costs(*matrices):
    from scipy.optimize import linear_sum_assignment

    return ([costs[linear_sum_assignment(costs)].sum() for costs in matrices],)


def main():
    lines = [np.array(line.split(), float) for line in sys.stdin]
    arguments = [line[2:].reshape(int(line[0]), int(line[1])) for line in lines]
    script, _, name = sys.argv[1].rpartition(":")
    for result in (runpy.run_path(script) if script else globals())[name](*arguments):
        matrix = np.reshape(result, (len(result), -1))
        print(*matrix.shape, *map(repr, matrix.ravel().tolist()))


main()
