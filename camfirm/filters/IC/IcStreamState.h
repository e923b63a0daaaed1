#pragma once

#include <cstdint>

#include "camfirm/bases/CICBase.h"
#include "camfirm/bases/MultiCamSession.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/common/misc/Rectangles.h"
#include "camfirm/filters/IC/IcDevices.h"

// Frame rates and gains are 8.8 fixed point.

struct IcSize {
  std::uint16_t width = 0;
  std::uint16_t height = 0;
};

// What the host has set for all streams.
struct IcWishes {
  static constexpr std::uint32_t kReceiverErrorHandling = 0x0f;  // Bits of `flags`.
  static constexpr std::uint32_t kForcedStandby = 0xf0;
  static constexpr std::int32_t kNoTestPattern = -1;

  bool HandlesReceiverErrors() const { return (flags & kReceiverErrorHandling) != 0; }

  // From the CaptureConfig command.
  IcSize requestedSize;
  sBTRect crop;
  IcSize windowSize;

  std::uint32_t initExposureTimeUs = 0;
  // Frame periods without a frame start before the sensor counts as lost. A replay has its own until it stops.
  std::uint32_t timeoutFrames = 4;

  std::uint32_t flags = 1;
  std::int32_t testPattern = kNoTestPattern;
  bool fastRestart = false;  // Warm start: a sensor that keeps its configuration is not programmed again.
  eBankOpMode bankOpMode = BANK_OP_SINGLE;
  std::uint32_t previewStream = 1;       // An ePreviewStreamSel; it selects the frames' type.
  std::uint32_t statisticsInterval = 1;  // Statistics are gathered for every n-th frame; never 0.
  std::int32_t imageOrientation = 0;
  std::uint32_t quadraFullResMode = 0;
  bool visionRawResize = false;
  bool statisticsBypass = false;
  bool secondaryFocusStatistics = false;  // The partner's statistics filter measures the frames for focus, too.
  bool vhdrEnabled = false;
  bool asyncStart = true;  // The start is prepared in a task of its own.

  // The sensor's module memory is read once, at the first start after it was asked for.
  bool nvmLoadRequested = false;
  std::uint16_t nvmLoadBytes = 0;
};

// What it has set for one stream. The end of that stream ends these.
struct IcStreamWishes {
  std::uint32_t initFrameRate = 0;
  sBTRect controlRoi;             // Thousandths of the frame.
  bool binningRequested = false;  // 2x2 binning in the sensor interface.
};

// Where a stream stands.
struct IcRunningStream {
  std::uint32_t startedConfig = 0;    // The configuration with which it was started.
  std::uint32_t startLinkOffset = 0;  // The start task's arguments.
  bool startIsRestart = false;
  bool streamingStartRequested = false;  // StreamingStart came while the start task ran.
  bool streaming = false;
  bool stalled = false;         // After a time-out or a reset no frame has started yet.
  std::uint64_t startTime = 0;  // The time code of the StreamingStart command.
  bool binningActive = false;
};

struct IcStreamState : IcWishes, IcStreamWishes, IcRunningStream {
  // The configuration in effect. The host selects it, and the sensor's context may replace it.
  std::uint32_t config = 0;  // The index of the sensor's configuration.
  IcSize sensorSize;
  eFEPixelFormat sensorPixelFormat = FE_RAW8;
  IcSize outputSize;  // Of the raw image in memory.
  sRawPixelInfo format = {};
  std::uint8_t processingBitDepth = 0;
  std::uint32_t frameRate = 0;

  std::int32_t previousConfig = -1;  // The one that the sensor holds.
  bool nvmLoaded = false;
  IcTransientTask startTask;
  IcTransientTask stopTask;  // Stops the sensor.
};

// Exposure settings for the next start, from auto-exposure or from a manual command.
struct IcInitialSettings {
  static constexpr std::uint32_t kUnset = ~0u;
  static constexpr std::int32_t kNoPattern = -1;

  std::uint32_t exposureUs = kUnset;
  std::uint16_t analogGain = kUnityGain;  // 0: none.
  std::uint16_t sensorDigitalGain = kUnityGain;
  std::uint16_t ispGain = kUnityGain;
  std::uint32_t frameRate = 0;  // 0: none.
  std::int32_t projectorPattern = kNoPattern;
  std::uint32_t projectorModeCode = 0;
};

