#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"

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
};
