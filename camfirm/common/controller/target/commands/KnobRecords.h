#pragma once

#include <cstdint>

// The payload that sets or gets one strength for preview, stills or their like.
template <typename UseCase>
struct sCIspKnob {
  UseCase useCase;
  std::uint8_t strength;
};
