#pragma once

#include <cstdarg>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"
#include "camfirm/ffw64_rtxc/kernel/KernelIds.h"

// Debug files on the host, over the back channel. A formatted path is cut to 127 characters.
class CDebugUtility : public CObject {
 public:
  CDebugUtility(const char* name, CObject* parent);
  ~CDebugUtility() override;

  static int InstanceDbgLevel();

  // Paths of up to so many characters. True: done.
  bool loadDataFile(const char* path, std::uint64_t maxLength, void* buffer, std::uint64_t size);
  bool saveDataFile(const char* path, std::uint64_t maxLength, const void* buffer, std::uint64_t size);
  bool getFileSize(const char* path, std::uint64_t pathLength, std::uint64_t* size);

  // 0, or all ones. saveDebugFile fails only without an instance.
  static int saveDebugFile(const void* buffer, std::uint64_t size, const char* format, ...)
      __attribute__((format(printf, 3, 4)));
  int fileWrite(const void* buffer, std::uint64_t size, const char* format, ...) __attribute__((format(printf, 4, 5)));
  int fileRead(void* buffer, std::uint64_t size, const char* format, ...) __attribute__((format(printf, 4, 5)));
  int fileInfo(std::uint64_t* size, const char* format, ...) __attribute__((format(printf, 3, 4)));

  static CDebugUtility* instance;

 private:
  using Path = char[128];

  void PathSet(const char* format, va_list arguments) __attribute__((format(printf, 2, 0)));
  bool NotUp() const;  // false, and the log says why

  ResourceId lock_;
  Path path_;  // of the request that holds the lock
};
