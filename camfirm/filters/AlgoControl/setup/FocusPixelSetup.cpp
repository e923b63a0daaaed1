// The correction of focus pixels in the image, and the two outputs that deliver them to phase detection.

#include <bit>
#include <cstring>

#include "camfirm/IspEngine/driver/CISPRawProcDrv.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/CEnvironment.h"
#include "camfirm/filters/AlgoControl/CAlgoControlTq11.h"
#include "camfirm/filters/AlgoControl/setup/BlockRules.h"
#include "camfirm/service/CNoiseModel.h"
#include "camfirm/service/CServiceResource.h"

using namespace algoctl;

namespace {

using PDAF::ISP::PDC;
using PDAF::ISP::StreamLayout;

// Whether this frame's focus pixels go to phase detection.
bool IsOutputDue(const Frame& frame) {
  const sMetaData& meta = frame.meta;
  const PDAF::Sensor& sensor = frame.ch.defects.pdafSensor;
  if (!sensor.descr || sensor.binX != 1 || sensor.binY != 1) return false;
  if (!Slots::instance) return IsLive(frame);

  float phase = 0;
  int index = -1, group = -1;
  const std::uint32_t slot = meta.pdRateMode ? Slots::kFocusPixels : Slots::kSecondFocusPixels;
  const bool due = Slots::instance->IsSlotReadyToRun(slot, 0, meta.frameNumber, phase, index, meta.decimationStep,
                                                     group, meta.chIndex);
  const auto* input = frame.host.Get<sCIspMetaDataSharedInput>();
  return (due || (!meta.pdRateMode && input && phase < input->frameSkippingInterval)) && IsLive(frame);
}

bool AreOutputsDisabledAtBoot() {
  constexpr std::uint64_t kArgument = 5;
  std::uint32_t value = 0;
  if (CEnvironment::instance) CEnvironment::instance->BootArg(kArgument, &value);
  return value != 0;
}

void SwitchesSet(const Frame& frame, PDC::Input& input) {
  const auto& defects = frame.ch.defects;
  const auto& wanted = defects.focusPixelEnable;
  const bool due = IsOutputDue(frame);
  const bool extracted = defects.pdafSensor.descr && !frame.meta.pdpParams && !frame.ch.drv.rawProcDrv->IsPDPBypass(0);
  input.fpxEnable = extracted && wanted[DefectFields::kCrosstalk];
  input.fpcEnable = extracted && wanted[DefectFields::kCorrection];
  const bool outputs = input.fpcEnable && !AreOutputsDisabledAtBoot();
  input.fpcStreams = outputs && wanted[DefectFields::kPixelOutput] && (due || defects.fpcDataEnableActive);
  input.afeExtract = outputs && due && wanted[DefectFields::kPhaseExtraction];
  input.afeStreams = outputs && due && wanted[DefectFields::kPhaseOutput];
  input.afeOn = true;
}

void ConditionsSet(const Frame& frame, PDC::Input& input) {
  const sMetaData& meta = frame.meta;
  input.binPhase = meta.rawPixelInfo.firstPixel;
  input.scaleC = kUnityQ12;
  if (const auto* exposure = frame.host.Get<sCIspMetaDataSharedAE>()) {
    input.strength = exposure->luxMean;
    input.scaleA = exposure->analogGain;
    input.scaleB = exposure->sensorDigitalGain;
    input.scaleC = RecordedIspGain(*exposure, meta);
  }
  const bool hasModel = CNoiseModel::instance && meta.chIndex < kServiceChannels;
  if (const sSensorNoiseModel* model = hasModel ? CNoiseModel::instance->SensorNoiseModelGet(meta.chIndex) : nullptr) {
    if (model->readNoiseUnitGain) input.noiseA = model->readNoiseUnitGain;
    if (model->readNoiseHighGain) input.noiseB = model->readNoiseHighGain;
    if (model->conversionGain) input.noiseGain = model->conversionGain;
  }
  input.blackLevel = meta.blackLevel;
  input.level = meta.blcRangeGain << 4;
  const auto& gains = meta.awb.normalizedGains;
  input.gainR = gains[0];
  input.gainG = (gains[1] + gains[2]) / 2;
  input.gainB = gains[3];
  input.roi = std::bit_cast<PDAF::Rect>(meta.af.pdafTailRect);
  input.afeAltMode = meta.af.pdafTailValue;
}

// Only a second window that carries the first on to the right adds pixels to the outputs.
bool Continues(const sBTRect& second, const sBTRect& first) {
  const bool inside = second.x >= first.x && second.x + second.width <= first.x + first.width;
  return second.y == first.y && second.height == first.height && second.x < first.x + first.width && !inside;
}

sBTRect RectWithin(const sBTRect& window, std::uint32_t x0, std::uint32_t y0, std::uint32_t x1, std::uint32_t y1) {
  return {window.x + x0, window.y + y0, x1 - x0, y1 - y0};
}

void OutputsNote(const Frame& frame, std::size_t unit) {
  constexpr std::size_t kReportedSizeOffset = 0xC8;
  constexpr RegisterField kWindowFlag = FieldBit(6);
  sMetaData& meta = frame.meta;
  auto& defects = frame.ch.defects;
  const PDC& params = defects.pdcConfig[unit];
  const StreamLayout& phases = params.afe.streamLayout;
  const std::uint32_t pixelBytes = params.fpc.streamLayout.size;
  defects.staticDpcParams.focusOutputASize[unit] = pixelBytes;
  defects.staticDpcParams.focusOutputBSize[unit] = phases.size;
  std::uint8_t* report = frame.host.Bytes(kHostMetaPdpRegion, kReportedSizeOffset + sizeof pixelBytes);
  if (unit == 0 && report) std::memcpy(report + kReportedSizeOffset, &pixelBytes, sizeof pixelBytes);

  const sBTRect& window = meta.pdpWindow[unit];
  if (phases.size) {
    meta.pdcWindowA[unit] = RectWithin(window, phases.x0, phases.y0, phases.x1, phases.y1);
    meta.pdcWindowFlag = kWindowFlag.Get(params.afe.control);
  }
  meta.pdcWindowB[unit] = RectWithin(window, phases.fullX0, phases.fullY0, phases.fullX1, phases.fullY1);
}

// Gives the host both units' parameters, and where each output will lie in its copy of the pixels.
void DebugCopy(const Frame& frame) {
  struct Output {
    std::uint32_t offset;
    StreamLayout layout;
  };
  struct Unit {
    PDAF::ISP::PDP extraction;
    std::uint8_t unused0[8192 - sizeof extraction];
    PDC correction;
    std::uint8_t unused1[8192 - sizeof correction];
    Output outputs[2];
  };
  static_assert(sizeof(Unit) == 16928);
  constexpr std::uint64_t kPixelBytesMax = 10'000'032;
  auto* units = reinterpret_cast<Unit*>(frame.host.Bytes(kHostMetaAFStatistics, kRawScaleUnits * sizeof(Unit)));
  if (!units) return;

  std::uint32_t used = 0;
  const auto describe = [&](std::uint64_t size, const StreamLayout& layout, Output& output) {
    const std::uint64_t padded = (size + 7) & ~7ull;
    output = {};
    if (!size || used + padded > kPixelBytesMax) return;
    output = {used, layout};
    used += padded;
  };
  const auto& defects = frame.ch.defects;
  for (std::size_t unit = 0; unit < kRawScaleUnits; ++unit) {
    const PDC& params = defects.pdcConfig[unit];
    units[unit].extraction = defects.pdpConfig[unit];
    units[unit].correction = params;
    describe(defects.staticDpcParams.focusOutputASize[unit], params.fpc.streamLayout, units[unit].outputs[0]);
    describe(defects.staticDpcParams.focusOutputBSize[unit], params.afe.streamLayout, units[unit].outputs[1]);
  }
}

}  // namespace

