/*
 * Turns the statistics that arrive on the algorithm-control input into shares of pixels, from
 * which the base class computes a result. BufferProcessor takes over the batch and leaves other
 * inputs to the base; StatisticsProcess fills `histograms_`, passes on the faces and calls
 * FrameProcess, whose result comes back to ResultPost here. The cache must be invalidated before
 * the local counters are read, and the histograms filled before FrameProcess runs. `histograms_`
 * outlives a frame, so blocks that a frame does not fill are left as they were.
 */
#include "camfirm/filters/Algorithm/3A/CLTMTq11.h"

#include <algorithm>
#include <iterator>

#include "camfirm/bases/FrameMessages.h"
#include "camfirm/bases/sLensShadingMeta.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/common/framework/TracePoint.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/common/misc/Records.h"
#include "camfirm/drivers/Algorithm/3A/CLTMDrvLTM51.h"
#include "camfirm/drivers/FE/FEStats.h"
#include "camfirm/ffw64_rtxc/board/Cache.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CPipe.h"

namespace {

constexpr char kLogSource[] = "filters/Algorithm/3A/CLTMTq11";

constexpr std::uint64_t kStackBytes = 4608;
constexpr std::uint32_t kThisDriver = 1;

// The hardware counts every second pixel. Its last bin is not read: that gets what the others leave of 1.
template <typename CountOf>
void Normalise(std::span<float> bins, std::uint32_t pixels, CountOf countOf) {
  // With 1000 pixels a count of 50 becomes 50 / 500 = 0.1. If the other bins add up to 0.9, the
  // last one gets 0.1.
  const float share = Quotient<float>(1, pixels / 2);
  float sum = 0;
  for (std::size_t i = 0; i + 1 < bins.size(); ++i) sum += bins[i] = countOf(i) * share;
  // Shares that add up to more than 1 would leave a negative rest, hence the limit at 0.
  bins.back() = std::max(1 - sum, 0.0f);
}

void BlockHistogramsTake(const sHITHStatHeader& header, ltm::Histograms& out) {
  // Another number of bins would put the later blocks at wrong offsets, so such a grid is refused
  // as a whole.
  if (header.localHistBins != sHITHStatBuffer::kLocalHistBins) return;
  const auto* counts = reinterpret_cast<const std::uint16_t*>(header.localHist.address);
  const std::uint32_t pixels =
      ShiftRight(std::uint32_t{header.localHistConfig[0]} * header.localHistConfig[1], header.localHistShift);
  // A grid larger than the array is cut off at its end; a smaller one leaves the remaining blocks
  // alone.
  const std::size_t blocks = std::min(std::size_t{header.localHistCols} * header.localHistRows, std::size(out.blocks));
  for (auto& block : std::span(out.blocks, blocks)) {
    // Two neighbouring counters make one bin: bin 3 is counts[6] + counts[7].
    Normalise(block, pixels, [&](std::size_t bin) { return counts[2 * bin] + counts[2 * bin + 1]; });
    counts += sHITHStatBuffer::kLocalHistBins;
  }
}

void GlobalHistogramsTake(const sHITHStatHeader& header, ltm::Histograms& out) {
  const auto* counts = reinterpret_cast<const std::uint32_t*>(header.globalHist.address);
  for (auto& histogram : out.global) {
    Normalise(histogram, std::uint32_t{header.rgbSize.width} * header.rgbSize.height,
              [&](std::size_t bin) { return counts[bin]; });
    counts += std::size(histogram);
  }
}

int FrameNumberOf(const CBuffer* result) {
  const auto* record = BufferRecord<sLTMMetaDataBuffer>(result);
  return record ? record->meta.sequence : 0;
}

}  // namespace

