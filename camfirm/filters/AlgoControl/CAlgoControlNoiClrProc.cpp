// Forwards the settings of the noise and colour blocks, from the temporal filter to local tone mapping.

#include "camfirm/filters/AlgoControl/AlgoControlProxies.h"
#include "camfirm/filters/AlgoControl/CAlgoControl.h"

int CAlgoControlNoiClrProc::SubBlockLock(std::uint64_t channel, int component, bool lock, bool now) {
  return Both(&CAlgoControl::SubBlockLock, channel, MapComponent(component), lock, now);
}

int CAlgoControlNoiClrProc::TFConfig(std::uint64_t channel, std::uint16_t first, std::uint16_t second, bool flag,
                                     bool now) {
  return Both(&CAlgoControl::TFConfig, channel, first, second, flag, now);
}

int CAlgoControlNoiClrProc::BufConfig(std::uint64_t channel, void* reference, std::uint32_t stride, void* history,
                                      std::uint32_t historyStride, std::uint16_t width, std::uint16_t height,
                                      eFEPixelFormat format, bool now) {
  return Both(&CAlgoControl::BufConfig, channel, reference, stride, history, historyStride, width, height, format, now);
}

int CAlgoControlNoiClrProc::TFEnable(std::uint64_t channel, bool enable, bool now) {
  return Both(&CAlgoControl::TFEnable, channel, enable, now);
}

int CAlgoControlNoiClrProc::TFTNRAverageEnable(std::uint64_t channel, std::uint32_t enable, eCTFAverageMode mode) {
  return Both(&CAlgoControl::TFTNRAverageEnable, channel, enable, mode);
}

int CAlgoControlNoiClrProc::TFTNRAverageFrameCountSet(std::uint64_t channel, std::uint32_t frames) {
  return Both(&CAlgoControl::TFTNRAverageFrameCountSet, channel, frames);
}

int CAlgoControlNoiClrProc::NFKnobSet(std::uint64_t channel, std::uint8_t knob) {
  return Both(&CAlgoControl::NFKnobSet, channel, knob);
}

int CAlgoControlNoiClrProc::NFKnobGet(std::uint64_t channel, std::uint8_t* knob) {
  return Primary(&CAlgoControl::NFKnobGet, channel, knob);
}

int CAlgoControlNoiClrProc::CNFKnobSet(std::uint64_t channel, std::uint8_t knob) {
  return Both(&CAlgoControl::CNFKnobSet, channel, knob);
}

int CAlgoControlNoiClrProc::CNFKnobGet(std::uint64_t channel, std::uint8_t* knob) {
  return Primary(&CAlgoControl::CNFKnobGet, channel, knob);
}

int CAlgoControlNoiClrProc::CNFEnable(std::uint64_t channel, bool enable, bool forStills) {
  return Both(&CAlgoControl::CNFEnable, channel, enable, forStills);
}

int CAlgoControlNoiClrProc::LuxAdaptationSuspend(std::uint64_t channel, eLATableID id) {
  return Both(&CAlgoControl::LuxAdaptationSuspend, channel, id);
}

int CAlgoControlNoiClrProc::LuxAdaptationResume(std::uint64_t channel, eLATableID id) {
  return Both(&CAlgoControl::LuxAdaptationResume, channel, id);
}

int CAlgoControlNoiClrProc::LuxAdaptationTableSet(std::uint64_t channel, eLATableID id, const sLATable* table,
                                                  const sLATableBias* bias) {
  return Both(&CAlgoControl::LuxAdaptationTableSet, channel, id, table, bias);
}

int CAlgoControlNoiClrProc::LuxAdaptationTableGet(std::uint64_t channel, eLATableID id, sLATable* table,
                                                  sLATableBias* bias) {
  return Primary(&CAlgoControl::LuxAdaptationTableGet, channel, id, table, bias);
}

int CAlgoControlNoiClrProc::LuxAdaptationInputModeSet(std::uint64_t channel, eLuxScale scale) {
  return Both(&CAlgoControl::LuxAdaptationInputModeSet, channel, scale);
}

int CAlgoControlNoiClrProc::LuxAdaptationInputModeGet(std::uint64_t channel, eLuxScale* scale) {
  return Primary(&CAlgoControl::LuxAdaptationInputModeGet, channel, scale);
}

int CAlgoControlNoiClrProc::LuxAdaptationOpModeSet(std::uint64_t channel, eLATableID id, eLAOpMode mode) {
  return Both(&CAlgoControl::LuxAdaptationOpModeSet, channel, id, mode);
}

int CAlgoControlNoiClrProc::GammaMemAccess(std::uint64_t channel, std::uint16_t* table, std::uint16_t start,
                                           std::uint16_t read, std::uint16_t count, bool write, bool now) {
  return Both(&CAlgoControl::GammaMemAccess, channel, table, start, read, count, write, now);
}

int CAlgoControlNoiClrProc::CSCCoefficientsSet(std::uint64_t channel, const std::int16_t* coefficients,
                                               eAlgoControlFlowType flow, bool now) {
  return Both(&CAlgoControl::CSCCoefficientsSet, channel, coefficients, flow, now);
}

int CAlgoControlNoiClrProc::CSCConfigSet(std::uint64_t channel, const sCLRProcCSCSettings* settings,
                                         eAlgoControlFlowType flow, bool now) {
  return Both(&CAlgoControl::CSCConfigSet, channel, settings, flow, now);
}

int CAlgoControlNoiClrProc::ThumbnailConfigSet(std::uint64_t channel, const sCLRProcHITHThumbnailConfig* config,
                                               bool now) {
  return Both(&CAlgoControl::ThumbnailConfigSet, channel, config, now);
}

int CAlgoControlNoiClrProc::LTMGridConfig(std::uint64_t channel, int offsetX, int offsetY, std::uint16_t cellWidth,
                                          std::uint16_t cellHeight, bool now) {
  return Both(&CAlgoControl::LTMGridConfig, channel, offsetX, offsetY, cellWidth, cellHeight, now);
}

int CAlgoControlNoiClrProc::LTMCompGainConfig(std::uint64_t channel, std::uint16_t intervalX, std::uint16_t intervalY,
                                              bool now) {
  return Both(&CAlgoControl::LTMCompGainConfig, channel, intervalX, intervalY, now);
}

int CAlgoControlNoiClrProc::HITHBufferSizeGet(std::uint64_t channel, std::uint32_t* size) {
  return Both(&CAlgoControl::HITHBufferSizeGet, channel, size);
}
