#include "camfirm/filters/Algorithm/3A/CLTM.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "camfirm/bases/FrameMessages.h"
#include "camfirm/bases/sLensShadingMeta.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/common/framework/TracePoint.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/common/misc/Records.h"
#include "camfirm/drivers/Algorithm/3A/CLTMDrv.h"
#include "camfirm/drivers/Algorithm/3A/LTMProperties.h"
#include "camfirm/drivers/FE/FEStats.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPool.h"
#include "camfirm/filters/Algorithm/3A/FilterCommandTable.h"
#include "camfirm/filters/Algorithm/3A/LocalStatistics.h"
#include "camfirm/service/CProcWindowService.h"
#include "camfirm/service/CROIService.h"

namespace {

constexpr std::uint32_t kSettleToken = 0;

struct ImageSize {
  std::uint16_t width;
  std::uint16_t height;
};
struct InitParams {
  ImageSize size;
  eLTMMode mode;
};

namespace Command {

using InitParamsSet = ValueCmd<6, InitParams>;
using ModeSet = ValueCmd<7, eLTMMode>;
using ParamsConfigure = ValueCmd<8, sLTMConfigureParams>;
using ParamsReset = ValueCmd<9, ImageSize>;
using DeInit = PlainCmd<10>;
using FilterStrengthSet = ValueCmd<11, std::uint32_t>;
using FilterStrengthGet = ValueCmd<12, std::uint32_t>;
using MSControlEnable = ValueCmd<13, bool>;
using EnableRGBToneCurve = ValueCmd<14, bool>;
using StartRGBToneCurve = PlainCmd<15>;
using StopRGBToneCurve = PlainCmd<16>;
using EnableHLGGammaCurve = ValueCmd<17, bool>;
using UpdateSuspend = PlainCmd<18>;
using UpdateResume = PlainCmd<19>;
using UpdateStart = PlainCmd<20>;
using UpdateStop = PlainCmd<21>;
using NShotUpdate = ValueCmd<22, std::uint16_t>;

}  // namespace Command

// The front end counts in 32 or 64 bins for each block.
void BlockHistogramsTake(const LocalStatistics& statistics, ltm::Histograms& out) {
  const std::uint32_t bins = statistics.localHistBins, fold = bins / ltm::kBins;
  if (statistics.localHist.empty() || (bins != ltm::kBins && bins != 2 * ltm::kBins)) return;
  const _FE_3A_Stats_Tq11& header = *statistics.header;
  const std::size_t blocks = std::min({std::size_t{Quotient(header.localHistRegion.width, header.localHistBlockWidth)} *
                                           Quotient(header.localHistRegion.height, header.localHistBlockHeight),
                                       statistics.localHist.size() / bins, std::size(out.blocks)});
  const std::uint16_t* counts = statistics.localHist.data();
  for (auto& block : std::span(out.blocks, blocks)) {
    float total = 0;
    for (float& bin : block) {
      total += bin = fold == 2 ? counts[0] + counts[1] : counts[0];
      counts += fold;
    }
    for (float& bin : block) bin = Quotient(bin, total);
  }
}

// The front end has no global histograms, so the thumbnail's stand in for them.
void GlobalHistogramsMake(std::span<const std::uint16_t> thumbnail, std::uint32_t samplesPerPixel,
                          ltm::Histograms& out) {
  using enum ltm::Thumbnail::eSample;
  constexpr ltm::Thumbnail::eSample kSamples[] = {kRed, kGreen, kBlue, kLuma};
  RecordClear(out.global);
  const std::size_t pixels = samplesPerPixel > kBlue ? thumbnail.size() / samplesPerPixel : 0;
  for (std::size_t pixel = 0; pixel < pixels; ++pixel)
    for (std::size_t i = 0; i < std::size(kSamples); ++i)
      out.global[i][thumbnail[pixel * samplesPerPixel + kSamples[i]] >> 8] += 1.0f / pixels;
}

}  // namespace

struct CLTM::Handlers {
  static void CmdReset(CLTM& f, AlgorithmCmd::Reset) { f.ResetInternalState(); }
  static void CmdUpdateSuspend(CLTM& f, AlgorithmCmd::UpdateSuspend) { f.bUpdateSuspended = true; }
  static void CmdUpdateResume(CLTM& f, AlgorithmCmd::UpdateResume) { f.bUpdateSuspended = false; }

