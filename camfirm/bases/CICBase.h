#pragma once

#include <cstdint>

#include "camfirm/bases/sCICConfigurationGet.h"
#include "camfirm/bases/sCICHwInfo.h"
#include "camfirm/ffw64_rtxc/ffw/CObject.h"

namespace PDAF {
struct Sensor;
}

enum eStreamingMode : std::uint32_t { STREAMING_STOP = 0, STREAMING_RESET = 2 };
enum eCICDevice : std::uint32_t { CIC_DEVICE_FOCUS = 1 };
enum eCICQudraFullCaptureMode : std::uint32_t { QUADRA_FULL_CAPTURE = 2 };
enum eProcWindow : std::uint32_t { PROC_WINDOW_FACE_DETECTION = 4 };

// The capture filter of a camera channel, as others command it. Operations wait until its task has carried them out.
// `now` false leaves them for its next frame. Nothing is behind it yet: there is no sensor, and every request succeeds.
class CICBase : public CObject {
 public:
  using CObject::CObject;

  virtual int ConfigurationGet(std::uint64_t channel, std::uint32_t configuration, sCICConfigurationGet* answer,
                               eContextSwitchConfiguration context);
  virtual int ConfigurationSet(std::uint64_t channel, std::uint32_t configuration, bool now);
  virtual int CaptureConfig(std::uint64_t channel, std::uint16_t width, std::uint16_t height, const sBTRect* crop,
                            std::uint16_t scaledWidth, std::uint16_t scaledHeight, bool now);
  virtual int StreamingModeSet(std::uint64_t channel, eStreamingMode mode, bool now);
  virtual int InitExposureTimeSet(std::uint64_t channel, std::uint32_t microseconds, bool now);
  virtual int HwInfoGet(std::uint64_t channel, sCICHwInfo* answer, bool withSerialNumber);
  virtual int InfoGet(std::uint64_t channel, sCICInfo* answer);
  virtual int SetfileInfoSet(std::uint64_t channel, std::uint32_t version, std::uint32_t subVersion);
  virtual int DeviceReset(std::uint64_t channel, eCICDevice device);
  virtual int HighFPSAFConfig(std::uint64_t channel, bool on);
  virtual int HighFPSAFRestoreAEEnable(std::uint64_t channel, bool on);
  virtual std::uint64_t MetaDataSizeGet(std::uint64_t channel);  // bytes for each frame
  virtual int PropertyWrite(std::uint64_t channel, std::uint32_t id, std::uint32_t value);
  virtual int ProcWindowSizeSet(std::uint64_t channel, eProcWindow window, const sBTRect* crop, const sRectSize* size);
  virtual int PDAFInfoGet(std::uint64_t channel, std::int32_t configuration, PDAF::Sensor* answer);
  virtual int QudraFullResCaptureEnable(std::uint64_t channel, eCICQudraFullCaptureMode mode);
  virtual int NativeFocusLimitsSet(std::uint64_t channel, std::uint16_t lower, std::uint16_t upper, bool now);
  virtual int VisionRawResizeEnable(std::uint64_t channel, bool on);
  virtual int PreviewScalerSet(std::uint64_t channel, std::uint8_t scaler);
  virtual int InitSifrBufferConfig(std::uint64_t channel);
};
