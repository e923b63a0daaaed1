#include "camfirm/filters/AlgoControl/AlgoControlProxies.h"

#include <span>

#include "camfirm/filters/AlgoControl/CAlgoControl.h"
#include "camfirm/filters/AlgoControl/PipeComponent.h"

using namespace algoctl;

namespace {

int AtOrFirst(std::span<const PipeComponent> components, int index) {
  return components[static_cast<std::size_t>(index) < components.size() ? index : 0];
}

}  // namespace

CAlgoControlProcBase::CAlgoControlProcBase(const char* name, CObject* parent, std::uint64_t handleCount,
                                           eAlgoControlMapping mapping)
    : CObject(name, parent),
      handles_(static_cast<Handle*>(_ffwCalloc(handleCount, sizeof(Handle)))),
      handleCount_(handles_ ? handleCount : 0),
      mapping_(mapping) {}

CAlgoControlProcBase::~CAlgoControlProcBase() { _ffwFree(handles_); }

void CAlgoControlProcBase::MapChannel(std::uint64_t channel, std::uint64_t* index,
                                      std::uint64_t* instanceChannel) const {
  const bool perChannel = mapping_ == ALGOCONTROL_MAPPING_PER_CHANNEL;
  *index = perChannel ? channel : 0;
  *instanceChannel = perChannel ? 0 : channel;
}

void CAlgoControlProcBase::InitHandle(std::uint64_t index, CAlgoControl* primary, CAlgoControl* secondary) {
  if (index < handleCount_) handles_[index] = {primary, secondary};
}

CAlgoControlProcBase::Handle CAlgoControlProcBase::HandleGet(std::uint64_t& channel) const {
  std::uint64_t index;
  MapChannel(channel, &index, &channel);
  return index < handleCount_ ? handles_[index] : Handle{};
}

int CAlgoControlProcBase::PropertyWrite(std::uint64_t channel, std::uint32_t id, std::uint32_t value) {
  return Both(&CAlgoControl::PropertyWrite, channel, id, value);
}

int CAlgoControlNoiClrProc::HITHBufferSizeGet(std::uint64_t channel, std::uint32_t* size) {
  return Both(&CAlgoControl::HITHBufferSizeGet, channel, size);
}

int CAlgoControlProcBase::ComponentEnable(std::uint64_t channel, int component, bool enable, bool now) {
  return Both(&CAlgoControl::ComponentEnable, channel, MapComponent(component), enable, now);
}

int CAlgoControlProcBase::ComponentRegionSet(std::uint64_t channel, int component, const sBTRect* region, bool now) {
  return Both(&CAlgoControl::ComponentRegionSet, channel, MapComponent(component), region, now);
}

int CAlgoControlBayerProc::MapComponent(int component) const {
  static constexpr PipeComponent kComponents[] = {kPipeBlackLevel,
                                                  kPipeLinearisation,
                                                  kPipeBlackLevel,
                                                  kPipeDefects,
                                                  kPipeRawNoiseFilter,
                                                  kPipeLensShading,
                                                  kPipeWhiteBalance,
                                                  kPipeBlackLevel,
                                                  kPipeHighlightRecovery,
                                                  kPipeFixedPatternNoise,
                                                  kPipeBlackLevel,
                                                  kPipeFocusPixels,
                                                  kPipeRawNoiseFilter,
                                                  kPipeRVF,
                                                  kPipeHRD,
                                                  kPipeDemosaic,
                                                  kPipeRawCSC,
                                                  kPipeRawGamma,
                                                  kPipeRawCSC2,
                                                  kPipeRawScaler};
  return AtOrFirst(kComponents, component);
}

int CAlgoControlNoiClrProc::MapComponent(int component) const {
  static constexpr PipeComponent kComponents[] = {kPipeNoiseInputCSC,
                                                  kPipeNoiseInputGamma,
                                                  kPipeNoiseFilterCSC,
                                                  kPipeCTF,
                                                  kPipeNoiseFilter,
                                                  kPipeNoiseInverseCSC,
                                                  kPipeNoiseOutputGamma,
                                                  kPipeNoiseOutputCSC,
                                                  kPipeLocalToneMapping,
                                                  kPipeGOC1,
                                                  kPipeCCM,
                                                  kPipeCLUT,
                                                  kPipeHistogram,
                                                  kPipeGOC2,
                                                  kPipeColourGamma,
                                                  kPipeColourCSC,
                                                  kPipeCPP,
                                                  kPipeHueSaturation,
                                                  kPipeBHist,
                                                  kPipeHDEC,
                                                  kPipeThumbnail,
                                                  kPipeLocalHistogram,
                                                  kPipeGlobalHistogram,
                                                  kPipeReserved};
  return AtOrFirst(kComponents, component);
}