  static void CmdPropertyWrite(CLTM& f, AlgorithmCmd::PropertyWrite c) {
    if (c.id == LTM_PROPERTY_DRIVER) {
      if (CLTMDrv* chosen = f.alternativeDrivers_[c.value != 0]) f.driver_ = chosen;
      if (CSystemConfigurator::instance) CSystemConfigurator::instance->SysConfigGet()->ltmDriver = c.value;
      return;
    }
    f.driver_->PropertyWrite(c.id, c.value);
    if (c.id != LTM_PROPERTY_SETTLE || !f.streaming_) return;
    f.acknowledgePending_ = true;
    f.CmdDefer(kSettleToken);
  }

  static void CmdPropertyRead(CLTM& f, AlgorithmCmd::PropertyRead& c) {
    if (c.id != LTM_PROPERTY_DRIVER) return f.driver_->PropertyRead(c.id, &c.value);
    if (CSystemConfigurator::instance) c.value = CSystemConfigurator::instance->SysConfigGet()->ltmDriver;
  }

  static void CmdInitParamsSet(CLTM& f, Command::InitParamsSet c) {
    f.driver_->InitParamsSet(c.value.size.width, c.value.size.height, c.value.mode);
  }
  static void CmdModeSet(CLTM& f, Command::ModeSet c) { f.driver_->SetMode(c.value); }
  static void CmdParamsConfigure(CLTM& f, Command::ParamsConfigure c) { f.driver_->Configure(&c.value); }
  static void CmdParamsReset(CLTM& f, Command::ParamsReset c) { f.driver_->ResetParams(c.value.width, c.value.height); }
  static void CmdDeInit(CLTM& f, Command::DeInit) { f.driver_->DeInit(); }
  static void CmdFilterStrengthSet(CLTM& f, Command::FilterStrengthSet c) {
    f.driver_->SetIIRStrength(Saturate<std::uint16_t>(c.value));
  }
  static void CmdFilterStrengthGet(CLTM& f, Command::FilterStrengthGet& c) { c.value = f.driver_->GetIIRStrength(); }
  static void CmdMSControlEnable(CLTM&, Command::MSControlEnable) {}
  static void CmdEnableRGBToneCurve(CLTM& f, Command::EnableRGBToneCurve c) {
    f.rgbToneCurveEnabled_ = c.value;
    f.driver_->PropertyWrite(LTM_PROPERTY_RGB_TONE_CURVE, c.value);
  }
  static void CmdStartRGBToneCurve(CLTM& f, Command::StartRGBToneCurve) {
    f.driver_->SetRGBToneCurveState(RGB_TONE_CURVE_STARTED);
  }
  static void CmdStopRGBToneCurve(CLTM& f, Command::StopRGBToneCurve) {
    f.driver_->SetRGBToneCurveState(RGB_TONE_CURVE_STOPPED);
  }
  static void CmdEnableHLGGammaCurve(CLTM& f, Command::EnableHLGGammaCurve c) {
    f.driver_->PropertyWrite(LTM_PROPERTY_HLG, c.value);
  }
  static void CmdLtmUpdateSuspend(CLTM& f, Command::UpdateSuspend) {
    f.driver_->PropertyWrite(LTM_PROPERTY_UPDATE_SUSPEND, 0);
  }
  static void CmdLtmUpdateResume(CLTM& f, Command::UpdateResume) {
    f.driver_->PropertyWrite(LTM_PROPERTY_UPDATE_RESUME, 0);
  }
  static void CmdLtmUpdateStart(CLTM& f, Command::UpdateStart) {
    f.driver_->PropertyWrite(LTM_PROPERTY_UPDATE_START, 0);
  }
  static void CmdLtmUpdateStop(CLTM& f, Command::UpdateStop) { f.driver_->PropertyWrite(LTM_PROPERTY_UPDATE_STOP, 0); }
  static void CmdLtmNShotUpdate(CLTM& f, Command::NShotUpdate c) {
    f.driver_->PropertyWrite(LTM_PROPERTY_N_SHOT, c.value);
  }
};

