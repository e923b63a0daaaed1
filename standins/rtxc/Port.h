#pragma once

namespace rtxc {

struct Task;

// All that the kernel needs of a processor, besides its interrupt mask. Interrupts are masked in these calls.
void portStart(Task& boot);   // the caller is the boot context
void portCreate(Task& task);  // a context that begins with runTask() on the task's stack
void portDelete(Task& task);
void portSwitch(Task& from, Task& to);  // returns when somebody switches back to `from`
[[noreturn]] void portFail(const char* reason);

}  // namespace rtxc
