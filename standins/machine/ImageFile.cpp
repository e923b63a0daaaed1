/*
 * Loads an ELF image from a file into the machine's memory. The whole file is read first, then its
 * header is checked and the segments are copied one by one, so a failure may leave earlier
 * segments in place.
 */
#include "standins/machine/ImageFile.h"

#include <elf.h>

#include <cstring>
#include <fstream>
#include <iterator>
#include <optional>
#include <stdexcept>
#include <string_view>

namespace machine {
namespace {

template <typename Record>
std::optional<Record> recordAt(std::string_view file, std::uint64_t offset) {
  // Subtracting avoids an overflow of offset plus size. In a file of 100 bytes, a record of 56 at
  // offset 90 is refused, as only 10 remain.
  if (offset > file.size() || sizeof(Record) > file.size() - offset) return std::nullopt;
  Record record;
  // Copied out, because the offset need not suit the record's alignment.
  std::memcpy(&record, file.data() + offset, sizeof record);
  return record;
}

bool loadSegment(std::string_view file, const Elf64_Phdr& segment, const Memory& memory) {
  // Segments that need no loading count as success, so that load() goes on.
  if (segment.p_type != PT_LOAD || segment.p_memsz == 0) return true;
  if (segment.p_offset > file.size() || segment.p_filesz > file.size() - segment.p_offset) return false;
  std::uint8_t* target = memory.at(segment.p_paddr, segment.p_memsz);
  if (!target || segment.p_filesz > segment.p_memsz) return false;
  std::memcpy(target, file.data() + segment.p_offset, segment.p_filesz);
  // Memory beyond the file's part must read as zero: with 0x300 bytes in the file and 0x1000 in
  // memory, 0xd00 are cleared.
  std::memset(target + segment.p_filesz, 0, segment.p_memsz - segment.p_filesz);
  return true;
}

bool load(std::string_view file, const Elf64_Ehdr& header, const Memory& memory) {
  if (std::memcmp(header.e_ident, ELFMAG, SELFMAG) != 0 || header.e_ident[EI_CLASS] != ELFCLASS64) return false;
  if (header.e_machine != EM_AARCH64) return false;
  for (unsigned i = 0; i < header.e_phnum; ++i) {
    const auto segment = recordAt<Elf64_Phdr>(file, header.e_phoff + i * sizeof(Elf64_Phdr));
    if (!segment || !loadSegment(file, *segment, memory)) return false;
  }
  return true;
}

}  // namespace

std::uint64_t loadImage(const std::string& path, const Memory& memory) {
  std::ifstream stream(path, std::ios::binary);
  // A file that can't be opened gives an empty string, which then fails as too short for a header.
  const std::string file{std::istreambuf_iterator<char>(stream), {}};
  const auto header = recordAt<Elf64_Ehdr>(file, 0);
  if (!header || !load(file, *header, memory)) throw std::runtime_error("cannot load the image " + path);
  return header->e_entry;
}

}  // namespace machine
