#pragma once

/// Whether as many as `hits` of `places` would agree by chance less than once in 1000 searches,
/// each through `tries` hypotheses, when `chance` is that of one.
bool IsBeyondChance(double hits, double places, double chance, double tries);
