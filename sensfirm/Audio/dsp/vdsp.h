#pragma once

#include <cstddef>
#include <cstdint>

// Single-precision vector routines without any state. A vector is a pointer followed by its stride in elements, which
// may be negative; the count comes last, and scalars are passed by pointer. An output may be the same vector as an
// input, except for the transforms and the matrix product.

using dsp_stride = std::ptrdiff_t;

void dsp_int16_to_float(const std::int16_t* x, dsp_stride sx, float* y, dsp_stride sy, std::size_t n);
void dsp_mul(const float* a, dsp_stride sa, const float* b, dsp_stride sb, float* y, dsp_stride sy, std::size_t n);
void dsp_negate(const float* x, dsp_stride sx, float* y, dsp_stride sy, std::size_t n);
void dsp_add_scalar(const float* x, dsp_stride sx, const float* s, float* y, dsp_stride sy, std::size_t n);
// y = x * a + b, rounded once.
void dsp_scale_add(const float* x, dsp_stride sx, const float* a, const float* b, float* y, dsp_stride sy,
                   std::size_t n);
// z = x * a + y * b.
void dsp_weighted_sum(const float* x, dsp_stride sx, const float* a, const float* y, dsp_stride sy, const float* b,
                      float* z, dsp_stride sz, std::size_t n);
// Of `n` interleaved complex values. Both vectors are taken as dense, whatever the strides say.
void dsp_complex_magnitude_squared(const float* c, dsp_stride, float* y, dsp_stride, std::size_t n);

// Dense vectors, the output first. Only the square root is correctly rounded.
void dsp_reciprocal(float* y, const float* x, const std::int32_t* n);
void dsp_sqrt(float* y, const float* x, const std::int32_t* n);
void dsp_exp(float* y, const float* x,
             const std::int32_t* n);  // clamps to where the result is neither 0 nor far too large
void dsp_log(float* y, const float* x, const std::int32_t* n);  // takes subnormal numbers as 0
void dsp_sigmoid(float* x, const std::int32_t* n);

void dsp_dot(const float* a, dsp_stride sa, const float* b, dsp_stride sb, float* out, std::size_t n);
void dsp_sum(const float* x, dsp_stride sx, float* out, std::size_t n);
void dsp_mean(const float* x, dsp_stride sx, float* out, std::size_t n);

// y = alpha * A * x + beta * y. Only a row-major matrix that is not transposed is supported, with alpha, beta and both
// strides 1; anything else stops the firmware.
enum dsp_order { DSP_ROW_MAJOR = 101, DSP_COLUMN_MAJOR = 102 };
enum dsp_transposition { DSP_NO_TRANSPOSE = 111, DSP_TRANSPOSE = 112, DSP_CONJUGATE_TRANSPOSE = 113 };
void dsp_sgemv(dsp_order order, dsp_transposition transposition, std::size_t rows, std::size_t columns, float alpha,
               const float* a, std::size_t lda, const float* x, dsp_stride incx, float beta, float* y, dsp_stride incy);

// Twice the discrete Fourier transform of real samples, packed: the real terms at 0 Hz and at half the sample rate come
// first, then the real and the imaginary part of each bin between them.
void dsp_rfft256(const float* x, float* y);
void dsp_rfft512(const float* x, float* y);
