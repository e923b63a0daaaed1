#include "camfirm/ffw64_rtxc/ffw/CTimeProfiler.h"

#include <cstring>

#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CResourceLock.h"
#include "camfirm/ffw64_rtxc/ffw/KernelObjectPools.h"

constinit CTimeProfiler* CTimeProfiler::instance = nullptr;

CTimeProfiler::CTimeProfiler(const char* name, CObject* parent, int capacity, TimeGet time, FrequencyGet frequency,
                             Convert convert)
    : CObject(name, parent),
      lock_(CResourcePool::instance->ObjectAcquire()),
      events_(static_cast<Event*>(_ffwCalloc(capacity, sizeof(Event)))),
      capacity_(events_ ? capacity : 0),
      time_(time),
      frequency_(frequency),
      convert_(convert) {
  KS_defres(lock_, 1);
  instance = this;
}

CTimeProfiler::~CTimeProfiler() {
  if (instance == this) instance = nullptr;
  _ffwFree(events_);
  CResourcePool::instance->Return(lock_);
}

void CTimeProfiler::ProfilingBegin() {
  if (active_ || capacity_ == 0) return;
  const CResourceLock lock(lock_);
  start_ = Now();
  write_ = read_ = 0;
  active_ = true;
}

void CTimeProfiler::ProfilingEnd() {
  if (!active_) return;
  const CResourceLock lock(lock_);
  end_ = Now();
  active_ = false;
}

void CTimeProfiler::QuickProfilingBegin() { quickStart_ = Now(); }

// Most of the time nobody profiles, and the time is a hardware register.
void CTimeProfiler::Profiling(const char* event) {
  if (active_) Profiling(event, Now());
}

void CTimeProfiler::Profiling(const char* event, std::uint32_t time) {
  if (!active_) return;
  const CResourceLock lock(lock_);
  events_[write_].time = time;
  std::strncpy(events_[write_].name, event, sizeof events_->name - 1);  // the last byte stays zero
  write_ = Next(write_);
  if (write_ != read_) return;
  read_ = Next(read_);
  start_ = events_[read_].time;
}

int CTimeProfiler::Info() const {
  CObject::Info();
  Show();
  return 0;
}

void CTimeProfiler::Show() const {
  CLogger::Print("  Profiling: start #%d (%#x) end #%d (%#x)\n", static_cast<int>(read_), start_,
                 static_cast<int>(write_), end_);
  const auto frequency = static_cast<float>(frequency_());
  for (std::uint32_t i = read_; i != write_; i = Next(i)) {
    const std::uint32_t time = events_[i].time;
    const std::uint32_t sinceStart = time - start_;  // whether or not the time has wrapped around
    const std::uint32_t sincePrevious = time - events_[Previous(i)].time;
    CLogger::Print("EVT#%d: %s @ %#x, (%f), diff: %d us, delta: %d us\n", static_cast<int>(i), events_[i].name, time,
                   static_cast<double>(static_cast<float>(time) / frequency), static_cast<int>(convert_(sinceStart)),
                   static_cast<int>(convert_(sincePrevious)));
  }
}
