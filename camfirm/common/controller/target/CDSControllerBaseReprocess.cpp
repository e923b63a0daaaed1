#include <algorithm>

#include "camfirm/bases/CICBase.h"
#include "camfirm/common/controller/target/CDSControllerBase.h"
#include "camfirm/common/imageflow/CImageFlowTq11.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPool.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CPipe.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/CEnvironment.h"
#include "camfirm/service/CLensService.h"
#include "camfirm/service/sMotionDataMeta.h"

namespace {

constexpr char kLogSource[] = "common/controller/target/CDSControllerBase";

// A set file: a header, then commands, each after its length.
constexpr std::uint32_t kSetFileVersion = 0;
constexpr std::uint32_t kSetFileSubVersion = 4;
constexpr std::uint32_t kSetFileCommands = 16;
constexpr std::uint32_t kSetFileHeader = 20;
constexpr std::uint32_t kLengthBytes = 4;
constexpr std::uint16_t kSetFileLoadCode = 0x0111;

// Metadata of a frame: where its sections are, and what is read of them.
constexpr std::uint32_t kCaptureSection = 20;
constexpr std::uint32_t kLensSection = 72;
constexpr std::uint32_t kTimeSection = 92;
constexpr std::uint32_t kMotionSection = 104;
constexpr std::uint16_t kFirstVersionWithMotion = 294;
constexpr std::uint32_t kCaptureChannel = 458;

constexpr std::uint16_t kLensVersion = 4;
constexpr std::uint32_t kLensSamples = 2;
constexpr std::uint32_t kLensMotionEntries = 4;
constexpr std::uint32_t kLensFirstSample = 8;
constexpr std::uint32_t kLensSampleBytes = 80;
constexpr std::uint32_t kLensSamplesMax = 511;
constexpr std::uint32_t kLensFirstMotionEntry = 40808;

constexpr std::uint32_t kMotionEntries = 2;
constexpr std::uint32_t kMotionFirstEntry = 8;
constexpr std::uint32_t kMotionEntryBytes = 100;
constexpr std::uint32_t kMotionEntriesMax = 111;
constexpr std::uint32_t kMotionKind = 16;

constexpr double kUnit30 = 1.0 / (1 << 30);
constexpr float kUnit16 = 1.0f / (1 << 16);
constexpr float kUnit8 = 1.0f / (1 << 8);

// The section whose offset stands in the header; empty when it is absent.
CHostBytes Section(const CHostBytes& metadata, std::uint32_t field) {
  const auto offset = metadata.Get<std::uint32_t>(field);
  const bool isPresent = offset != 0 && offset < metadata.Length();
  return isPresent ? CHostBytes(metadata.At(offset, 1), metadata.Length() - offset) : CHostBytes(nullptr, 0);
}

_sQuaternion QuaternionAt(const CHostBytes& entry, std::uint32_t offset) {
  const auto part = [&](std::uint32_t i) { return entry.Get<std::int32_t>(offset + 4 * i) * kUnit30; };
  return {part(0), part(1), part(2), part(3)};
}

_sVector3d VectorAt(const CHostBytes& entry, std::uint32_t offset) {
  const auto part = [&](std::uint32_t i) {
    return static_cast<float>(entry.Get<std::int32_t>(offset + 4 * i)) * kUnit16;
  };
  return {part(0), part(1), part(2)};
}

sMotionDataMeta MotionSample(const CHostBytes& entry) {
  sMotionDataMeta sample;
  sample.timeCode = entry.Get<std::uint64_t>(0);
  sample.sampleTime = entry.Get<std::uint64_t>(8);
  sample.kind = sMotionDataMeta::kParsed;
  sample.status[0] = entry.Get<std::uint16_t>(20);
  sample.status[1] = entry.Get<std::uint16_t>(22);
  sample.attitude = QuaternionAt(entry, 24);
  sample.gravity = VectorAt(entry, 40);
  sample.predictedAttitude = QuaternionAt(entry, 52);
  sample.rotation = VectorAt(entry, 88);
  return sample;
}

void ReplayLens(const CHostBytes& lens, std::uint64_t channel) {
  const std::uint32_t samples = std::min<std::uint32_t>(lens.Get<std::uint16_t>(kLensSamples), kLensSamplesMax);
  for (std::uint32_t i = 0; i < samples; ++i) {
    const std::uint32_t at = kLensFirstSample + i * kLensSampleBytes;
    if (!lens.At(at, kLensSampleBytes)) return;
    _sLenPositionXY position;
    position.timeCode = lens.Get<std::uint64_t>(at);
    position.x = position.measuredX = static_cast<float>(lens.Get<std::int32_t>(at + 24)) * kUnit8;
    position.y = position.measuredY = static_cast<float>(lens.Get<std::int32_t>(at + 28)) * kUnit8;
    CLensService::instance->AddLenXYPos(channel, &position);
  }
}

void PostMotion(const sMotionDataMeta& sample, CBufferPool& pool, CPipe& pipe) {
  CBuffer* buffer = pool.Get(0);
  if (!buffer) return;
  if (buffer->size[0] >= sizeof sample) {
    std::memcpy(reinterpret_cast<void*>(buffer->address[0]), &sample, sizeof sample);
    buffer->PayloadSet(sizeof sample);
    buffer->WriteBack();
    ffwMsg message{};
    message.WordSet(MsgWord(ffwMsg::kBufferListLength, 0, eMsgClass::BufferList));
    message.list.count = 1;
    message.list.buffers[0] = buffer;
    pipe.Post(&message, 0);
  }
  buffer->Release(false, false);
}

}  // namespace

