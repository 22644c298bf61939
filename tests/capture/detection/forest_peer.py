"""Writes a scikit-learn forest to the given path; prints samples, each with its probabilities."""

import sys
from pathlib import Path

import numpy as np
from sklearn.ensemble import RandomForestClassifier

sys.path.append(str(Path(__file__).parents[3] / "capture/detection/training"))
import formats

rng = np.random.default_rng(3)
samples = rng.integers(-40, 40, (700, 6))
labels = (samples[:, :3].sum(axis=1) + rng.integers(-30, 30, 700)) // 25 % int(sys.argv[2])
forest = RandomForestClassifier(7, min_samples_leaf=3, random_state=1)
Path(sys.argv[1]).write_text(formats.forest_text(forest.fit(samples[:500], labels[:500])))
np.savetxt(sys.stdout, np.hstack([samples[500:], forest.predict_proba(samples[500:])]))
