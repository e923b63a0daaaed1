// Plays back what the host has stored: the commands of a set file, and the clocks, lens positions and motion that
// belong to a frame.

#include <algorithm>
#include <array>
#include <cstddef>

#include "camfirm/bases/CICBase.h"
#include "camfirm/common/controller/target/CDSControllerBase.h"
#include "camfirm/common/imageflow/CImageFlowTq11.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPool.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CPipe.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/CEnvironment.h"
#include "camfirm/filters/MotionCapture/CMotionCaptureBase.h"
#include "camfirm/service/CLensService.h"
#include "camfirm/service/CMotionService.h"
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
constexpr std::uint32_t kVersion = 0;  // of the header and of each section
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
constexpr std::uint32_t kLensSamplesMax = 511;
constexpr std::uint32_t kLensFirstMotionEntry = 40808;

constexpr std::uint32_t kMotionEntries = 2;
constexpr std::uint32_t kMotionFirstEntry = 8;
constexpr std::uint32_t kMotionEntriesMax = 111;

struct sLensEntry {
  std::uint64_t timeCode;
  std::uint8_t unread[16];
  std::int32_t x, y;  // 24.8
  std::uint8_t unreadTail[48];
};
static_assert(sizeof(sLensEntry) == 80 && offsetof(sLensEntry, x) == 24);

using FixedQuaternion = std::array<std::int32_t, 4>;  // 2.30
using FixedVector = std::array<std::int32_t, 3>;      // 16.16

#pragma pack(push, 4)
struct sMotionEntry {
  std::uint64_t timeCode;
  std::uint64_t sampleTime;
  std::uint16_t kind;
  std::uint16_t unread;
  std::uint16_t status[2];
  FixedQuaternion attitude;
  FixedVector gravity;
  FixedQuaternion predictedAttitude;
  std::uint8_t unreadMiddle[20];
  FixedVector rotation;
};
#pragma pack(pop)
static_assert(sizeof(sMotionEntry) == 100 && offsetof(sMotionEntry, attitude) == 24 &&
              offsetof(sMotionEntry, rotation) == 88);

constexpr double kUnit30 = 1.0 / (1 << 30);
constexpr float kUnit16 = 1.0f / (1 << 16);
constexpr float kUnit8 = 1.0f / (1 << 8);

// The section whose offset stands in the header; empty when it is absent.
CHostBytes Section(const CHostBytes& metadata, std::uint32_t field) {
  const auto offset = metadata.Get<std::uint32_t>(field);
  const bool isPresent = offset != 0 && offset < metadata.Length();
  return isPresent ? CHostBytes(metadata.At(offset, 1), metadata.Length() - offset) : CHostBytes(nullptr, 0);
}

_sQuaternion QuaternionOf(const FixedQuaternion& fixed) {
  return {fixed[0] * kUnit30, fixed[1] * kUnit30, fixed[2] * kUnit30, fixed[3] * kUnit30};
}

_sVector3d VectorOf(const FixedVector& fixed) {
  const auto part = [&](std::size_t i) { return static_cast<float>(fixed[i]) * kUnit16; };
  return {part(0), part(1), part(2)};
}

sMotionDataMeta MotionSample(const sMotionEntry& entry) {
  sMotionDataMeta sample;
  sample.timeCode = entry.timeCode;
  sample.sampleTime = entry.sampleTime;
  sample.kind = sMotionDataMeta::kParsed;
  sample.status[0] = entry.status[0];
  sample.status[1] = entry.status[1];
  sample.attitude = QuaternionOf(entry.attitude);
  sample.gravity = VectorOf(entry.gravity);
  sample.predictedAttitude = QuaternionOf(entry.predictedAttitude);
  sample.rotation = VectorOf(entry.rotation);
  return sample;
}

void ReplayLens(const CHostBytes& lens, std::uint64_t channel) {
  const std::uint32_t samples = std::min<std::uint32_t>(lens.Get<std::uint16_t>(kLensSamples), kLensSamplesMax);
  for (std::uint32_t i = 0; i < samples; ++i) {
    const std::uint32_t at = kLensFirstSample + i * sizeof(sLensEntry);
    if (!lens.At(at, sizeof(sLensEntry))) return;
    const auto entry = lens.Get<sLensEntry>(at);
    _sLenPositionXY position;
    position.timeCode = entry.timeCode;
    position.x = position.measuredX = static_cast<float>(entry.x) * kUnit8;
    position.y = position.measuredY = static_cast<float>(entry.y) * kUnit8;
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
  buffer->Release();
}

}  // namespace

// While frames are reprocessed, the clocks and the motion are those recorded with them.
void CDSControllerBase::RecordedTimeUse(bool on) {
  CClockPairs& clocks = CEnvironment::instance->ClockPairs();
  on ? clocks.Lock() : clocks.Unlock();
  if (CLensService::instance) CLensService::instance->ResetLenXY();
  if (CMotionService::instance) CMotionService::instance->Reset();
  if (CMotionCaptureBase::instance) CMotionCaptureBase::instance->ReplayRestart();
}

int CDSControllerBase::SetFileLoad(sDSCChannelInfo& info, std::uint8_t* setFile, std::uint32_t length) {
  const CHostBytes file(setFile, length);
  if (!file.Holds(kSetFileHeader)) return kFailed;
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
    if (!record || bytes < CHostCommand::kChannelPayload) return kFailed;
    if (EmbeddedCommand(info, static_cast<uCIspCmd*>(record), bytes) != 0) return kFailed;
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
  if (!isNested && ChannelCommand(command, true) == 0 && auxiliary == 0) return 0;
  if (LogsErrors()) FFW_ERROR("Cmd %#x failed", code);
  return kFailed;
}

int CDSControllerBase::RawReprocessMetadataProcess(sCIspMetaDataShared* metadata, std::uint32_t length) {
  const CHostBytes header(metadata, length);
  const CHostBytes time = Section(header, kTimeSection);
  if (time.Holds(sizeof(sClockPair))) CEnvironment::instance->ClockPairs().Add(time.Get<sClockPair>(0));

  const CHostBytes lens = Section(header, kLensSection);
  if (lens.Length()) {
    const std::uint32_t version = lens.Get<std::uint16_t>(kVersion);
    if (version != kLensVersion) {
      if (LogsErrors())
        FFW_ERROR("OIS Metadata not matching, input(%d), current(%d).\n", static_cast<int>(version), kLensVersion);
      return 0;
    }
    const auto channel = Section(header, kCaptureSection).Get<std::uint16_t>(kCaptureChannel);
    if (channel < channels_) ReplayLens(lens, channel);
    ReplayMotion(lens, lens.Get<std::uint16_t>(kLensMotionEntries), kLensFirstMotionEntry);
  } else if (header.Get<std::uint16_t>(kVersion) >= kFirstVersionWithMotion) {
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
    const std::uint32_t at = first + i * sizeof(sMotionEntry);
    if (!section.At(at, sizeof(sMotionEntry))) return;
    const auto entry = section.Get<sMotionEntry>(at);
    if (entry.kind == sMotionDataMeta::kParsed) PostMotion(MotionSample(entry), *pool, *pipe);
  }
}
