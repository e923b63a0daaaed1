#pragma once

#include <cstdint>

namespace algoctl {

// The identifiers of CAlgoControl::PropertyWrite and PropertyRead.
enum Property : std::uint32_t {
  kPropertyStabilisation = 0x802,
  kPropertyStabiliserParameters = 0x804,  // the first of four, which are accepted without effect, as the next
  kPropertyConstantFieldOfView = 0x808,
  kPropertyWarpOverride = 0x80b,
  kPropertyDepth = 0x1400,  // a write also sets it for stills
  kPropertyDepthMap = 0x1401,
  kPropertyVisionFlag = 0x1402,
  kPropertyRawBlockDebug = 0x1403,
  kPropertyStaticClut = 0x1404,
  kPropertyDepthFromScaler = 0x140c,
  kPropertyLtmMetaData = 0x140d,
  kPropertyLtmStatsSuppress = 0x140e,
  kPropertyDepthGdcDynamic = 0x140f,
  kPropertyRawResize = 0x1410,
  kPropertyKeyPoints = 0x1413,

  // These cannot be read.
  kPropertyFixedCropOrigin = 0x1405,
  kPropertyFixedCropSize = 0x1406,
  kPropertySqrtToneCurve = 0x140b,
  kPropertyRawResizeSensorMode = 0x1414,
  kPropertyStepGo = 0x1415,
  kPropertyManualStepOff = 0x1416,
  kPropertyReprocessAsStill = 0x1417,
  kPropertyTrace = 0x1418,  // 101 prints the topics
  kPropertyRawOutputSuppressed = 0x1423,
};

}  // namespace algoctl
