/*
 * Runs a feedback loop on the key-point detector, one step per set of input buffers.
 * BufferProcessor checks the detector's output, and if this carries the number of the last
 * settings sent on its channel, ThresholdsSend works out the next settings, posts them and fills
 * the host's metadata. Other frames with a valid output and frame record do no more than refresh
 * the overlay. Property commands mostly just change the channel's state, which takes effect when a
 * later frame is processed. The output buffer and the overlay node are members shared by the
 * channels, so one set of buffers has to be finished before the next begins.
 */
#include "camfirm/filters/Keypoint/CKeypointTq11.h"

#include <algorithm>
#include <utility>

#include "camfirm/bases/FrameMessages.h"
#include "camfirm/bases/HostMetaSections.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/service/CProcWindowService.h"
#include "camfirm/service/CROIService.h"

namespace {

constexpr std::uint64_t kStackBytes = 2048;
constexpr std::size_t kDumpedKeys = 25;
constexpr std::uint32_t kMarkerSize = 16;  // pixels, at level 0
constexpr std::int32_t kMarkerColour = 5;

struct WindowLine {
  const char* label;
  eProcWindowCrop crop;
  eProcWindowSize size;
};
constexpr WindowLine kKeypointWindow{"Keypoint Rect ", PROC_CROP_KEYPOINT, PROC_SIZE_KEYPOINT};
constexpr WindowLine kVisionWindow{"VisPipe0Res Rect ", PROC_CROP_VISION_PIPE0, PROC_SIZE_VISION_PIPE0};
constexpr WindowLine kSensorWindow{"sensor crop Rect ", PROC_CROP_SENSOR, PROC_SIZE_SENSOR};
constexpr WindowLine kPreviewWindow{"Preview Rect", PROC_CROP_MAIN, PROC_SIZE_MAIN};

// The windows are looked up by the frame's own number, so the log shows what applied to that
// frame. Without the window service nothing is printed.
void PrintWindows(const sMetaData& frame, std::initializer_list<WindowLine> lines) {
  const CProcWindowService* windows = CProcWindowService::instance;
  if (!windows) return;
  for (const WindowLine& line : lines) {
    const sBTRect crop = *windows->ProcWindowAbsoluteCropGet(frame.chIndex, line.crop, frame.frameNumber);
    const sRectSize size = *windows->ProcWindowOutputSizeGet(frame.chIndex, line.size, frame.frameNumber);
    CLogger::Print("%s %4d %4d %4d %4d  %4d %4d\n", line.label, crop.x, crop.y, crop.width, crop.height, size.width,
                   size.height);
  }
}

// Returns a square round the key point in fractions of the displayed output, or nothing if it lies outside.
sFloatRect Marker(const sMetaData& frame, sKeypointWord key, std::uint8_t level, bool onCapture) {
  const CProcWindowService& windows = *CProcWindowService::instance;
  const std::uint32_t side = ShiftRight(kMarkerSize, level);
  // The subtraction is done in float because it can go below zero, where unsigned arithmetic would
  // wrap round. At level 0, a key at x = 3 gives 3 - 8 = -5, which saturates to 0. The side stays
  // 16, so a square at the left or top edge is moved inwards, not cut.
  const auto edge = [side](std::uint32_t centre) {
    return Saturate<std::uint32_t>(static_cast<float>(centre) - static_cast<float>(side) / 2);
  };
  sBTRect rect{edge(key.X()), edge(key.Y()), side, side};
  // Source and destination are the same rectangle: from here on rect is in the coordinates of the
  // capture or main output.
  windows.MapAbsoluteRect(frame.chIndex, PROC_DOMAIN_KEYPOINT, onCapture ? PROC_DOMAIN_CAPTURE : PROC_DOMAIN_MAIN,
                          &rect, &rect, frame.frameNumber, false);
  if (rect.width == 0 || rect.height == 0) return {};
  // The size has to be that of the output the rectangle was just mapped to, or the fractions would
  // be wrong. An x of 480 in an output 1920 wide becomes 0.25.
  const sRectSize size = *windows.ProcWindowOutputSizeGet(frame.chIndex, onCapture ? PROC_SIZE_CAPTURE : PROC_SIZE_MAIN,
                                                          frame.frameNumber);
  const auto fraction = [](std::uint32_t part, std::uint32_t whole) {
    return Quotient(static_cast<float>(part), static_cast<float>(whole));
  };
  return {fraction(rect.x, size.width), fraction(rect.y, size.height), fraction(rect.width, size.width),
          fraction(rect.height, size.height)};
}

}  // namespace

