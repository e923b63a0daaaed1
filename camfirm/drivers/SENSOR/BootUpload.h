#pragma once

#include <cstdint>

#include "camfirm/drivers/SENSOR/RegisterList.h"

// The lists that take a secure sensor out of its boot ROM, in the order in which they are sent.
struct BootLists {
  RegisterList clock = {}, certificate = {}, patch = {}, postPatch = {};
};

// Keeps a boot sequence from the host as register lists.
//
// The host's form is a header of 32 bytes, whose second to fourth words are the sizes in bytes of three sections, and
// then the sections. Each is a run of records of three bytes: a register's number, high byte first, and its value. A
// section starts after the last whole record of the one before it.
class BootUpload {
 public:
  BootUpload() = default;
  ~BootUpload();
  BootUpload(const BootUpload&) = delete;
  BootUpload& operator=(const BootUpload&) = delete;

  explicit operator bool() const { return entries_ != nullptr; }

  // Fails, and leaves the object empty, if the sections do not fit into `size` or there is no memory. The caller may
  // append up to `spareEntries` in all. `sequence` must live until the last section has been taken.
  bool Open(const void* sequence, std::uint32_t size, std::size_t spareEntries);

  // Starts a list with the next section. The other operations work on that list.
  void SectionTake();
  void Append(sSensorRegister entry) { *end_++ = entry; }
  bool EndsWith(std::uint16_t reg) const { return end_ != start_ && end_[-1].address == reg; }
  void DropLast() { --end_; }
  RegisterList List() const { return {start_, end_}; }

 private:
  sSensorRegister* entries_ = nullptr;
  sSensorRegister *start_ = nullptr, *end_ = nullptr;
  const std::uint8_t* record_ = nullptr;
  std::uint32_t sectionBytes_[3] = {};
  std::size_t section_ = 0;
};
