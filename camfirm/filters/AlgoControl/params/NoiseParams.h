#pragma once

#include "camfirm/filters/AlgoControl/params/Topic.h"

namespace algoctl {

constexpr std::size_t kMbnrLevels = 5;
using MbnrStrengths = std::array<std::uint8_t, 2 * kMbnrLevels>;  // luma, then chroma, for each level
constexpr MbnrStrengths kNeutralMbnrStrengths = Filled<std::uint8_t, 2 * kMbnrLevels>(kKnobNeutral);

constexpr std::uint32_t kMbnrModeSubBand = 1;  // the frame runs through sub-band noise reduction
constexpr std::uint32_t kMbnrModeOff = 2;

}  // namespace algoctl

// The multi-band noise reduction of one use case, as the host sets and reads it.
struct sIspMBNRConfigInfo {
  std::uint32_t mbnrMode = 0;
  std::uint8_t chEn = 0;
  algoctl::MbnrStrengths strengths = algoctl::kNeutralMbnrStrengths;
};
static_assert(sizeof(sIspMBNRConfigInfo) == 16);

namespace algoctl {

struct TfFlags {
  bool enabled = true;
  bool bypass = true;
  bool configFlag = false;  // the flag of TFConfig
  bool locked = false;      // SubBlockLock has frozen local tone mapping
};

// What the last update of the noise filter used, for the host metadata.
struct NfReport {
  std::uint16_t analogGain = kUnityQ8;
  std::uint16_t digitalGain = kUnityQ8;
  std::uint16_t ispGain = kUnityQ8;
  std::uint32_t reserved = 0;
  std::uint32_t shParamA = 200;            // the scene's brightness
  std::uint32_t shParamB = 200;            // and the one that exposure wants
  std::uint16_t exposureGainA = kUnityQ8;  // the scale of the noise model's levels
};

// Multi-band, temporal and spatial noise filters, and sharpening.
struct NoiseFields {
  static constexpr std::size_t kMotionTableEntries = 325;
  static constexpr std::size_t kLuxTables = 5;

  struct Kept {
    bool mbnrConfigured = false;       // the block has been set up for a still
    bool ctfStopFlag = false;          // the next stop also frees the temporal filter's reference buffers
    bool ctfUnpacked = false;          // the reference buffers hold unpacked pixels
    std::uint32_t tnrAverageMode = 0;  // an eCTFAverageMode
    std::uint32_t tnrAverageFrameCount = 0;
    std::array<std::uint16_t, kMotionTableEntries> ctfMotionTable = {};  // the filter's strength by motion
    std::array<float, 16> ctfMotionParams = {};  // from the host: five, five, three and three values
  };
  struct Settings {
    std::array<bool, kUseCases> mbnrHwEnable = {true, true, true};
    bool mbnrEnableActive = false;
    MbnrStrengths* mbnrStrengthActive = nullptr;
    bool msMbnrFlagA = false;  // multi-scale noise reduction has an extra filter,
    bool msMbnrFlagB = true;   // a margin for the chroma filter,
    bool msLceEnable = true;   // and one for local contrast
    float lumaScale = 1.0f;    // the front-end scaler's factor along one side

    TfFlags tfFlags;
    std::array<std::uint16_t, 2> tfConfig = {1, 1};
    bool tfConfigFlag2 = false;  // the same as tfFlags.configFlag
    bool tfDisabled = true;
    bool tfDoneFlag = true;
    bool tnrAverageEnable = false;
    std::uint32_t tnrAverageCounter = 0;
    std::uint8_t ctfPixFmt = 0;  // the generation sets its default
    bool tfWasOff = false;       // in the last frame
    bool tfOffRequest = false;
    bool ctfColourFrame = false;  // the frame is an ordinary one of a colour camera
    std::uint32_t ctfMetaMode = 0;
    bool ctfOption = false;
    bool ctfOverride = false;  // ctfMotionParams replace the sensor's tuning
    bool ctfMotionLoaded = false;

    Knobs shKnob = kNeutralKnobs;
    std::uint8_t shKnobActive = kKnobNeutral;
    std::uint8_t nfKnob = kKnobNeutral;  // the strength of spatial noise reduction
    bool cnfEnable = false;              // chroma noise reduction for the preview
    bool cnfEnableAlt = false;           // and for stills, brackets and flash frames
    std::uint8_t cnfKnob = kKnobNeutral;
    NfReport nfReport;
    std::array<bool, kLuxTables> luxAdaptationSuspended = {};
  };
  struct Run {
    std::array<sIspMBNRConfigInfo, kUseCases> mbnr;
    bool ctfStopped = true;             // the flow's reference buffers of the temporal filter are stopped
    std::uint32_t tfEnableCounter = 0;  // the frames since the filter was switched on
  };
};

}  // namespace algoctl
