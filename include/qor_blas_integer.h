// Integer and bf16 products, C := alpha (op(A) + ao) (op(B) + bo) + beta C + co, and the records by which the core
// shares an integer product among its threads. Their layout is fixed. Column-major; every scalar by address.
//
//   const int64_t m = 1, n = 1, k = 2;
//   const float one = 1, zero = 0;
//   const int16_t a[] = {1, 2}, b[] = {3, 4}, no_offset = 0;
//   const int32_t co = 5;
//   int32_t c[1];
//   qor::qor_blas_ry4_xgemm_s16s16s32(
//       "N", "N", "F", &m, &n, &k, &one, a, &m, &no_offset, b, &k, &no_offset, &zero, c, &m, &co);  // c = {16}
#pragma once
#include "qor_types.h"

namespace qor {

// A matrix of the caller, a packed operand or a block of either. In a packed operand rows go along the depth.
struct igemm_matrix {
  void* data;
  int64_t rows, cols, ld;                       // ld: in elements; from panel to panel in a packed operand
  int64_t k_unroll, panel_width, rows_padded;   // of a packed operand
  int64_t elem_size;
  int32_t flags;                                // igemm_flags
  void* (*address_of)(int64_t i, int64_t j, const igemm_matrix*);
  void* offset;                                 // of the matrix: ao, bo or co, or null
  int32_t* sums;                                // of the lines of a packed operand
  void* (*offset_of)(int64_t i, int64_t j, const igemm_matrix*);
};
enum igemm_flags : int32_t { igemm_plain = 1, igemm_transposed = 2, igemm_conjugated = 4, igemm_packed = 128 };

struct igemm_call {
  int64_t reserved[3];
  const char *transa, *transb, *offsetc;        // or null
  float alpha, beta;
  int32_t a_kind, b_kind, c_kind;               // 2
  int32_t transa_code, transb_code;             // N, T, C: 0, 1, 2; another letter -1, none 3
  int32_t offsetc_code;                         // igemm_offset; another letter -1
  int32_t operation;                            // 11 for a product of integers
  int32_t thread_kernel;                        // see map_thread_to_kernel
  const void *ao, *bo;
  const int32_t* co;
};
enum igemm_offset : int32_t { one_offset = 0, offset_per_column = 1, offset_per_row = 2, no_offset = 3 };

// Where packed operands lie. Kinds: 1 A, 2 B, 3 both, 4 B and 5 A for each of `copies`.
struct igemm_buffers {
  void *raw, *header;
  igemm_matrix a, b;
  int32_t kind;
  int64_t mb, nb, kb;                           // blocks of rows, columns and depth
  int64_t a_offset, a_align, b_offset, b_align, copies;
  int32_t (*allocate)(igemm_buffers*);          // 0, or 1 for an unknown kind; without memory raw is null
  int64_t (*size)(igemm_buffers*);              // what `place` needs; only in the placed scheme, as `place` itself
  int32_t (*place)(void* memory, igemm_buffers*);
  void (*release)(igemm_buffers*);
};
// A placed operand that is alone begins with this.
struct igemm_packed_header {
  int64_t distance;                             // to the first element: in words for s16s16s32, in bytes for s8u8s32
  int64_t mb, nb, kb, unused[6], zero, minus_one;
};

struct igemm_kernel_params {
  int32_t layout, mode, loop_order, buffer_scheme, widen, reserved[2];
  int64_t mr, nr, kr, mr_padded, nr_padded, kr_padded, align;
  int32_t (*normalise)(igemm_kernel_params*, const igemm_matrix* a, const igemm_matrix* b, const igemm_matrix* c);
};

struct igemm_kernel_info {
  // offset: of the other operand; unless it is 0 the lines are summed up.
  using pack = void(
      const igemm_matrix* from, igemm_matrix* packed, const float* scale, const int64_t* position, const void* offset);
  using scaling = void(const igemm_matrix* c, const float* beta, int32_t offset_code);
  using product = void(const float* alpha, const igemm_matrix* a, const igemm_matrix* b, const float* beta,
      const igemm_matrix* c, const void* co, const int32_t* offset_code);
  using whole_product = int32_t(
      const igemm_call*, igemm_matrix* a, igemm_matrix* b, igemm_matrix* c, igemm_buffers*, const igemm_kernel_info*);
  using plain_product = void(const igemm_call*, const igemm_matrix* a, const igemm_matrix* b, const igemm_matrix* c);

