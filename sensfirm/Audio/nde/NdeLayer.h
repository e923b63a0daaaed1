#pragma once

#include "sensfirm/Audio/nde/NdeModel.h"
#include "sensfirm/Audio/nde/NdeSplicer.h"

// One layer of the scoring network. Its weights are used where they lie in the model.
class NdeLayer {
 public:
  static constexpr std::uint32_t kWidest = 384;  // values; the thread's stack holds two such vectors

  // False for an unknown kind, and for sizes that don't fit each other or the data.
  bool init(NdeLayerKind kind, std::uint32_t inputSize, std::uint32_t outputSize, NdeReader data, NdeScratch& scratch);
  void forward(const float* x, float* y);
  void resetState();

 private:
  struct Run {
    std::uint32_t offset;
    std::uint32_t count;
  };

  bool initAffine(NdeReader& data, std::uint32_t blocks);
  bool initAffine8(NdeReader& data);
  bool initSplice(NdeReader& data, NdeScratch& scratch);
  bool initGather(NdeReader& data);
  void affine(const float* x, float* y) const;
  void affine8(const float* x, float* y) const;
  void gather(const float* x, float* y) const;

  NdeLayerKind kind_;
  std::uint32_t inputs_;
  std::uint32_t outputs_;
  union {
    std::uint32_t blocks_;
    float scale_;  // of an 8-bit layer's sums
  };
  union {
    const float* values_;
    const std::int8_t* bytes_;
    const Run* runs_;
    NdeSplicer* splicer_;
  };
};
