#pragma once

#include <cstdint>

#include "interproc/HostMetaData.h"

// Which sections a channel's host metadata has, and where they lie. The sections follow the directory in the order of
// their indices, each rounded up to four bytes.
struct HostMetaLayout {
  static constexpr std::uint32_t kSections = kHostMetaSectionCount;

  struct Section {
    bool enabled = false;
    std::uint32_t offset = 0;  // 0 if the section is not placed.
    std::uint32_t size = 0;
  };

  // Gives every section its size and switches on those that every frame has. The caller places them.
  void Reset(std::uint32_t statisticsSize);

  // Assigns the offsets. A section that would end beyond `capacity` is left out.
  void Place(std::size_t capacity = ~std::uint32_t{0});

  // Switches a section on or off and places all of them anew. An unknown index is ignored.
  void Toggle(std::uint32_t index);
  bool IsEnabled(std::uint32_t index) const { return index < kSections && sections[index].enabled; }

  // Writes the directory into a record. Sections that do not fit into its buffer are absent.
  void DirectoryWrite(HostMetaData record) const;

  Section sections[kSections];
  std::uint32_t recordSize = 0;
};

// Moves the sections of a stored record of `storedSize` bytes to where this firmware places them, within the record's
// own buffer. The result has the stored sections and the locally enabled ones, as far as they fit; bytes that the
// stored record lacks are 0. Returns false, with the record unchanged, if there is no memory for a copy of it.
bool HostMetadataOffsetAdjust(HostMetaData record, std::size_t storedSize, const HostMetaLayout& local);

// Adds the locally enabled sections that a record lacks, where their local place is free and within the buffer.
void HostMetadataSectionsAdd(HostMetaData record, const HostMetaLayout& local);

// Fills the fields that were added after the record's version. Steps that need an absent section are skipped.
void HostMetadataUpdate(HostMetaData record);
