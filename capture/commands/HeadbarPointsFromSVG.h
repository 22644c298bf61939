#pragma once

#include <array>
#include <string>
#include <vector>

namespace Fenra {

using TDrawingPoints = std::vector<std::array<double, 2>>;

/// Reads the circle centres of an Inkscape drawing of a head bar, in its user units: first those
/// of the layer "(EDIT) DOTS", then those of "(KEEP) ALIGNMENT HOLES". False, with a line in the
/// log, when there is none. Throws `std::invalid_argument` for a malformed number.
///
/// Of transforms it knows "matrix(a,b,c,d,e,f)" and "translate(x,y)"; any other is logged and
/// taken as the identity. Whatever is no circle of its layer is left out, with a warning.
bool HeadbarPointsFromSVG(std::string text, TDrawingPoints& points);

/// How many user units of a drawing are a millimetre.
double UserUnitsPerMillimetre(std::string text);

/// Also false, silently, when the file cannot be read.
bool HeadbarPointsFromSVGFile(const std::string& fileName, TDrawingPoints& points);

}  // namespace Fenra
