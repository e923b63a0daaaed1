/*
 * Computes a tone curve from each histogram buffer that is due for one, posts it, and may post
 * advice on the HDR ratio as well. BufferProcessor gathers inputs and request into a Frame, tracks
 * the light level of the preflashes and, if there is an output and a free result buffer, calls
 * FrameProcess. That prepares the driver, updates the curve, fills in the report for the host,
 * posts, and advises last. `sent_` holds the number of the last curve that got through, which a
 * request must return before the next is computed. Commands change the same members by way of
 * Handlers.
 */
#include "camfirm/filters/Algorithm/3A/CToneCurve.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "camfirm/bases/CaptureParams.h"
#include "camfirm/bases/FrameMessages.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/common/framework/TracePoint.h"
#include "camfirm/drivers/Algorithm/3A/CAEHdrExposureRatio.h"
#include "camfirm/drivers/Algorithm/3A/CToneCurveDrv.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPool.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferRef.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/AlgoControl/PassesAndSteps.h"
#include "camfirm/filters/Algorithm/3A/FilterCommandTable.h"
#include "camfirm/filters/FESTAT/CFEStatRecords.h"

namespace {

constexpr char kLogSource[] = "filters/Algorithm/3A/CToneCurve";

constexpr std::uint64_t kStackBytes = 1280;
constexpr std::array<std::uint32_t, 2> kContextWords = {1, 0x101};
constexpr std::uint16_t kFirstVersionWithParams = 26;  // of the host's metadata
// Black level, white weight, white linearity, largest adjustment and black linearity, in 8.8: 128
// is 0.5, 64 is 0.25 and 260 is a little over 1. Used when the host's metadata brings no
// parameters of its own.
constexpr CToneCurveDrv::Params kHostFrameParams = {4, 80, 128, 260, 64};

namespace Command {

using CurveParamSet = ValueCmd<6, CToneCurveDrv::Params>;
using CurveParamGet = ValueCmd<7, CToneCurveDrv::Params>;
using ManualControlSet = ValueCmd<8, bool>;
// Carries pointers and not the tables, so the sender's tables must stay valid until the handler
// has run.
struct LuxAdaptationTableSet {
  static constexpr std::int32_t kCode = 9;
  eToneCurveParam param{};
  const sToneCurveLuxAdapationTable* table{};
  const sToneCurveLuxAdapationTableBias* bias{};
};
// The handler passes these pointers to the driver to be filled, so the command itself needs no
// reply.
struct LuxAdaptationTableGet {
  static constexpr std::int32_t kCode = 10;
  eToneCurveParam param{};
  sToneCurveLuxAdapationTable* table{};
  sToneCurveLuxAdapationTableBias* bias{};
};
using LuxScaleSet = ValueCmd<11, eLuxScale>;
using LuxScaleGet = ValueCmd<12, eLuxScale*>;
using HistOutputEnable = ValueCmd<13, bool>;

}  // namespace Command
}  // namespace

// Both arguments are ignored: one static table serves all channels and usages, and the caller must
// not free it.
const sCFEStatPixelFilterSelect* GetPixelFilterSeletionConfig(std::uint64_t, e3AControlPixelFilterUsage) {
  static constexpr sCFEStatPixelFilterSelect kSelections[] = {
      {{1, 1, 1, 1}}, {{1, 1, 1, 1}}, {{1, 1, 1, 1}}, {{1, 1, 1, 1}}, {}, {}, {}, {}, {{0, 2, 1, 0}}};
  return kSelections;
}

// One frame's view of its inputs. It points into buffers that BufferProcessor holds, so it must
// not outlive that call.
struct CToneCurve::Frame {
  bool IsReprocessed() const { return request.captureMode == STREAMING_HOST_RAW; }
  bool IsFromHost() const { return IsReprocessed() || request.captureMode == STREAMING_HOST_YUV; }
  bool IsForced() const { return IsFromHost() || request.force[0] || request.force[1]; }

  const sRGBHistStats* statistics;  // may be null
  const sMetaData& meta;
  HostMetaData host;
  sRGBHistContext request;
};

