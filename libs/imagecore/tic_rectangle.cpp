/*
 * Converts rectangles between whole and fractional coordinates, reads them from text and prints
 * them. Results in int pass through `truncated`, which saturates each corner and then sorts the
 * corners, so they come out valid and normalised.
 */
#include "libs/imagecore/tic_rectangle.h"

#include <array>
#include <ostream>

#include "libs/imagecore/tic_truncate.h"
#include "libs/text/Number.h"

namespace {

// Less than 1, so that whole numbers stay put: 5 + 0.9999 truncates to 5, but 5.3 + 0.9999 to 6.
constexpr double kAlmostOne = 0.9999;

tic_rectangle<int> truncated(double x0, double y0, double x1, double y1) {
    return tic_rectangle<int>::from_corners(tic_truncate(x0), tic_truncate(y0), tic_truncate(x1),
                                            tic_truncate(y1));
}

template <class T>
std::ostream& print(std::ostream& stream, const char* type, const tic_rectangle<T>& rect) {
    return stream << "tic_rectangle<" << type << "> [ " << rect.x0 << ' ' << rect.y0 << ' '
                  << rect.x1 << ' ' << rect.y1 << " ]";
}

}  // namespace

tic_rectangle<int> tic_rectangle_outer(const tic_rectangle<double>& rect) {
    return truncated(rect.x0, rect.y0, rect.x1 + kAlmostOne, rect.y1 + kAlmostOne);
}

tic_rectangle<int> tic_rectangle_inner(const tic_rectangle<double>& rect) {
    return truncated(rect.x0 + kAlmostOne, rect.y0 + kAlmostOne, rect.x1, rect.y1);
}

tic_rectangle<double> tic_rectangle_to_double(const tic_rectangle<int>& rect) {
    return tic_rectangle<double>::from_corners(rect.x0, rect.y0, rect.x1, rect.y1);
}

tic_rectangle<int> tic_rectangle_from_string(std::string_view text) {
    if (std::ranges::count(text, ',') < 3) return {};
    // Doubles, so that x + width cannot overflow an int; a sum out of range saturates in
    // `truncated`.
    std::array<double, 4> values;
    for (double& value : values) {
        const std::size_t comma = text.find(',');
        value = quarnel::parseLeadingNumber<int>(text.substr(0, comma)).value_or(0);
        if (comma != text.npos) text.remove_prefix(comma + 1);
    }
    const auto [x, y, width, height] = values;
    // Sorting the corners turns a negative size round: "10,20,-4,5" gives x from 6 to 10 and y
    // from 20 to 25.
    return truncated(x, y, x + width, y + height);
}

std::ostream& operator<<(std::ostream& stream, const tic_rectangle<int>& rect) {
    return print(stream, "int", rect);
}

std::ostream& operator<<(std::ostream& stream, const tic_rectangle<double>& rect) {
    return print(stream, "double", rect);
}
