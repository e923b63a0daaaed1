/*
 * Gives generation 9 filters a registry of their own; the base constructor and destructor also
 * keep each one in the base class's inst.
 */
#pragma once

#include "camfirm/filters/DPC/CDPCVorteTq8.h"

// Generation 9 corrects defects as generation 8 does.
class CDPCVorteTq9 : public CDPCVorteTq8 {
 public:
  CDPCVorteTq9(const char* name, CObject* parent, int priority, std::uint64_t channel)
      : CDPCVorteTq8(name, parent, priority, channel) {
    inst[channel] = this;
  }
  ~CDPCVorteTq9() override { inst[channel_] = nullptr; }

  inline static constinit CDPCVorteTq9* inst[kChannels] = {};
};
