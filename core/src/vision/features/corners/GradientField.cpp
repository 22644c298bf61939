/*
 * Rates corners by the gradients around a pixel, and finds a percentile of gradient energy over a
 * region. `calculateGradients` has to come first, since it fills the two maps that the rest reads.
 * It may also change the region, so later steps must use the one it leaves.
 */
#include "core/src/vision/features/corners/GradientField.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "core/src/image/Planes.h"
#include "core/src/vision/features/Gradients.h"
#include "libs/checks/Guarded.h"
#include "libs/memory/HugePages.h"

namespace quarnel::vision {
namespace {

double percentile(const GradientField& field, const Rectangle& region, const Mask* mask,
                  double percent) {
    std::vector<double> energies;
    energies.reserve(std::size_t{region.getWidth()} * region.getHeight());
    preferHugePages(energies.data(), energies.capacity() * sizeof(double));
    for (unsigned int y = 0; y < region.getHeight(); ++y) {
        for (unsigned int x = 0; x < region.getWidth(); ++x) {
            // The mask is read in the picture's coordinates, the field in the region's.
            if (mask && !mask->getValue(region.getX() + x, region.getY() + y)) continue;
            energies.push_back(field.energy(x, y));
        }
    }
    const double largest = energies.empty() ? 0 : std::ranges::max(energies);
    // Nothing is left to rank if the mask hides every pixel or the region is flat.
    if (largest == 0) return 0;
    // With 1000 energies, 25 percent gives rank 250.
    return binnedQuantile(energies, largest, std::floor(percent * 0.01 * energies.size()));
}

}  // namespace

bool GradientField::calculateGradients(const Image& image, Rectangle& region) {
    Matrix<double> grey;
    if (region.getSize() == image.getSize()) {
        if (planes::isEmpty(image) || !image.toMatrix(grey)) return false;
    } else {
        region.setSize(roundDownToEven(region.getSize()));
        if (!toGreyMatrix(grey, image, region)) return false;
    }
    return applySobel(_x, _y, grey);
}

double GradientField::smallerEigenvalue(int x, int y, int halfWidth, int halfHeight) const {
    double xx = 0;
    double yy = 0;
    double xy = 0;
    for (int row = y - halfHeight; row <= y + halfHeight; ++row) {
        const double* gx = _x.getRowAddress(row);
        const double* gy = _y.getRowAddress(row);
        for (int column = x - halfWidth; column <= x + halfWidth; ++column) {
            xx += gx[column] * gx[column];
            yy += gy[column] * gy[column];
            xy += gx[column] * gy[column];
        }
    }
    // The smaller root for the symmetric matrix of the sums. A slanted edge with xx = yy = xy = 4
    // gives (8 - 8) / 2 = 0, while 5, 5 and 3 give (10 - 6) / 2 = 2.
    return (xx + yy - std::sqrt((xx - yy) * (xx - yy) + 4 * xy * xy)) / 2;
}

double gradientEnergyPercentile(const Image& image, Rectangle region, const Mask* mask,
                                double percent) {
    const auto calculate = [&] {
        GradientField field;
        if (!field.calculateGradients(image, region)) return 0.0;
        // Checked only now, against the region as the gradients left it.
        if (mask && !planes::contains(mask->getImage(), region)) return 0.0;
        return percentile(field, region, mask, percent);
    };
    // NaN fails both comparisons and so gives 0 too.
    return percent >= 0 && percent <= 100 ? checks::guarded(calculate, 0.0) : 0;
}

}  // namespace quarnel::vision
