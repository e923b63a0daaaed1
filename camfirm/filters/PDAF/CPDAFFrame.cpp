// A frame's way into the filter: its planes, the cameras that may measure, and the objects to focus on.

#include <algorithm>

#include "camfirm/bases/FrameMessages.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"
#include "camfirm/filters/PDAF/CPDAFState.h"
#include "camfirm/filters/PDAF/Rects.h"
#include "camfirm/service/CProcWindowService.h"
#include "camfirm/service/CROIService.h"

using namespace PDAF;

namespace {

// The limit keeps sums of coordinates from overflowing.
Rect RectOf(const sBTRect& rect) {
  const auto pixels = [](std::uint32_t value) { return Saturate<std::int16_t>(value); };
  return {pixels(rect.x), pixels(rect.y), pixels(rect.width), pixels(rect.height)};
}

eProcWindowSize SizeOfDomain(std::uint32_t domain) {
  if (domain == PROC_DOMAIN_MAIN) return PROC_SIZE_MAIN;
  if (domain < PROC_DOMAIN_FACE || domain > PROC_DOMAIN_DEPTH) return PROC_SIZE_SENSOR;
  return static_cast<eProcWindowSize>(domain - PROC_DOMAIN_FACE + PROC_SIZE_FACE);
}

// Finds an object in its own camera's raw frame.
sBTRect RawRectOf(const CProcWindowService& windows, std::uint32_t camera, const sROIInfoNode& node,
                  const sFloatRect& rect) {
  const sRectSize size = *windows.ProcWindowOutputSizeGet(camera, SizeOfDomain(node.domain), node.frameNumber);
  const auto pixels = [](float fraction, std::uint32_t full) {
    return Saturate<std::uint32_t>(fraction * full + 0.5f);
  };
  sBTRect raw = {pixels(rect.x, size.width), pixels(rect.y, size.height), pixels(rect.width, size.width),
                 pixels(rect.height, size.height)};
  windows.MapAbsoluteRect(camera, static_cast<eProcWindowDomain>(node.domain), PROC_DOMAIN_SENSOR, &raw, &raw,
                          node.frameNumber, false);
  return raw;
}

// Carries a rectangle over to the other camera of the pair, whose frame has `size`.
sBTRect FromOtherCamera(const CProcWindowService& windows, std::uint32_t camera, std::uint32_t frame,
                        const sBTRect& raw, float scale, sRectSize size) {
  sFloatRect fractions;
  windows.NormalizeRawRect(camera, &raw, &fractions, frame);
  const auto thousandths = [](float fraction) { return Saturate<std::uint16_t>(fraction * 1000); };
  const sCIspRectNormalized there = {thousandths(fractions.x), thousandths(fractions.y), thousandths(fractions.width),
                                     thousandths(fractions.height)};
  sCIspRectNormalized here;
  CProcWindowService::MapRawNormalizedRect(scale, &there, &here);
  return PixelsOf({here.x, here.y, here.width, here.height}, size);
}

}  // namespace

// What one message brings.
struct CPDAF::State::Input {
  Input(eInput pin, std::span<CBuffer* const> message) : buffers(message) {
    if (pin == INPUT_PIXELS) PixelsTake();
    if (pin == INPUT_AFE) AfeTake();
    if (pin == INPUT_SHIFT_MAP) ShiftMapTake();
  }

  CBuffer* Filled(std::size_t slot) const {
    return slot < buffers.size() && buffers[slot] && buffers[slot]->payload[0] ? buffers[slot] : nullptr;
  }
  const sMetaData* MetaData(std::size_t slot) const {
    return slot < buffers.size() ? BufferRecord<const sMetaData>(buffers[slot]) : nullptr;
  }
  bool IsComplete() const {
    return std::find(planes, planes + PixelEngine::PlaneCount(kind), nullptr) == planes + PixelEngine::PlaneCount(kind);
  }

