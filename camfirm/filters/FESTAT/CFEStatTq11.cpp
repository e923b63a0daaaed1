/*
 * Tracks, from interrupts, when the statistics hardware has delivered the results of each category
 * for one channel, and hands them on to the filter's outputs. For each frame, StatInterruptSelect
 * turns the live header into a set of expected bits per category. The interrupt routines gather
 * arriving bits through Collect, which signals a category's trigger once its set is complete. The
 * AE, AF and AWB process methods then copy the window records into the frame's buffer and post the
 * frame. Both sides meet in progress_, so the expected bits are changed under an interrupt lock.
 */
#include "camfirm/filters/FESTAT/CFEStatTq11.h"

#include <cstring>
#include <utility>

#include "camfirm/bases/sMetaData.h"
#include "camfirm/common/framework/TracePoint.h"
#include "camfirm/common/misc/TunableManager.h"
#include "camfirm/drivers/FE/CConfigDrv.h"
#include "camfirm/drivers/FE/CFEStatsDrvTq11.h"
#include "camfirm/drivers/FE/StatsRegisters.h"
#include "camfirm/ffw64_rtxc/board/Cache.h"
#include "camfirm/ffw64_rtxc/board/Processor.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"
#include "camfirm/protocol/CameraChannels.h"
#include "camfirm/service/CPipelineDecimationService.h"

constexpr char kLogSource[] = "filters/FESTAT/CFEStatTq11";

using namespace festat;
using namespace StatsStatus;

namespace {

constexpr std::uint64_t kInputs = 1;
constexpr int kHandled = 1;

// Interrupt sources, by unit.
using Source = std::uint32_t[2];
// In each pair the first number belongs to unit 0 and the second to unit 1; unit_ picks between
// them.
constexpr Source kWindowSources[] = {{32, 33}, {34, 35}};
constexpr Source kDmaSources[] = {{26, 27}, {28, 29}, {30, 31}, {46, 47}, {44, 45}, {24, 25}};
constexpr Source kPipeSource = {51, 53};
// These are the same nine sources that the constructor registers, so masking covers each handler
// of this filter.
constexpr Source kMaskOrder[] = {{32, 33}, {34, 35}, {26, 27}, {28, 29}, {30, 31},
                                 {44, 45}, {46, 47}, {51, 53}, {24, 25}};

constexpr std::uint64_t kRealTimeDmas[2][5] = {{9, 21, 22, 24, 23}, {13, 34, 35, 37, 36}};

// Moves transfer bits into the upper 32 bits, so that one 64-bit set can hold window bits and
// transfer bits without a clash.
constexpr std::uint64_t DmaHalf(std::uint32_t bits) { return std::uint64_t{bits} << 32; }

// A window counts when it has a size and is also switched on. With sizes in windows 0 and 2 and
// switches on for 0, 1 and 2, the result is binary 101.
std::uint32_t WindowsInUse(std::span<const sFEStatsSize> sizes, const std::uint8_t* on) {
  std::uint32_t windows = 0;
  for (std::uint32_t i = 0; i < sizes.size(); ++i)
    if (sizes[i].Word() && on[i]) windows |= Bit(i);
  return windows;
}

// Without a decimation service every frame is due.
bool IsDue(CPipelineDecimationService::eSlot slot, const sMetaData& meta) {
  CPipelineDecimationService* service = CPipelineDecimationService::instance;
  float ratio = 0;
  int index = -1, group = -1;
  return !service ||
         service->IsSlotReadyToRun(slot, 0, meta.frameNumber, ratio, index, meta.decimationStep, group, meta.chIndex);
}

}  // namespace

CFEStatTq11::CFEStatTq11(const char* name, CObject* parent, int priority, std::uint64_t queueDepth,
                         std::uint64_t channel)
    : CFEStatTq6(name, parent, priority, queueDepth, channel, kInputs, CFESTAT_OUTPUTS, CFESTAT_POOLS) {
  constexpr std::uint16_t kLocalHistBins = 64;
  // Must be set before the registrations below, since serve uses it to pick the interrupt source.
  unit_ = channel != kWideChannel && channel != kInfraredChannel;
  int* handle = interruptHandles_;
  const auto serve = [&](const Source& source, CConfigDrv::InterruptHandler handler) {
    *handle++ = CConfigDrv::Instance()->InterruptRegister(eAispInterruptSource{source[unit_]}, handler, this);
  };
  // Two window, six transfer and one pipe source fill the nine entries of interruptHandles_
  // exactly; another source needs a larger kInterruptHandles.
  for (const Source& source : kWindowSources) serve(source, ISRStatIRQ);
  for (const Source& source : kDmaSources) serve(source, ISRStatDMAIRQ);
  serve(kPipeSource, ISRPipeIRQ);

  char driverName[kNameBytes];
  driver_ = new CFEStatsDrvTq11(NameAppend(driverName, "Driver", static_cast<int>(channel)), this,
                                static_cast<int>(channel), static_cast<int>(unit_));
  FFW_ASSERT(driver_ != nullptr);
  Initialization();
  header_->localHistBins = kLocalHistBins;
  GeometryClear();
}

