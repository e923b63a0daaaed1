#pragma once

#include <cstdint>

#include "camfirm/bases/BracketingParams.h"
#include "camfirm/bases/FilterCommand.h"
#include "camfirm/bases/FrameMessages.h"
#include "camfirm/bases/HostMetaSections.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/drivers/Algorithm/3A/CAEAFE.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferRef.h"
#include "camfirm/ffw64_rtxc/ffw/CFSM.h"
#include "camfirm/filters/Algorithm/3A/CAEVorte.h"

class CFlickerDetection;

// What the exposure filter keeps for each of its channels.

namespace AE {

enum eState : int {
  kStateCreated,
  kStateNormal,
  kStatePreflash1,
  kStatePreflash1Done,
  kStatePreflash2,
  kStatePreflash2Done,
  kStateMainFlash,
  kStateBracketing,
  kStateAfterBracketing1,
  kStateAfterBracketing2,
  kStateForceToStable,
  kStateRepeatSequence,
};

enum eEvent : int {
  kEventStart,
  kEventStop,
  kEventPreflash1Done,
  kEventPreflash1Frame,
  kEventPreflash2Done,
  kEventPreflash2Frame,
  kEventMainFlashFrame,
  kEventFrame,
  kEventBracketingStart,
  kEventBracketingDone,
  kEventConverge,
  kEventConverged,
  kEventRepeatStart,
  kEventRepeatDone,
};

// The frame in work. It is empty between frames.
struct FrameInWork {
  const sMetaData* meta = nullptr;
  HostMetaData host;
  sCIspMetaDataSharedAE* hostAE = nullptr;  // May be null.
  CBuffer* statsBuffer = nullptr;           // May be null.
  std::uint8_t captureKind = 0;
  CBufferRef outputBuffer;
  sAEMetaDataExt* out = nullptr;

  // Returns true if the frame's own statistics decide how its camera exposes. A camera that follows takes the exposure
  // of the one that leads, but the infrared camera sees another light, and takes only the frame rate.
  bool IsActive() const { return meta->statMS || meta->IsFromIRCamera(); }
};

// What commands and other channels need of the last frame, whose buffers are gone by then.
struct LastFrame {
  bool isKnown = false;
  bool isActive = false;
  bool isFastFocus = false;
  bool isBracket = false;
  bool hasOutput = false;
  bool isStable = false;
  std::uint16_t lux = 0;
  std::uint16_t sequenceNumber = 0;
  std::uint32_t cancelledFlashes = 0;
};

}  // namespace AE

// A flash or a series that goes on, with what exposure has borrowed for it. SequenceEnd() ends either.
struct sCAEDesc {
  static constexpr std::uint32_t kNoSeries = ~0u;

  bool HasSeries() const { return seriesInCapture != kNoSeries; }

  // Brackets. The window [blockStart, blockEnd) is sent next.
  std::uint8_t blockStart = 0;
  std::uint8_t blockEnd = 0;
  std::uint64_t bracketingBaseEIT = 0;
  std::uint32_t seriesInCapture = kNoSeries;  // The mode of the brackets that capture has yet to end.
  std::uint8_t framesToWait = 0;

  // Flash. From a photograph's preparation until its main flash or its cancel, exposure is metered without the host's
  // bias and lock.
  bool awaitsFlash = false;
  std::uint32_t minFramesLeft = 0;
  std::uint32_t maxFramesLeft = 0;
  bool firstPreflash = false;
  bool mainFlashDone = false;
  bool restorePending = false;
  std::uint32_t mainFlashRatio = kUnityGain;
  std::uint16_t mainFlashScale = kUnityGain;
};

// A held exposure, and the update that has brought it to the sensor. Any later update may have brought another one.
struct sHeldExposure {
  bool operator==(const sHeldExposure&) const = default;

  std::uint32_t bias = 0;
  std::uint32_t minFrameSize = 0;  // lines
  std::uint32_t maxFrameSize = 0;
  CAEManualExposureGainSet manual;
  std::uint16_t sequenceNumber = 0;
};

namespace AE {

// What the host wants of a camera from stream to stream. Only its commands and a reset write these, but for the light
// of an exposure by hand.
struct Wishes {
  bool locked = false;
  CAEManualExposureGainSet manual;  // Ends with the lock, and its light already with the stream.
  sAEPreflashFrames preflashFrames[2];
  std::uint32_t configurationInfo = 0;
  bool sendsIntermediateGain = false;
  std::uint32_t flickerOverride = 0;  // Hz, 16.16; 0 leaves it to the detector.
  std::uint8_t tableMode = 0;
};

// What a channel's stream starts with.
struct StreamState {
  static constexpr std::int32_t kSkipCountdown = 2;

