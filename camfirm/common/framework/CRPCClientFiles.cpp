// Debug files on the host. All tasks share one record for their requests, so they take turns.

#include <algorithm>

#include "camfirm/common/framework/CRPCClient.h"
#include "camfirm/ffw64_rtxc/ffw/CResourceLock.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"

namespace {

using File = sCIspCmdBackChannelDbgRPCFileInfo;

File Named(const char* name, std::uint32_t length) {
  File file = {};
  std::copy_n(name, std::min<std::uint64_t>(length, sizeof file.name), file.name);
  file.nameLength = length;
  return file;
}

std::uint32_t HostAddress(const void* memory) {
  return static_cast<std::uint32_t>(reinterpret_cast<std::uintptr_t>(memory));
}

}  // namespace

int CRPCClient::FileRead(const char* name, std::uint32_t nameLength, void* buffer, std::uint32_t length,
                         std::uint32_t offset) {
  File file = Named(name, nameLength);
  file.readOffset = offset;
  file.readLength = length;
  return FileTransfer(sBackChannelRpc::kFileRead, file, buffer, length);
}

int CRPCClient::FileWrite(const char* name, std::uint32_t nameLength, const void* buffer, std::uint32_t length,
                          bool append) {
  File file = Named(name, nameLength);
  file.writeLength = length;
  file.append = append;
  return FileTransfer(sBackChannelRpc::kFileWrite, file, buffer, length);
}

int CRPCClient::FileInfo(File* asked) {
  File file = Named(asked->name, asked->nameLength);
  file.fileSize = asked->fileSize;
  const int result = FileTransfer(sBackChannelRpc::kFileInformation, file, nullptr, 0);
  *asked = file;
  return result;
}

int CRPCClient::FileTransfer(std::uint32_t identifier, File& file, const void* buffer, std::uint32_t length) {
  if (!enabled_) return 0;
  if (file.nameLength > sizeof file.name) return kFailed;
  _sRPCUserRequestCmd request = {};
  request.semaphore = fileDone_;
  request.identifier = identifier;
  request.bufferTot = buffer ? 2 : 1;
  request.buffers[0] = {HostAddress(&area_->file), sizeof file, 0};
  request.buffers[1] = {HostAddress(buffer), length, 0};

  CResourceLock lock(fileLock_);
  area_->file = file;
  SendUserRequest(&request);
  file = area_->file;
  return static_cast<int>(file.result);
}
