#pragma once

#include <gmock/gmock.h>

#include "libs/imagecore/tic_image.h"
#include "tests/libs/checks/RecordedFailures.h"
#include "tests/support/Files.h"
#include "tests/support/numerics/Reference.h"
#include "tests/support/photos/Photographs.h"

using namespace quarnel::test;
using namespace testing;
using Rect = tic_rectangle<int>;

/// All elements, row by row.
template <class T, int planes>
std::vector<double> elements(const tic_image<T, planes>& image) {
    const auto copy = image.template cast<double>();
    return {copy.row(0), copy.row(0) + copy.size()};
}

template <class T>
tnl_matrix matrixOf(const tic_image<T>& image) {
    return tnl_matrix::Map(elements(image).data(), image.height(), image.width());
}

/// In padded rows, with the elements given row by row.
template <class T = std::uint8_t, int planes = 1>
tic_image<T, planes> imageOf(int width, const std::vector<double>& values) {
    tic_image<T, planes> image(width, values.size() / planes / width);
    for (int i = 0; i < std::ssize(values); ++i) {
        image(i / planes % width, i / planes / width, i % planes) = static_cast<T>(values[i]);
    }
    return image;
}

/// Calls a function of the reference.py beside this file.
inline std::vector<tnl_matrix> askPython(const std::string& function,
                                         const std::vector<tnl_matrix>& arguments) {
    return reference(sourcePath("tests/libs/imagecore/reference.py") + ":" + function, arguments);
}

/// A textured window of an odd size, which is not among the descriptor's training pictures.
inline tic_grey_image smallPhotograph() {
    return greyPhotograph("aero1.jpg").view(200, 250, 101, 83);
}
