#pragma once

#include <cstddef>
#include <cstdint>

// The message on the two buffer channels, in memory shared with the host.
struct ffwInterProcBuffDescr {
  static constexpr std::uint32_t kPayloadMask = 0x0fffffff;  // of a plane word: valid bytes
  static constexpr std::uint32_t kCleaned = 1u << 30;  // of a plane word: cleaned from the cache for this delivery

  std::uint32_t planeAddress[4];
  std::uint32_t planeWord[4];
  std::uint32_t planes;
  std::uint32_t pool;    // host pool index
  std::uint32_t tag[2];  // the host's own, returned unchanged; low word first
};
static_assert(sizeof(ffwInterProcBuffDescr) == 48);

struct ffwInterProcMsgBuff {
  static constexpr std::uint32_t kDescriptorsMax = 8;
  static constexpr std::uint32_t kMetadataMax = 52;

  std::uint32_t count;
  ffwInterProcBuffDescr descriptor[kDescriptorsMax];
  std::uint32_t metadataLength;
  std::uint8_t metadata[kMetadataMax];
};
static_assert(sizeof(ffwInterProcMsgBuff) == 444);

struct ffwInterProcMsg {
  static constexpr std::uint32_t kGivenBack = 1;
  static constexpr std::uint32_t kDelivery = 2;

  std::uint32_t kind;
  ffwInterProcMsgBuff buffers;
};
static_assert(sizeof(ffwInterProcMsg) == 448 && offsetof(ffwInterProcMsg, buffers.metadata) == 396);
