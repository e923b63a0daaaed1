#include "camfirm/service/CProcWindowService.h"

#include <algorithm>

#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

namespace {

constexpr char kLogSource[] = "service/CProcWindowService";

constexpr std::uint32_t kChipWithoutScalerStage = 9;

void StoreCrop(sProcWindowRectDatabase& record, std::uint32_t index, sBTRect crop) {
  if (index == PROC_CROP_FES_ALIGN) {
    crop.x += record.switches.ispInputCrop.x;
    crop.y += record.switches.ispInputCrop.y;
  }
  if (index == PROC_CROP_YCC) record.size[PROC_SIZE_YCC] = {crop.width, crop.height};
  if (index == PROC_CROP_YCC_CAPTURE) record.size[PROC_SIZE_YCC_CAPTURE] = {crop.width, crop.height};
  record.crop[index] = crop;
}

}  // namespace

constinit CProcWindowService* CProcWindowService::instance = nullptr;

CProcWindowService::CProcWindowService(const char* name, CObject* parent, std::uint8_t channels, std::uint16_t depth)
    : CObject(name, parent),
      channelCount_(channels),
      depth_(depth),
      channels_(static_cast<Channel*>(_ffwCalloc(channels, sizeof(Channel)))) {
  for (std::uint8_t channel = 0; channel < channels; ++channel) {
    channels_[channel].history = static_cast<Record*>(_ffwCalloc(depth, sizeof(Record)));
    FlushData(channel);
  }
  instance = this;
}

CProcWindowService::~CProcWindowService() {
  instance = nullptr;
  for (std::uint8_t channel = 0; channel < channelCount_; ++channel) _ffwFree(channels_[channel].history);
  _ffwFree(channels_);
}

CProcWindowService::Channel& CProcWindowService::ChannelGet(std::uint8_t channel) const {
  FFW_ASSERT(channel < channelCount_);
  return channels_[channel];
}

void CProcWindowService::FlushData(std::uint8_t channel) {
  Channel& state = ChannelGet(channel);
  state.historyInUse = false;
  state.writeIndex = 0;
  state.current = {};
  std::fill_n(state.history, depth_, state.current);
  for (std::uint16_t slot = 0; slot < depth_; ++slot) state.history[slot].frame = Record::kNoFrame;
}

void CProcWindowService::FsclEnableSet(std::uint8_t channel, bool preview, bool still) {
  sProcWindowSwitches& switches = ChannelGet(channel).current.switches;
  switches.fsclPreview = preview;
  switches.fsclStill = still;
}

void CProcWindowService::SbsStillEnableSet(std::uint8_t channel, bool on) {
  ChannelGet(channel).current.switches.sbsStill = on;
}

void CProcWindowService::AuxSclCascadeEn(std::uint8_t channel, bool on) {
  ChannelGet(channel).current.switches.auxCascade = on;
}

void CProcWindowService::ISPInputCropSet(std::uint8_t channel, const sBTRect* crop) {
  ChannelGet(channel).current.switches.ispInputCrop = *crop;
}

// One back is the newest record, and `depth_` back is the slot that is written next.
CProcWindowService::Record& CProcWindowService::Previous(const Channel& channel, std::uint32_t back) const {
  return channel.history[(channel.writeIndex + depth_ - back) % depth_];
}

CProcWindowService::Record* CProcWindowService::FindExact(const Channel& channel, std::uint32_t frame) const {
  if (frame == Record::kNoFrame) return nullptr;
  for (std::uint32_t back = 1; back <= depth_; ++back)
    if (Record& record = Previous(channel, back); record.frame == frame) return &record;
  return nullptr;
}

const CProcWindowService::Record& CProcWindowService::Find(std::uint8_t channel, std::uint32_t frame) const {
  const Channel& state = ChannelGet(channel);
  if (!state.historyInUse) return state.current;
  if (const Record* exact = FindExact(state, frame)) return *exact;
  const Record& newest = Previous(state, 1);
  if (static_cast<std::int32_t>(newest.frame - depth_) < static_cast<std::int32_t>(frame)) return newest;
  const Record& oldest = Previous(state, depth_);
  return oldest.frame != Record::kNoFrame ? oldest : state.history[0];  // until the ring has wrapped
}

void CProcWindowService::ProcWindowSet(std::uint8_t channel, std::uint32_t frame, const sProcWindowRect* crops,
                                       const sProcWindowSize* sizes, bool byFrame, std::uint32_t cropMask,
                                       std::uint32_t sizeMask, eVisionPipe0Config vision, ePDEPipelineConfig depth,
                                       const WindowFlags& flags) {
  Channel& state = ChannelGet(channel);
  if (state.historyInUse && !byFrame) return;

  Record* record = byFrame ? FindExact(state, frame) : &state.current;
  const bool isNew = record == nullptr;
  if (isNew) {
    record = &state.history[state.writeIndex];
    *record = frame == 0 || !state.historyInUse ? state.current : Previous(state, 1);
  }

  record->frame = frame;
  if (flags.setVision) record->vision = vision;
  if (flags.setDepth) record->depth = depth;
  record->sbs = flags.sbs;
  record->doubleWidth = flags.doubleWidth;
  record->switches = state.current.switches;
  record->hasScalerStage = ChipIDGet() != kChipWithoutScalerStage;
  for (std::uint32_t i = 0; i < PROC_CROPS; ++i)
    if (cropMask >> i & 1) StoreCrop(*record, i, crops->crop[i]);
  for (std::uint32_t i = 0; i < PROC_SIZES; ++i)
    if (sizeMask >> i & 1) record->size[i] = sizes->size[i];
  UpdateNormailizedCropDatabase(record, cropMask);

  // Readers hold no lock, so the history comes into use only when it has a complete record.
  if (!isNew) return;
  state.writeIndex = static_cast<std::uint16_t>((state.writeIndex + 1) % depth_);
  state.historyInUse = true;
}

const sRectSize* CProcWindowService::ProcWindowOutputSizeGet(std::uint8_t channel, eProcWindowSize size,
                                                             std::uint32_t frame) const {
  static constexpr sRectSize kAbsent;
  FFW_ASSERT(size <= PROC_SIZES);
  return size < PROC_SIZES ? &Find(channel, frame).size[size] : &kAbsent;
}

const sBTRect* CProcWindowService::ProcWindowAbsoluteCropGet(std::uint8_t channel, eProcWindowCrop crop,
                                                             std::uint32_t frame) const {
  static constexpr sBTRect kAbsent;
  FFW_ASSERT(crop <= PROC_CROPS);
  return crop < PROC_CROPS ? &Find(channel, frame).crop[crop] : &kAbsent;
}
