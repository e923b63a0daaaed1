#include "camfirm/filters/Sink/CSyncSink.h"

#include <algorithm>
#include <cstring>

#include "camfirm/bases/HostMetaCrc.h"
#include "camfirm/bases/HostMetaSections.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPool.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPoolDynamicManager.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferRef.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CSignalPool.h"
#include "camfirm/ffw64_rtxc/ffw/KernelObjectPools.h"
#include "camfirm/protocol/PoolKind.h"

namespace {

constexpr char kLogSource[] = "filters/Sink/CSyncSink";
constexpr std::uint64_t kStackBytes = 2048;
constexpr int kDbgLatency = 21;

bool IsGrouped(std::uint64_t pin) {
  return pin == CSyncSink::kPinVideoFrame || pin == CSyncSink::kPinDepth || pin == CSyncSink::kPinFrameHistory ||
         pin == CSyncSink::kPinOdometry;
}

bool IsFromHost(const CBuffer* buffer) { return buffer && buffer->pool && buffer->pool->Id() != CBufferPool::kNoId; }
long KindOf(const CBuffer* buffer) { return buffer->pool->Id() % kPoolStride; }
std::uint64_t ChannelOf(const CBuffer* buffer) { return buffer->pool->Id() / kPoolStride; }

bool HoldsMetaData(const CBuffer* buffer) {
  const long kind = KindOf(buffer);
  return kind == POOL_META || kind == POOL_FULL_RES_META || kind == POOL_DEPTH_META;
}

// Filters change the input section after its checksum was made.
void ChecksumRefresh(const CBuffer* buffer) {
  const HostMetaData record = HostMetaDataOf(buffer);
  if (auto* table = record.Get<sCIspMetaDataSharedCRC>())
    if (const std::uint16_t length = table->nodes[kHostMetaInput].length)
      UpdateCrcNode(record, table, kHostMetaInput, length);
}

}  // namespace

void CSyncSink::SyncBuffer::Callback(void* group, CBuffer* buffer) {
  if (buffer->GetRetain() == 1) KS_signal(static_cast<SyncBuffer*>(group)->owner->trigger_);
}

CSyncSink::SyncBuffer* CSyncSink::SyncBuffer::Of(const CBuffer* buffer) {
  return buffer->releaseCallback == Callback ? static_cast<SyncBuffer*>(buffer->releaseContext) : nullptr;
}

bool CSyncSink::SyncBuffer::Add(CBuffer* buffer) {
  if (count == kBuffersMax) return false;
  buffer->Retain();
  buffer->releaseContext = this;
  buffer->releaseCallback = Callback;
  buffers[count++] = buffer;
  return true;
}

bool CSyncSink::SyncBuffer::IsComplete() const {
  return std::ranges::all_of(Buffers(), [](const CBuffer* buffer) { return buffer->GetRetain() == 1; });
}

void CSyncSink::SyncBuffer::Clear() {
  for (CBuffer* buffer : Buffers()) {
    buffer->releaseCallback = nullptr;
    buffer->releaseContext = nullptr;
  }
  BuffersRelease({buffers, std::exchange(count, 0)});
}

CSyncSink::CSyncSink(const char* name, CObject* parent, int priority, std::uint64_t channels, std::uint64_t ports,
                     std::uint64_t pins, CBufferPoolDynamicManager* manager)
    : CMultiSink(name, parent, priority, channels, ports, pins),
      manager_(manager),
      groupPool_(channels * kGroupsMax),
      trigger_(CSemaphorePool::instance->ObjectAcquire()) {
  FFW_ASSERT(channels <= kChannelsMax);
  CSignalPool::instance->Acquire();
  Spawn(kStackBytes, 1, &trigger_, false);
  Setup();
}

void CSyncSink::BufferProcessor(std::uint64_t pin, std::uint64_t count, CBuffer** buffers, std::uint64_t infoLength,
                                void* info) {
  CBuffer* tracked[ffwMsg::kBuffersMax];
  std::span<CBuffer*> ungrouped(tracked, std::copy_if(buffers, buffers + count, tracked, IsFromHost));
  infoLength = std::min<std::uint64_t>(infoLength, ffwMsg::kContextMax);
  if (!ungrouped.empty() && IsGrouped(pin % inputPins_.PerChannel()))
    ungrouped = ungrouped.first(Group(ungrouped, pin, infoLength, info));
  if (!ungrouped.empty()) HandOver(pin, ungrouped, infoLength, info);
  BuffersRelease({buffers, count});
  CheckSyncBufferQ();
}

// Moves the buffers that found no room to the front, and returns their number. A buffer that is in another group stays
// there: two groups that held it would wait for each other.
std::uint64_t CSyncSink::Group(std::span<CBuffer*> buffers, std::uint64_t pin, std::uint64_t infoLength,
                               const void* info) {
  const auto member = std::ranges::find_if(buffers, SyncBuffer::Of);
  SyncBuffer* group = member != buffers.end() ? SyncBuffer::Of(*member) : GetSyncBuffer(info, infoLength, pin);
  std::uint64_t surplus = 0;
  for (CBuffer* buffer : buffers)
    if (!SyncBuffer::Of(buffer) && !group->Add(buffer)) buffers[surplus++] = buffer;
  if (surplus && LogsErrors())
    FFW_ERROR("ch=%ld: %ld buffers exceed the sync buffer", inputPins_.Channel(pin), surplus);
  return surplus;
}

