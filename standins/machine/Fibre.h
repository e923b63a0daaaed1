#pragma once

#include <cstddef>

namespace machine {

// A stack of its own on the one thread of the process. Native builds run each kernel task on one.
class Fibre {
 public:
  static constexpr std::size_t kStackBytes = 256 * 1024;

  // `entry` must never return; it starts at the first enter().
  Fibre(void (*entry)(void*), void* argument);
  ~Fibre();  // any fibre but the running one
  Fibre(const Fibre&) = delete;
  Fibre& operator=(const Fibre&) = delete;

  void enter();  // leaves the running fibre where it stands and continues this one
  static Fibre& current();

 private:
  Fibre() = default;  // the thread's own stack
  static void start();
  static void arrive(void* fakeStack);

  void* stackPointer_ = nullptr;
  std::byte* stack_ = nullptr;
  void (*entry_)(void*) = nullptr;
  void* argument_ = nullptr;
  // Kept for the address sanitizer, which must be told of every change of stack.
  void* fakeStack_ = nullptr;
  const void* bottom_ = nullptr;
  std::size_t size_ = 0;

  static Fibre* current_;
  static Fibre* previous_;  // the one that was left last
};

}  // namespace machine
