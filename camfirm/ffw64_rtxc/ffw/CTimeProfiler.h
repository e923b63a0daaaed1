#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"
#include "camfirm/ffw64_rtxc/kernel/KernelIds.h"

// A ring of labelled time stamps. Callers test `instance` before use.
class CTimeProfiler : public CObject {
 public:
  using TimeGet = std::uint64_t (*)();
  using FrequencyGet = std::uint64_t (*)();
  using Convert = std::uint64_t (*)(std::uint64_t ticks);  // to microseconds

  CTimeProfiler(const char* name, CObject* parent, int capacity, TimeGet time, FrequencyGet frequency, Convert convert);
  ~CTimeProfiler() override;
  using CObject::Info;
  int Info() const override;
  void ProfilingBegin();
  void ProfilingEnd();
  void QuickProfilingBegin();
  void Profiling(const char* event);
  void Profiling(const char* event, std::uint32_t time);
  void Show() const;

  static CTimeProfiler* instance;

 private:
  struct Event {
    char name[64];
    std::uint32_t time;
  };
  static_assert(sizeof(Event) == 68);

  std::uint32_t Now() const { return static_cast<std::uint32_t>(time_()); }
  std::uint32_t Next(std::uint32_t index) const { return index + 1 == capacity_ ? 0 : index + 1; }
  std::uint32_t Previous(std::uint32_t index) const { return (index ? index : capacity_) - 1; }

  ResourceId lock_;
  std::uint32_t start_ = 0;  // the time of the oldest event, once events were dropped
  std::uint32_t end_ = 0;
  std::uint32_t quickStart_ = 0;
  Event* events_;  // a ring with at least one free place
  std::uint32_t write_ = 0;
  std::uint32_t read_ = 0;
  std::uint32_t capacity_;
  bool active_ = false;
  TimeGet time_;
  FrequencyGet frequency_;
  Convert convert_;
};