// The channel array is created in the initialiser list, before Spawn starts the task that works on
// it.
CKeypointTq11::CKeypointTq11(const char* name, CObject* parent, int priority, std::uint32_t poolDepth,
                             std::uint64_t channels)
    : CKeypoint(name, parent, priority, poolDepth, channels, 1, 1, 1), channels_(new Channel[channels]) {
  Spawn(kStackBytes, 0, nullptr, true);
}

CKeypointTq11::~CKeypointTq11() {
  // Stopping comes first, because the filter's processing uses channels_ until then.
  Stop();
  delete[] channels_;
}

void CKeypointTq11::Started() {
  // This also drops pending dump and reset requests and any overrides, so properties have to be
  // written after the start to have an effect.
  std::fill_n(channels_, channelCount_, Channel{});
  ReleaseOutputBuffer();
  CKeypoint::Started();
}

// Algorithm control then begins with settings of its own, which have the number 0.
void CKeypointTq11::ChannelStarted(std::uint64_t channel) {
  // Only the number goes back. The channel's properties outlast a restart of the channel, unlike a
  // start of the whole filter.
  channels_[channel].sequence = 0;
  CKeypoint::ChannelStarted(channel);
}

int CKeypointTq11::CmdProcessor(std::int32_t code, std::uint64_t, std::uint64_t, void* data) {
  const CChannelCmd block(data);
  // The channel number comes from the sender's block, so it is checked before it indexes
  // channels_.
  if (block.Channel() >= channelCount_) return kFailed;
  Channel& state = channels_[block.Channel()];
  switch (code) {
    case KeypointCmd::PropertyWrite::kCode: {
      const auto command = block.Get<KeypointCmd::PropertyWrite>();
      CmdPropertyWrite(state, command.id, command.value);
      return 0;
    }
    case KeypointCmd::PropertyRead::kCode: {
      // The command is a local copy, which is why the answer needs the Reply below. An unknown id
      // leaves the value as the sender wrote it, and the command still returns 0.
      auto command = block.Get<KeypointCmd::PropertyRead>();
      CmdPropertyRead(state, command.id, command.value);
      block.Reply(command);
      return 0;
    }
    default:
      return kFailed;
  }
}

