#pragma once

#include "camfirm/filters/DCN/modules/fd/FwDetectorBuffer.h"

struct FwDetectorGruConfigInternal {
  std::uint32_t gridWidth = 0;
  std::uint32_t gridHeight = 0;
  std::uint32_t steps = 0;
};

// A gated recurrent layer that runs on every cell of a grid. Each step reads the same input x and gives
//   r = logistic(x Wr + h Ur + br),  z = logistic(x Wz + h Uz + bz),  n = tanh(x Wn + (r h) Un + bn),
//   h = z h + (1 - z) n,
// starting from h = 0 in every call. The weights are packed for blaslite_lstm_sgemm_arm64. Both operations log a shape
// that does not fit and return false.
class FwDetectorGru {
 public:
  bool start(const FwDetectorGruConfigInternal& config, FwDetectorBuffer wr, FwDetectorBuffer wz, FwDetectorBuffer wn,
             FwDetectorBuffer ur, FwDetectorBuffer uz, FwDetectorBuffer un, FwDetectorBuffer br, FwDetectorBuffer bz,
             FwDetectorBuffer bn, FwDetectorBuffer scratch);
  // `outputs` has one view for each step.
  bool process(FwDetectorBuffer input, const FwDetectorBuffer* outputs);

 private:
  struct Gate {
    FwDetectorBuffer inputWeights;
    FwDetectorBuffer recurrentWeights;
    FwDetectorBuffer bias;
    FwDetectorBuffer state;
  };

  static void accumulate(const Gate& gate, const float* input, const float* recurrent);

  std::uint32_t inputSize_ = 0;
  FwDetectorGruConfigInternal config_;
  Gate reset_;
  Gate update_;
  Gate candidate_;
  FwDetectorBuffer hidden_;
};
