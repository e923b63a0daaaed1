#pragma once

#include <cstdint>
#include <optional>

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

// A search for the sharpest position.
enum eSearch : std::uint8_t { kNoSearch, kOneShotSearch, kPeakTrackingSearch };

// How far focus is for a flash.
enum eFlashFocus : std::uint8_t {
  kNoFlash,
  kFlashAwaitsRest,  // it only waits for what moves the lens
  kFlashSearches,    // under the light of the preflash
  kFlashCutShort,    // The preflash has gone out before its end, and the search begins again without it.
  kFlashFocused,     // and perhaps waits for the other camera
};

// What the host wants of a camera from stream to stream. Only its commands and a reset write these.
struct FocusWishes {
  struct ByHand {
    std::uint16_t position;
    std::uint32_t requestId;
  };

  bool continuous = false;            // the camera keeps its focus by itself
  bool locked = false;                // searches go on, but the lens stays
  std::optional<ByHand> byHand = {};  // where the lens stays until the host wants it focused
  bool oneShotDeferToScan = false;
  bool oneShotKeepCaf = false;
};

// What it wants of one stream. The next starts with these values.
struct FocusStreamWishes {
  static constexpr std::uint32_t kDefaultSpeed = 3;

  std::uint8_t cafMode = kCafAutomatic;
  std::uint32_t peakTrackingSpeed = kDefaultSpeed;
  bool pdafRequested = true;
  bool pdafAbortOnMove = false;
  std::int16_t pdafStartPositionA = 1;
  std::int16_t pdafStartPositionB = 0;  // the defocus beyond which it takes over from peak tracking
};

// A camera's part in the pair, which it keeps from stream to stream. Distances are centimetres and positions
// millimetres, with 8 fractional bits.
struct FocusPairState {
  std::uint32_t slaveObjectDistance = 0;
  std::int32_t slaveFocusPosition = 0;
  std::int32_t slaveFocusLimits[2] = {};  // upper and lower
  std::int16_t slaveDefaultPosition = 0;
  std::int32_t slaveWindowId = CAFAFE::kNoWindow;
  bool prevSceneFlagA = true;  // the camera led the pair in the previous frame
  bool prevSceneFlagB = true;  // it delivered the preview
};

// What a channel's stream starts with.
struct FocusStreamState {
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
  eSearch openSearch = kNoSearch;  // asked for by the host, continuous focus or the pair, until one has ended
  bool masterPositionKnown = true;
  bool focusScanRequest = false;  // lives for one frame
  bool scanStartedThisFrame = false;
  std::uint32_t scanDirectionHint = AF_DIRECTION_ANY;
  std::uint32_t directionLatched = AF_DIRECTION_ANY;  // these two hold for the current frame
  std::uint32_t speedLatched = 1;
  std::int32_t singleAfRoiType = -1;

  // Phase detection.
  bool pdafEnabled = false;
  bool pdafFocusedFlag = false;
  bool pdafPairValid = false;  // it has just become stable
  PDAF::Status prevPdafStatus = PDAF::Status::kNotAvailable;
  bool prevPdafFocused = false;
  bool prevPdafLock = false;
  std::uint8_t prevPdafState = kWholeFrameRegion;
  sBTRect focusWindowTrack;  // thousandths
  std::int16_t pairPdafTarget = -1;

  // Panning.
  _sQuaternion prevQuaternion = {1, 0, 0, 0};
  _sPanningRingBuffer panningRing;
  bool panningDetected = false;

  // Captures.
  bool bracketHold = false;
  std::uint16_t endedBrackets = 0;  // of the camera, as its last frame told
  bool preflashLit = false;         // in its last frame
  bool flashRequested = false;      // by its last frame
  eFlashFocus flash = kNoFlash;

  // The host's focus-now request.
  std::uint32_t focusNowId = kNoRequest;
  std::uint32_t focusNowDoneId = kNoRequest;
  bool focusNowPending = false;
  bool focusNowSeen = false;
  bool focusNowStarted = false;
};

}  // namespace af

// Everything that the focus filter knows about one camera.
struct sCAFCameraFocusState : ffwAllocated,
                              af::FocusWishes,
                              af::FocusStreamWishes,
                              af::FocusPairState,
                              af::FocusStreamState {
  struct Slot {
    bool arrived = false;
    CBufferRef buffers[Stat3ASlot::kShading];
  };

  // What the host wants is in force but for the search of a flash, and a lock that comes during one keeps what it
  // finds.
  bool IsContinuous() const { return continuous && !SearchesForFlash(); }
  bool IsLocked() const { return locked && !SearchesForFlash(); }
  bool SearchesForFlash() const { return flash == af::kFlashSearches || flash == af::kFlashCutShort; }
  // Tells whether a search goes on, or is to begin as soon as it can.
  bool IsSearchDue() const { return started && !IsLocked() && openSearch != af::kNoSearch; }
  // Starts the open search, or starts it anew. During that of a flash, one search serves both.
  void SearchStart();

  CAFAFE* driver;
  std::uint64_t channel;  // counted from the filter's first
  bool started;
  std::uint32_t historyBufferCount;
  Slot inputSlots[CAFBase::kInputs];
  _FE_3A_Stats_Tq11 hostStatistics;  // the header of the newest statistics that came in the host's metadata
  std::uint16_t expectedTriggerInputs;

  sCIspCmdVorteChAFFocusNow focusNowParams;
  std::uint64_t focusNowTime;
  CPDAFResult pdafResult;  // these two stay until the next arrives
  sBlurMOutput blurMOutput;

  af::FocusRegions regions;
  af::SearchPlan search;
  af::FocusHint hint;
};

inline void sCAFCameraFocusState::SearchStart() {
  if (openSearch == af::kPeakTrackingSearch && flash != af::kFlashSearches)
    driver->PeakTrackingAFStart(continuous && pdafEnabled ? TRACKING_TYPE_WITH_PDAF : TRACKING_TYPE_CONTRAST);
  else
    driver->SingleAF(flash == af::kFlashSearches);
}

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