// Nothing is sent to the detector from here. ThresholdsSend reads the settings when the next
// matching frame arrives. Unknown ids are ignored.
void CKeypointTq11::CmdPropertyWrite(Channel& state, std::uint32_t id, std::uint32_t value) {
  keypoint::Settings& settings = state.settings;
  switch (id) {
    case ISP_PROPERTY_KEYPOINT_DUMP:
      state.dumpRequest = value;
      break;
    case ISP_PROPERTY_KEYPOINT_RESET_THRESH:
      CLogger::Print("ISP_PROPERTY_KEYPOINT_RESET_THRESH\n");
      // A one-shot request: ThresholdsSend clears it as it uses it, just as it does with
      // dumpRequest.
      state.resetRequest = true;
      break;
    case ISP_PROPERTY_KEYPOINT_RESPONSE_SHIFT:
      // Writing 0xFFFFFFFF, the value of kNoOverride, hands the shift back to the control law.
      // Writing 0 forces a shift of 0. The same holds for keyOutShift.
      settings.responseShift = value;
      break;
    case ISP_PROPERTY_KEYPOINT_KEY_OUT_SHIFT:
      settings.keyOutShift = value;
      break;
    case ISP_PROPERTY_KEYPOINT_FIXED_THRESHOLD:
      settings.fixedThreshold = value;
      // Writing any value, even 0, switches to the fixed threshold. No property switches it off
      // again; that takes a start of the filter.
      settings.useFixedThreshold = true;
      break;
    case ISP_PROPERTY_KEYPOINT_DISPLAY:
      state.display = value != 0;
      if (CROIService::instance) CROIService::instance->DisplayEnable(DISPLAY_KEYPOINTS, state.display);
      break;
    case ISP_PROPERTY_KEYPOINT_LOWER_MAGNITUDE:
      settings.lowerMagnitude = value;
      break;
    case ISP_PROPERTY_KEYPOINT_UPPER_MAGNITUDE:
      settings.upperMagnitude = value;
      break;
    case ISP_PROPERTY_KEYPOINT_ADAPTIVE:
      settings.adaptiveThresholds = value != 0;
      break;
    case ISP_PROPERTY_KEYPOINT_ADAPT_KEY_OUT_SHIFT:
      settings.adaptKeyOutShift = value != 0;
      break;
  }
}

void CKeypointTq11::CmdPropertyRead(const Channel& state, std::uint32_t id, std::uint32_t& value) {
  const keypoint::Settings& settings = state.settings;
  // Flags read back as 0 or 1. A shift that is not overridden reads as 0xFFFFFFFF, and the fixed
  // threshold reads as its default of 1000 even while it is not in use.
  const std::pair<eKeypointProperty, std::uint32_t> properties[] = {
      {ISP_PROPERTY_KEYPOINT_DUMP, state.dumpRequest},
      {ISP_PROPERTY_KEYPOINT_RESET_THRESH, state.resetRequest},
      {ISP_PROPERTY_KEYPOINT_RESPONSE_SHIFT, settings.responseShift},
      {ISP_PROPERTY_KEYPOINT_KEY_OUT_SHIFT, settings.keyOutShift},
      {ISP_PROPERTY_KEYPOINT_FIXED_THRESHOLD, settings.fixedThreshold},
      {ISP_PROPERTY_KEYPOINT_DISPLAY, state.display},
      {ISP_PROPERTY_KEYPOINT_LOWER_MAGNITUDE, settings.lowerMagnitude},
      {ISP_PROPERTY_KEYPOINT_UPPER_MAGNITUDE, settings.upperMagnitude},
      {ISP_PROPERTY_KEYPOINT_ADAPTIVE, settings.adaptiveThresholds},
      {ISP_PROPERTY_KEYPOINT_ADAPT_KEY_OUT_SHIFT, settings.adaptKeyOutShift},
  };
  for (const auto& [property, current] : properties)
    if (property == id) value = current;
}

// Returns views into the buffer, not copies, so the result must not be used after the buffer is
// released. A frame with no keys is still valid: output is set and the span is empty, whereas a
// rejected buffer gives a null output.
CKeypointTq11::Detection CKeypointTq11::DetectionIn(const CBuffer* buffer) {
  const auto* output = BufferRecord<const sVisionKeypointOutput>(buffer);
  if (!output) return {};
  const std::uint32_t offset = output->keyOutOffset;
  const std::uint32_t count = output->keyCount;
  // The offset must be aligned because the key words are read in place through a cast. The last
  // test covers header, offset and keys together, and keys that end exactly at the end of the
  // buffer pass.
  if (offset > sVisionKeypointOutput::kOffsetMax || offset % alignof(sKeypointWord) != 0 ||
      count > sVisionKeypointOutput::kKeysMax ||
      sizeof *output + offset + count * sizeof(sKeypointWord) > buffer->size[0])
    return {};
  return {output, {reinterpret_cast<const sKeypointWord*>(buffer->address[0] + sizeof *output + offset), count}};
}

