#pragma once

#include <algorithm>
#include <span>

#include "camfirm/bases/FrameMessages.h"
#include "camfirm/bases/HostMetaSections.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/drivers/FE/IspTypes.h"
#include "camfirm/filters/AlgoControl/AlgoControlChDescr.h"

// The context of an output record: what the statistics intake needs to know about the job.
struct sAlgoControlProcessedFrame {
  bool IsStill() const { return kind == sFrameExtraInfo::kKindStill; }
  bool IsLastJob() const { return algoctl::IsLastPass(passMode, pass) && algoctl::IsLastStep(stepMode, step); }

  eMultiPassMode passMode{};
  eMultiStepMode stepMode{};
  std::uint8_t pass = 0;
  std::uint8_t step = 0;
  std::uint16_t requestIndex = algoctl::kNoRequest;

  // From the frame's sFrameExtraInfo.
  std::uint32_t frameNumber = 0;
  algoctl::Size16 size;
  std::uint8_t kind = 0;
  bool retain : 1 = false;
  bool noHueMap : 1 = false;

  bool subBandActive : 1 = false;
  bool stillInFlight : 1 = false;  // the record ends a still that stillFramesInFlight still counts
  algoctl::StatsRun statsRun;
  std::uint32_t keyPointSequence = 0;  // of the thresholds in force

  // FillHITHInfo writes the rest.
  algoctl::Size16 thumbnailWindow;
  std::array<std::uint8_t, 2> thumbnailDownsample = {};
  algoctl::Size16 rgbSize;
  algoctl::Size16 localHistWindow;
  std::array<std::uint16_t, 4> localHistConfig = {};
  std::uint8_t localHistShift = 0;
  std::uint8_t thumbnailsOn : 6 = 0;  // a bit for each
  bool globalHistOn : 1 = false;
  bool localHistOn : 1 = false;
};
static_assert(sizeof(sAlgoControlProcessedFrame) <= CMsgQueue::kContextMax);

namespace algoctl {

using sEntry = CMsgQueue::sEntry;

// Every queue entry has kFrameSlots buffers, in the order of QuorlithOutSlot; the intake fills short lists up with
// null. An output record has the same, followed by the header of each statistics instance.
constexpr std::uint32_t kFrameSlots = CMsgQueue::kBuffersMax - kStatInstances;
constexpr std::uint32_t kStatHeaderSlot = kFrameSlots;

// The bit of sFrameExtraInfo::flags that switches sub-band noise reduction on for a frame.
constexpr std::uint8_t kFlagNoiseReduction = 0x08;

// Values of sMetaData::frameType.
constexpr std::uint32_t kFrameTypeMonochrome = 3;

// Values of sMetaData::outputMode.
enum OutputMode : std::uint32_t { kOutputScalers = 0, kOutputColour = 2, kOutputBoth = 3, kOutputAuxDecimated = 4 };
inline bool HasColourOutput(const sMetaData& meta) {
  return meta.outputMode == kOutputColour || meta.outputMode == kOutputBoth;
}

// Whether an infrared frame's raw image goes out for depth: it lies outside the projector's repeat sequences, or
// belongs to a bracket of them.
inline bool WantsRawPathInPasses(const sMetaData& meta) {
  constexpr std::uint32_t kOutsideSequence = ~0u;
  return meta.ae.strobe.value2 == kOutsideSequence || meta.ae.bktMode == kAEBracketModeProjector;
}
inline bool WantsRawPath(const sMetaData& meta) { return WantsRawPathInPasses(meta) || meta.ae.strobe.value2 == 1; }

// The intake admits no frame without metadata, so entries and records always have it.
inline sMetaData& MetaDataOf(const sEntry& entry) {
  return *reinterpret_cast<sMetaData*>(entry.buffers[QuorlithOutSlot::kMetaData]->address[0]);
}
// A still stays in its queue until its first pass starts.
inline sMetaData& StillInPasses(const sAlgoControlChDescr& ch) {
  return MetaDataOf(ch.passStillEntry ? *ch.passStillEntry : *ch.stillQueue->PeekByIndex(0));
}
// A preview frame that a flash has lit, or that is still exposed for it, shows nothing that later ones should follow.
inline bool IsNearFlash(const sAlgoControlChDescr& ch, const sMetaData& meta) {
  return meta.frameNumber < ch.ltm.ltmStartFrame;
}
inline sFrameExtraInfo& ExtraInfoOf(sEntry& entry) { return *reinterpret_cast<sFrameExtraInfo*>(entry.context); }
inline sAlgoControlProcessedFrame& ProcessedFrameOf(sEntry& record) {
  return *reinterpret_cast<sAlgoControlProcessedFrame*>(record.context);
}

// Reads the context of a message. What a short context lacks stays at its default.
template <typename Record>
Record RecordFrom(std::span<const std::uint8_t> bytes) {
  Record record{};
  std::copy_n(bytes.data(), std::min(bytes.size(), sizeof record), reinterpret_cast<std::uint8_t*>(&record));
  return record;
}

template <typename Context>
std::span<const std::uint8_t> BytesOf(const Context& context) {
  static_assert(sizeof context <= ffwMsg::kContextMax);
  return {reinterpret_cast<const std::uint8_t*>(&context), sizeof context};
}

// A frame in work, as the block setups see it.
struct Frame {
  Frame(sAlgoControlChDescr& descriptor, sEntry& entry)
      : ch(descriptor),
        meta(MetaDataOf(entry)),
        host(HostMetaDataOf(entry.buffers[QuorlithOutSlot::kHostMetaData])),
        extra(ExtraInfoOf(entry)),
        buffers(entry.buffers) {}

