#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CHostChannel.h"
#include "camfirm/ffw64_rtxc/ffw/CObject.h"
#include "camfirm/ffw64_rtxc/kernel/KernelIds.h"

// Lets the host look into the running firmware and tune it, with a task of its own. DebugCommand.h tells how a command
// lies in shared memory. A record that doesn't goes back untouched.
class CDebugAgent : public CObject {
 public:
  CDebugAgent(const char* name, CObject* parent, int priority, CChannelManager* channels, std::uint64_t index);
  ~CDebugAgent() override;

  // For codes that aren't built in. Returns the status; the answer word goes back to the host in the entry.
  virtual std::uint16_t CustomCmdProcess(void* record, std::uint32_t length, std::uint32_t& answerWord);

  // A line for the object and each one below it, with a bar for each ancestor. `prefix` has room for the bars.
  static constexpr int kPrefixBytes = 10;
  static void ObjectListInternal(CObject& object, int& counter, int depth, char* prefix, Outputter printer);

  // Prints into the text area of the current command, and drops what doesn't fit.
  static int Print(const char* format, ...) __attribute__((format(printf, 1, 2)));
  static char* debugBuffer;
  static int debugBufferAvailable;
  static int debugBufferFilled;

 private:
  static void Task();
  void Run();
  void Serve(CHostChannel::Message message);

  CHostChannel channel_;
  SemaphoreId data_;  // semaphores
  SemaphoreId stop_;
  TaskId task_;
};
