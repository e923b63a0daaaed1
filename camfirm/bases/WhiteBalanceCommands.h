#pragma once

#include "camfirm/bases/BracketingParams.h"
#include "camfirm/bases/FilterCommand.h"
#include "camfirm/bases/WhiteBalanceParams.h"

// The commands of the white-balance filter beyond those of AlgorithmCmd. Numbers from 30 on belong to CAWBVorte.
namespace AWBCmd {

// Manual white balance. CCT is the correlated colour temperature, in kelvin.
using ManualCCTSet = ValueCmd<6, sCAWBManualCCT>;
using CurrentCCTGet = ValueCmd<7, std::uint32_t>;  // reply
struct ManualCCTRangeGet {
  static constexpr std::int32_t kCode = 8;
  std::uint32_t min{};  // reply
  std::uint32_t max{};  // reply
};
using ManualWBGainSet = ValueCmd<9, sCAWBManualWBGain>;
using ManualColorCalGainSet = ValueCmd<10, sCAWBManualColorCalGain>;
using Manual2ndGainSet = ValueCmd<24, sCAWBManual2ndGain>;
struct Current2ndGainGet {
  static constexpr std::int32_t kCode = 25;
  std::uint32_t red{};    // reply
  std::uint32_t green{};  // reply
  std::uint32_t blue{};   // reply
};

// Flash, bracketing and multi-camera sessions.
struct PreflashRunCntSet {
  static constexpr std::int32_t kCode = 19;
  std::uint8_t firstFrames{};
  std::uint8_t secondFrames{};
};
using GainsUnderFlashSet = ValueCmd<20, sBTRGB16>;
using GainBiasSet = PlainCmd<21>;  // nobody sends it
using BracketingParamsSet = ValueCmd<22, sAWBBracketingParams>;
using MultiCamSessionSet = ValueCmd<29, AlgorithmCmd::SessionList>;

// High-resolution updates.
using HRUpdateSuspend = PlainCmd<26>;
using HRUpdateResume = PlainCmd<27>;
using HRParamSet = ValueCmd<28, const void*>;

}  // namespace AWBCmd