CFEStatTq11::~CFEStatTq11() {
  Shutdown();
  // The handlers hold a bare pointer to this object, so none may stay registered once it is gone.
  for (int handle : interruptHandles_) CConfigDrv::Instance()->InterruptUnregister(handle);
}

void CFEStatTq11::Stopped() {
  GeometryClear();
  CFEStatTq6::Stopped();
}

void CFEStatTq11::StatHdrBufferFill() {
  CFEStatTq6::StatHdrBufferFill();
  // The layout is computed from the header, so the base class has to fill that first.
  bufferSize_ = FEStatsLayOutTq11(*header_, channel_);
}

void CFEStatTq11::ConfigRTDMAs(const FrameSlot& frame) {
  const std::uint8_t origin = frame.Meta().rawPixelInfo.frameOrigin;
  const bool realTime = origin == STREAMING_DMA || origin == STREAMING_OTF || origin == STREAMING_DMA_OTF;
  if (TunableManager* tunables = TunableManager::GetInstance())
    for (std::uint64_t dma : kRealTimeDmas[unit_]) tunables->ConfigRTDma(channel_, realTime, dma, 0);
}

// Interrupts.

void CFEStatTq11::InterruptsMask() {
  for (const Source& source : kMaskOrder) CConfigDrv::Instance()->Mask(eAispInterruptSource{source[unit_]});
}

void CFEStatTq11::InterruptsUnmask() {
  for (const Source& source : kMaskOrder) {
    if (source[unit_] == kPipeSource[unit_] && LogsWarnings()) FFW_WARNING("%s, need some delay ?", Name());
    CConfigDrv::Instance()->Unmask(eAispInterruptSource{source[unit_]});
  }
}

// Keeps only bits that the category waits for, over as many interrupts as it takes. With 5
// expected, a status of 1 gives 1; a later status of 6 adds 4, which makes 5, so the trigger fires
// and the set starts again from 0.
void CFEStatTq11::Collect(eCategory category, std::uint64_t bits) {
  const std::uint64_t expected = progress_.expected[category];
  std::uint64_t& collected = progress_.collected[category];
  collected |= expected & bits;
  // A category that expects nothing must stop here, or 0 would equal 0 and each interrupt would
  // signal it.
  if (!expected || collected != expected) return;
  collected = 0;
  KS_signal(triggers_[kTriggerCategory0 + std::uint32_t{category}]);
}

int CFEStatTq11::ISRStatIRQ(void* filter, std::uint32_t status, eAispInterruptSource) {
  // One status can serve several categories, because Collect drops the bits that a category does
  // not expect.
  for (eCategory category : {kAE, kAWB, kAF}) static_cast<CFEStatTq11*>(filter)->Collect(category, status);
  return kHandled;
}

int CFEStatTq11::ISRStatDMAIRQ(void* filter, std::uint32_t status, eAispInterruptSource) {
  CFEStatTq11& self = *static_cast<CFEStatTq11*>(filter);
  if (status & kWindowRecords) KS_signal(self.triggers_[kTriggerWindowRecords]);
  if (status & kData) KS_signal(self.triggers_[kTriggerData]);
  // These three keep their transfer bits in the upper half, as built in StatInterruptSelect, so
  // the status has to be shifted before the comparison.
  for (eCategory category : {kAE, kAWB, kAF}) self.Collect(category, DmaHalf(status));
  // These two expect no window bits, and their transfer bits stay in the lower half, so the status
  // goes in unshifted.
  for (eCategory category : {kLTM, kHR}) self.Collect(category, status);
  return kHandled;
}

int CFEStatTq11::ISRPipeIRQ(void* filter, std::uint32_t status, eAispInterruptSource) {
  CFEStatTq11& self = *static_cast<CFEStatTq11*>(filter);
  if (status & kPipeDone[self.unit_]) KS_signal(self.triggers_[kTriggerAll]);
  return kHandled;
}

