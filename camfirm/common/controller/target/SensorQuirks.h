#pragma once

#include <cstdint>
#include <initializer_list>

// A set of a sensor's configurations.
class CConfigurationSet {
 public:
  constexpr CConfigurationSet() = default;
  constexpr CConfigurationSet(std::initializer_list<std::uint32_t> configurations) {
    for (const std::uint32_t configuration : configurations) bits_ |= 1u << configuration;
  }
  constexpr bool Has(std::uint32_t configuration) const { return configuration < 32 && (bits_ >> configuration & 1); }

 private:
  std::uint32_t bits_ = 0;
};

// Where the controller treats a sensor model differently from the others.
struct sSensorQuirks {
  // How generation 8 chooses the flow type: `listedType` in these configurations, and `otherType` in the rest.
  struct FlowRule {
    static constexpr std::int8_t kNone = -1;

    CConfigurationSet configurations = {};
    std::int8_t listedType = kNone;
    std::int8_t otherType = kNone;
  };

  std::uint32_t sensorId = 0;
  bool simulated = false;         // its frames bypass the front end
  CConfigurationSet quadra = {};  // these read every pixel of a quad-Bayer array
  FlowRule flow = {};
  bool wantsRateClass = false;           // capture is told the frame rate in units of 120 frames per second
  bool correctsLowLight = false;         // defect correction has a low-light setting for it
  CConfigurationSet slowExposure = {};   // exposure control runs on every fourth frame in these
  CConfigurationSet readsTwice = {};     // these read each frame twice, which halves the frame size
  bool switchesContexts = false;         // configuration 0 switches contexts while it streams
  bool hasTransitionPoint = false;       // it keeps its context switching, and has a transition point for it
  bool fixedFrameSize = false;           // the frame size does not follow the frame rate
  CConfigurationSet noBackEndZoom = {};  // the back-end scalers must not zoom in these
  bool limitsSideBySideZoom = false;     // nor in its side-by-side configurations 2 and 3
};

// A sensor that is not listed has no quirks.
const sSensorQuirks& QuirksOf(std::uint32_t sensorId);