int CDSControllerBase::SetFileLoad(sDSCChannelInfo& info, std::uint8_t* setFile, std::uint32_t length) {
  const CHostBytes file(setFile, length);
  if (!file.Holds(kSetFileHeader)) return kCommandFailed;
  const auto version = file.Get<std::uint32_t>(kSetFileVersion);
  const auto subVersion = file.Get<std::uint32_t>(kSetFileSubVersion);
  info.capture->SetfileInfoSet(info.channel, version, subVersion);
  info.setFileVersion = version;
  info.setFileSubVersion = subVersion;

  std::uint32_t at = kSetFileHeader;
  for (auto commands = file.Get<std::uint32_t>(kSetFileCommands); commands > 0; --commands) {
    const auto bytes = file.Get<std::uint32_t>(at);
    at += kLengthBytes;
    void* record = file.At(at, bytes);
    if (!record || bytes < CHostCommand::kChannelPayload) return kCommandFailed;
    if (EmbeddedCommand(info, static_cast<uCIspCmd*>(record), bytes) != 0) return kCommandFailed;
    at += bytes;
  }
  return 0;
}

int CDSControllerBase::EmbeddedCommand(const sDSCChannelInfo& info, uCIspCmd* record, std::uint32_t length) {
  std::uint32_t replyLength = length;
  std::uint32_t auxiliary = 0;
  CHostCommand command(record, length, &replyLength, &auxiliary);
  const std::uint16_t code = command.Code();
  command.SetChannel(static_cast<std::uint16_t>(info.channel));
  const bool isNested = code == kSetFileLoadCode;
  if (!isNested && ChannelCommand(record, length, &replyLength, &auxiliary, true) == 0 && auxiliary == 0) return 0;
  if (LogsErrors()) FFW_ERROR("Cmd %#x failed", code);
  return kCommandFailed;
}

int CDSControllerBase::RawReprocessMetadataProcess(sCIspMetaDataShared* metadata, std::uint32_t length) {
  const CHostBytes header(metadata, length);
  const CHostBytes time = Section(header, kTimeSection);
  if (time.Length()) CEnvironment::instance->ClockPairs().Add({time.Get<std::uint64_t>(0), time.Get<std::uint64_t>(8)});

  const CHostBytes lens = Section(header, kLensSection);
  if (lens.Length()) {
    const std::uint32_t version = lens.Get<std::uint16_t>(0);
    if (version != kLensVersion) {
      if (LogsErrors())
        FFW_ERROR("OIS Metadata not matching, input(%d), current(%d).\n", static_cast<int>(version), kLensVersion);
      return 0;
    }
    const auto channel = Section(header, kCaptureSection).Get<std::uint16_t>(kCaptureChannel);
    if (channel < channels_) ReplayLens(lens, channel);
    ReplayMotion(lens, lens.Get<std::uint16_t>(kLensMotionEntries), kLensFirstMotionEntry);
  } else if (header.Get<std::uint16_t>(0) >= kFirstVersionWithMotion) {
    const CHostBytes motion = Section(header, kMotionSection);
    ReplayMotion(motion, motion.Get<std::uint16_t>(kMotionEntries), kMotionFirstEntry);
  }
  return 0;
}

void CDSControllerBase::ReplayMotion(const CHostBytes& section, std::uint32_t entries, std::uint32_t first) {
  CBufferPool* pool = nullptr;
  CPipe* pipe = nullptr;
  flow_->MotionCaputreInputInfoGet(&pool, &pipe);
  if (!pool || !pipe) return;
  for (std::uint32_t i = 0; i < std::min(entries, kMotionEntriesMax); ++i) {
    void* entry = section.At(first + i * kMotionEntryBytes, kMotionEntryBytes);
    if (!entry) return;
    const CHostBytes bytes(entry, kMotionEntryBytes);
    if (bytes.Get<std::uint16_t>(kMotionKind) == sMotionDataMeta::kParsed)
      PostMotion(MotionSample(bytes), *pool, *pipe);
  }
}