void CFEStatTq11::StatInterruptSelect() {
  ++frameCount_;
  _FE_3A_Stats_Tq11& header = *header_;
  // Exposure and white balance windows share one range of status bits that begins at
  // kFirstAEAWBWindowBit; the focus windows start at bit 0.
  const std::uint32_t ae = WindowsInUse(header.aeWindowSize, header.aeWindowOn) << kFirstAEAWBWindowBit;
  const std::uint32_t awb = WindowsInUse(header.awbWindowSize, header.awbWindowOn) << kFirstAEAWBWindowBit;
  const std::uint32_t af = WindowsInUse(header.afWindowSize, header.afWindowOn);
  header.aePresent = ae != 0;
  header.awbPresent = awb != 0;
  header.afPresent = af != 0;

  const auto when = [](bool on, std::uint32_t bits) { return on ? bits : 0; };
  const auto mask = [&](std::uint32_t windows, std::uint32_t transfers) {
    // With alternating banks the records are read from memory, so a category with windows must
    // also wait for the transfer that writes them.
    return windows | DmaHalf(transfers | when(windows && bankMode_ == BANK_OP_ALTERNATE, kWindowRecords));
  };
  const std::uint32_t local = when(header.thumbnailChannels, kThumbnail) | when(header.localHistOn, kLocalHist);

  // Held to the end of the method, so that no interrupt on this processor compares old collected
  // bits with a half-changed expected set.
  const CInterruptLock lock;
  // Exposure and white balance wait for kData even with no window on, whereas focus without
  // windows and tiles expects nothing and is never signalled by Collect.
  progress_.expected[kAE] = mask(ae, kData | when(header.rowSumOn, kRowSumsDone) | when(header.hist0On, kHist0Done));
  progress_.expected[kAWB] = mask(awb, kData | when(header.colourHistOn, kColourHist));
  progress_.expected[kAF] = mask(af, when(header.afTileCols && header.afTileRows, kFocusTiles));
  progress_.expected[kLTM] = progress_.expected[kHR] = local;
  // kAll is expected for every frame; the loop adds just those categories that have something to
  // wait for.
  progress_.expectedCategories = Bit(kAll);
  for (std::uint32_t category = 0; category < kCategories; ++category) {
    progress_.collected[category] &= progress_.expected[category];  // a stale bit would keep them unequal for ever
    if (progress_.expected[category]) progress_.expectedCategories |= Bit(category);
  }
  progress_.completedCategories = 0;
}

// The hand-over of each category.

// The live header may already describe the next frame, but a copy in the host's memory is not to be trusted.
const _FE_3A_Stats_Tq11& CFEStatTq11::CurrentHeader() const {
  return current_.statistics ? *current_.Header() : *header_;
}

// With alternating banks the result registers may already belong to the next frame, so the hardware's packed records
// are spread over the slots instead.
void CFEStatTq11::AEAWBRecordsFill(eCategory category) {
  const sFEStatsMiscOffsets offsets = FEStatsMiscOffsets(CurrentHeader());
  auto* slots = reinterpret_cast<_AEAWB_Stat_Elem*>(current_.address + offsets.aeawbWindows);
  const std::uint8_t* packed = current_.address + offsets.packedWindows;
  const bool fromPacked = bankMode_ == BANK_OP_ALTERNATE;
  // The packed records of both categories lie in one run, so all of them must be walked to find
  // where each starts. In this mode a call for either category therefore fills the slots of both.
  const std::uint64_t windows =
      fromPacked ? progress_.expected[kAE] | progress_.expected[kAWB] : progress_.expected[category];
  for (std::uint32_t i = 0; i < kFEStatsAEAWBWindows; ++i) {
    if (!(windows & Bit(kFirstAEAWBWindowBit + i))) continue;
    if (fromPacked) {
      // The packed length depends on the window, so the next record's position is known only after
      // adding this one.
      const std::uint32_t bytes = FEStatsPackedAEAWBSize(CurrentHeader(), i);
      // The cache lines are dropped before the copy, so that it reads what the hardware wrote to
      // memory and not older cached bytes.
      std::memcpy(&slots[i], WriteBackInvalidateDataCacheRange(packed, bytes), bytes);
      packed += bytes;
    } else {
      driver_->AWBAEStatsGet(&slots[i], i);
    }
    // Pushes the slot out to memory, for readers that do not go through this cache.
    WriteBackDataCacheRange(&slots[i], sizeof slots[i]);
  }
}

