#pragma once

/// LAPACKE's `_work` routines for arrays stored row by row. Each returns LAPACKE's status.
namespace RowMajorLapack {

int potrf(char uplo, int n, double* a, int lda);
int potrs(char uplo, int n, int nrhs, const double* a, int lda, double* b, int ldb);
int potri(char uplo, int n, double* a, int lda);
int geqrf(int m, int n, double* a, int lda, double* tau, double* work, int lwork);
int orgqr(int m, int n, int k, double* a, int lda, const double* tau, double* work, int lwork);
int ormqr(char side, char trans, int m, int n, int k, const double* a, int lda, const double* tau,
          double* c, int ldc, double* work, int lwork);
int trtrs(char uplo, char trans, char diag, int n, int nrhs, const double* a, int lda, double* b,
          int ldb);

}  // namespace RowMajorLapack
