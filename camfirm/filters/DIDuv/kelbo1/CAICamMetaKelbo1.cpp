#include "camfirm/filters/DIDuv/kelbo1/CAICamMetaKelbo1.h"
#include <algorithm>

#include <cstring>

#include "camfirm/IspEngine/driver/CPIODMA.h"
#include "camfirm/bases/HostMetaSections.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPool.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"
#include "camfirm/service/CProcWindowService.h"
#include "camfirm/service/CROIService.h"

namespace {

using Debug = sCIspKelboDebugHeader;

constexpr char kLogSource[] = "filters/DIDuv/kelbo1/CAICamMetaKelbo1";
constexpr std::uint32_t kDetectorWord = 3300;
constexpr std::uint32_t kStageBytes = 8192;
constexpr int kDbgWindows = 50;

constexpr Debug::Section kSections[Debug::kUsed] = {
    {1966112, 256}, {491552, 1966400}, {130592, 2457984}, {49158, 2588608}, {368708, 2637824}};

// A level's section has its luma plane at the start, then these.
constexpr struct {
  std::uint32_t chroma, header;
} kLevelLayout[AcV1FrameInput::kLevels] = {{0x140000, 0x1e0000}, {0x50000, 0x78000}, {0x15400, 0x1fe00}};

struct LevelHeader {
  struct Plane {
    std::uint64_t Bytes() const { return std::uint64_t{height} * stride; }

    std::uint32_t width, height, stride, reserved;
  };

  bool Fits(std::uint32_t level) const {
    return luma.Bytes() <= kLevelLayout[level].chroma &&
           chroma.Bytes() <= kLevelLayout[level].header - kLevelLayout[level].chroma;
  }

  Plane luma, chroma;
};

float ScaleOf(sRectSize window) {
  return std::max(static_cast<float>(window.width) / kAcInputWidth, static_cast<float>(window.height) / kAcInputHeight);
}

sBTRect Scaled(const AcV1Box& box, float scale) {
  const auto pixels = [scale](float value) { return Saturate<std::uint32_t>(value * scale); };
  return {pixels(box.x), pixels(box.y), pixels(box.width), pixels(box.height)};
}

void PlaneCopy(std::uint64_t from, std::uint8_t* to, std::uint64_t bytes) {
  if (CPIODMA* dma = CPIODMA::pInstance2)
    dma->Memcpy(reinterpret_cast<const void*>(from), to, static_cast<std::uint32_t>(bytes / 4), nullptr, nullptr,
                /*cleanSource=*/false, /*invalidateDestination=*/true, /*wait=*/true);
}

}  // namespace

void CAICamMetaKelbo1::Initialize(const CBuffer* frameBuffer, const CBuffer* hostMeta, int logLevel) {
  frameMeta = BufferRecord<sMetaData>(frameBuffer);
  frameNumber = frameMeta ? frameMeta->frameNumber : ~0u;
  const auto* input = HostMetaDataOf(hostMeta).Get<sCIspMetaDataSharedInput>();
  sourceChannel = input ? input->channel : 0;
  inputMode = input ? input->inputMode : 0;
  logLevel_ = logLevel;
  output.Reset();
  debug_ = nullptr;
}

int CAICamMetaKelbo1::AcquireKelboMeta(CBufferPool* pool, bool debug) {
  output = CBufferRef::Adopt(pool ? pool->Get(0) : nullptr);
  auto* record = BufferRecord<sCIspKelboMeta>(output);
  if (!record) {
    output.Reset();
    return kFailed;
  }
  std::memset(static_cast<void*>(record), 0, sizeof *record);
  if (!debug || output->size[0] < sizeof *record + KelboDebugDataSize()) return 0;
  record->header.debugOffset = sizeof *record;
  debug_ = reinterpret_cast<Debug*>(record + 1);
  *debug_ = {0, KelboDebugDataSize(), {}};
  std::ranges::copy(kSections, debug_->sections);
  std::memset(Section(Debug::kStages), 0, kStages);
  TrackerSection()->count = 0;
  return 0;
}

std::uint8_t* CAICamMetaKelbo1::Section(std::uint32_t index) const {
  return debug_ ? reinterpret_cast<std::uint8_t*>(debug_) + kSections[index].offset : nullptr;
}

sCIspKelboDebugTrkExtState* CAICamMetaKelbo1::TrackerSection() const {
  return reinterpret_cast<sCIspKelboDebugTrkExtState*>(Section(Debug::kTracker));
}

sRectSize CAICamMetaKelbo1::Window(std::uint32_t channel) const {
  const CProcWindowService* windows = CProcWindowService::instance;
  return windows ? *windows->ProcWindowOutputSizeGet(channel, PROC_SIZE_THUMBNAIL, frameNumber) : sRectSize{};
}

