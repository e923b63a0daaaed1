#pragma once

#include <cstddef>
#include <cstdint>

#include "camfirm/common/controller/target/sDSCSession.h"
#include "camfirm/common/controller/target/uCIspCmd.h"

// The commands of a multi-camera session. A record ends after the last entry that it counts.

struct sCIspCmdMultiCamSessionCreate {
  struct Group {
    std::uint16_t channels;
    std::uint16_t channelMask;
    std::uint32_t syncType;
  };

  sCIspControllerCmdHdr header;
  std::uint16_t channels;
  std::uint16_t channelMask;
  std::uint8_t reserved12[24];
  std::uint16_t groups;
  Group group[sDSCSession::kGroups];
};
static_assert(offsetof(sCIspCmdMultiCamSessionCreate, groups) == 36 &&
              offsetof(sCIspCmdMultiCamSessionCreate, group) == 40);

struct sCIspCmdMultiCamZoom {
  static constexpr std::uint32_t kEntries = 6;

  // The factors are in 1/1024.
  struct Entry {
    std::uint16_t channel;
    std::uint16_t backEndScaler;
    std::uint16_t auxiliary;
    std::uint16_t ycc;
  };

  sCIspControllerCmdHdr header;
  std::uint16_t count;
  Entry entry[kEntries];
};
static_assert(offsetof(sCIspCmdMultiCamZoom, entry) == 10 && sizeof(sCIspCmdMultiCamZoom::Entry) == 8);