  void WindowsTake() {
    for (int i = 0; i < 2; ++i) afe.windows[i] = RectOf(meta->pdcWindowA[i]);
    afe.verticalMode = meta->pdcWindowFlag;
  }

  void PixelsTake() {
    CBuffer* fpcPlanes[] = {Filled(FPCAFESlot::kFPC0), Filled(FPCAFESlot::kFPC1)};
    CBuffer* afePlanes[] = {Filled(FPCAFESlot::kAFE0), Filled(FPCAFESlot::kAFE1)};
    meta = MetaData(FPCAFESlot::kMetaData);
    hasData = meta && ((fpcPlanes[0] && afePlanes[0]) || (fpcPlanes[1] && afePlanes[1]));
    if (!hasData) return;
    WindowsTake();
    afe.dataWindow = BoundingBox(afe.windows[0], afe.windows[1]);
    afe.regionRect = BoundingBox(RectOf(meta->pdcWindowB[0]), RectOf(meta->pdcWindowB[1]));
    fpc = {{RectOf(meta->pdpWindow[0]), RectOf(meta->pdpWindow[1])}};
    if (IsEmpty(afe.dataWindow)) return;

    const bool secondOnly = IsEmpty(afe.windows[0]);
    if (secondOnly) {
      std::swap(afe.windows[0], afe.windows[1]);
      std::swap(fpc.streams[0], fpc.streams[1]);
    }
    if (IsEmpty(afe.windows[1])) {
      kind = PixelEngine::kFpcAfe;
      planes[0] = fpcPlanes[secondOnly];
      planes[1] = afePlanes[secondOnly];
    } else {
      kind = PixelEngine::kFpcAfeDual;
      std::ranges::copy(afePlanes, std::ranges::copy(fpcPlanes, planes).out);
    }
  }

  void AfeTake() {
    meta = MetaData(0);
    kind = PixelEngine::kAfe;
    planes[0] = Filled(1);
    hasData = meta && planes[0];
    if (!hasData) return;
    WindowsTake();
    afe.dataWindow = afe.windows[0];
    afe.regionRect = RectOf(meta->pdcWindowB[0]);
  }

  void ShiftMapTake() {
    meta = MetaData(2);
    kind = PixelEngine::kShiftMap;
    planes[0] = Filled(0);
    hasData = meta && planes[0];
    if (!hasData) return;
    const sShiftMapReport& map = meta->shiftMap;
    shiftMap = {.stride = map.stride,
                .area = RectOf(map.window),
                .columns = map.columns,
                .rows = map.rows,
                .zeroValue = map.zeroValue,
                .scale = map.scale};
  }

  std::span<CBuffer* const> buffers;
  const sMetaData* meta = nullptr;
  bool hasData = false;
  std::uint32_t kind = PixelEngine::kNoInput;
  CBuffer* planes[PixelEngine::kPlanesMax] = {};
  FrameInfo::AFE afe;
  FrameInfo::FPC fpc;
  FrameInfo::ShiftMap shiftMap;
};

void CPDAF::State::FrameProcess(std::size_t index, eInput pin, std::span<CBuffer* const> buffers) {
  Channel& channel = *channels_[index];
  const Input input(pin, buffers);
  if (!input.hasData) return DroppedLog(channel, input.meta);
  if (pin != INPUT_SHIFT_MAP && input.meta->shiftMap.valid && channel.useShiftMap()) return;

  prepareChannel(*input.meta, channel);
  Channel::Outcome outcome = Channel::kEmptyData;
  if (input.IsComplete()) {
    FrameInfo frame;
    channel.makeFrameInfo(*input.meta, &input.afe, &input.fpc, &input.shiftMap, frame);
    outcome = channel.process(frame, input.kind, input.planes, pool);
    if (pin != INPUT_SHIFT_MAP) channel.processFocusMap(frame, input.kind, input.planes, pool);
    RegionMessagePost(channel);
  }
  ResultsPost(channel);
  if (outcome == Channel::kFinished)
    UpdateReport(channel);
  else if (outcome != Channel::kRunning)
    DroppedLog(channel, input.meta);
}

