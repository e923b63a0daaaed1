#include "camfirm/bases/CICBase.h"

int CICBase::ConfigurationGet(std::uint64_t, std::uint32_t, sCICConfigurationGet*, eContextSwitchConfiguration) {
  return 0;
}

int CICBase::ConfigurationSet(std::uint64_t, std::uint32_t, bool) { return 0; }

int CICBase::CaptureConfig(std::uint64_t, std::uint16_t, std::uint16_t, const sBTRect*, std::uint16_t, std::uint16_t,
                           bool) {
  return 0;
}

int CICBase::StreamingModeSet(std::uint64_t, eStreamingMode, bool) { return 0; }

int CICBase::InitExposureTimeSet(std::uint64_t, std::uint32_t, bool) { return 0; }

int CICBase::HwInfoGet(std::uint64_t, sCICHwInfo*, bool) { return 0; }

int CICBase::InfoGet(std::uint64_t, sCICInfo*) { return 0; }

int CICBase::SetfileInfoSet(std::uint64_t, std::uint32_t, std::uint32_t) { return 0; }

int CICBase::DeviceReset(std::uint64_t, eCICDevice) { return 0; }

int CICBase::HighFPSAFConfig(std::uint64_t, bool) { return 0; }

int CICBase::HighFPSAFRestoreAEEnable(std::uint64_t, bool) { return 0; }

std::uint64_t CICBase::MetaDataSizeGet(std::uint64_t) { return 0; }

int CICBase::PropertyWrite(std::uint64_t, std::uint32_t, std::uint32_t) { return 0; }

int CICBase::ProcWindowSizeSet(std::uint64_t, eProcWindow, const sBTRect*, const sRectSize*) { return 0; }

int CICBase::PDAFInfoGet(std::uint64_t, std::int32_t, PDAF::Sensor*) { return 0; }

int CICBase::QudraFullResCaptureEnable(std::uint64_t, eCICQudraFullCaptureMode) { return 0; }

int CICBase::NativeFocusLimitsSet(std::uint64_t, std::uint16_t, std::uint16_t, bool) { return 0; }

int CICBase::VisionRawResizeEnable(std::uint64_t, bool) { return 0; }

int CICBase::PreviewScalerSet(std::uint64_t, std::uint8_t) { return 0; }

int CICBase::InitSifrBufferConfig(std::uint64_t) { return 0; }
