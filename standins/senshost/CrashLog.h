#pragma once

#include "standins/senshost/CrashRecord.h"
#include "standins/senshost/SharingEndpoint.h"

namespace senshost {

// The host's side of the crash log. It reads every record that it hears of.
class CrashLog : public SharingEndpoint {
 public:
  CrashLog(HostMessages& messages, machine::SharedMemory& memory);

  std::vector<CrashRecord> records;
  std::function<void(const std::string& text)> onComplaint;

  void stop();      // the firmware
  void snapshot();  // a record, and the firmware goes on
  void clear();

 private:
  void take(std::uint64_t message) override;
};

}  // namespace senshost
