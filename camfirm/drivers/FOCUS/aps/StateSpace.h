#pragma once

#include <array>
#include <cstddef>

namespace aps {

// A discrete linear system with one output: y = C x + D u, and then x = A x + B u.
template <std::size_t kStates, std::size_t kInputs = 2>
struct StateSpace {
  using State = std::array<float, kStates>;
  using Input = std::array<float, kInputs>;

  // Returns the output for the state before the step.
  float Step(State& x, const Input& u) const {
    const float y = Sum(C, x, D, u);
    State next;
    for (std::size_t i = 0; i < kStates; ++i) next[i] = Sum(A[i], x, B[i], u);
    x = next;
    return y;
  }

  static float Sum(const float (&stateWeights)[kStates], const State& x, const float (&inputWeights)[kInputs],
                   const Input& u) {
    float sum = 0;
    for (std::size_t i = 0; i < kStates; ++i) sum += stateWeights[i] * x[i];
    for (std::size_t i = 0; i < kInputs; ++i) sum += inputWeights[i] * u[i];
    return sum;
  }

  float A[kStates][kStates] = {};
  float B[kStates][kInputs] = {};
  float C[kStates] = {};
  float D[kInputs] = {};
};

}  // namespace aps