int CLTM::CmdProcessor(std::int32_t code, std::uint64_t length, std::uint64_t replyCapacity, void* data) {
  using H = Handlers;
  static constexpr sFilterCommandRow kCommands[] = {
      Serve<H::CmdReset>(),
      Serve<H::CmdUpdateSuspend>(),
      Serve<H::CmdUpdateResume>(),
      Serve<H::CmdPropertyWrite>(),
      Serve<H::CmdPropertyRead>(),
      Serve<H::CmdInitParamsSet>(),
      Serve<H::CmdModeSet>(),
      Serve<H::CmdParamsConfigure>(),
      Serve<H::CmdParamsReset>(),
      Serve<H::CmdDeInit>(),
      Serve<H::CmdFilterStrengthSet>(),
      Serve<H::CmdFilterStrengthGet>(),
      Serve<H::CmdMSControlEnable>(),
      Serve<H::CmdEnableRGBToneCurve>(),
      Serve<H::CmdStartRGBToneCurve>(),
      Serve<H::CmdStopRGBToneCurve>(),
      Serve<H::CmdEnableHLGGammaCurve>(),
      Serve<H::CmdLtmUpdateSuspend>(),
      Serve<H::CmdLtmUpdateResume>(),
      Serve<H::CmdLtmUpdateStart>(),
      Serve<H::CmdLtmUpdateStop>(),
      Serve<H::CmdLtmNShotUpdate>(),
  };
  return FilterCommandDispatch(kCommands, deferredCommands_, code, length, replyCapacity, data);
}

int CLTM::InitParamsSet(std::uint16_t width, std::uint16_t height, eLTMMode mode) {
  return CFilterCmd::Send(*this, Command::InitParamsSet{{{width, height}, mode}});
}

int CLTM::ParamsReset(std::uint16_t width, std::uint16_t height) {
  return CFilterCmd::Send(*this, Command::ParamsReset{{width, height}});
}

int CLTM::ParamsConfigure(const sLTMConfigureParams* params) {
  return CFilterCmd::Send(*this, Command::ParamsConfigure{*params});
}

int CLTM::FilterStrengthSet(std::uint32_t strength, bool now) {
  CFilterCmd::Post(*this, &strengthCmd_, Command::FilterStrengthSet{strength}, now);
  return 0;
}

int CLTM::FilterStrengthGet(std::uint32_t* strength) {
  return CFilterCmd::Fetch<Command::FilterStrengthGet>(*this, strength);
}

int CLTM::ModeSet(eLTMMode mode) { return CFilterCmd::Send(*this, Command::ModeSet{mode}); }
int CLTM::DeInit() { return CFilterCmd::Send(*this, Command::DeInit{}); }
int CLTM::MSControlEnable(bool on) { return CFilterCmd::Send(*this, Command::MSControlEnable{on}); }
int CLTM::EnableRGBToneCurve(bool on) { return CFilterCmd::Send(*this, Command::EnableRGBToneCurve{on}); }
int CLTM::StartRGBToneCurve() { return CFilterCmd::Send(*this, Command::StartRGBToneCurve{}); }
int CLTM::StopRGBToneCurve() { return CFilterCmd::Send(*this, Command::StopRGBToneCurve{}); }
int CLTM::EnableHLGGammaCurve(bool on) { return CFilterCmd::Send(*this, Command::EnableHLGGammaCurve{on}); }
int CLTM::ltmUpdateStart() { return CFilterCmd::Send(*this, Command::UpdateStart{}); }
int CLTM::ltmUpdateStop() { return CFilterCmd::Send(*this, Command::UpdateStop{}); }
int CLTM::ltmUpdateSuspend() { return CFilterCmd::Send(*this, Command::UpdateSuspend{}); }
int CLTM::ltmUpdateResume() { return CFilterCmd::Send(*this, Command::UpdateResume{}); }
int CLTM::ltmNShotUpdate(std::uint16_t count) { return CFilterCmd::Send(*this, Command::NShotUpdate{count}); }

int CLTM::Info() const {
  CAFilterBase::Info();
  if (driver_) outputter_("  driver = %p [%s]\n", driver_, driver_->Name());
  outputter_("\t RgbToneCurveEnabled=%d\n", rgbToneCurveEnabled_);
  return 0;
}

int CLTM::DbgLevelSet(int level) {
  if (driver_) driver_->DbgLevelSet(level);
  return CAFilterBase::DbgLevelSet(level);
}

int CLTM::ResetInternalState() {
  SettleAcknowledge();
  rgbToneCurveEnabled_ = false;
  RecordClear(faces_);
  driver_->Reset();
  return 0;
}

void CLTM::Started() {
  SettleAcknowledge();
  CAFilterBase::Started();
}

void CLTM::Stopped() {
  streaming_ = false;
  SettleAcknowledge();
  CAFilterBase::Stopped();
}

void CLTM::SettleAcknowledge() {
  if (std::exchange(acknowledgePending_, false)) CmdAcknowledgeDeferred(kSettleToken);
}

