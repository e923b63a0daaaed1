#pragma once

#include <cstdint>
#include <optional>

#include "camfirm/common/controller/target/ChannelAlgorithms.h"
#include "camfirm/common/controller/target/ChannelConfiguration.h"
#include "camfirm/common/controller/target/ChannelObjects.h"
#include "camfirm/common/controller/target/ChannelOutputs.h"

// The way of the frames through the image flow.
struct sDSCFlow {
  static constexpr std::uint32_t kUndetermined = 255;
  static constexpr std::int32_t kNotForced = -1;
  static constexpr std::uint32_t kWithVision = 1;  // Values of `processingMode`.
  static constexpr std::uint32_t kProcessingOnly = 2;

  bool BypassesFrontEnd() const { return type == 3; }
  bool ReadsMemory() const { return type == 1 || BypassesFrontEnd(); }  // The back end does not take the frames live.
  // In standby, too, what the host changes must reach the filters at once, since no start will bring it.
  bool HasStarted() const { return streaming || inStandby; }

  std::uint32_t type = kUndetermined;
  std::int32_t sessionType = kNotForced;  // wanted by a multi-camera session, unless the host overrides it
  bool forceType3 = false;                // for video stabilisation
  std::uint32_t connectionMode = 0;
  bool connectionMode4 = false;
  bool dual = false;
  bool fromMemory = false;  // where the sensor has no rule of its own
  bool streaming = false;
  bool inStandby = false;
  bool standbyRequested = false;
  bool resumed = false;
  bool highPerformance = false;
  std::uint32_t processingMode = 0;
};

// Raw frames that come back from the host, and still captures.
struct sDSCReprocess {
  static constexpr std::uint32_t kRaw = 1;  // Values of `mode`.
  static constexpr std::uint32_t kReplay = 2;

  bool IsRaw() const { return mode == kRaw; }

  std::uint32_t mode = 0;
  std::uint32_t outputFormat = 0;
  std::uint8_t cropMode = CROP_MAIN;             // the output that raw crops and statistics follow
  std::uint32_t quadraMode = 0;                  // full-resolution capture, 0-2
  std::uint16_t captureMode = kNoConfiguration;  // the sensor's configuration for still captures
};

struct sDSCBuffers {
  bool paired = false;             // they go together with those of the other rear camera
  std::uint32_t extra = 0;         // raw buffers for the frame history
  std::uint32_t localRawMode = 0;  // 0: no local raw buffers
  std::uint32_t inputStride = 0;
  std::uint32_t rawReadout = 0;  // set by camera control 3
  bool rawReadoutFull = false;   // set by camera controls 3 and 4
};

struct sDSCMultiCam {
  bool member = false;       // of a session
  bool independent = false;  // exposes without regard to its master
  // The wide camera's field of view over the tele camera's, and the ultra-wide camera's over the wide one's.
  std::uint16_t fieldOfView[2] = {2 * kZoom1x, 2 * kZoom1x};
  std::int32_t fieldOfViewDelta[2] = {};
  std::uint16_t zoomed = 0;        // by the session's zoom
  std::uint16_t lastZoom[4] = {};  // that zoom's entry
  bool skipsFrames = false;        // as many as its master's frame rate asks for
  std::uint32_t skipRatio = 0;
};

// All that the generation controllers know about one camera channel. Frame rates are 8.8 fixed point, zoom factors in
// 1/1024.
struct sDSCChannelInfo : sDSCChannelObjects {
  sDSCConfiguration configuration;
  sDSCFlow flow;
  sDSCReprocess reprocess;
  sDSCBuffers buffers;

  sDSCFrontEndScaler fes;
  sDSCRequestFrame requestFrame;
  sDSCOutput output[kBackEndOutputs];
  sDSCYCCOutput ycc;
  eOutputCrop cropInUse = CROP_MAIN;
  sDSCZoom zoom;
  sDSCPreview preview;
  sDSCPyramid pyramid;

  sDSCExposure exposure;
  sDSCWhiteBalance whiteBalance;
  sDSCFocus focus;
  sDSCToneMapping tone;
  sDSCLensShading lensShading;
  sDSCFaceDetection faceDetection;
  sDSCStatistics statistics;
  sDSCMultiCam multiCam;

  sBTRect CurrentCrop() const;  // what the output in use shows of the front-end scaler's image
  bool IsConfigured() const { return configuration.selected != kNoConfiguration; }
  bool AdjustsScaler() const { return ycc.cropSupported && fes.cropActive; }  // to the outputs' crops
  std::optional<std::uint32_t> ForcedFlowType() const;                        // by the host, or else by a session
  bool WritesOneReadout() const;        // Of a frame with two exposures, only half of the lines go to memory.
  sRectSize RawBufferSize() const;      // of the frames that capture writes to memory
  std::uint32_t MetaDataBytes() const;  // of the host's buffers; asks the capture filter
  // Gives a pool's buffers one plane. A pool that the channel lacks is skipped.
  void PoolConfigure(ePoolKind kind, unsigned long stride, unsigned long lines) const;
  // Forgets what the host has chosen for its last session. Calibrations and overrides stay.
  void Reset();
};
