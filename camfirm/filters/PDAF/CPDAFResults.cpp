// What leaves the filter: results for the focus filter, rectangles for the overlay, and lines for the log.

#include <algorithm>
#include <cstring>

#include "camfirm/bases/CPDAFResult.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPool.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CPipe.h"
#include "camfirm/filters/PDAF/CPDAFState.h"
#include "camfirm/protocol/CameraChannels.h"
#include "camfirm/service/CProcWindowService.h"
#include "camfirm/service/CROIService.h"

using namespace PDAF;

namespace {

// Object types index the table through CategoryOf(), so the names have to keep the category order.
// Types below HUMAN_FACE other than DEFAULT and NOTSET print as taps, and an unknown type above
// SALIENCY ends as "N/SET".
const char* ShortNameOf(std::uint8_t type) {
  constexpr const char* kObjects[] = {"HFACE", "HUMAN", "PET", "SALCY"};
  if (type >= HUMAN_FACE && type <= SALIENCY) return kObjects[CategoryOf(type)];
  return type == DEFAULT ? "DEFLT" : type != NOTSET && type < HUMAN_FACE ? "TAP" : "N/SET";
}

void OutputLog(const Channel& channel, const char* where, const char* status, const Output& output) {
  const FrameInfo& frame = output.frame;
  // The percentage is held to 99 to fit its two columns, so 100 prints as 99. In the nested flags
  // the first condition that holds wins: the "X" of an unavailable output hides the "#" of ignored
  // updates.
  CLogger::Print(
      "PDAF:CH%zu %-3s #%07lld %-8s %3d > %3d (%6.2f) %2d%% %s%s%s [%6.2f:%3d:%3d] %-5s %5dlx %3d:%s%s%s:%03d "
      "%7lldms\n",
      channel.index, where, static_cast<long long>(frame.frameNumber), status, output.focusPos, output.focusPosGoal,
      output.targetPos, std::min(output.validPercent, 99u),
      frame.lensStateFlag  ? "/"
      : output.focusStable ? "="
                           : "-",
      output.forcedTrigger ? "!" : "-",
      !output.available                ? "X"
      : channel.settings.ignoreUpdates ? "#"
                                       : "-",
      output.smoothing, output.minStep, output.maxStep, ShortNameOf(output.focusRegion.type), frame.lux,
      output.workload, output.tilesProcessed ? "F" : "-", output.correlated ? "C" : "-",
      output.tilesSkipped       ? "S"
      : frame.pdpEnabled        ? "-"
      : frame.shiftMapAvailable ? "?"
                                : "!",
      output.duty, static_cast<long long>(frame.timeMs));
}

// Status, positions and focus region are those of the given output, while the last request,
// requested area and vertical mode are read from the channel as it stands when the result is
// posted.
void ResultFill(const Channel& channel, bool mute, const Output& output, CPDAFResult& result) {
  result.channel = channel.index;
  result.status = output.status;
  result.frameNumber = output.frame.frameNumber;
  result.smoothing = output.smoothing;
  result.focusPosition = output.focusPos;
  result.focusPositionGoal = output.focusPosGoal;
  result.targetPosition = output.targetPos;
  result.minStep = output.minStep;
  result.maxStep = output.maxStep;
  result.controlWord = output.controlWord;
  std::ranges::copy(output.blendCurve, result.blendCurve);
  result.focusNow = channel.LastRequest();
  result.validPercent = output.validPercent;
  result.confidencePercent = output.confidencePercent;
  result.focusStable = output.focusStable;
  result.forcedTrigger = output.forcedTrigger;
  std::ranges::copy(output.searchPositions, result.searchPositions);
  result.searchPositionCount = output.searchCount;
  result.muteFocusHint = output.muteFocusHint || mute;
  result.marginal = output.marginal;
  result.focusRegion = output.focusRegion;
  result.requestedArea = channel.RequestedArea();
  result.afeVerticalMode = channel.VerticalMode();

  static_assert(sizeof result.debugRecord == sizeof(Debug::Metadata) && sizeof result.focusMap == sizeof(FocusMap));
  // Clears just the first element of each block. If a copy below is skipped, the rest of that
  // block is not written here, so a reader has to check this element first.
  result.debugRecord[0] = result.debugRecord[1] = result.focusMap[0] = 0;
  if (const Debug::Metadata* debug = channel.getDebug()) std::memcpy(result.debugRecord, debug, sizeof *debug);
  if (const FocusMap& map = channel.GetFocusMap(); map.valid) std::memcpy(result.focusMap, &map, sizeof map);
}

// Sets the goal to the present lens position, so that the result asks for no movement. The
// available flag stays as it was, and postOutputMultiCam() still reads it afterwards.
void NoDataMake(Output& output) {
  output.status = Status::kNoData;
  output.focusPosGoal = output.focusPos;
  output.validPercent = output.confidencePercent = 0;
  output.focusStable = output.forcedTrigger = false;
  output.DetailRectsClear();
}

}  // namespace

