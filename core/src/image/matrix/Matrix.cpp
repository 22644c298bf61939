// Instantiates the storage and the arithmetic. The members that need Eigen, OpenCV or Image are
// instantiated one by one in their own files.

#include "quarnel/image/Matrix.h"

#include "core/src/image/matrix/Arithmetic.inl"
#include "core/src/image/matrix/Storage.inl"

namespace quarnel {

template class Matrix<float>;
template class Matrix<double>;

}  // namespace quarnel