void CKeypointTq11::BufferProcessor(std::uint64_t pin, std::uint64_t count, CBuffer** buffers,
                                    std::uint64_t contextLength, void* context) {
  const std::uint64_t channel = PinChannelGet(pin);
  // The order matters: the slot count is checked before any slot is read, and an output buffer is
  // requested only if the channel's output exists.
  if (count >= KeypointSlot::kCount && Output(OutputIndexGet(channel, 0, CKEYPOINT_OUTPUT)) &&
      RequestOutputBuffer(channel)) {
    const Detection detection = DetectionIn(buffers[KeypointSlot::kOutput]);
    const auto* frame = BufferRecord<const sMetaData>(buffers[KeypointSlot::kMetaData]);
    const auto extra = sFrameExtraInfo::From(contextLength != 0 ? context : nullptr);
    // Settings take some frames to reach the detector. If number 7 was sent last, frames searched
    // with 6 are passed over, and the first one that carries 7 leads to number 8. Without this the
    // loop would correct the same error several times.
    if (detection.output && detection.output->sequence == channels_[channel].sequence)
      ThresholdsSend(channel, detection, frame, HostMetaDataOf(buffers[KeypointSlot::kHostMetaData]));
    if (detection.output && frame) UpdateKeyROI(channel, *frame, detection, extra.kind == sFrameExtraInfo::kKindStill);
  }
  // Both releases run on every path, so a skipped frame gives its buffers back too. They come last
  // because detection and frame point into the input buffers.
  ReleaseOutputBuffer();
  BuffersRelease({buffers, count});
}

void CKeypointTq11::ThresholdsSend(std::uint64_t channel, const Detection& detection, const sMetaData* frame,
                                   const HostMetaData& host) {
  Channel& state = channels_[channel];
  const std::uint32_t maxMagnitude = keypoint::MaxMagnitude(detection.keys);
  const bool reset = std::exchange(state.resetRequest, false);
  *outputPayload_ = keypoint::NextThresholds(state.settings, *detection.output, maxMagnitude, reset);
  // The new number is only provisional. The channel's own count moves on once the post has
  // succeeded, so after a failed post the next frame with the old number tries again.
  outputPayload_->sequence = state.sequence + 1;
  // The dump has to follow the calculation, since it prints the new thresholds from
  // outputPayload_.
  if (std::exchange(state.dumpRequest, 0)) Dump(detection, frame, maxMagnitude);
  if (reset) CLogger::Log("resetThresh %d\n", reset);
  HostMetaDataUpdate(host, detection);

  // Waiting for the number of settings that were never sent would stall the loop for good.
  if (BuffersPost(OutputIndexGet(channel, 0, CKEYPOINT_OUTPUT), {outputBuffer_.Get()}) == 0) ++state.sequence;
}

void CKeypointTq11::HostMetaDataUpdate(const HostMetaData& host, const Detection& detection) {
  auto* section = host.Get<sCIspMetaDataSharedKeyPoints>();
  if (!section) return;
  section->clipCount = detection.output->clipCount;
  section->keyCount = static_cast<std::uint32_t>(detection.keys.size());
  // Writes one entry per key with no check against the section's array. It relies on DetectionIn
  // having limited the count to kKeysMax. The sign bit is folded into the value, so a negative key
  // of magnitude 300 becomes -300.
  auto* unused = std::ranges::transform(detection.keys, section->keys, [](sKeypointWord key) {
                   const auto magnitude = static_cast<std::int32_t>(key.Magnitude());
                   return sHostKeyPoint{static_cast<std::uint16_t>(key.X()), static_cast<std::uint16_t>(key.Y()),
                                        key.IsNegative() ? -magnitude : magnitude};
                 }).out;
  // Clears the entries behind the last key, so that none from earlier use of the section are taken
  // for key points of this frame.
  std::fill(unused, std::end(section->keys), sHostKeyPoint{});
  std::ranges::copy(detection.output->blockCounts, section->blockCounts);
}

