#include "sensfirm/Vnx/profile/ProfileService.h"

#include "sensfirm/Vnx/endpoint/EndpointAdapter.h"
#include "sensfirm/Vnx/endpoint/HostEndpoint.h"
#include "sensfirm/Vnx/runloop/MethodAction.h"
#include "sensfirm/Vnx/runloop/RunLoop.h"
#include "sensfirm/Vnx/service/VnxPacket.h"
#include "sensfirm/Vnx/util/Vnx_log.h"
#include "sensfirm/Vnx/util/Vnx_time.h"
#include "sensfirm/kernel/MVK_interrupt.h"
#include "sensfirm/kernel/MVK_panic.h"

namespace {

constexpr char kSource[] = "ProfileService";
constexpr char kConfiguration[] =
    "7:0:9,7:3:1,7:4:1,7:5:1,7:6:1,6:0:1ff,6:1:1ff,6:2:1ff,0:5:1,c:0:ff,c:1:ff,c:2:ff,c:3:ff";

ProfileService* service = nullptr;

}  // namespace

ProfileService::ProfileService() { service = this; }

Profiler* ProfileService::profiler(std::uint32_t index) {
  return service && index < kProfilers ? service->profilers_[index] : nullptr;
}

std::uint64_t ProfileService::timestamp() { return Vnx_get_current_timestamp(); }

ProfileRecord ProfileService::newRecord(std::uint32_t event) {
  return {.event = event, .sequence = nextSequence(), .time = timestamp()};
}

VnxStatus ProfileService::init(RunLoop* runLoop) {
  kick_.init(methodAction<&ProfileService::requestDrain>, this);
  const auto drainWithMemory = [](void* self) {
    static_cast<ProfileService*>(self)->drain();
    return VNX_ST_OK;
  };
  drain_.init(drainWithMemory, this);
  const auto flushInTime = [](void* self) {
    static_cast<ProfileService*>(self)->endFlushTimer();
    static_cast<ProfileService*>(self)->flush();
    return false;
  };
  flushTimer_.init(flushInTime, this);
  panic.init([](void*) -> bool { MVK_panic("profiler panic"); }, this);
  for (RunLoopEventSource* source : std::initializer_list<RunLoopEventSource*>{&kick_, &drain_, &flushTimer_, &panic})
    runLoop->addEventSource(source);

  heap_.allocate();
  forEachProfiler([&](Profiler* profiler) { profiler->init(runLoop, &heap_); });
  makeQueue();
  configure(kConfiguration, kInit);
  return VnxService::init(runLoop);
}

void ProfileService::makeQueue() {
  constexpr std::size_t kSpare = 8;
  const std::size_t bytes = (heap_.free - kSpare) & ~std::size_t{7};
  queueSlots_ = bytes / sizeof(ProfileRecord);
  queue_.init({static_cast<ProfileRecord*>(heap_.take(bytes)), queueSlots_});
  threshold_ = queueSlots_ / 2;
}

void ProfileService::ready(RunLoop* runLoop) {
  int count = 0;
  forEachProfiler([&](Profiler* profiler) {
    profiler->ready(runLoop, &heap_);
    ++count;
  });
  Vnx_log(1, kSource, __LINE__, "ProfileService ready; num-profilers=%d [thr=%d, size=%d]", count,
          static_cast<int>(threshold_), static_cast<int>(queueSlots_ * sizeof(ProfileRecord)));
  Vnx_log(1, kSource, __LINE__, "ProfileService cfg=%s", kConfiguration);
  configure(kConfiguration, kReady);
}

void ProfileService::enqueue(const ProfileRecord& record) {
  const MVK_interrupt_guard masked;
  queue_.push(record, true);
}

void ProfileService::drainWhenFull() {
  if (hostRing_.isAttached() && queue_.count() > threshold_) kick_.signal();
}

void ProfileService::discardDownTo(std::size_t records) {
  const MVK_interrupt_guard masked;
  if (queue_.count() > records) queue_.drop(queue_.count() - records);
}

void ProfileService::flushProfilers() const {
  forEachProfiler([](Profiler* profiler) {
    if (profiler->isEnabled()) profiler->flush();
  });
}

void ProfileService::flush() {
  if (discards_) discardDownTo(0);
  enqueue(newRecord(ProfileRecord::kMarker));
  kick_.signal();
}

void ProfileService::requestDrain() {
  if (hostRing_.isAttached()) drain_.request();
}

void ProfileService::drain() {
  if (!hostRing_.isAttached()) return;
  if (queue_.count()) flushProfilers();
  kick_.clearPending();  // by what they held back: with a full ring this would never end
  while (moveToHost()) {
  }
  reportToHost();
}

// Tells whether there may be more to move.
bool ProfileService::moveToHost() {
  const MVK_interrupt_guard masked;
  const std::span<const ProfileRecord> records = queue_.front();
  const std::size_t moved = hostRing_.write(records);
  queue_.drop(moved);
  return moved && moved == records.size();
}

void ProfileService::reportToHost() {
  constexpr std::uint32_t kDrained = 0x8000003;
  if (!endpoint()) return;
  const ProfileRecord event = newRecord(kDrained);
  VnxPacketHeader header;
  Vnx_packet_header_init(&header, VNX_REPORT_PROFILE, sizeof event, VNX_KIND_REPORT, 0);
  const VnxBuffer buffers[] = {{&header, sizeof header}, {&event, sizeof event}};
  endpoint()->adapter->sendReport(record(), 0, 0, buffers);
}
