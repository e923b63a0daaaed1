#pragma once

#include <cstddef>
#include <cstdint>

// The registers at an exception, as the crash record hands them to the host.
struct __attribute__((packed, aligned(4))) mvk_exception_frame {
  std::uint64_t x[31];
  std::uint64_t sp;
  std::uint64_t elr;
  std::uint64_t spsr;
  std::uint64_t cpacr;
  std::uint64_t fpsr;
  std::uint64_t fpcr;
  std::uint64_t q[32][2];
  std::uint64_t far;
  std::uint64_t far_physical;  // all ones when unmapped
  std::uint32_t esr;
};
static_assert(offsetof(mvk_exception_frame, elr) == 0x100);
static_assert(offsetof(mvk_exception_frame, q) == 0x128);
static_assert(sizeof(mvk_exception_frame) == 828);

// Also the type of the crash record.
enum MVK_fault_kind : std::uint32_t {
  MVK_FAULT_UNDEFINED = 1,
  MVK_FAULT_SUPERVISOR_CALL = 2,
  MVK_FAULT_INSTRUCTION_ABORT = 3,
  MVK_FAULT_DATA_ABORT = 4,
  MVK_FAULT_OTHER = 9,
  MVK_FAULT_SYSTEM_ERROR = 10,
};

// Data aborts and system errors are offered to the hooks, in the order in which they were added, until one handles it.
struct MVK_fault_hook {
  std::uint32_t (*hook)(mvk_exception_frame* frame, std::uint32_t kind);
  MVK_fault_hook* next;
};
inline constexpr std::uint32_t MVK_FAULT_HANDLED = 0x10001;  // results of hooks
inline constexpr std::uint32_t MVK_FAULT_SKIPPED = 0x10003;  // handled, and execution goes on behind the instruction
inline constexpr std::uint32_t MVK_FAULT_NOT_HANDLED = 0x80010001;
void MVK_fault_hook_add(MVK_fault_hook* hook);

// Called by the port, with ESR and FAR in the frame. Returns when a hook has handled the fault.
void MVK_fault(mvk_exception_frame* frame);

// The return addresses of a frame, or of the caller when it is null. Returns how many words were written.
std::uint32_t MVK_backtrace(const mvk_exception_frame* frame, std::uint64_t* words, std::uint32_t capacity);

// How backtraces look at stacks, which may be broken.
struct _mvk_stack_view {
  bool (*read)(std::uint64_t address, std::uint64_t words[2]);  // false when they can't be read
  bool (*is_executable)(std::uint64_t address);
};
std::uint32_t _mvk_walk_stack(const _mvk_stack_view& view, const mvk_exception_frame* frame,
                              std::uint64_t frame_pointer, std::uint64_t* words, std::uint32_t capacity);
inline constexpr std::uint64_t _MVK_END_OF_FRAMES = 0x7777777777777700;  // the first frame pointer of every stack