int CPDAF::State::SignalServe(SemaphoreId signal) {
  for (Channel* channel : channels_) {
    bool finished;
    if (!channel || !channel->handleSignal(signal, finished)) continue;
    if (!finished) return 0;
    ResultsPost(*channel);
    UpdateReport(*channel);
    return 0;
  }
  CLogger::Print("PDAF:CH?    %-10s (UNKNOWN)\n", "SIGRECV");
  return kFailed;
}

void CPDAF::State::prepareChannel(const sMetaData& meta, Channel& channel) {
  const auto [x, y, width, height] = visible_[channel.index];
  ROIManager& rois = rois_[channel.index];
  applyMultiCamBehavior(channel, meta);
  rois.visibleRect = channel.GetSensor().normalizedConfigToAbsoluteSensor({x, y, width, height}, 1000);
  fetchObjects(meta, channel);
  rois.applyObjectSizeConstraint(channel.GetSensor().descr->tuning);
  channel.scene.histoIirOverride = histoIirOverride_;
}

// No camera measures while the flash is lit, and all keep their scenes for afterwards.
void CPDAF::State::applyMultiCamBehavior(Channel& channel, const sMetaData& meta) {
  using enum PDAFMultiCamBehavior;
  if (meta.statMS) flashState_ = FlashStateOf(meta);
  if (flashState_ != FlashState::OFF) {
    for (Channel* each : channels_)
      if (each) each->suspend(false);
    return;
  }
  const PDAFMultiCamBehavior behavior = Behavior();
  if (behavior == UNSET || behavior > WIDE_MASTER) return;
  const bool runs = behavior >= ANY || (behavior == MASTER_ONLY && meta.statMS) ||
                    (behavior == WIDE_ONLY && channel.index == 0) || (behavior == TELE_ONLY && channel.index == 1);
  if (runs)
    channel.resume();
  else
    channel.suspend(true);
}

// Returns whether `node_` holds recent faces of that camera.
bool CPDAF::State::NodeFetch(std::uint32_t camera) {
  constexpr std::uint64_t kOldestMs = 500;
  return CROIService::instance && CROIService::instance->GetLatest(ROI_FACES, &node_, camera, true) == 0 &&
         MillisecondsOf(node_.timeCode) + kOldestMs >= MillisecondsNow();
}

// A camera of the rear pair that sees no face itself takes those of the other.
void CPDAF::State::fetchObjects(const sMetaData& meta, Channel& channel) {
  const std::uint32_t own = channel.index;
  const CProcWindowService* windows = CProcWindowService::instance;
  const bool paired =
      own < 2 && CSystemConfigurator::instance && CSystemConfigurator::instance->MasterSlaveMaskGet() >> own & 1;
  std::uint32_t camera = own;
  const bool found = windows && (NodeFetch(camera) || (paired && NodeFetch(camera = 1 - own)));

  const Sensor& sensor = channel.GetSensor();
  ROIManager::Roi objects[ROIManager::kObjectsMax];
  const int count = found ? std::min<std::uint32_t>(node_.count, std::size(objects)) : 0;
  for (int i = 0; i < count; ++i) {
    const sROIInfo& object = node_.regions[i];
    sBTRect raw = RawRectOf(*windows, camera, node_, object.rawRect);
    if (camera != own)
      raw = FromOtherCamera(*windows, camera, node_.frameNumber, raw, meta.fovRatios[own],
                            *windows->ProcWindowOutputSizeGet(own, PROC_SIZE_SENSOR, meta.frameNumber));
    objects[i] = {HUMAN_FACE, OnSensor(sensor, raw), object.score, object.valid};
  }
  rois_[own].miniMap.clear(false);
  rois_[own].setObjects(count, objects);
}
