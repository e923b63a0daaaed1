#pragma once

#include "standins/senshost/CrashRecord.h"
#include "standins/senshost/HostMessages.h"
#include "standins/senshost/SharedBuffer.h"

namespace senshost {

// The host's side of the crash log. It gives the memory that it is asked for, and reads every record that it hears of.
class CrashLog {
 public:
  CrashLog(HostMessages& messages, machine::SharedMemory& memory);

  std::vector<CrashRecord> records;
  SharedBuffer buffer;
  std::function<void(std::uint64_t size)> onRequest;  // instead of giving memory
  std::function<void(const std::string& text)> onComplaint;

  void give(SharedBuffer memory);
  void stop();      // the firmware
  void snapshot();  // a record, and the firmware goes on
  void clear();

 private:
  void take(std::uint64_t message);

  HostMessages& messages_;
  machine::SharedMemory& memory_;
};

}  // namespace senshost