  int64_t reserved[3];
  const char* name;                             // in warnings
  pack *pack_a, *pack_b;
  scaling* scale_c;
  int64_t reserved_too;
  product* kernel;
  int64_t reserved_as_well;
  whole_product* driver;
  plain_product* reference;
  int64_t unused[2];
  igemm_kernel_params params;
};
static_assert(sizeof(igemm_matrix) == 104 && offsetof(igemm_matrix, address_of) == 72);
static_assert(sizeof(igemm_call) == 112 && offsetof(igemm_call, alpha) == 48 && offsetof(igemm_call, ao) == 88);
static_assert(sizeof(igemm_buffers) == 328 && offsetof(igemm_buffers, mb) == 232 && sizeof(igemm_packed_header) == 96);
static_assert(sizeof(igemm_kernel_params) == 96 && offsetof(igemm_kernel_params, mr) == 32);
static_assert(sizeof(igemm_kernel_info) == 208 && offsetof(igemm_kernel_info, params) == 112);

// A packed operand of the caller is op(X) itself as a plain matrix. Identifier A, or anything else for B; the sizes of
// integer operands are 0 for other letters than A and B. Pointers to void aren't read.
#define QOR_PACKED_OPERANDS(name, A, B)                                                                         \
  QOR_EXPORT void qor_blas_ry4_xgemm_##name##_pack(const char* identifier, const char* trans, const int64_t* m, \
      const int64_t* n, const int64_t* k, const void*, const void* from, const int64_t* ld, void* to,           \
      const int64_t* ldto);                                                                                     \
  QOR_EXPORT int64_t qor_blas_ry4_gemm_##name##_pack_get_size(                                                  \
      const char* identifier, const int64_t* m, const int64_t* n, const int64_t* k);
#define QOR_INTEGER_GEMM_ARGUMENTS(A, B)                                                                             \
  const char *transa, const char *transb, const char *offsetc, const int64_t *m, const int64_t *n, const int64_t *k, \
      const float *alpha, const A *a, const int64_t *lda, const A *ao, const B *b, const int64_t *ldb, const A *bo,  \
      const float *beta, int32_t *c, const int64_t *ldc, const int32_t *co
// offsetc: F, one co; R, one a column; C, one a row. Sums wrap at 32 bits. s8u8s32 adds neighbours in depth, the first
// two, the next two and so on, in 16 bits first, and such a sum saturates: 127 * 255 + 127 * 255 counts as 32767. None
// does where no value of B is above 128, or where those of A lie between -64 and 64.
#define QOR_INTEGER_GEMM(name, A, B)                                                                          \
  QOR_EXPORT void qor_blas_ry4_xgemm_##name(QOR_INTEGER_GEMM_ARGUMENTS(A, B));                                \
  QOR_EXPORT void qor_blas_ry4_gemm_##name##_initialize_buffers(                                              \
      const igemm_matrix* a, const igemm_matrix* b, const igemm_kernel_params*, igemm_buffers*);              \
  QOR_EXPORT void qor_blas_ry4_gemm_##name##_initialize_kernel_info(const igemm_call*, const igemm_matrix* a, \
      const igemm_matrix* b, const igemm_matrix* c, const igemm_kernel_params*, igemm_kernel_info*);          \
  QOR_EXPORT int32_t qor_blas_ry4_gemm_##name##_map_thread_to_kernel(const igemm_call*, igemm_kernel_params*);
#define QOR_FOR_INTEGERS(X) X(s16s16s32, int16_t, int16_t) X(s8u8s32, int8_t, uint8_t)
QOR_FOR_INTEGERS(QOR_INTEGER_GEMM)
QOR_FOR_INTEGERS(QOR_PACKED_OPERANDS)
QOR_PACKED_OPERANDS(bf16bf16f32, uint16_t, uint16_t)
#undef QOR_INTEGER_GEMM
#undef QOR_PACKED_OPERANDS

QOR_EXPORT void qor_blas_ry4_xgemm_bf16bf16f32(const char* transa, const char* transb, const void*, const int64_t* m,
    const int64_t* n, const int64_t* k, const float* alpha, const uint16_t* a, const int64_t* lda, const void*,
    const uint16_t* b, const int64_t* ldb, const void*, const float* beta, float* c, const int64_t* ldc);

}  // namespace qor
