#include "camfirm/filters/DCN/modules/fd/FwDetectorGru.h"

#include <algorithm>
#include <limits>

#include "camfirm/common/math/Exponential.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/DCN/modules/fd/MatrixKernels.h"

using fwdetector::kLogSource;

namespace {

using blaslite::Float4;
using blaslite::Load;
using blaslite::Store;

Float4 Logistic(Float4 value) { return 1 / (Exponential(-value) + 1); }

Float4 Tanh(Float4 value) {
  const Float4 e = Exponential(2 * value);
  return e > std::numeric_limits<float>::max() ? 1 : (e - 1) / (e + 1);
}

// Replaces each element of `values` by what `function` makes of it and of those of `a` and `b` at its place.
template <typename Function>
void Transform(float* values, const float* a, const float* b, std::uint32_t count, Function function) {
  std::uint32_t i = 0;
  for (; i + 4 <= count; i += 4) Store(values + i, function(Load(values + i), Load(a + i), Load(b + i)));
  for (; i < count; ++i) values[i] = function(Float4{values[i]}, Float4{a[i]}, Float4{b[i]})[0];
}

bool Refuse(const char* reason) {
  FFW_ERROR("%s\n", reason);
  return false;
}

}  // namespace

bool FwDetectorGru::start(const FwDetectorGruConfigInternal& config, FwDetectorBuffer wr, FwDetectorBuffer wz,
                          FwDetectorBuffer wn, FwDetectorBuffer ur, FwDetectorBuffer uz, FwDetectorBuffer un,
                          FwDetectorBuffer br, FwDetectorBuffer bz, FwDetectorBuffer bn, FwDetectorBuffer scratch) {
  if (!wr.HasShapeOf(wz) || !wr.HasShapeOf(wn) || !ur.HasShapeOf(uz) || !ur.HasShapeOf(un) || wr.cols != ur.cols)
    return Refuse("Weight sizes mismatch!");
  if (!br.HasShapeOf(bz) || !br.HasShapeOf(bn)) return Refuse("Bias sizes mismatch!");
  const std::uint32_t hidden = wr.cols;
  const std::uint32_t cells = config.gridWidth * config.gridHeight;
  const std::uint32_t needed = std::max({wr.rows, hidden, 4 * cells}) * hidden * sizeof(float);
  if (scratch.Bytes() < needed) {
    FFW_ERROR("GRU scratch buffer too small (%d < %d)!\n", scratch.Bytes(), needed);
    return false;
  }

  const auto state = [&](std::uint32_t index) {
    return FwDetectorBuffer::OfFloats(scratch.Row(0) + index * cells * hidden, cells, hidden);
  };
  inputSize_ = wr.rows;
  config_ = config;
  hidden_ = state(0);
  reset_ = {wr, ur, br, state(1)};
  update_ = {wz, uz, bz, state(2)};
  candidate_ = {wn, un, bn, state(3)};
  return true;
}

void FwDetectorGru::accumulate(const Gate& gate, const float* input, const float* recurrent) {
  const FwDetectorBuffer& sums = gate.state;
  for (std::uint32_t cell = 0; cell < sums.rows; ++cell) std::copy_n(gate.bias.Row(0), sums.cols, sums.Row(cell));
  blaslite_lstm_sgemm_arm64(sums.rows, sums.cols, gate.inputWeights.rows, gate.inputWeights.Row(0), input, sums.Row(0));
  if (recurrent)
    blaslite_lstm_sgemm_arm64(sums.rows, sums.cols, sums.cols, gate.recurrentWeights.Row(0), recurrent, sums.Row(0));
}

bool FwDetectorGru::process(FwDetectorBuffer input, const FwDetectorBuffer* outputs) {
  const auto [width, height, steps] = config_;
  if (input.cols != width * inputSize_ || input.rows != height) return Refuse("Incorrect input size!");
  const std::uint32_t count = hidden_.rows * hidden_.cols;
  const float* x = input.Row(0);
  float* h = hidden_.Row(0);
  float* r = reset_.state.Row(0);
  const float* z = update_.state.Row(0);
  const float* n = candidate_.state.Row(0);
  std::fill_n(h, count, 0.0f);

  for (std::uint32_t step = 0; step < steps; ++step) {
    const FwDetectorBuffer& output = outputs[step];
    if (output.cols != width * hidden_.cols || output.rows != height) return Refuse("Incorrect output size!");
    // In the first step h is zero, and so are the reset gate's effect and the recurrent products.
    const bool recurs = step > 0;
    if (recurs) {
      accumulate(reset_, x, h);
      Transform(r, h, h, count, [](Float4 reset, Float4 state, Float4) { return Logistic(reset) * state; });
    }
    accumulate(update_, x, recurs ? h : nullptr);
    accumulate(candidate_, x, recurs ? r : nullptr);
    Transform(h, z, n, count, [](Float4 state, Float4 update, Float4 candidate) {
      const Float4 kept = Logistic(update);
      return kept * state + (1 - kept) * Tanh(candidate);
    });
    for (std::uint32_t row = 0; row < height; ++row)
      std::copy_n(hidden_.Row(row * width), output.cols, output.Row(row));
  }
  return true;
}