// UNBUILT: the operations below forward nothing yet
int CAlgoControlBayerProc::DPCEnable(std::uint64_t, bool, bool) { return 0; }
int CAlgoControlBayerProc::DefectivePixelTableConfig(std::uint64_t, const void*, std::uint32_t, eImageCaptureType,
                                                     std::uint32_t) {
  return 0;
}
int CAlgoControlBayerProc::BLCConfig(std::uint64_t, eColorChannel, std::uint16_t, std::uint32_t, std::uint32_t,
                                     std::uint32_t, std::uint32_t, std::uint32_t) {
  return 0;
}
int CAlgoControlBayerProc::RNFEnable(std::uint64_t, bool, bool) { return 0; }
int CAlgoControlBayerProc::RNFOptCenterSet(std::uint64_t, std::uint16_t, std::uint16_t) { return 0; }
int CAlgoControlBayerProc::RNFBinningModeSet(std::uint64_t, std::uint8_t, std::uint8_t) { return 0; }
int CAlgoControlBayerProc::RNFKnobGainAdaptationTableSet(std::uint64_t, std::uint16_t, const std::uint16_t*,
                                                         const std::uint8_t*) {
  return 0;
}
int CAlgoControlBayerProc::RNFKnobSet(std::uint64_t, std::uint8_t) { return 0; }
int CAlgoControlBayerProc::FSCLCropSet(std::uint64_t, const sBTRect*) { return 0; }
int CAlgoControlBayerProc::FSCLOutputSizeSet(std::uint64_t, std::uint16_t, std::uint16_t) { return 0; }
int CAlgoControlBayerProc::PDAFSensorSet(std::uint64_t, const PDAF::Sensor&) { return 0; }
int CAlgoControlBayerProc::LSParamsCroppedImageSet(std::uint64_t, const sLSParamsCropped*) { return 0; }
int CAlgoControlBayerProc::LensShadingModeSet(std::uint64_t, eLSMode) { return 0; }
int CAlgoControlBayerProc::ALSEnableSet(std::uint64_t, bool, eCIspALSMethod) { return 0; }
int CAlgoControlBayerProc::ALSCOperationModeSet(std::uint64_t, eALSCOpMode) { return 0; }
int CAlgoControlBayerProc::SBSEnable(std::uint64_t, bool, bool) { return 0; }
int CAlgoControlNoiClrProc::TFConfig(std::uint64_t, std::uint16_t, std::uint16_t, bool, bool) { return 0; }
int CAlgoControlNoiClrProc::BufConfig(std::uint64_t, void*, std::uint32_t, void*, std::uint32_t, std::uint16_t,
                                      std::uint16_t, eFEPixelFormat, bool) {
  return 0;
}
int CAlgoControlNoiClrProc::TFEnable(std::uint64_t, bool, bool) { return 0; }
int CAlgoControlNoiClrProc::GammaMemAccess(std::uint64_t, std::uint16_t*, std::uint16_t, std::uint16_t, std::uint16_t,
                                           bool, bool) {
  return 0;
}
int CAlgoControlNoiClrProc::CSCCoefficientsSet(std::uint64_t, const std::int16_t*, eAlgoControlFlowType, bool) {
  return 0;
}
int CAlgoControlNoiClrProc::CSCConfigSet(std::uint64_t, const sCLRProcCSCSettings*, eAlgoControlFlowType, bool) {
  return 0;
}
int CAlgoControlNoiClrProc::LTMGridConfig(std::uint64_t, int, int, std::uint16_t, std::uint16_t, bool) { return 0; }
int CAlgoControlNoiClrProc::LTMCompGainConfig(std::uint64_t, std::uint16_t, std::uint16_t, bool) { return 0; }
