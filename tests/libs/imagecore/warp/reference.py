"""Warps the float32 image on standard input with SciPy. Unmapped pixels come back as -1.

Arguments: width, height, channels, spline order, the source box (4) and the projection (9).
"""
import sys

import numpy as np
from scipy.ndimage import map_coordinates

width, height, channels, order, left, top, box_width, box_height = map(int, sys.argv[1:9])
projection = np.array(sys.argv[9:], float).reshape(3, 3)
image = np.frombuffer(sys.stdin.buffer.read(), np.float32).reshape(height, width, channels)
box = image[top:top + box_height, left:left + box_width]

y, x = np.mgrid[:height, :width]
u, v, w = np.tensordot(np.linalg.inv(projection), [x, y, np.ones_like(x)], 1)
planes = [map_coordinates(box[..., c], [v / w - top, u / w - left], order=order, cval=-1)
          for c in range(channels)]
sys.stdout.buffer.write(np.stack(planes, -1).tobytes())
