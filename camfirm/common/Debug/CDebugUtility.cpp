/*
 * Moves files between local buffers and the host through CRPCClient, whose status 0 becomes true
 * here. The helpers Read, Write and SizeGet do the transfers, and the members prepare the path and
 * translate the result. Members that format a path share path_ and hold lock_ until the transfer
 * is over, whereas the static saveDebugFile formats on its own stack and needs no lock.
 */
#include "camfirm/common/Debug/CDebugUtility.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

#include "camfirm/common/framework/CRPCClient.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CResourceLock.h"
#include "camfirm/ffw64_rtxc/ffw/KernelObjectPools.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"

constinit CDebugUtility* CDebugUtility::instance = nullptr;

namespace {

constexpr char kLogSource[] = "common/Debug/CDebugUtility";

bool Read(const char* path, std::uint64_t length, void* buffer, std::uint64_t size) {
  return CRPCClient::instance && CRPCClient::instance->FileRead(path, length, buffer, size, 0) == 0;
}

bool Write(const char* path, std::uint64_t length, const void* buffer, std::uint64_t size) {
  return CRPCClient::instance && CRPCClient::instance->FileWrite(path, length, buffer, size, false) == 0;
}

// The size is 0 after a failure. The record starts zeroed, and a path that fills the name
// completely has no terminator in it.
bool SizeGet(const char* path, std::uint64_t length, std::uint64_t* size) {
  *size = 0;
  sCIspCmdBackChannelDbgRPCFileInfo file = {};
  file.nameLength = std::min(length, sizeof file.name);
  std::copy_n(path, strnlen(path, file.nameLength), file.name);
  if (!CRPCClient::instance || CRPCClient::instance->FileInfo(&file) != 0) return false;
  *size = file.fileSize;
  return true;
}

}  // namespace

CDebugUtility::CDebugUtility(const char* name, CObject* parent)
    : CObject(name, parent), lock_(CResourcePool::instance->ObjectAcquire()) {
  KS_defres(lock_, 1);
  // Set last, so that the static functions find an instance only once it has its lock. The
  // destructor goes the opposite way.
  instance = this;
}

CDebugUtility::~CDebugUtility() {
  instance = nullptr;
  CResourcePool::instance->Return(lock_);
}

int CDebugUtility::InstanceDbgLevel() { return instance ? instance->DbgLevel() : kDbgErrors; }

bool CDebugUtility::loadDataFile(const char* path, std::uint64_t maxLength, void* buffer, std::uint64_t size) {
  // NotUp returns false in every case, so it adds a log entry after a failed read and leaves the
  // result alone.
  return Read(path, strnlen(path, maxLength), buffer, size) || NotUp();
}

bool CDebugUtility::saveDataFile(const char* path, std::uint64_t maxLength, const void* buffer, std::uint64_t size) {
  return Write(path, strnlen(path, maxLength), buffer, size);
}

bool CDebugUtility::getFileSize(const char* path, std::uint64_t pathLength, std::uint64_t* size) {
  return SizeGet(path, pathLength, size);
}

int CDebugUtility::saveDebugFile(const void* buffer, std::uint64_t size, const char* format, ...) {
  if (!instance) return kFailed;
  Path path;
  va_list arguments;
  va_start(arguments, format);
  std::vsnprintf(path, sizeof path, format, arguments);
  va_end(arguments);
  // The result is dropped on purpose of the contract: 0 means that an instance exists, not that
  // the host has the file.
  Write(path, std::strlen(path), buffer, size);
  return 0;
}

int CDebugUtility::fileWrite(const void* buffer, std::uint64_t size, const char* format, ...) {
  if (!buffer || !size) {
    // The log shows the bare format, since the arguments haven't been expanded yet.
    if (LogsErrors()) FFW_ERROR("FileWrite invalid file %s", format);
    return kFailed;
  }
  // Held until the return, because Write still reads path_. Another request could otherwise
  // replace the path in between.
  CResourceLock lock(lock_);
  va_list arguments;
  va_start(arguments, format);
  PathSet(format, arguments);
  va_end(arguments);
  return Write(path_, std::strlen(path_), buffer, size) ? 0 : kFailed;
}

int CDebugUtility::fileRead(void* buffer, std::uint64_t size, const char* format, ...) {
  if (!buffer || !size) {
    if (LogsErrors()) FFW_ERROR("FileRead invalid file %s", format);
    return kFailed;
  }
  CResourceLock lock(lock_);
  va_list arguments;
  va_start(arguments, format);
  PathSet(format, arguments);
  va_end(arguments);
  return Read(path_, std::strlen(path_), buffer, size) || NotUp() ? 0 : kFailed;
}

// `size` must not be null, since it is set to 0 before the host is asked.
int CDebugUtility::fileInfo(std::uint64_t* size, const char* format, ...) {
  CResourceLock lock(lock_);
  va_list arguments;
  va_start(arguments, format);
  PathSet(format, arguments);
  va_end(arguments);
  return SizeGet(path_, sizeof path_, size) ? 0 : kFailed;
}

// The caller holds lock_ and still owns `arguments`, which can't be read again after this.
void CDebugUtility::PathSet(const char* format, va_list arguments) {
  std::memset(path_, 0, sizeof path_);
  std::vsnprintf(path_, sizeof path_, format, arguments);
}

bool CDebugUtility::NotUp() const {
  if (LogsErrors()) FFW_ERROR("CRPCClient is not up yet\n");
  return false;
}
