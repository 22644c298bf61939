#pragma once

/// Hue, saturation, value and the results all lie in [0, 1].
void hsv_to_rgb(double h, double s, double v, double* r, double* g, double* b);
