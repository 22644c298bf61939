/*
 * Forwards LAPACK calls to the LAPACKE functions whose names end in _work, which leave the
 * workspace to the caller. Each wrapper hands its float and double routine to `call`, which picks
 * one at compile time, puts the column-major layout in front of the arguments and brings the error
 * number back to LAPACK's counting. The result goes to `*info`; a failure throws nothing, so
 * callers have to look at it.
 */
#include "libs/numerics/tnl_lapack.h"

#include <lapacke.h>

#include <type_traits>

namespace {

/// Calls the routine of T's precision and returns LAPACK's INFO.
template <class T, class Single, class Double, class... Arguments>
int call(Single for_float, Double for_double, Arguments... arguments) {
    int info = 0;
    // The branch must be settled at compile time: the one not taken would pass pointers of the
    // wrong precision and would not compile.
    if constexpr (std::is_same_v<T, float>) {
        info = for_float(LAPACK_COL_MAJOR, arguments...);
    } else {
        info = for_double(LAPACK_COL_MAJOR, arguments...);
    }
    // LAPACKE counts its own layout argument when it names a bad one.
    return info < 0 ? info + 1 : info;
}

}  // namespace

// A negative `m` is argument 2 to LAPACKE, which reports -2; `call` turns that into -1, as `m`
// comes first in LAPACK's own list.
template <class T>
void tnl_lapack<T>::geqrf(int m, int n, T* a, int lda, T* tau, T* work, int lwork, int* info) {
    *info = call<T>(LAPACKE_sgeqrf_work, LAPACKE_dgeqrf_work, m, n, a, lda, tau, work, lwork);
}

// Writes Q over the reflectors in `a`, and so over the R that geqrf left there too. Copy R out
// first if it is needed.
template <class T>
void tnl_lapack<T>::orgqr(int m, int n, int k, T* a, int lda, const T* tau, T* work, int lwork,
                          int* info) {
    *info = call<T>(LAPACKE_sorgqr_work, LAPACKE_dorgqr_work, m, n, k, a, lda, tau, work, lwork);
}

// Applies Q straight from its reflectors, so Q need not be formed and `a` can be used again.
template <class T>
void tnl_lapack<T>::ormqr(char side, char trans, int m, int n, int k, const T* a, int lda,
                          const T* tau, T* c, int ldc, T* work, int lwork, int* info) {
    *info = call<T>(LAPACKE_sormqr_work, LAPACKE_dormqr_work, side, trans, m, n, k, a, lda, tau, c,
                    ldc, work, lwork);
}

// A positive `info` names a zero on the diagonal of `a`, and `b` is then not solved for.
template <class T>
void tnl_lapack<T>::trtrs(char uplo, char trans, char diag, int n, int nrhs, const T* a, int lda,
                          T* b, int ldb, int* info) {
    *info = call<T>(LAPACKE_strtrs_work, LAPACKE_dtrtrs_work, uplo, trans, diag, n, nrhs, a, lda, b,
                    ldb);
}

// Destroys the contents of `a`. The right singular vectors come back as the rows of `vt`, already
// transposed.
template <class T>
void tnl_lapack<T>::gesvd(char jobu, char jobvt, int m, int n, T* a, int lda, T* s, T* u, int ldu,
                          T* vt, int ldvt, T* work, int lwork, int* info) {
    *info = call<T>(LAPACKE_sgesvd_work, LAPACKE_dgesvd_work, jobu, jobvt, m, n, a, lda, s, u, ldu,
                    vt, ldvt, work, lwork);
}

template <class T>
void tnl_lapack<T>::syevd(char jobz, char uplo, int n, T* a, int lda, T* w, T* work, int lwork,
                          int* iwork, int liwork, int* info) {
    *info = call<T>(LAPACKE_ssyevd_work, LAPACKE_dsyevd_work, jobz, uplo, n, a, lda, w, work, lwork,
                    iwork, liwork);
}

template <class T>
void tnl_lapack<T>::syev(char jobz, char uplo, int n, T* a, int lda, T* w, T* work, int lwork,
                         int* info) {
    *info = call<T>(LAPACKE_ssyev_work, LAPACKE_dsyev_work, jobz, uplo, n, a, lda, w, work, lwork);
}

// A positive `info` means that the matrix is not positive definite and the factor is incomplete,
// so it must not go on to potrs or potri.
template <class T>
void tnl_lapack<T>::potrf(char uplo, int n, T* a, int lda, int* info) {
    *info = call<T>(LAPACKE_spotrf_work, LAPACKE_dpotrf_work, uplo, n, a, lda);
}

// Replaces the factor with one triangle of the inverse, so any potrs calls on that factor have to
// come first.
template <class T>
void tnl_lapack<T>::potri(char uplo, int n, T* a, int lda, int* info) {
    *info = call<T>(LAPACKE_spotri_work, LAPACKE_dpotri_work, uplo, n, a, lda);
}

template <class T>
void tnl_lapack<T>::potrs(char uplo, int n, int nrhs, const T* a, int lda, T* b, int ldb,
                          int* info) {
    *info = call<T>(LAPACKE_spotrs_work, LAPACKE_dpotrs_work, uplo, n, nrhs, a, lda, b, ldb);
}

// `ipiv` records the row swaps and belongs to the factor in `a`; sytrs and sytri need both as they
// were left here.
template <class T>
void tnl_lapack<T>::sytrf(char uplo, int n, T* a, int lda, int* ipiv, T* work, int lwork,
                          int* info) {
    *info = call<T>(LAPACKE_ssytrf_work, LAPACKE_dsytrf_work, uplo, n, a, lda, ipiv, work, lwork);
}

template <class T>
void tnl_lapack<T>::sytrs(char uplo, int n, int nrhs, const T* a, int lda, const int* ipiv, T* b,
                          int ldb, int* info) {
    *info = call<T>(LAPACKE_ssytrs_work, LAPACKE_dsytrs_work, uplo, n, nrhs, a, lda, ipiv, b, ldb);
}

// There is no length argument to check `work` by; it must have room for `n` entries.
template <class T>
void tnl_lapack<T>::sytri(char uplo, int n, T* a, int lda, const int* ipiv, T* work, int* info) {
    *info = call<T>(LAPACKE_ssytri_work, LAPACKE_dsytri_work, uplo, n, a, lda, ipiv, work);
}

template <class T>
void tnl_lapack<T>::geev(char jobvl, char jobvr, int n, T* a, int lda, T* wr, T* wi, T* vl,
                         int ldvl, T* vr, int ldvr, T* work, int lwork, int* info) {
    *info = call<T>(LAPACKE_sgeev_work, LAPACKE_dgeev_work, jobvl, jobvr, n, a, lda, wr, wi, vl,
                    ldvl, vr, ldvr, work, lwork);
}

// Only these two precisions can be linked to, as the definitions are not in the header.
template struct tnl_lapack<float>;
template struct tnl_lapack<double>;