struct CToneCurve::Handlers {
  static void CmdReset(CToneCurve& f, AlgorithmCmd::Reset) {
    f.driver_->Reset();
    f.manualControl_ = false;
  }
  // Frames still pass through the driver while updates are suspended. Their curves are not posted,
  // so the number in `sent_` stands still.
  static void CmdUpdateSuspend(CToneCurve& f, AlgorithmCmd::UpdateSuspend) { f.bUpdateSuspended = true; }
  static void CmdUpdateResume(CToneCurve& f, AlgorithmCmd::UpdateResume) {
    // The driver has gone on working on frames whose curves nobody received, so it is initialised
    // before posting starts again.
    f.driver_->Initialize(CToneCurveDrv::kModeNormal);
    f.bUpdateSuspended = false;
  }
  static void CmdPropertyWrite(CToneCurve& f, AlgorithmCmd::PropertyWrite c) {
    // Properties belong to the HDR ratio's driver; the curve's own settings have commands of their
    // own.
    f.hdrRatio_->PropertyWrite(c.id, c.value);
  }
  static void CmdPropertyRead(CToneCurve& f, AlgorithmCmd::PropertyRead& c) {
    f.hdrRatio_->PropertyRead(c.id, &c.value);
  }
  static void CmdProcessFreqSet(CToneCurve& f, AlgorithmCmd::ProcessFreqSet c) {
    // A frequency of 0 is raised to 1.
    f.processFrequency_ = std::max<std::uint16_t>(c.value, 1);
  }
  static void CmdCurveParamSet(CToneCurve& f, Command::CurveParamSet c) {
    // Nothing clears this flag, neither a reset nor a new start. From here on, parameters recorded
    // with the host's frames are ignored.
    f.paramsFromCommand_ = true;
    f.driver_->SetCurveParam(c.value);
  }
  static void CmdCurveParamGet(CToneCurve& f, Command::CurveParamGet& c) { c.value = f.driver_->GetCurveParam(); }
  static void CmdManualControlSet(CToneCurve& f, Command::ManualControlSet c) { f.manualControl_ = c.value; }
  static void CmdLuxAdaptationTableSet(CToneCurve& f, Command::LuxAdaptationTableSet c) {
    f.driver_->SetLuxAdaptationTable(c.param, c.table, c.bias);
  }
  static void CmdLuxAdaptationTableGet(CToneCurve& f, Command::LuxAdaptationTableGet c) {
    f.driver_->GetLuxAdaptationTable(c.param, c.table, c.bias);
  }
  static void CmdLuxAdaptationTableLuxScaleSet(CToneCurve& f, Command::LuxScaleSet c) {
    f.driver_->SetLuxAdaptationTableLuxScale(c.value);
  }
  static void CmdLuxAdaptationTableLuxScaleGet(CToneCurve& f, Command::LuxScaleGet c) {
    *c.value = f.driver_->GetLuxAdaptationTableLuxScale();
  }
  static void CmdHistOutputEnable(CToneCurve& f, Command::HistOutputEnable c) { f.histogramOutput_ = c.value; }
};

CToneCurve::CToneCurve(const char* name, CObject* parent, int priority)
    : CAFilterBase(name, parent, priority, kInputs, kOutputs, kPools) {
  char childName[kNameBytes];
  // Both drivers must exist before Spawn, since the task's commands and frames use them without a
  // check.
  driver_ = new CToneCurveDrv(NameAppend(childName, "Dev"), this);
  hdrRatio_ = new CAEHdrExposureRatio(NameAppend(childName, "HDRRatioDrv"), this);
  FFW_ASSERT(driver_ && hdrRatio_);
  Spawn(kStackBytes, 0, nullptr, true);
  CAFilterBase::Reset(kApplyNow);
  TracePoint(KTRACE_EVENT_TONECURVE_CREATED);
}

int CToneCurve::Info() const {
  CAFilterBase::Info();
  if (driver_) outputter_("  driver = %p [%s]\n", driver_, driver_->Name());
  return 0;
}

