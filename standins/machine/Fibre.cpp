/*
 * Switches between stacks on one thread. enter() records who leaves and who arrives, and
 * switchStack saves the registers on the old stack and takes them from the new one. A new fibre
 * gets a hand-made frame, so that its first switch "returns" into start(), which calls the entry
 * function. Stacks of destroyed fibres are kept in a list and used again.
 */
#include "standins/machine/Fibre.h"

#include <sys/mman.h>

#include <cstdint>
#include <cstdlib>
#include <vector>

#ifdef SANITIZED
#include <sanitizer/asan_interface.h>
#include <sanitizer/common_interface_defs.h>
#endif

// switchStack(&saved, next): keeps what the calling convention asks a callee to keep, then changes stacks.
asm(R"(
    .text
    .type switchStack, @function
switchStack:
    push %rbp
    push %rbx
    push %r12
    push %r13
    push %r14
    push %r15
    sub $8, %rsp
    stmxcsr (%rsp)
    fnstcw 4(%rsp)
    mov %rsp, (%rdi)
    mov %rsi, %rsp
    ldmxcsr (%rsp)
    fldcw 4(%rsp)
    add $8, %rsp
    pop %r15
    pop %r14
    pop %r13
    pop %r12
    pop %rbx
    pop %rbp
    ret
    .size switchStack, . - switchStack
)");
extern "C" void switchStack(void** saved, void* next);

namespace machine {
namespace {

// The stack grows down towards this page, which allows no access, so an overflow faults instead of
// damaging other memory.
constexpr std::size_t kGuardBytes = 4096;
// The lower four bytes, 0x1f80, are what ldmxcsr loads, and 0x037f lies at offset 4, where fldcw
// reads it.
constexpr std::uint64_t kFloatingPointControl = 0x037f00001f80;  // MXCSR and x87 control word after reset

std::vector<std::byte*>& freeStacks() {
  static std::vector<std::byte*> stacks;
  return stacks;
}

std::byte* takeStack() {
  if (!freeStacks().empty()) {
    std::byte* stack = freeStacks().back();
    freeStacks().pop_back();
    return stack;
  }
  void* memory = mmap(nullptr, kGuardBytes + Fibre::kStackBytes, PROT_READ | PROT_WRITE,
                      MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
  if (memory == MAP_FAILED) std::abort();
  mprotect(memory, kGuardBytes, PROT_NONE);
  return static_cast<std::byte*>(memory) + kGuardBytes;
}

}  // namespace

Fibre* Fibre::current_ = nullptr;
Fibre* Fibre::previous_ = nullptr;

// The static object stands for the stack the thread came with. It has no `stack_`, so its
// destructor hands nothing to the list.
Fibre& Fibre::current() {
  static Fibre thread;
  if (!current_) current_ = &thread;
  return *current_;
}

Fibre::Fibre(void (*entry)(void*), void* argument)
    : stack_(takeStack()), entry_(entry), argument_(argument), bottom_(stack_), size_(kStackBytes) {
#ifdef SANITIZED
  // A reused stack may still carry the sanitizer's marks of frames that never returned.
  __asan_unpoison_memory_region(stack_, kStackBytes);
#endif
  // The frame that switchStack expects: control words, six registers, the return address, and one word of alignment.
  auto* top = reinterpret_cast<std::uint64_t*>(stack_ + kStackBytes);
  *--top = 0;
  *--top = reinterpret_cast<std::uint64_t>(&Fibre::start);
  // The stack pointer ends up 72 bytes below the top. Control words, six pops and the return take
  // 64, which leaves start() 8 below the top, the alignment the calling convention demands at a
  // function's entry.
  for (int i = 0; i < 6; ++i) *--top = 0;
  *--top = kFloatingPointControl;
  stackPointer_ = top;
}

Fibre::~Fibre() {
  if (stack_) freeStacks().push_back(stack_);
}

void Fibre::enter() {
  Fibre& from = current();
  if (&from == this) return;
  // Both pointers must be set before the switch, because start() and arrive() read them on the
  // other stack.
  current_ = this;
  previous_ = &from;
#ifdef SANITIZED
  __sanitizer_start_switch_fiber(&from.fakeStack_, bottom_, size_);
#endif
  // Returns only when someone enters `from` again. The locals are then intact, as they lie on that
  // fibre's own stack.
  switchStack(&from.stackPointer_, stackPointer_);
  arrive(from.fakeStack_);
}

void Fibre::arrive([[maybe_unused]] void* fakeStack) {
#ifdef SANITIZED
  const void* bottom;
  std::size_t size;
  __sanitizer_finish_switch_fiber(fakeStack, &bottom, &size);
  // Fibres with a stack of their own know its bounds from the constructor.
  if (previous_->bottom_) return;
  previous_->bottom_ = bottom;  // the thread's own stack is learnt when it is first left
  previous_->size_ = size;
#endif
}

void Fibre::start() {
  // A first arrival has no fake stack to restore, hence the null.
  arrive(nullptr);
  Fibre& self = *current_;
  self.entry_(self.argument_);
  std::abort();
}

}  // namespace machine
