#include "capture/utils/IntegralImages.h"

void ComputeIntegralImages(const tic_image<std::uint8_t>& image, VIntegralImage& sums,
                           VIntegralImage& squares) {
    sums.setZero(image.height() + 1, image.width() + 1);
    squares.setZero(image.height() + 1, image.width() + 1);
    if (image.empty()) return;

    for (int j = 0; j < image.height(); ++j) {
        std::uint32_t rowSum = 0;
        std::uint32_t rowSquares = 0;
        for (int i = 0; i < image.width(); ++i) {
            const std::uint32_t pixel = image(i, j);
            rowSum += pixel;
            rowSquares += pixel * pixel;
            sums(j + 1, i + 1) = static_cast<std::int32_t>(rowSum + sums(j, i + 1));
            squares(j + 1, i + 1) = static_cast<std::int32_t>(rowSquares + squares(j, i + 1));
        }
    }
}
