#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

namespace algoctl {

// One topic of the channel record. `Fields` sorts the topic's members into three structs by their lifetime, and the
// members' initialisers are their defaults:
//   Kept      set when the filter is constructed, and never reset;
//   Settings  set back by ParamReset, and kept when the stream stops;
//   Run       set back by ParamReset and when the stream stops.
// A new member only needs its place in one of them. Held buffers belong to Run, whose reset releases them.
template <typename Fields>
struct Topic : Fields::Kept, Fields::Settings, Fields::Run {
  void Reset() {
    static constexpr typename Fields::Settings kDefaults{};  // constant data, so that large tables need no stack
    static_cast<typename Fields::Settings&>(*this) = kDefaults;
    StreamStop();
  }
  void StreamStop() { static_cast<typename Fields::Run&>(*this) = {}; }
};

template <typename T, std::size_t N>
constexpr std::array<T, N> Filled(T value) {
  std::array<T, N> values{};
  values.fill(value);
  return values;
}

constexpr std::uint8_t kKnobNeutral = 0x80;
constexpr std::uint16_t kUnityQ8 = 0x100;     // 1.0 in 8.8
constexpr std::uint16_t kUnityQ12 = 0x1000;   // 1.0 in 4.12
constexpr std::uint32_t kUnityQ16 = 0x10000;  // 1.0 in 16.16
constexpr std::uint32_t kNoFrame = ~0u;       // in place of a frame number

// Indices of the settings that exist once for each use case.
enum UseCase : std::uint8_t { kUsePreview, kUseStill, kUseAlternative, kUseCases };
constexpr bool IsUseCase(std::uint32_t index) { return index < kUseCases; }
using Knobs = std::array<std::uint8_t, kUseCases>;
constexpr Knobs kNeutralKnobs = Filled<std::uint8_t, kUseCases>(kKnobNeutral);

constexpr std::size_t kCurvePoints = 257;
using Curve = std::array<std::uint16_t, kCurvePoints>;
using WideCurve = std::array<std::uint32_t, kCurvePoints>;

struct Size16 {
  std::uint16_t width = 0;
  std::uint16_t height = 0;

  bool operator==(const Size16&) const = default;
};

}  // namespace algoctl