CSyncSink::SyncBuffer* CSyncSink::GetSyncBuffer(const void* info, std::uint64_t infoLength, std::uint64_t pin) {
  Channel& channel = channels_[inputPins_.Channel(pin)];
  if (channel.groups.Count() == kGroupsMax) DropOldest(inputPins_.Channel(pin));
  SyncBuffer* group = groupPool_.Get();
  group->owner = this;
  group->pin = pin;
  group->infoLength = infoLength;
  if (infoLength) std::memcpy(group->info, info, infoLength);
  channel.groups.Put(group);
  channel.waterMark = std::max(channel.waterMark, channel.groups.Count());
  return group;
}

void CSyncSink::DropOldest(std::uint64_t index) {
  Channel& channel = channels_[index];
  if (LogsErrors()) FFW_ERROR("sync buffer for ch=%ld is full!!", index);
  CLogger::Print("ch=%ld SyncBufQSize=%ld\n", index, channel.groups.Count());
  SyncBuffer* oldest = channel.groups.Get();
  CLogger::Print("  SyncBufQ Head: buffers=%ld are dropped to avoid out-of-order delivery\n", oldest->count);
  for (const CBuffer* buffer : oldest->Buffers())
    CLogger::Print("    ID=%ld, RetainCnt=%d\n", KindOf(buffer), buffer->GetRetain());
  oldest->Clear();
  groupPool_.Return(oldest);
  ++channel.drops;
}

int CSyncSink::SignalProcessor(SemaphoreId semaphore) {
  if (semaphore == trigger_) CheckSyncBufferQ();
  return 0;
}

void CSyncSink::CheckSyncBufferQ() {
  for (Channel& channel : channels_)
    while (!channel.groups.IsEmpty() && channel.groups.Peek()->IsComplete()) DeliverHead(channel);
}

void CSyncSink::DeliverAll(Channel& channel) {
  while (!channel.groups.IsEmpty()) DeliverHead(channel);
}

// Metadata without an image is of no use to the host.
void CSyncSink::DeliverHead(Channel& channel) {
  SyncBuffer* group = channel.groups.Get();
  if (group->count > 1 || (group->count == 1 && KindOf(group->buffers[0]) != POOL_META)) {
    HandOver(group->pin, {group->buffers, group->count}, group->infoLength, group->info);
    LatencyTrace(channel, *group);
  }
  group->Clear();
  groupPool_.Return(group);
}

void CSyncSink::HandOver(std::uint64_t pin, std::span<CBuffer*> buffers, std::uint64_t infoLength, const void* info) {
  for (const CBuffer* buffer : buffers)
    if (KindOf(buffer) == POOL_META) ChecksumRefresh(buffer);
  manager_->GiveAccessToHost(pin, buffers.size(), buffers.data(), infoLength, info);
}

// Prints once a second.
void CSyncSink::LatencyTrace(Channel& channel, const SyncBuffer& group) {
  const auto buffer = std::ranges::find_if(group.Buffers(), HoldsMetaData);
  if (buffer == group.Buffers().end()) return;
  const std::uint64_t now = IspTimeCodeGet();
  const std::uint64_t previous = std::exchange(channel.lastDelivery, now);
  const HostMetaData record = HostMetaDataOf(*buffer);
  const auto* input = record.Get<sCIspMetaDataSharedInput>();
  if (!input || DbgLevel() < kDbgLatency) return;

  const sCIspMetaDataShared& header = *record.Header();
  const std::uint32_t syncTag = input->syncTag & sMetaData::kSyncTagMask;
  if (Remainder(syncTag ? syncTag : header.frameNumber, input->frameRate >> 8) != 0) return;
  CLogger::Print("SINK: ID=%ld, ch=%d, frame=%d,%d, latency=%d (us), cadence=%d (us)\n", KindOf(*buffer),
                 input->channel, header.frameNumber, syncTag, ClockToMicroSecondConvert(now - header.timestamp),
                 previous ? ClockToMicroSecondConvert(now - previous) : 0);
}

void CSyncSink::Stopped() {
  for (Channel& channel : channels_) DeliverAll(channel);
}

// A slave's frames are processed on its master's channel, so some of its buffers may wait there.
void CSyncSink::ChannelStopped(std::uint64_t channel) {
  DeliverAll(channels_[channel]);
  const CSystemConfigurator* system = CSystemConfigurator::instance;
  if (!system || !(system->MasterSlaveMaskGet() >> channel & 1)) return;
  const std::uint64_t master = system->MasterChannelGet(channel);
  if (master >= kChannelsMax) return;
  const CTypedFifo<SyncBuffer>& groups = channels_[master].groups;
  for (std::uint64_t i = 0; i < groups.Count(); ++i)
    if (SyncBuffer& group = *groups.Peek(i); group.count && ChannelOf(group.buffers[0]) == channel) group.Clear();
}

int CSyncSink::Info() const {
  CMultiSink::Info();
  outputter_("  Dynamic manager = %p, [%s]\n", static_cast<void*>(manager_), manager_ ? manager_->Name() : "");
  for (std::uint64_t index = 0; index < inputPins_.channels; ++index) {
    const Channel& channel = channels_[index];
    outputter_("ch=%ld SyncBufQSize=%ld, waterMark=%ld,drops=%ld\n", index, channel.groups.Count(), channel.waterMark,
               channel.drops);
    const SyncBuffer* head = channel.groups.Peek();
    if (!head) continue;
    outputter_("  SyncBufQ Head: buffers=%ld\n", head->count);
    for (const CBuffer* buffer : head->Buffers())
      outputter_("    ID=%ld, RetainCnt=%ld\n", KindOf(buffer), long{buffer->GetRetain()});
  }
  return 0;
}