// Focus pixels and defects share a stage, so this runs after the defects' setup, and keeps their correction off if that
// has bypassed the stage.
void CAlgoControlTq11::FocusPixelSetup(const Frame& frame) {
  Channel& ch = frame.ch;
  sMetaData& meta = frame.meta;
  StaticDpcParams& sizes = ch.defects.staticDpcParams;
  const bool defectsOff = ch.drv.rawProcDrv->IsPDCBypass();
  PDC::Input common;
  SwitchesSet(frame, common);
  sizes.focusOutputASize = sizes.focusOutputBSize = {};
  std::ranges::fill(meta.pdcWindowA, sBTRect{});
  std::ranges::fill(meta.pdcWindowB, sBTRect{});
  meta.pdcWindowFlag = 0;
  if (!ch.frame.AreSettingsDue()) return;

  ConditionsSet(frame, common);
  for (std::size_t unit = 0; unit < kRawScaleUnits; ++unit) {
    PDC& params = ch.defects.pdcConfig[unit];
    CISPRawScaleDrv& drv = *ch.drv.rawScaleDrv[unit];
    const sBTRect& window = meta.pdpWindow[unit];
    if (!(common.fpcEnable || common.fpxEnable) || IsEmpty(window)) {
      params.GenBypass();
      drv.PDCSetConfigFP(params);
      continue;
    }
    PDC::Input input = WindowInput(window, ch.defects.pdafSensor, common);
    if (unit == 1 && !Continues(window, meta.pdpWindow[0]))
      input.fpcStreams = input.afeExtract = input.afeStreams = false;
    params.Gen(ch.defects.pdafSensor, input);
    drv.PDCSetFP(params);
    if (defectsOff) drv.DPCDisable();
    drv.PDCBypass(false);
    OutputsNote(frame, unit);
  }

  DmaSwitches& dma = ch.frame.dmaEnableCurrent;
  dma[kDmaFocusOutputA0] = sizes.focusOutputASize[0];
  dma[kDmaFocusOutputB0] = sizes.focusOutputBSize[0];
  dma[kDmaFocusOutputA1] = sizes.focusOutputASize[1];
  dma[kDmaFocusOutputB1] = sizes.focusOutputBSize[1];
  DebugCopy(frame);
}