void CPDAF::State::RegionMessagePost(const Channel& channel) {
  CPipe* pipe = filter_.Output(filter_.OutputIndexGet(channel.index, 0, OUTPUT_SPARE));
  // Returning here keeps messagesDelivered_ from advancing for a message that has no pipe to go
  // to.
  if (!pipe) return;
  const sPDAFRegionMessage region = {channel.RequestedArea(), channel.VerticalMode()};
  ffwMsg message = {};
  message.WordSet(MsgWord(sizeof region, filter_.messagesDelivered_++, eMsgClass::Data));
  std::memcpy(message.data, &region, sizeof region);
  pipe->Post(&message, 0);
}

void CPDAF::State::ResultsPost(Channel& channel) {
  using enum PDAFMultiCamBehavior;
  // The joint path posts for each enabled channel, not just for the one passed in.
  if (Behavior() == ALL || Behavior() == WIDE_MASTER) return postOutputMultiCam();
  if (Behavior() == UNSET || Behavior() > WIDE_MASTER) return;
  const PDAF::Output output = channel.getOutput();
  // A joint fallback may have left the flag set before the behaviour changed; on this path the
  // wide camera no longer decides for the channel.
  channel.controller.forced = false;
  postOutputToCAF(channel, false, output);
  RegionsRecord(channel.index, output);
}

// When the wide camera has no data, all fall back to contrast together. When only the tele camera has none, it stays
// where it is for as long as the wide camera remains in focus through the hints.
void CPDAF::State::postOutputMultiCam() {
  // Two passes are needed: the first gathers the outputs and focus bits of the enabled channels,
  // because the second judges them by the wide camera's state. With channels 0 and 2 in focus,
  // stable is 0b101.
  std::uint32_t stable = 0;
  for (std::size_t index = 0; index < kChannels; ++index) {
    if (!IsEnabled(index)) continue;
    const PDAF::Output& output = outputs_[index] = channels_[index]->getOutput();
    if (output.status == Status::kTracking && output.focusStable)
      stable |= 1u << index;
    else
      hintCounts_[index] = 0;
  }
  // The AND can only remove bits. A channel that loses focus for one frame, or is disabled, does
  // not come back here when it recovers.
  stableMask_ &= stable;

  const bool fallsBack = IsEnabled(kWideChannel) && !outputs_[kWideChannel].available;
  for (std::size_t index = 0; index < kChannels; ++index) {
    if (!IsEnabled(index)) continue;
    PDAF::Output& output = outputs_[index];
    channels_[index]->controller.forced = fallsBack;
    if (fallsBack) NoDataMake(output);
    // The first pass zeroes the wide camera's hint count whenever it is enabled but not in focus,
    // so a count above 1 stands for repeated hints during unbroken focus. The tele result then
    // goes out with muteFocusHint set.
    postOutputToCAF(
        *channels_[index],
        index == kTeleChannel && stable >> kWideChannel & 1 && !output.available && hintCounts_[kWideChannel] > 1,
        output);
    RegionsRecord(index, output);
  }
}

// An unconnected pin, a missing pool or a buffer without a record drops this frame's result, and
// its log line with it. Nothing is kept for a later try.
void CPDAF::State::postOutputToCAF(const Channel& channel, bool mute, const PDAF::Output& output) {
  const std::uint64_t pin = filter_.OutputIndexGet(channel.index, 0, OUTPUT_FOCUS);
  CBufferPool* results = filter_.Pool(filter_.PoolIndexGet(channel.index, 0, POOL_RESULT));
  if (!filter_.Output(pin) || !results) return;
  const CBufferRef buffer = CBufferRef::Adopt(results->Get(0));
  auto* result = BufferRecord<CPDAFResult>(buffer);
  if (!result) return;
  ResultFill(channel, mute, output, *result);
  if (Logs(kLogResult)) OutputLog(channel, "CAF", NameOf(output.status), output);
  buffer->PayloadSet(buffer->size[0]);
  // Has to follow the last write to the record and precede the post, so that the receiver finds
  // the finished result in memory.
  buffer->WriteBack();
  filter_.BuffersPost(pin, {buffer.Get()});
}