sFloatRect CAICamMetaKelbo1::RawRect(const sBTRect& rect, std::uint32_t channel) const {
  sFloatRect normalized;
  if (const CProcWindowService* windows = CProcWindowService::instance) {
    sBTRect raw;
    windows->MapAbsoluteRect(channel, PROC_DOMAIN_THUMBNAIL, PROC_DOMAIN_SENSOR, &rect, &raw, frameNumber, false);
    windows->NormalizeRawRect(channel, &raw, &normalized, frameNumber);
  }
  return normalized;
}

void CAICamMetaKelbo1::ReportROI(const AcV1Result& result, std::uint32_t channel) {
  if (!frameMeta || !CROIService::instance) return;
  std::memset(static_cast<void*>(&node_), 0, sizeof node_);
  node_.sourceChannel = node_.channel = channel;
  node_.frameNumber = frameNumber;
  node_.timeCode = frameMeta->timestamp;
  node_.primary = node_.kNoPrimary;
  const sRectSize window = Window(channel);
  std::uint32_t largest = 0;
  for (const AcV1Object& object : result.Objects()) {
    const float x = std::clamp<float>(object.box.x, 0, kAcInputWidth),
                y = std::clamp<float>(object.box.y, 0, kAcInputHeight);
    sBTRect rect = Scaled(
        {x, y, std::min(object.box.width - 1, kAcInputWidth - x), std::min(object.box.height - 1, kAcInputHeight - y)},
        ScaleOf(window));
    if (object.objectClass != object.kFace || rect.x >= window.width || rect.y >= window.height) continue;
    rect.width = std::min(rect.width, window.width - rect.x);
    rect.height = std::min(rect.height, window.height - rect.y);
    if (rect.width * rect.height > largest) {
      largest = rect.width * rect.height;
      node_.primary = node_.count;
    }
    const float width = window.width, height = window.height;
    node_.regions[node_.count++] = {.id = object.id,
                                    .rect = {rect.x / width, rect.y / height, rect.width / width, rect.height / height},
                                    .rawRect = RawRect(rect, channel),
                                    .kind = sROIInfo::kFace,
                                    .valid = true,
                                    .drawSecondRect = true,
                                    .score = static_cast<float>(object.score)};
  }
  node_.valid = node_.count != 0;
  CROIService::instance->AddROI(ROI_FACES, &node_);
}

int CAICamMetaKelbo1::WriteResult(const AcV1Result& result, sCIspFDProcMsgExtraInfo& info, std::uint32_t channel) {
  auto* record = BufferRecord<sCIspKelboMeta>(output);
  if (!record) {
    if (logLevel_ >= CObject::kDbgWarnings) FFW_WARNING("invalid fdMeta buffer, skip reporting");
    return kFailed;
  }
  const sRectSize window = Window(channel);
  sCIspFDProcDescr& header = record->header;
  header.version = record->kVersion;
  header.frameNumber = frameNumber;
  header.timestamp = frameMeta ? frameMeta->timestamp : 0;
  header.width = window.width;
  header.height = window.height;
  header.detectorWord = kDetectorWord;
  header.mainFace = header.kNoFace;
  const float scale = record->scale = ScaleOf(window);
  const auto thousandths = [&](const sBTRect& rect) {
    const sFloatRect raw = RawRect(rect, channel);
    const auto of = [](float fraction) { return Saturate<std::uint16_t>(fraction * 1000); };
    return sCIspRectNormalized{of(raw.x), of(raw.y), of(raw.width), of(raw.height)};
  };

  std::uint32_t count = 0, index = 0;
  for (const AcV1Object& object : result.Objects()) {
    record->associated[index++] = object.associated;
    if (object.objectClass != object.kFace) continue;
    const sBTRect rect = Scaled(object.box, scale), first = Scaled(object.eyes[0], scale),
                  second = Scaled(object.eyes[1], scale);
    sCIspFDProcFaceDescr face{
        rect,
        {first, second},
        thousandths(rect),
        {thousandths(first), thousandths(second)},
        1,
        static_cast<std::uint16_t>(object.smile),
        static_cast<std::int32_t>((std::int64_t{object.eyeClosure[0]} + object.eyeClosure[1]) / 2),
        {object.eyeClosure[0], object.eyeClosure[1]},
        object.roll,
        object.yaw,
        object.score,
        object.id};
    record->faces[count] = face;
    face.rect = Scaled(object.box, 1);
    for (const int eye : {0, 1}) face.eyes[eye] = Scaled(object.eyes[eye], 1);
    record->unscaled[count++] = face;
    header.hasSmile |= object.judged[object.kSmile] != 0;
    header.hasEyeClosures |= object.judged[object.kEyeClosures] != 0;
    header.hasEyeRects |= object.judged[object.kEyeRects] != 0;
  }
  header.faceCount = count;
  record->modelInfo = result.modelInfo;
  info = {frameNumber, window, count};
  return 0;
}

void CAICamMetaKelbo1::WriteStage(eStage stage, const AcV1Result& result) {
  std::uint8_t* flags = Section(Debug::kStages);
  if (!flags) return;
  std::memcpy(flags + kStages + stage * kStageBytes, &result, sizeof result);
  flags[stage] = 1;
}