int CToneCurve::DbgLevelSet(int level) {
  if (driver_) driver_->DbgLevelSet(level);
  return CAFilterBase::DbgLevelSet(level);
}

int CToneCurve::CurveParamSet(std::int16_t black, std::int16_t whiteWeight, std::int16_t linearityWhite,
                              std::int16_t maxAdjustment, std::int16_t linearityBlack) {
  return CFilterCmd::Send(*this,
                          Command::CurveParamSet{{black, whiteWeight, linearityWhite, maxAdjustment, linearityBlack}});
}

int CToneCurve::CurveParamGet(std::int16_t* black, std::int16_t* whiteWeight, std::int16_t* linearityWhite,
                              std::int16_t* maxAdjustment, std::int16_t* linearityBlack) {
  CToneCurveDrv::Params params;
  // On failure the caller's variables are left untouched.
  if (const int result = CFilterCmd::Fetch<Command::CurveParamGet>(*this, &params)) return result;
  auto param = params.begin();
  // The order must match the one in which CurveParamSet fills the array.
  for (std::int16_t* out : {black, whiteWeight, linearityWhite, maxAdjustment, linearityBlack}) *out = *param++;
  return 0;
}

int CToneCurve::LuxAdaptationTableSet(eToneCurveParam param, const sToneCurveLuxAdapationTable* table,
                                      const sToneCurveLuxAdapationTableBias* bias) {
  return CFilterCmd::Send(*this, Command::LuxAdaptationTableSet{param, table, bias});
}

int CToneCurve::HistogramOutputEnable(bool on) { return CFilterCmd::Send(*this, Command::HistOutputEnable{on}); }

int CToneCurve::CmdProcessor(std::int32_t code, std::uint64_t length, std::uint64_t replyCapacity, void* data) {
  using H = Handlers;
  // A handler that is missing from this table is never reached: its code is answered with kFailed.
  static constexpr sFilterCommandRow kCommands[] = {
      Serve<H::CmdReset>(),
      Serve<H::CmdUpdateSuspend>(),
      Serve<H::CmdUpdateResume>(),
      Serve<H::CmdPropertyWrite>(),
      Serve<H::CmdPropertyRead>(),
      Serve<H::CmdProcessFreqSet>(),
      Serve<H::CmdCurveParamSet>(),
      Serve<H::CmdCurveParamGet>(),
      Serve<H::CmdManualControlSet>(),
      Serve<H::CmdLuxAdaptationTableSet>(),
      Serve<H::CmdLuxAdaptationTableGet>(),
      Serve<H::CmdLuxAdaptationTableLuxScaleSet>(),
      Serve<H::CmdLuxAdaptationTableLuxScaleGet>(),
      Serve<H::CmdHistOutputEnable>(),
  };
  return FilterCommandDispatch(kCommands, deferredCommands_, code, length, replyCapacity, data);
}

void CToneCurve::Started() {
  driver_->Initialize(CToneCurveDrv::kModeNormal);
  hdrRatio_->Initialize();
  // The first frame's request supplies the starting number of the curves, and free running lasts
  // until a forced curve or a frame from the host.
  firstFrame_ = freeRunning_ = true;
  CAFilterBase::Started();
}

