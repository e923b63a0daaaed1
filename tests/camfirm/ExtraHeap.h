#pragma once

#include "camfirm/ffw64_rtxc/board/SharedWindow.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/ffwHeap.h"
#include "tests/camfirm/NativeHeap.h"

// Including this extends the heap of a test program, as the host does at boot. Without it there is only room for the
// back end and one streaming channel. The memory lies above the shared window, since it outlives every test's host.
class ExtraHeap : public testing::Environment {
 public:
  void SetUp() override {
    constexpr std::uint64_t kBase = kSharedBase + kSharedSize, kBytes = 32 << 20;
    memory_.map(kBase, kBytes);
    _ffwHeapAddExtra(kBase, kBytes);
  }

 private:
  machine::Memory memory_;
};

inline testing::Environment* const extraHeap = testing::AddGlobalTestEnvironment(new ExtraHeap);
