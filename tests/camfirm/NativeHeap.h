#pragma once

#include <gtest/gtest.h>

#include "camfirm/ffw64_rtxc/board/NativeRam.h"
#include "camfirm/ffw64_rtxc/board/StartUp.h"

// Including this gives the tests of a program the firmware's heap. There is one for all of them, since the firmware's
// statics outlive a test.
class NativeHeap : public testing::Environment {
 public:
  void SetUp() override {
    MapNativeRam(memory_);
    cinitialize();
  }

 private:
  machine::Memory memory_;
};

inline testing::Environment* const nativeHeap = testing::AddGlobalTestEnvironment(new NativeHeap);