// A level that is too large for its section is left out.
int CAICamMetaKelbo1::WriteReplayData(const AcV1FrameInput& input) {
  if (!debug_) return kFailed;
  debug_->hasReplayData = 1;
  const AcV1InputPyramidInfo& pyramid = input.pyramid;
  for (std::uint32_t i = 0; i < input.kLevels; ++i) {
    const LevelHeader header{{pyramid.width[i], pyramid.height[i], pyramid.stride[i].luma, 0},
                             {pyramid.width[i], (pyramid.height[i] + 1) / 2, pyramid.stride[i].chroma, 0}};
    const auto& [luma, chroma] = input.levels[i];
    if (!header.Fits(i) || header.luma.Bytes() > luma.size || header.chroma.Bytes() > chroma.size) {
      debug_->sections[Debug::kLevel0 + i] = {};
      continue;
    }
    std::uint8_t* section = Section(Debug::kLevel0 + i);
    std::memcpy(section + kLevelLayout[i].header, &header, sizeof header);
    PlaneCopy(luma.address, section, header.luma.Bytes());
    PlaneCopy(chroma.address, section + kLevelLayout[i].chroma, header.chroma.Bytes());
  }
  return 0;
}

int AcV1ReplayLoadInput(std::span<const std::uint8_t> record, AcV1FrameInput& input,
                        const sCIspKelboDebugTrkExtState*& tracker) {
  const auto header = *reinterpret_cast<const sCIspFDProcDescr*>(record.data());
  if (header.version != sCIspKelboMeta::kVersion)
    FFW_ERROR("replay meta ver 0x%x vs. 0x%x", header.version, sCIspKelboMeta::kVersion);
  if (header.debugOffset == 0 || header.debugOffset % 4 != 0 || header.debugOffset > record.size() - sizeof(Debug))
    return kFailed;
  const std::span area = record.subspan(header.debugOffset);
  const Debug debug = *reinterpret_cast<const Debug*>(area.data());
  const auto section = [&](std::uint32_t i) {
    return debug.sections[i].offset ? area.data() + debug.sections[i].offset : nullptr;
  };
  for (std::uint32_t i = 0; i < Debug::kUsed; ++i)
    if (debug.sections[i].offset % 4 != 0 ||
        (debug.sections[i].offset && std::uint64_t{debug.sections[i].offset} + kSections[i].size > area.size()))
      return kFailed;

  for (std::uint32_t i = 0; i < input.kLevels; ++i) {
    const std::uint8_t* planes = section(Debug::kLevel0 + i);
    if (!planes) continue;
    const auto level = *reinterpret_cast<const LevelHeader*>(planes + kLevelLayout[i].header);
    const auto& [luma, chroma] = level;
    if (!level.Fits(i) || luma.Bytes() == 0 || luma.width == 0 || luma.width > std::min(luma.stride, chroma.stride) ||
        chroma.height < luma.height / 2)
      return kFailed;
    const auto address = reinterpret_cast<std::uint64_t>(planes);
    input.pyramid.width[i] = luma.width;
    input.pyramid.height[i] = luma.height;
    input.pyramid.stride[i] = {luma.stride, chroma.stride};
    input.levels[i] = {{address, luma.Bytes()}, {address + kLevelLayout[i].chroma, chroma.Bytes()}};
  }
  input.FrameSizeSet({2 * input.pyramid.width[0], 2 * input.pyramid.height[0]});
  tracker = reinterpret_cast<const sCIspKelboDebugTrkExtState*>(section(Debug::kTracker));
  if (tracker && tracker->count == 0) tracker = nullptr;
  return 0;
}

void AcV1WindowInfo(std::uint64_t channel, std::uint32_t frame, int logLevel) {
  static constexpr struct {
    const char* name;
    eProcWindowCrop crop;
    eProcWindowSize size;
  } kWindows[] = {{"PreviewSecondary", PROC_CROP_SCL1, PROC_SIZE_SCL1},
                  {"Preview", PROC_CROP_MAIN, PROC_SIZE_MAIN},
                  {"Raw", PROC_CROP_SENSOR, PROC_SIZE_SENSOR}};
  const CProcWindowService* windows = CProcWindowService::instance;
  if (logLevel < kDbgWindows || !windows) return;
  CLogger::Log("WindowCrop Info ch %zu fr %d\n", channel, frame);
  for (const auto& window : kWindows) {
    const sBTRect crop = *windows->ProcWindowAbsoluteCropGet(channel, window.crop, frame);
    const sRectSize size = *windows->ProcWindowOutputSizeGet(channel, window.size, frame);
    CLogger::Log("%20s Rect (%4d %4d %4d %4d) Size (%4d %4d)\n", window.name, crop.x, crop.y, crop.width, crop.height,
                 size.width, size.height);
  }
}
