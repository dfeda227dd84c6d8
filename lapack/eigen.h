// The steps of the small eigenproblem. Rows and columns count from 0; a range ends before `end`.
#pragma once
#include "stored_matrix.h"

namespace qor::lapack {

using real_matrix = stored_matrix<double>;

// The rows and columns that still hold unknown eigenvalues: outside them the matrix is an upper triangle.
struct active_block {
  int64_t first, end;
};

// Eigenvalues of a Hessenberg matrix H; where `full`, H becomes its real Schur form: an upper triangle but for squares
// of order 2 with equal diagonal elements, one for each complex pair. The rows of z that belong to the block take part,
// unless it is null. Returns 0, or how many leading rows are left when no more eigenvalues are found.
int64_t schur_form(bool full, int64_t n, active_block block, real_matrix h, double* wr, double* wi, real_matrix z);

// Eigenvectors of Q T Q', T being a real Schur form, in place of its Schur vectors Q: column k and, for a complex pair,
// k + 1 with the imaginary parts. work takes 3n numbers.
enum class eigenvector_side { right, left };
void eigenvectors(eigenvector_side side, int64_t n, stored_matrix<const double> t, real_matrix q, double* work);

}  // namespace qor::lapack
