#pragma once

#include <cstdint>
#include <span>

#include "camfirm/bases/FocusParams.h"

struct sCAFCameraFocusState;

namespace af {

// The options and the state that the focus filter's channels have in common, as a reset leaves them.
struct FocusFilterState {
  bool ReadsTiles() const { return newCbafStatsEnable && newCbafOptE; }

  // Options.
  std::uint32_t focusRangeRestrictionMode = 0;
  bool focusHintEnable = false;  // the firmware, not the host, notices when the scene changes
  bool hintOptionFlag = false;   // for video, the hint is more tolerant in the dark
  bool newCbafStatsEnable = false;
  bool newCbafOptA = false;  // one-shot searches adapt their steps
  bool newCbafOptB = false;  // peak tracking does
  bool newCbafOptC = false;  // one-shot searches first probe for their direction
  bool newCbafOptD = false;  // the hint's later versions
  bool newCbafOptE = false;  // the tiles of the dense grid
  bool newCbafOptF = false;  // the blur measure
  bool brovixEnable = false;
  bool lowLightEnable = false;
  bool focusRoiRecordEnable = false;  // draws the focus regions into the preview

  bool blurMAssistActive = false;  // these two are found anew for every frame
  bool lowLightFocus = false;
  bool cafHoldRequest = false;
  bool cafHold = false;  // continuous focus starts no search
  bool preFlashHintCombine = false;

  // The pair.
  bool multiCamEnable = false;
  bool slaveSearchEnable = true;  // the slave searches only around the position that the master's implies
  bool pairTriggerEnable = true;
  std::uint32_t multiCamBehavior = CAF_MULTICAM_TOGETHER;
  bool independentFocus = false;
  std::uint32_t pairFocusReportEnable = 1;
  bool leaderHintReady = false;
  enum eFollow : std::uint8_t { kFollowsNobody, kFollowRequested, kFollows } slaveFollow = kFollowsNobody;

  // A bracket capture first waits for the lens to rest, and then holds it. Times are ISP time codes.
  static constexpr std::uint32_t kBracketHoldTimeoutUs = 10'000'000;
  bool bracketSuspendActive = false;
  bool bracketHoldActive = false;
  bool bracketAllChannels = false;
  std::uint64_t bracketChannel = 0;  // the one whose end ends the bracket
  std::uint64_t bracketStart = 0;
  std::uint64_t bracketHoldStart = 0;
  std::uint32_t bracketMinWaitUs = 500'000;
  std::uint32_t bracketMaxWaitUs = 243'750;
};

struct FocusShared : FocusFilterState {
  // Channel 0 is paired with channel 1, and every other with channel 0. A filter's only channel is its own pair.
  sCAFCameraFocusState& PairOf(const sCAFCameraFocusState& state) const;
  // Tells whether the slave's focus depends on its master's.
  bool CouplesPair() const { return multiCamEnable && (pairTriggerEnable || slaveSearchEnable); }
  void BracketHoldBegin(std::uint64_t now);  // ends the wait for the lenses to rest
  void BracketRelease();                     // gives the lenses back

  std::span<sCAFCameraFocusState> channels;
  std::uint32_t totActiveCh = 0;
};

}  // namespace af