// The last stream's exposure and white balance, with which the next one can start.
struct IcSavedStream {
  bool enabled = false;
  bool valid = false;
  std::uint32_t exposure = 0;  // Ticks of the pixel clock.
  std::uint32_t exposureUs = 0;
  std::uint16_t analogGain = 0;
  std::uint16_t sensorDigitalGain = 0;
  std::uint16_t ispGain = 0;
  std::uint16_t binningGain = 0;
  sAWBMetaData awb = {};
};

// What a stream hands to the next one.
struct IcHandOver {
  std::uint32_t frameRate = 0;  // The running rate.
  std::uint16_t lensPosition = 0;
  IcSavedStream saved;

  // By automatic exposure, in the last stream that had it. Nothing measures beside one by hand.
  sAEMeasurements measured = {};
  void MeasuredKeep(const sAEMeasurements& last) {
    if (IsMeasured(last)) measured = last;
  }
  void MeasuredRecall(sAEMeasurements& current) const {
    if (!IsMeasured(current)) current = measured;
  }
  static bool IsMeasured(const sAEMeasurements& ae) { return ae.targetSceneBrightness != 0; }
};

// SIFR is a second, short read-out of each frame that the sensor stacks under the image.
struct IcSifrWishes {
  bool enabled = false;         // The channel takes the second read-out apart from the image.
  std::uint32_t rawOutput = 0;  // IC_PROPERTY_SIFR_RAW_OUTPUT; 1 writes the second read-out to memory only on request.
  std::uint32_t poolSelector = 0;  // IC_PROPERTY_SIFR_POOL
};

struct IcSifrState : IcSifrWishes {
  bool stacked = false;  // Taken apart from the current frame: the image is half as high as the sensor's output.
  bool active = false;   // IC_PROPERTY_SIFR_ACTIVE
};

// The streams that the sensor sends beside its image, over the serial link.
struct IcSideDataState {
  // Bits of `path`.
  static constexpr std::uint32_t kStream1 = 1u << 0;
  static constexpr std::uint32_t kStream2 = 1u << 1;
  static constexpr std::uint32_t kStream3 = 1u << 2;
  static constexpr std::uint32_t kPacketSeen = 1u << 13;     // The current frame carried a packet.
  static constexpr std::uint32_t kSplitPdJustOn = 1u << 14;  // The next side-band error is expected.
  static constexpr std::uint32_t kImageStream = 1u << 15;

  // The values of IC_PROPERTY_SPLIT_PD.
  enum eSplitPd : std::uint32_t { kSplitPdOff = 0, kSplitPdTurnOff = 1, kSplitPdOn = 2, kSplitPdTurnOn = 3 };

  bool HasImage() const { return (path & kImageStream) != 0; }
  bool HasSideData() const { return (path & (kImageStream - 1)) != 0; }

  std::uint32_t path = kImageStream;
  eSplitPd splitPd = kSplitPdOff;
  bool splitPdActive = false;  // The sensor sends split phase-detection data, for which a buffer is armed.
};

// Auto-exposure may pause the sensor between frames, so that the projector can cool down.
struct IcPausedStream {
  enum eState : int { kRunning = 0, kRequested = 1, kLastFrame = 2, kDue = 3, kPaused = 4 };

  eState state = kRunning;
  bool awaitsFrame = false;   // It is over, but the sensor has yet to begin a frame.
  std::uint64_t start = 0;    // Time code.
  std::uint16_t minimum = 0;  // The shortest pause that lets the running frame end, in units of 100 µs.
};

struct IcPauseState : IcPausedStream {
  std::uint16_t histogram[4] = {};  // Pauses of up to 100, 250 and 400 ms, and longer ones.
};

// What the host has set for a camera of a pair.
struct IcPairWishes {
  std::uint16_t configuredSkipInterval = 0;

  // Limits of an exposure that is matched to the other camera's; 0 is none.
  std::uint32_t gainCap = 0x100;
  std::uint32_t maxExposureUs = 0;
};

// The camera's part in its pair, which the wrapper decides.
struct IcPairState : IcPairWishes {
  std::uint16_t skipInterval = 1;  // One frame in so many is delivered.
  std::uint16_t skipPhase = 0;
  bool frameDue = false;      // The pair wants this frame regardless of the interval.
  std::uint8_t statMS = 1;    // The camera's statistics lead the pair. Both flags are 1 for a lone camera.
  std::uint8_t prevMS = 1;    // The camera's frames are the preview.
  std::uint32_t syncTag = 0;  // Pairs the two cameras' frames.
  std::uint32_t alternateSyncTag = 0;
  bool sessionActive = false;         // From the start of a capture until its stop is asked for.
  sCIspMultiCamSession session = {};  // As the host's session status reports it.
};
