#pragma once

// What the kernel's own tests are written with. Each test runs in a task of priority 100.
namespace rtxc::bench {

inline constexpr int kPriority = 100;

extern long ticks;  // since the test began

// Objects that no test has used yet.
long newSemaphore();
long newQueue();
long newMailbox();
long newResource();

long start(int priority, void (*entry)());  // a helper, ended after the test
void interrupt(void (*handler)());          // runs the handler inside an interrupt

void note(char event);
bool noted(const char* events);  // exactly these since the last question

}  // namespace rtxc::bench

#define EXPECT(condition) \
  if (!(condition)) return #condition