void CKeypointTq11::Dump(const Detection& detection, const sMetaData* frame, std::uint32_t maxMagnitude) const {
  const sVisionKeypointOutput& output = *detection.output;
  const auto keys = detection.keys;
  if (frame) PrintWindows(*frame, {kKeypointWindow, kVisionWindow, kSensorWindow});
  CLogger::Print("CKeypointTq11::%s keyCount = %d clipCount = %d keyOut %p keyOutOffset %d maxMag %d\n",
                 "BufferProcessor", output.keyCount, output.clipCount, static_cast<const void*>(keys.data()),
                 output.keyOutOffset, maxMagnitude);
  CLogger::Print("responseShift %d keyOutShift %d startX %d startY %d blkX %d blkY %d\n", output.responseShift,
                 output.keyOutShift, output.startX, output.startY, output.blkX, output.blkY);
  CLogger::Print("keyCountTotal = %d dmaCount = %d\n", 0, output.keyCount);
  // Blocks are stored row by row: index kKeypointGrid is printed as row 1, column 0.
  for (std::uint32_t i = 0; i < kKeypointBlocks; ++i)
    CLogger::Print("thresh[%2d %2d] = %d\n", i / kKeypointGrid, i % kKeypointGrid, outputPayload_->thresholds[i]);
  for (std::uint32_t i = 0; i < std::min(keys.size(), kDumpedKeys); ++i)
    CLogger::Print("%5d %08x (%5d, %5d) = %8d sign = %1d\n", i, keys[i].bits, keys[i].X(), keys[i].Y(),
                   keys[i].Magnitude(), keys[i].IsNegative());
  // Counts over all keys, not just the 25 listed above, how many lie at either end of the
  // magnitude range.
  const auto countOf = [keys](std::uint32_t magnitude) {
    return static_cast<int>(
        std::ranges::count_if(keys, [=](sKeypointWord key) { return key.Magnitude() == magnitude; }));
  };
  CLogger::Print("mag zero count %d out of %d\n", countOf(0), output.keyCount);
  CLogger::Print("mag max  count %d out of %d\n", countOf(sKeypointWord::kMagnitudeMax), output.keyCount);
}

void CKeypointTq11::UpdateKeyROI(std::uint64_t channel, const sMetaData& frame, const Detection& detection,
                                 bool isStill) {
  if (!CROIService::instance) return;
  overlay_.timeCode = frame.timestamp;
  overlay_.frameNumber = frame.frameNumber;
  overlay_.count = std::min<std::uint64_t>(detection.keys.size(), sROIDisplayNode::kEntriesMax);
  // The node is reused for every frame and channel, so old markers have to be wiped. With the
  // display off, the cleared node is still handed on below.
  std::ranges::fill(overlay_.entries, sROIDisplayNode::Entry{});

  if (channels_[channel].display && CProcWindowService::instance) {
    sKeypointWord strongest[sROIDisplayNode::kEntriesMax];
    // Copies the strongest keys in falling order, as many as fit. With fewer keys than kEntriesMax
    // the rest of the array is not filled, and the loop below stays within overlay_.count for that
    // reason.
    std::ranges::partial_sort_copy(detection.keys, strongest,
                                   [](sKeypointWord a, sKeypointWord b) { return a.Magnitude() > b.Magnitude(); });
    if (channels_[channel].dumpRequest) PrintWindows(frame, {kPreviewWindow, kKeypointWindow, kVisionWindow});
    // Stills and frames with active flash are marked in the coordinates of the capture output, the
    // others in those of the main output.
    const bool onCapture = isStill || frame.flashActive;
    for (std::uint64_t i = 0; i < overlay_.count; ++i)
      overlay_.entries[i] = {Marker(frame, strongest[i], detection.output->level, onCapture), kMarkerColour};
  }
  CROIService::instance->DisplaySetNode(static_cast<std::uint32_t>(channel), DISPLAY_KEYPOINTS, overlay_);
}