  // The frame belongs to a slave of a camera group, and follows the master's settings.
  bool FollowsMaster() const { return ch.pair.msControl && !meta.prevMS; }

  // The host has handed in a finished picture, which enters at the back-end scalers.
  bool IsYuvFromHost() const { return eDataSource{meta.processingScope} == eDataSource::BesInput; }
  // An output may be compressed, but not what goes into the host's own buffers.
  bool IsCompressed(eBackEndOutput output) const { return ch.out.besOutTileFlag[output] && !HasOwnBuffer(output); }
  // The frame is a still by its context. `ch.frame.stillInProgress` says the same while it is in work.
  bool IsStill() const { return extra.kind == sFrameExtraInfo::kKindStill; }

  // The host has handed the frame in, with a buffer for this output. The first buffer is for the first output that is
  // on.
  bool HasOwnBuffer(eBackEndOutput output) const {
    const std::uint32_t image = output == OUTPUT_SCL1 && ch.out.besOutEnable[OUTPUT_MAIN];
    if (meta.rawPixelInfo.FromHost()) return image == 0 && buffers[QuorlithOutSlot::kOldImage];
    return extra.kind == sFrameExtraInfo::kKindHostSettings &&
           meta.generalProcess.outputs[sGeneralProcessBuffers::kImage0 + image].buffer;
  }

  // The vision pipe shrinks the raw image. The host may ask for that, and those infrared frames without dots that it
  // hands in go to face detection that way.
  bool ResizesRaw() const {
    constexpr std::uint32_t kFloodOnly = 0x1000;
    return ch.vision.rawResize ||
           (meta.rawPixelInfo.FromHost() && meta.IsFromIRCamera() && meta.projectorMode == kFloodOnly);
  }
  // How far the frame is processed unless it follows a master. Some kinds that the host hands in aren't at all.
  std::uint32_t OwnProcMode() const {
    constexpr std::uint16_t kFirstUnprocessedKind = 20, kLastUnprocessedKind = 24;
    const auto* input = meta.rawPixelInfo.FromHost() ? host.Get<sCIspMetaDataSharedInput>() : nullptr;
    const std::uint16_t kind = input ? input->inputKind : 0;
    return kind >= kFirstUnprocessedKind && kind <= kLastUnprocessedKind ? kProcNone : ch.frame.camProcMode;
  }

  sAlgoControlChDescr& ch;
  sMetaData& meta;
  HostMetaData host;  // may be empty
  sFrameExtraInfo& extra;
  CBuffer* const* buffers;  // by QuorlithOutSlot; any but the metadata may be null
};

// The context of a message with a result of face detection.
struct FaceResultContext {
  std::uint32_t frameNumber;
  sRectSize size;
  std::uint32_t faceCount;
};

inline eMultiPassMode PassModeOf(const sMetaData& meta) { return eMultiPassMode{kPassMode.Get(meta.passStepModes)}; }
inline bool WaitsBetweenPasses(const sMetaData& meta) {
  return PassModeOf(meta) == MULTI_PASS_FLASH || PassModeOf(meta) == MULTI_PASS_BRACKET;
}
inline eMultiStepMode StepModeOf(const sMetaData& meta) { return eMultiStepMode{kStepMode.Get(meta.stepWord)}; }

constexpr std::uint32_t kSlotToneCurve = 11;
constexpr std::uint32_t kSlotBlockSettings = 18;

// Returns whether the pipeline decimation lets a slot run for a frame. Without the service every slot runs.
bool IsSlotDue(std::uint32_t slot, const sMetaData& meta, float step);

// Tells the pipeline decimation how often the depth engine runs: with depth for the preview, on every second frame.
void DepthDecimationSet(const sAlgoControlChDescr& ch);

// The channel is one of the two front cameras, and they run in step.
bool IsFrontPairInSync(const sAlgoControlChDescr& ch);

// The host has asked for depth of the channel's previews or stills.
inline bool WantsDepth(const sAlgoControlChDescr& ch, eAlgoControlFlowType path) {
  return path == kStill ? ch.vision.pdeEnStill : ch.vision.pdeEnPreview;
}

// The frame was captured together with frames of other cameras.
inline bool IsInSync(const sMetaData& meta) { return meta.ChannelsInSync() >= 2; }

// Returns true if the host's bracketing tuning replaces the settings of the use case for this frame.
inline bool IsBracketTuned(const sAlgoControlChDescr& ch, const sMetaData& meta) {
  constexpr std::uint8_t kFirstTunedMode = 15, kLastTunedMode = 17;
  const bool tunedMode = meta.ae.bktMode >= kFirstTunedMode && meta.ae.bktMode <= kLastTunedMode;
  return ch.bracketingTuning.count && (tunedMode || meta.flashActive || meta.ae.bktStartsNext);
}

}  // namespace algoctl