void CLTM::BufferProcessor(std::uint64_t pin, std::uint64_t count, CBuffer** buffers, std::uint64_t, void*) {
  CBufferRef inputs[Stat3ASlot::kCount];
  BuffersAdopt(inputs, {buffers, count});
  BuffersRelease({buffers, count});
  if (pin == INPUT_STATISTICS && Output(OUTPUT_RESULT)) FrontEndStatisticsProcess(inputs);
  std::ranges::for_each(inputs, &CBufferRef::Reset);
  KS_yield();
}

void CLTM::FrontEndStatisticsProcess(std::span<const CBufferRef> inputs) {
  const auto* meta = BufferRecord<sMetaData>(inputs[Stat3ASlot::kMetaData]);
  const LocalStatistics statistics =
      LocalStatisticsOf(inputs[Stat3ASlot::kStatistics], HostMetaDataOf(inputs[Stat3ASlot::kHostMetaData]));
  if (!meta || !statistics) return;
  BlockHistogramsTake(statistics, histograms_);
  GlobalHistogramsMake(statistics.thumbnail, statistics.thumbnailChannels, histograms_);
  FrameProcess(*meta, statistics.thumbnail, statistics.thumbnailChannels,
               BufferRecord<sLensShadingMeta>(inputs[Stat3ASlot::kShading]), false);
}

int CLTM::FrameProcess(const sMetaData& meta, std::span<const std::uint16_t> thumbnail, std::uint32_t samplesPerPixel,
                       const sLensShadingMeta* shading, bool still) {
  const CBufferRef buffer = CBufferRef::Adopt(Pool(POOL_RESULT) ? Pool(POOL_RESULT)->Get(0) : nullptr);
  auto* result = BufferRecord<sLTMMetaDataBuffer>(buffer);
  if (!result) return kFailed;
  streaming_ = true;

  TracePoint(KTRACE_EVENT_B_LTM);
  driver_->Process(meta, {thumbnail, samplesPerPixel, histograms_}, shading, *result);
  if (shading) result->meta.lensShadingSequence = shading->settingCounter;
  buffer->PayloadSet(buffer->size[0]);
  buffer->WriteBack();
  // A still waits for its own result, whatever the host has locked for the preview.
  if (!bUpdateSuspended || acknowledgePending_ || still) ResultPost(buffer, still);
  SettleAcknowledge();
  TracePoint(KTRACE_EVENT_E_LTM);
  return 0;
}

void CLTM::ResultPost(CBuffer* result, bool) { BuffersPost(OUTPUT_RESULT, {result}); }

void CLTM::ProcessFDInput(const sMetaData* meta) {
  const CProcWindowService* windows = CProcWindowService::instance;
  if (!windows || !CROIService::instance) return;
  if (CROIService::instance->GetLatest(ROI_FACES, &faceNode_, meta->chIndex) != 0) return;
  const sRectSize sensor = *windows->ProcWindowOutputSizeGet(meta->chIndex, PROC_SIZE_SENSOR, meta->frameNumber);
  const sRectSize image = *windows->ProcWindowOutputSizeGet(meta->chIndex, PROC_SIZE_FES, meta->frameNumber);

  sCIspFDProcDescr list = {};
  list.frameNumber = faceNode_.frameNumber;
  list.timestamp = faceNode_.timeCode;
  list.width = image.width;
  list.height = image.height;
  list.mainFace = sCIspFDProcDescr::kNoFace;
  float largest = 0;
  for (const sROIInfo& region : std::span(faceNode_.regions, std::min(faceNode_.count, faceNode_.kRegionsMax))) {
    if (region.kind == sROIInfo::kEmpty || list.faceCount == std::size(faces_)) continue;
    const sFloatRect& raw = region.rawRect;
    const auto pixels = [](float fraction, std::uint32_t whole) { return Saturate<std::uint32_t>(fraction * whole); };
    sCIspFDProcFaceDescr& face = faces_[list.faceCount] = {};
    face.rect = {pixels(raw.x, sensor.width), pixels(raw.y, sensor.height), pixels(raw.width, sensor.width),
                 pixels(raw.height, sensor.height)};
    windows->MapAbsoluteRect(meta->chIndex, PROC_DOMAIN_SENSOR, PROC_DOMAIN_FES_SBS, &face.rect, &face.rect,
                             meta->frameNumber, false);
    face.kind = region.kind;
    face.score = Saturate<std::uint32_t>(region.score);
    face.id = region.id;
    if (raw.width * raw.height > largest) {
      largest = raw.width * raw.height;
      list.mainFace = list.faceCount;
    }
    ++list.faceCount;
  }
  driver_->SetFaceData(&list, faces_);
}
