/*
 * Checks that a singular value decomposition leaves the OpenBLAS thread count, which the whole
 * process shares, as its caller set it.
 */
#include <gtest/gtest.h>

#include "libs/numerics/tnl_svd.h"

extern "C" int openblas_get_num_threads();
extern "C" void openblas_set_num_threads(int count);

namespace {

TEST(Lapack, LeavesTheHostsThreadCountAlone) {
    const int usual = openblas_get_num_threads();
    openblas_set_num_threads(3);
    EXPECT_EQ(tnl_svd<double>(tnl_matrix::Identity(3, 3)).rank(), 3);
    EXPECT_EQ(openblas_get_num_threads(), 3);
    openblas_set_num_threads(usual);
}

}  // namespace
