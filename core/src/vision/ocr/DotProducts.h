#pragma once

#include <Eigen/Core>

namespace quarnel::vision::ocr {

/// The dot product of each column on the left, which are its rows, with each one on the right.
Eigen::MatrixXf dotProducts(const Eigen::MatrixXf& left, const Eigen::MatrixXf& right);

}  // namespace quarnel::vision::ocr
