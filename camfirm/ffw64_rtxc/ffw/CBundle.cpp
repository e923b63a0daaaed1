#include "camfirm/ffw64_rtxc/ffw/CBundle.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "camfirm/ffw64_rtxc/board/Cache.h"
#include "camfirm/ffw64_rtxc/ffw/CSharedMemory.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"
#include "camfirm/ffw64_rtxc/ffw/Rounding.h"

namespace {

constexpr char kLogSource[] = "ffw64_rtxc/ffw/CBundle";

std::uint64_t DataOffset(std::uint64_t directories, std::uint64_t files) {
  return sizeof(sBundleHeader) + directories * sizeof(sBundleDirectory) + files * sizeof(sBundleFile);
}

// For the header and for entries, which all start with a name.
template <typename Entry>
void SetName(Entry& entry, const char* name, std::uint32_t length) {
  entry.nameLength = std::min<std::uint32_t>(length, sizeof entry.name);
  std::memcpy(entry.name, name, entry.nameLength);
}

}  // namespace

CBundle::CBundle(std::uint32_t directories, std::uint32_t files, std::uint32_t dataSize, const char* name,
                 std::uint32_t nameLength)
    : CObject("Bundle", nullptr) {
  const std::uint64_t dataOffset = DataOffset(directories, files);
  const std::uint64_t size = RoundUp(dataOffset + dataSize, kCacheLineBytes);
  header_ = static_cast<sBundleHeader*>(
      CSharedMemory::Malloc(size, SharedMemoryTag("DUMP"), this, nullptr, CACHE_MODE_LEGACY, kLogSource, __LINE__));
  if (!header_) return;
  size_ = static_cast<std::uint32_t>(size);
  maxDirectories_ = directories;
  maxFiles_ = files;
  nextData_ = static_cast<std::uint32_t>(dataOffset);
  directories_ = reinterpret_cast<sBundleDirectory*>(header_ + 1);
  files_ = reinterpret_cast<sBundleFile*>(directories_ + directories);

  std::memset(header_, 0, dataOffset);
  SetName(*header_, name, nameLength);
  header_->size = size_;
  header_->directoryTable = sizeof *header_;
  header_->fileTable = static_cast<std::uint32_t>(DataOffset(directories, 0));
  for (std::uint32_t i = 0; i < directories; ++i) directories_[i].index = kNone;
  for (std::uint32_t i = 0; i < files; ++i) files_[i].index = kNone;
}

CBundle::~CBundle() { CSharedMemory::Free(header_); }

std::uint32_t CBundle::CreateDir(const char* name, std::uint32_t nameLength, std::uint32_t attribute) {
  if (directoryTot_ == maxDirectories_) return kNone;
  sBundleDirectory& directory = directories_[directoryTot_];
  SetName(directory, name, nameLength);
  directory.attribute = attribute;
  directory.index = directoryTot_;
  header_->directories = ++directoryTot_;
  return directory.index;
}

std::uint32_t CBundle::CreateFile(const char* name, std::uint32_t nameLength, std::uint32_t capacity,
                                  std::uint32_t directory, std::uint32_t attribute) {
  if (fileTot_ == maxFiles_ || capacity > size_ - nextData_) return kNone;
  sBundleFile& file = files_[fileTot_];
  SetName(file, name, nameLength);
  file.capacity = capacity;
  file.data = nextData_;
  file.directory = directory;
  file.attribute = attribute;
  file.index = fileTot_;
  nextData_ += capacity;
  header_->files = ++fileTot_;
  return file.index;
}

int CBundle::WriteFile(std::uint32_t index, std::uint32_t length, const void* data, std::uint32_t offset, bool flush) {
  if (!IsFile(index)) return kFailed;
  sBundleFile& file = files_[index];
  if (offset >= file.capacity) return 0;
  const std::uint32_t copied = std::min(length, file.capacity - offset);
  // The host may have changed the entry.
  if (std::uint64_t{file.data} + offset + copied > size_) return kFailed;
  std::uint8_t* const to = reinterpret_cast<std::uint8_t*>(header_) + file.data + offset;
  std::memcpy(to, data, copied);
  file.length = offset + copied;
  file.flushed = flush;
  if (flush) WriteBackDataCacheRange(to, copied);
  return 0;
}

void CBundle::SetTag(std::uint32_t file, std::uint32_t tag, std::uint32_t value) {
  if (IsFile(file) && tag < std::size(files_->tags)) files_[file].tags[tag] = value;
}

int CBundle::FlushAll() {
  WriteBackDataCacheRange(header_, size_);
  return 0;
}