CLTMTq11::CLTMTq11(const char* name, CObject* parent, int priority)
    : CLTM(name, parent, priority, kInputs, kOutputs, kPools) {
  if (CSystemConfigurator::instance) CSystemConfigurator::instance->SysConfigGet()->ltmDriver = kThisDriver;
  char driverName[kNameBytes];
  // The driver is made before Spawn, so that the task cannot run without it.
  driver_ = new CLTMDrvLTM51(NameAppend(driverName, "Dev"), this);
  FFW_ASSERT(driver_ != nullptr);
  Spawn(kStackBytes, 0, nullptr, true);
  CLTMTq11::ResetInternalState();
  TracePoint(KTRACE_EVENT_LTM_CREATED);
}

int CLTMTq11::ResetInternalState() {
  const int result = CLTM::ResetInternalState();
  RecordClear(histograms_);
  return result;
}

void CLTMTq11::BufferProcessor(std::uint64_t pin, std::uint64_t count, CBuffer** buffers, std::uint64_t contextLength,
                               void* context) {
  if (pin != INPUT_ALGOCONTROL) return CLTM::BufferProcessor(pin, count, buffers, contextLength, context);
  CBufferRef inputs[Stat3ASlot::kCount];
  // The buffers move into `inputs` before the batch is released. The other way round, they could
  // return to their pools while still being read.
  BuffersAdopt(inputs, {buffers, count});
  BuffersRelease({buffers, count});
  // Without a receiver nothing is computed, but the inputs are still given back. A missing context
  // means an ordinary frame.
  if (Output(OUTPUT_RESULT))
    StatisticsProcess(inputs, contextLength != 0 && sFrameExtraInfo::From(context).kind == sFrameExtraInfo::kKindStill);
  // Done by hand because the destructors would run only after the yield, and the buffers would be
  // held that long.
  std::ranges::for_each(inputs, &CBufferRef::Reset);
  KS_yield();
}

void CLTMTq11::StatisticsProcess(std::span<const CBufferRef> inputs, bool still) {
  const auto* statistics = BufferRecord<sHITHStatBuffer>(inputs[Stat3ASlot::kStatistics]);
  const auto* meta = BufferRecord<sMetaData>(inputs[Stat3ASlot::kMetaData]);
  if (!statistics || !meta) return;
  const sHITHStatHeader& header = statistics->header;
  for (const sHITHStatHeader::Area& area : {header.thumbnail, header.localHist})
    InvalidateDataCacheRange(reinterpret_cast<const void*>(area.address), area.size);
  BlockHistogramsTake(header, histograms_);
  GlobalHistogramsTake(header, histograms_);
  ProcessFDInput(meta);

  // The size is in bytes: 512 of them give 256 samples, and never more than the record's array
  // holds.
  const std::span thumbnail(reinterpret_cast<const std::uint16_t*>(header.thumbnail.address),
                            std::min(header.thumbnail.size / sizeof(std::uint16_t), std::size(statistics->thumbnail)));
  // Shading is optional: unlike the other two records, a null one is passed on.
  const auto* shading = BufferRecord<sLensShadingMeta>(inputs[Stat3ASlot::kShading]);
  if (FrameProcess(*meta, thumbnail, header.thumbnailCount, shading, still) != 0 && LogsErrors())
    FFW_ERROR("Unable to get LTM buffer!");
}

// A still waits for its result, so that takes the place of the oldest one in a full pipe.
void CLTMTq11::ResultPost(CBuffer* result, bool still) {
  if (BuffersPost(OUTPUT_RESULT, {result}) == 0) return;
  if (!still) {
    if (LogsErrors()) FFW_ERROR("failed to send LTM buffer for frame=%d", FrameNumberOf(result));
    return;
  }
  // A timeout of 0 does not wait. If the receiver has emptied the pipe in the meantime, nothing is
  // dropped and the second post finds room.
  if (ffwMsg oldest; Output(OUTPUT_RESULT)->Pend(&oldest, 0) == 0) {
    if (LogsErrors()) FFW_ERROR("drop ltm buf from frame=%d", FrameNumberOf(oldest.list.buffers[0]));
    BuffersRelease({oldest.list.buffers, oldest.Buffers().size()});
  }
  BuffersPost(OUTPUT_RESULT, {result});
}
