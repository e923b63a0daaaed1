#pragma once

#include <cstdint>

// What programs that run the firmware natively need of its kernel.
namespace rtxc {

// Forgets all tasks, tables and time, as if the power had gone. Called by none of the kernel's tasks, except the one
// whose stack is the thread's.
void forget();

// The caller, so far the boot context, goes on as a task with a number; the boot context idles on a stack of its own.
void continueAsTask(int priority);

// Takes the pending interrupts and returns KS_ISRexit(frame), as the firmware's irqc does, which it is unless changed.
extern std::uint64_t* (*interruptHandler)(std::uint64_t* frame);

}  // namespace rtxc
