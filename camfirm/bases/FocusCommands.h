#pragma once

#include "camfirm/bases/FilterCommand.h"
#include "camfirm/bases/FocusHostRecords.h"
#include "camfirm/bases/FocusParams.h"
#include "camfirm/bases/sCIspCmdVorteChAFFocusNow.h"

// The commands of the focus filter beyond 0-4 of AlgorithmCmd.
namespace AFCmd {

// Windows and search positions. The weights are those of kFocusWindows windows.
struct WindowWeightSet {
  static constexpr std::int32_t kCode = 5;
  std::uint8_t weights[kFocusWindows]{};
};
struct WindowWeightGet {
  static constexpr std::int32_t kCode = 6;
  std::uint8_t weights[kFocusWindows]{};  // reply
};
using SearchPositionSet = ValueCmd<7, sAFSearchPos>;
using SearchPositionGet = ValueCmd<8, sAFSearchPos*>;

// Moves.
using OneShot = PlainCmd<11>;
struct ManualPositionSet {
  static constexpr std::int32_t kCode = 13;
  std::uint32_t mode{};
  std::uint16_t position{};
};

// Options of the search.
using EarlyOutParamSet = ValueCmd<9, sAFEarlyOutParams>;
using EarlyOutParamGet = ValueCmd<10, sAFEarlyOutParams>;  // also the reply
using PeakPredictEnable = ValueCmd<12, bool>;
using FocusNowHintFWParamsSet = ValueCmd<14, sAFFocusNowHintFWParams>;
using FocusNowHintFWParamsGet = ValueCmd<15, sAFFocusNowHintFWParams>;  // also the reply
using NewCBAFStatsParamsSet = ValueCmd<16, sAFNewCBAFStatsParams>;
using NewCBAFStatsParamsGet = ValueCmd<17, sAFNewCBAFStatsParams>;  // also the reply
using NewCBAFSearchParamsSet = ValueCmd<18, sAFNewCBAFSearchParams>;
using NewCBAFSearchParamsGet = ValueCmd<19, sAFNewCBAFSearchParams>;  // also the reply
using BrovixParamsSet = ValueCmd<20, sAFBrovixParams>;
using BrovixParamsGet = ValueCmd<21, sAFBrovixParams>;  // also the reply
using FocusRangeRestrictionModeSet = ValueCmd<22, sAFFocusRangeRestrictionModeParams>;
using FocusRangeRestrictionModeGet = ValueCmd<23, sAFFocusRangeRestrictionModeParams>;  // also the reply
using FocusNowHintPreFlashFWGet = ValueCmd<24, sAFFocusNowHintPreFlashFWParams>;        // also the reply
using AllocateAFHistoryBuffers = ValueCmd<25, std::uint32_t>;                           // count

// Those that CAFVorte adds.
using FocusPosOverrideSet = ValueCmd<26, std::uint16_t>;
using PeakTrackingEnable = ValueCmd<27, bool>;
struct PeakTrackingStart {
  static constexpr std::int32_t kCode = 28;
  std::uint32_t direction{};
  std::uint32_t speed{};
};
using FocusModeSet = ValueCmd<29, std::uint16_t>;
using FocusModeGet = ValueCmd<30, std::uint16_t>;  // reply
using MatrixModeConfigSet = ValueCmd<31, sAFMatrixModeConfig>;
using MatrixModeConfigGet = ValueCmd<32, sAFMatrixModeConfig>;  // reply
using MatrixModeDebugGet = ValueCmd<33, sAFMatrixModeDebug*>;
struct ScanHistoryGet {
  static constexpr std::int32_t kCode = 34;
  std::uint32_t* count{};
  std::uint16_t* positions{};
  sCIspAFScoreHistory* history{};
};
struct ContinuousFocusEnable {
  static constexpr std::int32_t kCode = 35;
  bool enable{};
  std::uint8_t mode{};
};
using PDAFEnable = ValueCmd<36, bool>;
using FocusHint = PlainCmd<37>;
using FocusAndSuspendForBracket = ValueCmd<38, bool>;                 // all channels
using FocusAndSuspendForBracketParams = ValueCmd<39, std::uint32_t>;  // microseconds
using FocusNow = ValueCmd<40, sCIspCmdVorteChAFFocusNow>;
using FocusSlavePosGet = ValueCmd<41, std::int32_t>;   // reply
using FocusSlaveDistGet = ValueCmd<42, std::int32_t>;  // reply
using FocusMultiCamBehaviorSet = ValueCmd<43, eCAF_FOCUS_MULTICAM_BEHAVIOR>;
using FocusPeakTrackingSpeedTableSet = ValueCmd<44, const sFocusPeakTrackingSpeedTable*>;
using SearchRenew = PlainCmd<101>;

}  // namespace AFCmd