void CToneCurve::BufferProcessor(std::uint64_t, std::uint64_t count, CBuffer** buffers, std::uint64_t contextLength,
                                 void* context) {
  CBufferRef inputs[RGBHistSlot::kCount];
  BuffersAdopt(inputs, {buffers, count});
  BuffersRelease({buffers, count});
  const auto* meta = BufferRecord<sMetaData>(inputs[RGBHistSlot::kMetaData]);
  // Metadata is required. A missing histogram is not an error: the frame is still processed,
  // without new statistics.
  if (!meta) return;
  Frame frame = {BufferRecord<sRGBHistStats>(inputs[RGBHistSlot::kHistogram]),
                 *meta,
                 HostMetaDataOf(inputs[RGBHistSlot::kHostMetaData]),
                 {}};
  // A short context leaves the remaining fields at zero, and a longer one is cut off.
  if (context) std::memcpy(static_cast<void*>(&frame.request), context, std::min(contextLength, sizeof frame.request));
  // Comes before the checks below, so that the light level is followed even for frames that get no
  // curve.
  LuxMinimumTrack(frame);

  if (!Output(OUTPUT_CURVE) || !Pool(POOL_RESULT)) return;
  // Does not wait for a buffer. Without one the frame is passed over and `sent_` stays as it is.
  const CBufferRef buffer = CBufferRef::Adopt(Pool(POOL_RESULT)->Get(0));
  if (auto* result = BufferRecord<sToneCurveOutput>(buffer)) FrameProcess(frame, buffer, *result);
}

void CToneCurve::LuxMinimumTrack(const Frame& frame) {
  const std::uint32_t phase = frame.meta.flash.aePhase;
  // A finished exposure sets the level afresh, and the preflashes can only lower it: 80 when
  // finished, then 60 and 70, leaves 60. CurveUpdate uses that for the frame with the flash.
  if (phase == PHASE_FINISHED) luxMinimum_ = frame.meta.ae.luxMean;
  if (phase == PHASE_PREFLASH1 || phase == PHASE_PREFLASH2) luxMinimum_ = std::min(luxMinimum_, frame.meta.ae.luxMean);
}

// The record is complete before it is posted, since its receiver may be the more urgent task.
void CToneCurve::FrameProcess(const Frame& frame, CBuffer* buffer, sToneCurveOutput& result) {
  buffer->PayloadSet(sizeof result.toneCurve);
  if (auto* section = frame.host.Get<sCIspMetaDataSharedToneCurve>())
    section->updateSuspended = bUpdateSuspended || frame.request.suspendReport;
  TracePoint(KTRACE_EVENT_B_TONECURVE);
  result.toneReport = frame.meta.ToneReport();

  // The order matters: DriverPrepare builds the histogram and sets the number that CurveUpdate
  // compares, and HostReport reads what the driver has after the update.
  DriverPrepare(frame);
  const bool updated = CurveUpdate(frame, result);
  HostReport(frame, result);

  // The frame number moves on with each frame, but the curve's number only when a post succeeds.
  // With 7 in `sent_`, the next curve goes out as 8; if the post fails, 7 stays and a request with
  // 7 is still due.
  sent_.frameNumber = frame.meta.frameNumber;
  if (updated && !bUpdateSuspended) {
    sToneCurveContext next = sent_;
    ++next.id;
    next.words = kContextWords;
    next.reprocessed = frame.IsReprocessed();
    // A curve that did not get through will never be acknowledged.
    if (BuffersPost(OUTPUT_CURVE, {buffer}, next) == 0) sent_ = next;
  } else if (algoctl::kPassMode.Get(frame.meta.passStepModes) == MULTI_PASS_FLASH) {
    // The still's next pass waits for an answer.
    BuffersPost(OUTPUT_CURVE, {nullptr}, sent_);
  }
  // Comes after the post, so that the search for a ratio does not hold up the curve.
  HdrAdvise(frame, result);
  TracePoint(KTRACE_EVENT_E_TONECURVE);
}

void CToneCurve::DriverPrepare(const Frame& frame) {
  const sRGBHistContext& request = frame.request;
  // A value of 1 initialises on each frame, and the first 0 after another value does so once more.
  // The sequence 1, 1, 0, 0 initialises three times; 2, 2, 0 does so only at the 0.
  if (request.reinitialise == 1 || (request.reinitialise == 0 && wasReinitialising_))
    driver_->Initialize(CToneCurveDrv::kModeNormal);
  // Must follow the normal initialisation above, since the later mode is the one that stays.
  if (frame.meta.flashActive) driver_->Initialize(CToneCurveDrv::kModeMultiFrame);
  wasReinitialising_ = request.reinitialise != 0;
  // The driver restarts on a change in either direction between the host's raw frames and others.
  // The host's YUV frames count as others here.
  if (std::exchange(wasReprocessed_, frame.IsReprocessed()) != frame.IsReprocessed()) driver_->Restart();

  if (frame.statistics) driver_->BuildHistogram(frame.statistics, request.source, request.histogramOnly);
  // Makes the first frame due whatever number it brings: a request with 12 sets 12 here, and its
  // curve goes out as 13.
  if (std::exchange(firstFrame_, false)) sent_.id = request.toneCurveId;
  driver_->SetManualControl(manualControl_ || frame.IsFromHost());
  if (!frame.IsFromHost()) return;
  freeRunning_ = false;
  if (!paramsFromCommand_) RecordedParamsTake(frame);
}