  // The update that was applied to the last frame, and the mask of the last one sent.
  std::uint16_t request = 0;
  std::uint16_t status = 0;
  std::uint16_t incomingCounter = 0;
  std::uint16_t lastRequest = 0;
  std::uint16_t sequenceNumber = 0;  // Of the last update sent, or of the last frame before there is one.
  bool isNumberOwn = false;
  std::uint32_t framesWithoutEcho = 0;  // In a row, that have shown nothing new while that update is awaited.
  std::uint8_t splitPd = 0;             // Of the last change of exposure.

  bool firstFrame = true;
  bool settling = true;  // Until exposure has met the scene, or without a lock until it has seen a frame of it.
  bool previousFrameActive = true;
  bool forceFullUpdate = false;
  std::uint32_t framesProcessed = 0;
  std::uint32_t framesSkipped = 0;
  std::int32_t skipCountdown = kSkipCountdown;
  LastFrame last;

  std::uint32_t biasTransition = Target::kNoBiasRequest;
  sHeldExposure sent;                    // Empty if the sensor may have another exposure.
  std::uint32_t flickerHoldCounter = 0;  // The photometer's reports to ignore after a jump of the light.
  std::uint32_t previousLux = 0;
};

// What a stream hands to the next one.
struct HandedOver {
  // The exposure that is held: only HoldFollow() and HeldExposureSend() write it.
  bool held = false;
  sFlashAEParams saved;
  std::uint64_t heldEIT = 0;
  std::uint32_t heldBias = kUnityGain;  // `heldEIT` has it already.

  // Mains frequencies: Hz, 16.16.
  std::uint32_t flickerResult = Flicker::k60Hz;
  std::uint32_t flickerReported = 0;  // By the host, for the detector's next frame.
};

}  // namespace AE

// Everything that the exposure filter knows about one camera.
struct sCAERec : ffwAllocated, AE::Wishes, AE::StreamState, AE::HandedOver {
  sCAERec(CAEVorte& owner, std::uint8_t number) : filter(owner), channel(number) {}

  AE::eState State() const { return static_cast<AE::eState>(fsm ? CFSM::instance->Get(fsm) : 0); }
  // The transition runs at once or, from within one of the machine's actions, after the current one.
  void Post(AE::eEvent event) const {
    if (fsm) CFSM::instance->PostCallback(fsm, event, nullptr);
  }
  // Tells whether the frame in work was exposed with the last update sent, and whether a part of it is still missing.
  bool IsEchoed() const { return frame.meta->ae.sequenceNumber == sequenceNumber; }
  // Takes the numbers of updates that go to capture. Returns the first.
  std::uint16_t UpdatesCount(std::uint32_t count) {
    isNumberOwn = true;
    const std::uint16_t first = sequenceNumber + 1;
    sequenceNumber += count;
    return first;
  }
  // Until exposure has sent an update that a frame will show, the frames' numbers count.
  void NumberFollow() {
    if (!isNumberOwn) sequenceNumber = frame.meta->ae.sequenceNumber;
  }
  bool IsPartlyApplied() const { return (frame.meta->ae.updateFlags & frame.meta->ae.status) != 0; }
  bool IsInSession() const { return session != AlgorithmCmd::SessionList::kNoSession; }
  const sFlashAEParams* SavedIfHeld() const { return held ? &saved : nullptr; }
  // The light of an exposure by hand has gone out. If the host sets the same one again, it has to be sent again.
  void ManualLightForget() {
    if (manual.HasProjector()) sent = {};
    manual.Set(kAEManualProjector, 0);
  }

  CAEVorte& filter;
  const std::uint8_t channel;
  CAEAFE* algorithm = nullptr;
  CFlickerDetection* flickerDetection = nullptr;
  CFSM::Machine* fsm = nullptr;

  bool stopped = true;
  bool paused = false;  // The camera, whether or not exposure control is on.
  sCAEDesc desc;
  AE::FrameInWork frame;
  _FE_3A_Stats_Tq11 hostStatistics;  // The header of its statistics, if they come in the host's metadata.

  // These outlast a reset, too.
  bool assumesFace = false;
  sAEFlashManualExposure manualFlash;

  std::uint8_t session = AlgorithmCmd::SessionList::kNoSession;
  SensorConfigParams sensor;
  std::uint32_t lineLength = 0;  // The frame as it was last commanded.
  std::uint32_t minFrameSize = 0;
  std::uint32_t maxFrameSize = 0;

  // `bracketing.settings.mode` says which of the three is in use.
  sAEBracketingParams bracketing;
  sAEUnifiedBracketingParams unified;
  sAEMultiChUnifiedBracketingParams multiChannel;

  sCIspFDProcDescr faceHeader = {};
  sCIspFDProcFaceDescr faces[AE::kFacesMax] = {};
};

// Visits, in the order of their numbers, the other channels of the same session whose sensors are configured.
template <typename Visit>
void CAEVorte::ForEachPartner(const sCAERec& rec, Visit visit) const {
  for (sCAERec* other : records_)
    if (other && other != &rec && other->sensor.clock != 0 && other->session == rec.session) visit(*other);
}
