"""Writes trained scikit-learn models in the texts that the detectors read."""

import numpy as np


def joined(values, separator, digits=9):
    return separator.join(f"{value:.{digits}g}" for value in values)


def forest_text(forest):
    """The forest must have been trained on whole numbers."""
    lines = [f"trees,{len(forest.estimators_)}", f"classes,{forest.n_classes_}",
             f"features,{forest.n_features_in_}"]
    for estimator in forest.estimators_:
        tree = estimator.tree_
        is_leaf = tree.children_left < 0
        # scikit-learn sends a value that equals the threshold left, and the detector sends it
        # right. Halfway between whole numbers the two agree.
        thresholds = np.where(is_leaf, -2, np.floor(tree.threshold) + 0.5)
        weights = tree.value[:, 0, :].T * is_leaf
        for row in (tree.children_left, tree.children_right, tree.feature, thresholds, *weights):
            lines.append(joined(row, ","))
    return "\n".join(lines) + "\n"


def localizer_text(side, pca, regression):
    """`regression` maps the components to X, Y, width, height and angle."""
    lines = ["EllipseLocalizer", f"  PatchSize: {side}", "  PCAModel",
             f"    NumComponents: {pca.n_components_}", "    Mean: " + joined(pca.mean_, " ", 5),
             "    Components:"]
    lines += ["      " + joined(component, " ", 5) for component in pca.components_]
    for name, weights, intercept in zip(("X", "Y", "Width", "Height", "Angle"), regression.coef_,
                                        regression.intercept_):
        # The detector projects a patch without subtracting the mean.
        intercept -= weights @ pca.components_ @ pca.mean_
        lines += [f"  Regressor{name}:", f"    NumWeights: {len(weights)}",
                  "    Weights: " + joined(weights, " ", 6), f"    Intercept: {intercept:.6g}"]
    return "\n".join(lines) + "\n"
