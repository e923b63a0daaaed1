#pragma once

#include <cstdint>
#include <span>

#include "camfirm/bases/HostMetaSections.h"
#include "camfirm/drivers/FE/FEStats.h"

// Makes visible what the hardware has written into a buffer of statistics. The dense AF tiles are left out, because
// they fill most of it, and only focus reads some of them.
void StatisticsInvalidate(CBuffer& statistics);

// Returns the part of the host's metadata that holds a frame's statistics, up to the record's end. It is empty if they
// have a buffer of their own. That the host has switched the section on doesn't tell: the back end never writes there.
std::span<const std::uint8_t> StatisticsInHostMetaData(const HostMetaData& host);

// A frame's statistics for an algorithm that reads many of their areas.
struct StatisticsBlock {
  // Returns those in the host's metadata. The host can change that at any time, so the header is copied to `copy`
  // before anybody checks it.
  static StatisticsBlock In(const HostMetaData& host, _FE_3A_Stats_Tq11& copy);
  static StatisticsBlock In(CBuffer* buffer);  // Which may be null.

  explicit operator bool() const { return header != nullptr; }
  sFEStatsSections Sections() const { return FEStatsSections(*header, bytes.data()); }
  // Tells whether an area lies within the block.
  bool Holds(std::uint64_t offset, std::uint64_t size) const {
    return offset % 4 == 0 && offset + size <= bytes.size();
  }

  const _FE_3A_Stats_Tq11* header = nullptr;  // Null if there are no statistics.
  std::span<const std::uint8_t> bytes;        // Where its areas lie.
};

// A frame's thumbnail and local histograms, ready to be read. The host may be able to change the header at any time, so
// only the members here tell how far the two reach.
struct LocalStatistics {
  explicit operator bool() const { return header != nullptr; }

  const _FE_3A_Stats_Tq11* header = nullptr;  // Null if there are no statistics.
  std::span<const std::uint16_t> thumbnail;   // This and the histograms are empty if they are off.
  std::uint32_t thumbnailChannels = 0;        // Samples for each pixel.
  std::span<const std::uint16_t> localHist;
  std::uint32_t localHistBins = 0;  // Of each block.
};

// Returns those of the host's metadata or of the statistics' own buffer, and none if one of the two areas reaches
// beyond its buffer.
LocalStatistics LocalStatisticsOf(const CBuffer* statistics, const HostMetaData& host);
