/*
 * Offers dense factorisations, solvers and eigenvalue routines as static functions, with the
 * precision chosen by T. Some calls depend on earlier ones: geqrf prepares the input of orgqr and
 * ormqr, potrf that of potrs and potri, and sytrf that of sytrs and sytri, with the same `uplo`
 * throughout. Through `info` they report zero for success, a negative number for the position of a
 * bad argument, and a positive one for a numerical failure.
 */
#pragma once

/// LAPACK's routines for float or double, in LAPACK's own argument order but with scalars by value.
/// Arrays are column-major. Large ones use as many threads as the host allows its BLAS.
template <class T>
struct tnl_lapack {
    // `lda` is the distance between columns, so entry (i, j), counted from zero, is a[i + j *
    // lda]: with an `lda` of 4, entry (1, 2) is a[9]. Passing -1 as `lwork` computes nothing and
    // writes the best workspace size to work[0]; this holds for the other routines with an `lwork`
    // too.
    static void geqrf(int m, int n, T* a, int lda, T* tau, T* work, int lwork, int* info);
    static void orgqr(int m, int n, int k, T* a, int lda, const T* tau, T* work, int lwork,
                      int* info);
    static void ormqr(char side, char trans, int m, int n, int k, const T* a, int lda, const T* tau,
                      T* c, int ldc, T* work, int lwork, int* info);
    static void trtrs(char uplo, char trans, char diag, int n, int nrhs, const T* a, int lda, T* b,
                      int ldb, int* info);
    static void gesvd(char jobu, char jobvt, int m, int n, T* a, int lda, T* s, T* u, int ldu,
                      T* vt, int ldvt, T* work, int lwork, int* info);
    // For matrices that need not be symmetric. Eigenvalues may be complex, so they come back as
    // real parts in `wr` and imaginary parts in `wi`; a conjugate pair takes two neighbouring
    // entries.
    static void geev(char jobvl, char jobvr, int n, T* a, int lda, T* wr, T* wi, T* vl, int ldvl,
                     T* vr, int ldvr, T* work, int lwork, int* info);
    // Does the same job as syev by divide and conquer, for which it needs the second, integer
    // workspace. Both leave the eigenvalues in `w` in ascending order, and overwrite `a`.
    static void syevd(char jobz, char uplo, int n, T* a, int lda, T* w, T* work, int lwork,
                      int* iwork, int liwork, int* info);
    static void syev(char jobz, char uplo, int n, T* a, int lda, T* w, T* work, int lwork,
                     int* info);
    // Reads and writes only the triangle that `uplo` names, so the other half of `a` does not
    // become part of the factor.
    static void potrf(char uplo, int n, T* a, int lda, int* info);
    static void potri(char uplo, int n, T* a, int lda, int* info);
    static void potrs(char uplo, int n, int nrhs, const T* a, int lda, T* b, int ldb, int* info);
    // For symmetric matrices that may be indefinite, where potrf would fail.
    static void sytrf(char uplo, int n, T* a, int lda, int* ipiv, T* work, int lwork, int* info);
    static void sytrs(char uplo, int n, int nrhs, const T* a, int lda, const int* ipiv, T* b,
                      int ldb, int* info);
    static void sytri(char uplo, int n, T* a, int lda, const int* ipiv, T* work, int* info);
};

// The same routines under their LAPACK names.
inline constexpr auto tnl_lapack_sgeqrf = &tnl_lapack<float>::geqrf;
// These constants hold addresses of the static functions, so using one needs the matching
// instantiation from the source file at link time.
inline constexpr auto tnl_lapack_dgeqrf = &tnl_lapack<double>::geqrf;
inline constexpr auto tnl_lapack_sorgqr = &tnl_lapack<float>::orgqr;
inline constexpr auto tnl_lapack_dorgqr = &tnl_lapack<double>::orgqr;
inline constexpr auto tnl_lapack_sormqr = &tnl_lapack<float>::ormqr;
inline constexpr auto tnl_lapack_dormqr = &tnl_lapack<double>::ormqr;
inline constexpr auto tnl_lapack_strtrs = &tnl_lapack<float>::trtrs;
inline constexpr auto tnl_lapack_dtrtrs = &tnl_lapack<double>::trtrs;
inline constexpr auto tnl_lapack_sgesvd = &tnl_lapack<float>::gesvd;
inline constexpr auto tnl_lapack_dgesvd = &tnl_lapack<double>::gesvd;
inline constexpr auto tnl_lapack_ssyevd = &tnl_lapack<float>::syevd;
inline constexpr auto tnl_lapack_dsyevd = &tnl_lapack<double>::syevd;
inline constexpr auto tnl_lapack_ssyev = &tnl_lapack<float>::syev;
inline constexpr auto tnl_lapack_dsyev = &tnl_lapack<double>::syev;
inline constexpr auto tnl_lapack_spotrf = &tnl_lapack<float>::potrf;
inline constexpr auto tnl_lapack_dpotrf = &tnl_lapack<double>::potrf;
inline constexpr auto tnl_lapack_spotri = &tnl_lapack<float>::potri;
inline constexpr auto tnl_lapack_dpotri = &tnl_lapack<double>::potri;
inline constexpr auto tnl_lapack_spotrs = &tnl_lapack<float>::potrs;
inline constexpr auto tnl_lapack_dpotrs = &tnl_lapack<double>::potrs;
inline constexpr auto tnl_lapack_ssytrf = &tnl_lapack<float>::sytrf;
inline constexpr auto tnl_lapack_dsytrf = &tnl_lapack<double>::sytrf;
inline constexpr auto tnl_lapack_ssytrs = &tnl_lapack<float>::sytrs;
inline constexpr auto tnl_lapack_dsytrs = &tnl_lapack<double>::sytrs;
inline constexpr auto tnl_lapack_ssytri = &tnl_lapack<float>::sytri;
inline constexpr auto tnl_lapack_dsytri = &tnl_lapack<double>::sytri;