// A rectangle that is empty is shown just inside the previous one.
void CPDAF::State::RegionsRecord(std::size_t channel, const PDAF::Output& output) {
  constexpr std::int32_t kColours[] = {40, 27, 29};
  constexpr std::uint32_t kInset = 10;
  const CProcWindowService* windows = CProcWindowService::instance;
  if (!recordedRois_ || !windows || !CROIService::instance) return;
  const std::uint32_t frame = output.frame.frameNumber;
  const sRectSize raw = *windows->ProcWindowOutputSizeGet(channel, PROC_SIZE_SENSOR, frame);
  const sRectSize shown = *windows->ProcWindowOutputSizeGet(channel, PROC_SIZE_MAIN, frame);
  display_.timeCode = IspTimeStampGet(channel);
  display_.frameNumber = frame;
  display_.count = 0;
  sBTRect previous;
  // Bit 0 turns the rectangles on. If just other bits are set, the loop body does not run and an
  // empty list is still sent.
  for (std::size_t i = 0; i < std::size(kColours) && recordedRois_ & 1; ++i) {
    sBTRect rect = PixelsOf(output.focusRegion.rects[i], raw);
    windows->MapAbsoluteRect(channel, PROC_DOMAIN_SENSOR, PROC_DOMAIN_MAIN, &rect, &rect, frame, false);
    if (rect.width == 0 || rect.height == 0) {
      // The inset needs more than 20 pixels each way, or nothing would remain. An empty rectangle
      // after one of 100 x 60 at (200, 120) becomes 80 x 40 at (210, 130), and a further empty one
      // 60 x 20 at (220, 140).
      if (previous.width <= 2 * kInset || previous.height <= 2 * kInset) continue;
      rect = {previous.x + kInset, previous.y + kInset, previous.width - 2 * kInset, previous.height - 2 * kInset};
    }
    previous = rect;
    display_.entries[display_.count++] = {
        {Quotient<float>(rect.x, shown.width), Quotient<float>(rect.y, shown.height),
         Quotient<float>(rect.width, shown.width), Quotient<float>(rect.height, shown.height)},
        kColours[i]};
  }
  CROIService::instance->DisplaySetNode(channel, DISPLAY_PHASE_DETECTION, display_);
}

void CPDAF::State::UpdateReport(const Channel& channel) {
  if (Logs(kLogOutput)) {
    const PDAF::Output output = channel.getOutput();
    OutputLog(channel, "OUT", NameOf(output.status), output);
  }
  printTraces(channel, traceMasks_[channel.index]);
}

void CPDAF::State::DroppedLog(const Channel& channel, const sMetaData* meta) const {
  if (!Logs(kLogOutput)) return;
  // A copy, so the channel's own output stays unchanged. With metadata, the line shows the dropped
  // frame's number, light and lens value beside the remaining fields of the channel's last output.
  PDAF::Output output = channel.getOutput();
  if (meta) {
    output.frame.frameNumber = meta->frameNumber;
    output.frame.lux = meta->ae.luxMean;
    output.focusPos = meta->af.targetPosition;
  }
  OutputLog(channel, "OUT", meta ? "DROPPED" : NameOf(output.status), output);
}

void CPDAF::State::printTraces(const Channel& channel, std::uint32_t mask) {
  constexpr std::uint32_t kMainView = 1, kCorrectionView = 2, kFocusMap = 4;
  // The main view wins if both bits are set: a mask of 3 prints the main view alone, while 6
  // prints the correction view and then the focus map, if that is valid.
  if (mask & (kMainView | kCorrectionView)) {
    if (!trace_) trace_ = new Trace::Channel;
    if (!trace_) return;
    channel.getTrace(mask & kMainView ? Scene::kMain : Scene::kCorrection, *trace_);
    trace_->Print();
  }
  if (const FocusMap& map = channel.GetFocusMap(); mask & kFocusMap && map.valid) {
    CLogger::Print(":pdaf:{\"ch\":%zu,\"index\":%d,\"type\":\"%s\",\"data\":\"..\n", channel.index, map.frameIndex,
                   "focusmap");
    Trace::PrintData(&map, sizeof map);
  }
}
