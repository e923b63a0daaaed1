#include "standins/camhost/DebugFiles.h"

#include <algorithm>
#include <cstring>

namespace camhost {

void DebugFiles::serve(std::uint32_t address) {
  const auto* record = window_.at<sBackChannelRecord>(address);
  if (!record || record->header.code != sBackChannelRpc::kCode) return;
  const sBackChannelRpc& rpc = record->rpc;
  if (rpc.identifier < sBackChannelRpc::kFileInformation || rpc.identifier > sBackChannelRpc::kFileWrite) return;
  if (auto* request = window_.at<Request>(rpc.buffers[0].address)) request->result = transfer(rpc, *request);
}

DebugFiles::Result DebugFiles::transfer(const sBackChannelRpc& rpc, Request& request) {
  const std::string name(request.name,
                         strnlen(request.name, std::min<std::size_t>(request.nameLength, sizeof request.name)));
  const auto [address, high, length, flags] = rpc.buffers[1];
  std::uint8_t* buffer = window_.at(address, length);
  if (rpc.identifier == sBackChannelRpc::kFileWrite) {
    if (!buffer) return Failed;
    std::vector<std::uint8_t>& file = files[name];
    if (!request.append) file.clear();
    file.insert(file.end(), buffer, buffer + length);
    return Done;
  }

  const auto found = files.find(name);
  if (found == files.end()) return Failed;
  const std::vector<std::uint8_t>& file = found->second;
  if (rpc.identifier == sBackChannelRpc::kFileInformation) {
    request.fileSize = static_cast<std::uint32_t>(file.size());
    return Done;
  }
  if (!buffer || request.readOffset > file.size()) return Failed;
  std::copy_n(file.begin() + request.readOffset, std::min<std::size_t>(length, file.size() - request.readOffset),
              buffer);
  return Done;
}

}  // namespace camhost