void CFEStatTq11::AFRecordsFill() {
  const _FE_3A_Stats_Tq11& header = CurrentHeader();
  const sFEStatsMiscOffsets offsets = FEStatsMiscOffsets(header);
  auto* slots = reinterpret_cast<_AF_Stat_Elem_Tq10*>(current_.address + offsets.afWindows);
  const std::uint8_t* packed = current_.address + offsets.packedWindows;
  // The packed focus records follow those of exposure and white balance, whose lengths are skipped
  // here first.
  for (std::uint32_t i = 0; i < kFEStatsAEAWBWindows; ++i)
    if ((progress_.expected[kAE] | progress_.expected[kAWB]) & Bit(kFirstAEAWBWindowBit + i))
      packed += FEStatsPackedAEAWBSize(header, i);
  // Taking the part by reference keeps its array type, so sizeof gives the full length. The step
  // is passed separately because extC takes up kPackedExtCBytes in the packed run, whatever its
  // size in the slot.
  const auto take = [&packed](auto& part, std::uint32_t packedBytes) {
    std::memcpy(part, WriteBackInvalidateDataCacheRange(packed, sizeof part), sizeof part);
    packed += packedBytes;
  };

  for (std::uint32_t i = 0; i < kFEStatsAFWindows; ++i) {
    if (!(progress_.expected[kAF] & Bit(i))) continue;
    _AF_Stat_Elem_Tq10& slot = slots[i];
    if (bankMode_ == BANK_OP_ALTERNATE) {
      // The order base, A, B, C is that of the packed run. An extension missing from its mask
      // takes no room there, so it must not move the pointer.
      take(slot.base, sizeof slot.base);
      if (header.afExtAMask & Bit(i)) take(slot.extA, sizeof slot.extA);
      if (header.afExtBMask & Bit(i)) take(slot.extB, sizeof slot.extB);
      if (header.afExtCMask & Bit(i)) take(slot.extC, _AF_Stat_Elem_Tq10::kPackedExtCBytes);
    } else {
      driver_->AFStatsGet(&slot, i);
    }
    WriteBackDataCacheRange(&slot, sizeof slot);
  }
}

void CFEStatTq11::AEStatsProcess() {
  // Marked as completed before any return, so that a frame skipped by decimation still counts as
  // dealt with.
  progress_.completedCategories |= Bit(kAE);
  const sMetaData& meta = current_.Meta();
  const bool wanted = IsDue(CPipelineDecimationService::kExposureStats, meta) ||
                      meta.frameType == sMetaData::kFrameTypeNone || (meta.reprocessed && meta.replayStatus);
  if (!wanted || !Output(CFESTAT_OUTPUT_AE)) return;
  // The records must be in the buffer before FramePost passes the frame on.
  AEAWBRecordsFill(kAE);
  TracePoint(KTRACE_EVENT_COLLECTED_AE);
  FramePost(CFESTAT_OUTPUT_AE, current_.buffers[ICStatSlot::kHostMetaData]);
}

void CFEStatTq11::AFStatsProcess() {
  progress_.completedCategories |= Bit(kAF);
  const sMetaData& meta = current_.Meta();
  // A flash or a focusing channel overrides decimation, so focus gets its statistics on each such
  // frame.
  const bool wanted = IsDue(CPipelineDecimationService::kFocusStats, meta) || meta.flash.preflashActive ||
                      meta.af.flashActive || meta.af.anyChannelFocusing;
  if (!wanted || !Output(CFESTAT_OUTPUT_AF)) return;
  AFRecordsFill();
  TracePoint(KTRACE_EVENT_COLLECTED_AF);
  FramePost(CFESTAT_OUTPUT_AF, current_.buffers[ICStatSlot::kHostMetaData]);
}

// Of a group of cameras, only the statistics master feeds white balance.
void CFEStatTq11::AWBStatsProcess() {
  progress_.completedCategories |= Bit(kAWB);
  sMetaData& meta = current_.Meta();
  // A flash still waits for the white balance under the main flash.
  const bool due = IsDue(CPipelineDecimationService::kWhiteBalanceStats, meta) || meta.awbReflowRequest ||
                   meta.flash.awbPhase == PHASE_MAIN_FLASH;
  // With two channels in sync, the one whose statMS is false stops here; a channel on its own
  // passes whatever statMS says.
  if (!due || (meta.ChannelsInSync() > 1 && !meta.statMS) || !Output(CFESTAT_OUTPUT_AWB)) return;

  // A capture request is left untouched by frames that returned above or expect no colour
  // histogram, so it can be met by a later one.
  if (histogramCapture_.histogram && progress_.expected[kAWB] & DmaHalf(kColourHist)) {
    const std::uint32_t offset = FEStatsMiscOffsets(CurrentHeader()).colourHist;
    if (offset)
      std::memcpy(histogramCapture_.histogram,
                  WriteBackInvalidateDataCacheRange(current_.address + offset, kFEStatsColourHistBytes),
                  kFEStatsColourHistBytes);
    // A layout without a histogram ends the request with kFailed, so that it does not stay open.
    HistogramCaptureEnd(offset ? 0 : kFailed);
  }
  AEAWBRecordsFill(kAWB);
  TracePoint(KTRACE_EVENT_COLLECTED_AWB);
  // The exchange runs first, so the flag is used up even when this channel is not the master.
  // Frames that returned earlier leave it set, and the change is reported with the next frame that
  // gets here.
  meta.statMSChanged = std::exchange(roleChanged_, false) && meta.statMS;
  const bool withHost = !current_.statistics || outputConfig_.switches.enable[sCFEStatsOutConfig::kHostMetaDataToAWB];
  FramePost(CFESTAT_OUTPUT_AWB, withHost ? current_.buffers[ICStatSlot::kHostMetaData].Get() : nullptr);
}
