#pragma once

#include <cstdint>

namespace Ois {

inline constexpr int kStatesMax = 9;

// x' = A x + B (reference, measurement), y = C x. State 0 integrates the tracking error.
struct Matrices {
  int states = 0;
  float A[kStatesMax][kStatesMax] = {};
  float B[kStatesMax][2] = {};
  float C[kStatesMax] = {};
};

struct State {
  float Output(const Matrices& m) const;
  void Advance(const Matrices& m, float reference, float measured);

  float x[kStatesMax] = {};
};

struct FixedTable {
  const char* name;
  Matrices matrices;
};

}  // namespace Ois

// The position controller of one axis, with coefficients that were computed offline for a sample period of 1 ms.
class COisControllerPositionStabilization {
 public:
  // Takes the controller of a version for axis 0 (X) or 1 (Y); the default one for a version that has no table.
  explicit COisControllerPositionStabilization(std::uint32_t version = 0, int axis = 0);

  float run(float reference, float measured);  // gives the output of the state before the update
  void reset() { state_ = {}; }
  const char* name() const { return table_->name; }

 private:
  const Ois::FixedTable* table_;
  Ois::State state_;
};
