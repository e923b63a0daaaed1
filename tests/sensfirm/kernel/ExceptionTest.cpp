#include "sensfirm/kernel/MVK_exception.h"

#include <map>
#include <vector>

#include "tests/sensfirm/KernelTest.h"

namespace {

constexpr std::uint32_t kDataAbort = 0x25u << 26;
constexpr std::uint32_t kSystemError = 0x2fu << 26;
constexpr std::uint32_t kInstructionAbort = 0x21u << 26;

class ExceptionTest : public KernelTest {
 protected:
  static mvk_exception_frame fault(std::uint32_t syndrome) {
    mvk_exception_frame frame{};
    frame.elr = 0x1000;
    frame.esr = syndrome;
    MVK_fault(&frame);
    return frame;
  }

  // Adds a hook that answers all faults like this.
  template <std::uint32_t kResult>
  static void hook() {
    static MVK_fault_hook entry{[](mvk_exception_frame*, std::uint32_t kind) {
                                  asked.push_back(kind);
                                  return kResult;
                                },
                                nullptr};
    MVK_fault_hook_add(&entry);
  }
  static inline std::vector<std::uint32_t> asked;
};

TEST_F(ExceptionTest, TheFirstHookThatHandlesAFaultEndsIt) {
  run([] {
    hook<MVK_FAULT_NOT_HANDLED>();
    hook<MVK_FAULT_HANDLED>();
    hook<0x10004>();
    EXPECT_EQ(fault(kSystemError).elr, 0x1000u);
    EXPECT_EQ(fault(kDataAbort).elr, 0x1000u);
    EXPECT_EQ(asked, (std::vector<std::uint32_t>{MVK_FAULT_SYSTEM_ERROR, MVK_FAULT_SYSTEM_ERROR, MVK_FAULT_DATA_ABORT,
                                                 MVK_FAULT_DATA_ABORT}));
  });
}

TEST_F(ExceptionTest, AHookMaySkipTheInstruction) {
  run([] {
    hook<MVK_FAULT_SKIPPED>();
    EXPECT_EQ(fault(kDataAbort).elr, 0x1004u);
  });
}

TEST_F(ExceptionTest, OtherFaultsStopTheKernel) {
  for (const std::uint32_t syndrome : {kInstructionAbort, 0u})
    runToHalt(MVK_HALT_EXCEPTION, [&] {
      hook<MVK_FAULT_HANDLED>();
      fault(syndrome);
    });
  runToHalt(MVK_HALT_EXCEPTION, [] {
    hook<MVK_FAULT_NOT_HANDLED>();
    fault(kDataAbort);
  });
}

TEST_F(ExceptionTest, AFaultInAHookStopsTheKernel) {
  runToHalt(MVK_HALT_EXCEPTION, [] {
    static MVK_fault_hook nested{[](mvk_exception_frame*, std::uint32_t) {
                                   EXPECT_TRUE(asked.empty());
                                   asked.push_back(0);
                                   fault(kDataAbort);
                                   return MVK_FAULT_HANDLED;
                                 },
                                 nullptr};
    MVK_fault_hook_add(&nested);
    fault(kDataAbort);
  });
}

// A stack of three functions in code from 0x1000 to 0x2000.
std::map<std::uint64_t, std::pair<std::uint64_t, std::uint64_t>> records;
constexpr _mvk_stack_view kView{[](std::uint64_t address, std::uint64_t words[2]) {
                                  const auto record = records.find(address);
                                  if (record == records.end()) return false;
                                  std::tie(words[0], words[1]) = record->second;
                                  return true;
                                },
                                [](std::uint64_t address) { return address >= 0x1000 && address < 0x2000; }};

std::vector<std::uint64_t> walk(std::uint64_t frame_pointer, std::uint32_t capacity = 8,
                                const mvk_exception_frame* frame = nullptr) {
  std::vector<std::uint64_t> words(capacity);
  words.resize(_mvk_walk_stack(kView, frame, frame_pointer, words.data(), capacity));
  return words;
}

TEST(BacktraceTest, EndsWhereTheStackDoes) {
  using Words = std::vector<std::uint64_t>;
  constexpr std::uint64_t kEnd = 0x7777777777777742;  // the low byte doesn't count
  records = {{0x100, {0x200, 0x1104}}, {0x200, {0x300, 0x1204}}, {0x300, {kEnd, 0x1304}}};
  EXPECT_EQ(walk(0x100), (Words{0x1100, 0x1200}));
  EXPECT_EQ(walk(kEnd), Words{});
  EXPECT_EQ(walk(0), Words{0xffffff02});
  EXPECT_EQ(walk(0x900), Words{0xffffff03});
  EXPECT_EQ(walk(0x100, 2), (Words{0x1100, 0xffffff01}));
  EXPECT_EQ(walk(0x100, 1), Words{0xffffff01});
  EXPECT_EQ(walk(0x100, 0), Words{});

  records[0x200] = {0x300, 0x2000};  // behind the last instruction, which never returned
  EXPECT_EQ(walk(0x100), (Words{0x1100, 0x1ffc, 0xffffff04}));
  records[0x200] = {0x300, 0x5000};
  EXPECT_EQ(walk(0x100), (Words{0x1100, 0x4ffd, 0xffffff04}));
}

TEST(BacktraceTest, StartsAtAFramesInstruction) {
  records = {{0x100, {0x200, 0x1104}}, {0x200, {0x7777777777777700, 0}}};
  mvk_exception_frame frame{};
  frame.elr = 0x1888;
  frame.x[29] = 0x100;
  EXPECT_EQ(walk(0, 8, &frame), (std::vector<std::uint64_t>{0x1888, 0x1100}));
  EXPECT_EQ(walk(0, 1, &frame), (std::vector<std::uint64_t>{0xffffff01}));
}

}  // namespace