void CToneCurve::RecordedParamsTake(const Frame& frame) {
  const auto* recorded = frame.host.Get<sCIspMetaDataSharedToneCurve>();
  // The version is looked at only once the section is known to exist. Older metadata lacks these
  // fields, so it gets the fixed parameters.
  if (!recorded || frame.host.Header()->version < kFirstVersionWithParams)
    return driver_->SetCurveParam(kHostFrameParams);
  driver_->SetCurveParam({static_cast<std::int16_t>(recorded->blackLevel), recorded->whiteWeight,
                          recorded->linearityWhite, recorded->maxAdjustment, recorded->linearityBlack});
}

// Leaves the current curve in the record, and returns true if it is new.
bool CToneCurve::CurveUpdate(const Frame& frame, sToneCurveOutput& result) {
  const sRGBHistContext& request = frame.request;
  // While curve 8 is on its way, requests that still bring 7 are not due. A frame marked
  // histogramOnly feeds the driver's histogram but gets no curve.
  const bool due = request.toneCurveId == sent_.id && (freeRunning_ || frame.IsForced()) && !request.histogramOnly;
  // The driver is not asked at all unless a curve is due. For a flash frame the preflash minimum
  // replaces the request's light level.
  const bool updated = due && driver_->Process(frame.meta.flashActive ? luxMinimum_ : request.lux, request.sensorGain);
  if (updated && frame.IsForced()) freeRunning_ = false;
  driver_->GetMetaData(&result.toneCurve);
  return updated;
}

void CToneCurve::HostReport(const Frame& frame, sToneCurveOutput& result) const {
  // Cleared first, because the histogram may go to the host's section below and leave this one
  // unwritten in a buffer that was used before.
  result.histogram.valid = 0;
  result.toneCurveMetaValid = !bUpdateSuspended;
  if (result.toneCurveMetaValid) {
    result.toneCurveMeta.updateSuspended = frame.request.suspendReport;
    driver_->GetHostMetaData(&result.toneCurveMeta);
  }

  auto* section = frame.host.Get<sCIspMetaDataSharedOutput>();
  // The host's own section is preferred; the result record serves only when there is none.
  auto* histogram = section ? reinterpret_cast<sCIspHistMetaData*>(section->histogram) : &result.histogram;
  if (frame.statistics && histogramOutput_)
    driver_->MakeRGBYHistogram(frame.statistics, histogram);
  else
    histogram->valid = 0;
}

// The statistics count only if they were taken at the ratio that is in effect.
void CToneCurve::HdrAdvise(const Frame& frame, sToneCurveOutput& result) {
  if (!frame.meta.slinEnable && !hdrRatio_->SearchesBias()) return;
  if (!Output(OUTPUT_HDR) || !frame.statistics || frame.request.exposureRatio != frame.meta.ae.hdrExposureRatio) return;
  // Needs the curve that CurveUpdate has left in the record, and so cannot run before it.
  hdrRatio_->BuildEndHist(frame.statistics, &result.toneCurve);
  sAEHDRExposureOutputMeta advice = {};
  hdrRatio_->Process(&frame.meta, &advice);
  // The advice travels in the message's context alone, without a buffer, and only when it changes
  // something and is not held.
  if (advice.changed && !advice.held) BuffersPost(OUTPUT_HDR, {nullptr}, advice);
}
