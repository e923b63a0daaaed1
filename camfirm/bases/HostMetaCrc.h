#pragma once

#include <algorithm>

#include "camfirm/bases/HostMetaSections.h"
#include "camfirm/common/util/Crc16.h"

// Makes a section's entry in the record's CRC table cover the section's first `length` bytes, at most 512. A section
// that is absent keeps its entry.
inline void UpdateCrcNode(const HostMetaData& record, sCIspMetaDataSharedCRC* table, eCISPMetaDataField section,
                          std::uint32_t length) {
  const std::uint16_t covered = std::min(length, sCIspMetaDataSharedCRC::kLengthMax);
  if (const auto* words = reinterpret_cast<const std::uint32_t*>(record.Bytes(section, covered)))
    table->nodes[section] = {CRC16Truncated(words, covered, covered), covered};
}
