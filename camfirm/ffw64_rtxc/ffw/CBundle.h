#pragma once

#include <cstddef>
#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"

// A bundle is a small file system in shared memory, which the host reads: this header, a table of directories, a table
// of files and their data.
struct sBundleHeader {
  char name[32];  // here and below without a zero when it is full
  std::uint32_t nameLength;
  std::uint32_t size;  // of the whole bundle
  std::uint32_t unused0;
  std::uint32_t directories;  // created so far
  std::uint32_t files;
  std::uint32_t unused1[16];
  std::uint32_t directoryTable;  // offsets are from the start of the bundle
  std::uint32_t fileTable;
};
static_assert(sizeof(sBundleHeader) == 124 && offsetof(sBundleHeader, directoryTable) == 116);

struct sBundleDirectory {
  char name[32];
  std::uint32_t nameLength;
  std::uint32_t unused;
  std::uint32_t attribute;
  std::uint32_t index;  // its own; all ones while the entry is free
};
static_assert(sizeof(sBundleDirectory) == 48);

struct sBundleFile {
  char name[32];
  std::uint32_t nameLength;
  std::uint32_t capacity;
  std::uint32_t length;  // up to the end of the last write
  std::uint32_t data;    // offset
  std::uint32_t directory;
  std::uint32_t index;  // its own; all ones while the entry is free
  std::uint32_t attribute;
  std::uint32_t unused;
  std::uint32_t flushed;
  std::uint32_t tags[16];
};
static_assert(sizeof(sBundleFile) == 132 && offsetof(sBundleFile, tags) == 68);

// Fills a bundle. One task at a time.
class CBundle : public CObject {
 public:
  static constexpr std::uint32_t kNone = 0xFFFF'FFFF;

  CBundle(std::uint32_t directories, std::uint32_t files, std::uint32_t dataSize, const char* name,
          std::uint32_t nameLength);
  ~CBundle() override;
  using CObject::Info;
  int Info() const override { return 0; }

  // The index, or kNone when there is no room.
  std::uint32_t CreateDir(const char* name, std::uint32_t nameLength, std::uint32_t attribute);
  std::uint32_t CreateFile(const char* name, std::uint32_t nameLength, std::uint32_t capacity, std::uint32_t directory,
                           std::uint32_t attribute);
  // Cuts what goes beyond the file's capacity.
  int WriteFile(std::uint32_t file, std::uint32_t length, const void* data, std::uint32_t offset, bool flush);
  void SetTag(std::uint32_t file, std::uint32_t tag, std::uint32_t value);
  int FlushAll();

 private:
  bool IsFile(std::uint32_t file) const { return file < fileTot_; }

  sBundleHeader* header_;  // null when the host had no memory; then there is no room for anything
  sBundleDirectory* directories_ = nullptr;
  sBundleFile* files_ = nullptr;
  std::uint32_t size_ = 0;
  std::uint32_t maxDirectories_ = 0;
  std::uint32_t maxFiles_ = 0;
  std::uint32_t directoryTot_ = 0;
  std::uint32_t fileTot_ = 0;
  std::uint32_t nextData_ = 0;  // offset of the next file's data
};
