#pragma once

#include <cstdint>

#include "camfirm/IspEngine/Tq11/CIspHWRegConfigTq11.h"

// Runs one processing block outside the frame pipeline. An operation has no registers of its own: it compiles its
// configuration into a PIO program, which the engine replays into a bank for every run.
//
// UNBUILT: the PIO program and its replay, the image operations that do nothing here, and the variants.
class CIspOperationTq11 : public CIspHWRegConfigTq11 {
 public:
  CIspOperationTq11(const char* name, CObject* parent) : CIspHWRegConfigTq11(name, parent, 0, false, true) {}

  eDataSource Source() const { return source_; }
  const SectionList& Sections() const { return sectionList_; }

  // Called in the server's task when the operation has its sections in that bank.
  virtual void WriteRegisterFromPIO(std::uint32_t bank) = 0;

 protected:
  eDataSource source_ = eDataSource::None;
  SectionList sectionList_;
};
