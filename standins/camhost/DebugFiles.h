#pragma once

#include <map>
#include <string>
#include <vector>

#include "interproc/BackChannelRecord.h"
#include "standins/camhost/SharedWindow.h"

namespace camhost {

// The files that the host's daemon keeps for the firmware.
class DebugFiles {
 public:
  explicit DebugFiles(SharedWindow& window) : window_(window) {}

  std::map<std::string, std::vector<std::uint8_t>> files;

  // Does what a record from IO_T2H asks, if that is about a file.
  void serve(std::uint32_t record);

 private:
  using Request = sCIspCmdBackChannelDbgRPCFileInfo;
  enum Result : std::uint32_t { Done, Failed };

  Result transfer(const sBackChannelRpc& rpc, Request& request);

  SharedWindow& window_;
};

}  // namespace camhost
