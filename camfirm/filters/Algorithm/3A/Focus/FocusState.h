#pragma once

#include <cstdint>

#include "camfirm/bases/CAFBase.h"
#include "camfirm/bases/CPDAFResult.h"
#include "camfirm/bases/FrameMessages.h"
#include "camfirm/drivers/Algorithm/3A/Focus/CAFAFETq10.h"
#include "camfirm/drivers/VIS/Panning.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferRef.h"
#include "camfirm/filters/Algorithm/3A/Focus/FocusHint.h"
#include "camfirm/filters/Algorithm/3A/Focus/FocusRegions.h"
#include "camfirm/filters/Algorithm/3A/Focus/FocusShared.h"
#include "camfirm/filters/Algorithm/3A/Focus/SearchPlan.h"

namespace af {

enum eCafMode : std::uint8_t { kCafAutomatic = 0, kCafOneShot = 1, kCafPeakTracking = 2 };

// What a channel keeps from stream to stream.
struct FocusChannelSettings {
  bool cafRequested = false;  // by the host
  bool cafEnabled = false;    // off during a manual move or a flash search
  bool oneShotDeferToScan = false;
  bool oneShotKeepCaf = false;

  // The pair. Distances are centimetres and positions millimetres, with 8 fractional bits.
  std::uint32_t slaveObjectDistance = 0;
  std::uint32_t slaveInverseDistance = 0;
  std::int32_t slaveFocusPosition = 0;
  std::int32_t slaveFocusLimits[2] = {};  // upper and lower
  std::int16_t slaveDefaultPosition = 0;
  std::int32_t slaveWindowId = CAFAFE::kNoWindow;
  bool prevSceneFlagA = true;  // the camera led the pair in the previous frame
  bool prevSceneFlagB = true;  // it delivered the preview
};

// What a channel's stream starts with.
struct FocusStreamState {
  static constexpr std::uint32_t kDefaultSpeed = 3;
  static constexpr std::uint32_t kNoRequest = 0xdeadbeef;
  static constexpr std::uint8_t kWholeFrameRegion = 15;  // a type of PDAF::FocusRegion

  bool firstFrame = true;
  std::uint64_t lastFrame = 0;  // when it came; before the first, when the stream began
  bool lensPositionKnown = false;
  std::uint16_t focusMoveSeq = 0;       // of the last result that asked for a move
  std::uint32_t framesWithoutEcho = 0;  // that have shown another move, or a lens on its way
  std::uint32_t framesWithoutPdaf = 0, framesWithoutBlur = 0;
  std::uint32_t apsRunMode = 0;

  // Activities.
  bool manualPositionActive = false;
  bool peakTrackingStartRequested = false;
  bool focusScanRequest = false;  // lives for one frame
  bool scanStartedThisFrame = false;
  bool oneShotStarted = false;  // by continuous focus or by the pair
  bool focusDone = false;
  bool searchedInVain = false;  // while updates were suspended, and the lens stayed
  std::uint8_t cafMode = kCafAutomatic;
  std::uint8_t cafModeEffective = kCafAutomatic;
  std::uint32_t scanDirectionHint = AF_DIRECTION_ANY;
  std::uint32_t peakTrackingSpeed = kDefaultSpeed;
  bool restartRequest = false;
  std::uint32_t directionLatched = AF_DIRECTION_ANY;  // these three hold for the current frame
  std::uint32_t speedLatched = 1;
  bool restartLatched = false;
  std::int32_t singleAfRoiType = -1;

  // Phase detection.
  bool pdafRequested = true;
  bool pdafEnabled = false;
  bool pdafFocusedFlag = false;
  bool pdafPairValid = false;  // it has just become stable
  bool pdafAbortOnMove = false;
  bool pdafAbortedThisFrame = false;
  std::int16_t pdafStartPositionA = 1;
  std::int16_t pdafStartPositionB = 0;  // the defocus beyond which it takes over from peak tracking
  PDAF::Status prevPdafStatus = PDAF::Status::kNotAvailable;
  bool prevPdafFocused = false;
  bool prevPdafLock = false;
  std::uint8_t prevPdafState = kWholeFrameRegion;
  sBTRect focusWindowTrack;  // thousandths
  std::int16_t pairPdafTarget = -1;
  std::int16_t pairLensPosition = -1;

  // Panning.
  _sQuaternion prevQuaternion = {1, 0, 0, 0};
  _sPanningRingBuffer panningRing;
  bool panningDetected = false;
  bool notPanning = true;

  // Captures.
  bool bracketHold = false;
  std::uint16_t endedBrackets = 0;  // of the camera, as its last frame told
  bool bInFlash = false;
  bool focusDoneHold = false;  // the flash search has ended

  // The host's focus-now request.
  std::uint32_t focusNowId = kNoRequest;
  std::uint32_t focusNowDoneId = kNoRequest;
  bool focusNowPending = false;
  bool focusNowSeen = false;
  bool focusNowStarted = false;

  // The driver's own search positions while those of a slave search replace them.
  std::uint8_t savedSearchPositions[kSteps] = {};
  std::uint16_t savedSearchCount = 0;
};

}  // namespace af

// Everything that the focus filter knows about one camera.
struct sCAFCameraFocusState : ffwAllocated, af::FocusChannelSettings, af::FocusStreamState {
  struct Slot {
    bool arrived = false;
    CBufferRef buffers[Stat3ASlot::kShading];
  };

  void ContinuousFocusSet(bool on) { driver->EnableContinuousFocus(cafEnabled = on); }

  CAFAFE* driver;
  std::uint64_t channel;  // counted from the filter's first
  bool started;
  std::uint32_t historyBufferCount;
  Slot inputSlots[CAFBase::kInputs];
  std::uint16_t expectedTriggerInputs;

  sCIspCmdVorteChAFFocusNow focusNowParams;
  std::uint64_t focusNowTime;
  CPDAFResult pdafResult;  // these two stay until the next arrives
  sBlurMOutput blurMOutput;

  af::FocusRegions regions;
  af::SearchPlan search;
  af::FocusHint hint;
};

inline void af::FocusShared::BracketHoldBegin(std::uint64_t now) {
  bracketSuspendActive = false;
  bracketHoldActive = true;
  bracketHoldStart = now;
}

inline void af::FocusShared::BracketRelease() {
  bracketHoldActive = false;
  for (sCAFCameraFocusState& channel : channels) channel.bracketHold = false;
}

inline sCAFCameraFocusState& af::FocusShared::PairOf(const sCAFCameraFocusState& state) const {
  return channels[state.channel == 0 && channels.size() > 1 ? 1 : 0];
}
