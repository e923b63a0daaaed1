#pragma once

#include <span>

namespace rtxc {

// The kernel's own tests run wherever it does: natively and on the processor itself.
struct SelfTest {
  const char* name;
  const char* (*run)();  // null when it passed, otherwise the expectation that failed
};

std::span<const SelfTest> selfTests();

// Called from the least urgent context, which lends the test its time: every tick is one call of KS_ISRtick here.
// `interrupt` runs a handler inside an interrupt, at once.
const char* runSelfTest(const SelfTest& test, void (*interrupt)(void (*handler)()));

}  // namespace rtxc
