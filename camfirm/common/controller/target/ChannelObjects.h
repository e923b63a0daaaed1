#pragma once

#include <cstdint>

#include "camfirm/protocol/PoolKind.h"

class CAEVorte;
class CAFVorte;
class CAWBVorte;
class CBuffer;
class CBufferPoolDynamic;
class CBufferPoolStatic;
class CDepthHistProc;
class CICBase;
class CLSC;
class CLTM;
class CPipe;
class CToneCurve;

struct sDSCPipes {
  CPipe* reprocess = nullptr;
  CPipe* offlineFaceDetection = nullptr;
  CPipe* generalProcess = nullptr;
  CPipe* userAgent = nullptr;
  CPipe* offlineFaceDetectionDcn = nullptr;
};

// References to host buffers, held until the next request or the end of the session.
struct sDSCGeneralProcess {
  CBuffer* parameters = nullptr;
  CBuffer* outputMeta = nullptr;
  CBuffer* input = nullptr;
  CBuffer* output[5] = {};
};

// The pool manager keeps the host's buffers in their pools instead of giving them back. It goes on doing so when the
// controller is reset.
struct sDSCRecycling {
  bool active = false;
  bool emptyOnly = true;  // else filled buffers stay too
};

// The camera module, as it describes itself when the channel is set up.
struct sDSCModule {
  std::uint32_t sensorId = 0;
  std::uint16_t hardwareId = 0;
  std::uint8_t firstPixel = 0;
  bool hasFocus = false;
  std::uint16_t nativeFocusLower = 0;
  std::uint16_t nativeFocusUpper = 0;
  std::uint32_t oisType = 0;  // 0: no stabilisation
  bool apsFull = false;
  bool apsReduced = false;
  bool colorCalibration = false;
  bool sideBySideStill = false;
  std::uint32_t splitPDBytes = 0;
  std::uint16_t rawLineLimit[2] = {};  // pixels
};

// What the host wants whatever the sensor's tuning says.
struct sDSCOverrides {
  static constexpr std::uint8_t kUnset = 0xff;

  std::int32_t flowType = -1;        // low 4 bits; -1: none
  std::int32_t statDecimation = -1;  // bits 0 and 1: the two flags; -1: none
  std::uint8_t sideBySide = kUnset;
  std::uint8_t rawCompressed = kUnset;
};

// What outlives a reset of the controller, which may come while the channel is set up. Filters that the channel lacks
// are null.
struct sDSCChannelObjects {
  std::uint64_t channel = 0;
  CICBase* capture = nullptr;
  CAEVorte* ae = nullptr;
  CAFVorte* af = nullptr;
  CAWBVorte* awb = nullptr;
  CLSC* lsc = nullptr;
  CLTM* ltm = nullptr;
  CToneCurve* toneCurve = nullptr;
  CDepthHistProc* depthHistogram = nullptr;

  CBufferPoolDynamic* pool[kPoolStride] = {};  // by ePoolKind; some are null
  sDSCRecycling recycling;
  CBufferPoolStatic* controllerMeta = nullptr;
  sDSCPipes pipes;
  sDSCGeneralProcess generalProcess;

  sDSCModule module;
  std::uint32_t maxRawWidth = 0;
  std::uint32_t maxRawHeight = 0;
  std::uint32_t setFileVersion = 0;
  std::uint32_t setFileSubVersion = 0;
  sDSCOverrides overrides;
};
