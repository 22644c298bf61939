/*
 * Forwards to LAPACKE with the row-major layout filled in, so that callers pass their arrays as
 * they are stored. A negative status means a bad argument, a positive one a numerical failure.
 */
#include "libs/numerics/linear/RowMajorLapack.h"

#include <lapacke.h>

namespace RowMajorLapack {

// A status k > 0 means that the leading minor of order k is not positive definite.
int potrf(char uplo, int n, double* a, int lda) {
    return LAPACKE_dpotrf_work(LAPACK_ROW_MAJOR, uplo, n, a, lda);
}

int potrs(char uplo, int n, int nrhs, const double* a, int lda, double* b, int ldb) {
    return LAPACKE_dpotrs_work(LAPACK_ROW_MAJOR, uplo, n, nrhs, a, lda, b, ldb);
}

int potri(char uplo, int n, double* a, int lda) {
    return LAPACKE_dpotri_work(LAPACK_ROW_MAJOR, uplo, n, a, lda);
}

// `work` needs at least n entries; more allow blocked updates.
int geqrf(int m, int n, double* a, int lda, double* tau, double* work, int lwork) {
    return LAPACKE_dgeqrf_work(LAPACK_ROW_MAJOR, m, n, a, lda, tau, work, lwork);
}

int orgqr(int m, int n, int k, double* a, int lda, const double* tau, double* work, int lwork) {
    return LAPACKE_dorgqr_work(LAPACK_ROW_MAJOR, m, n, k, a, lda, tau, work, lwork);
}

int ormqr(char side, char trans, int m, int n, int k, const double* a, int lda, const double* tau,
          double* c, int ldc, double* work, int lwork) {
    return LAPACKE_dormqr_work(LAPACK_ROW_MAJOR, side, trans, m, n, k, a, lda, tau, c, ldc, work,
                               lwork);
}

// A status i > 0 means that the i-th diagonal entry is zero and that b was not solved for.
int trtrs(char uplo, char trans, char diag, int n, int nrhs, const double* a, int lda, double* b,
          int ldb) {
    return LAPACKE_dtrtrs_work(LAPACK_ROW_MAJOR, uplo, trans, diag, n, nrhs, a, lda, b, ldb);
}

}  // namespace RowMajorLapack
