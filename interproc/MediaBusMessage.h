#pragma once

#include <cstddef>
#include <cstdint>

// What the camera firmware and the neural-engine coprocessor say to each other through a pair of rings. A request is
// answered by the same message with the response flag.
#pragma pack(push, 4)

struct sMediaBusHeader {
  enum eCommand : std::uint32_t { Hello = 0, Map = 1, Unmap = 2, Buffers = 3 };
  enum eStatus : std::uint16_t { Done = 0, NoRoom = 1, NoMapping = 3 };
  static constexpr std::uint32_t kMarker = 0x4D42'5553;        // "MBUS", in whatever the firmware originates
  static constexpr std::uint16_t kNoResponse = 0xfffe;         // an identifier
  static constexpr std::uint32_t kRemoteRegion = 0xffu << 24;  // marks regions that the firmware was asked to map

  std::uint32_t unused0 = 0;
  std::uint32_t command = 0;
  std::uint32_t length = 0;    // of the message
  std::uint32_t sequence = 0;  // of the sender's requests
  std::uint32_t unused1[2] = {};
  std::uint16_t status = 0;
  std::uint16_t isResponse = 0;
  std::uint32_t unused2 = 0;
  std::uint32_t marker = 0;
  std::uint16_t identifier = 0;  // the sender's
  std::uint16_t unused3[3] = {};
};
static_assert(sizeof(sMediaBusHeader) == 44 && offsetof(sMediaBusHeader, identifier) == 36);

struct sMediaBusHello {
  sMediaBusHeader header = {};
  char text[32] = {};
};
static_assert(sizeof(sMediaBusHello) == 76);

// Asks the other side to map or unmap a region.
struct sCDMediaBusManagerEndPointRemapCmd {
  sMediaBusHeader header = {};
  std::uint32_t handle = 0;  // the host's, from the region's allocation
  std::uint64_t size = 0;
};
static_assert(sizeof(sCDMediaBusManagerEndPointRemapCmd) == 56);

// Names buffers inside mapped regions. A payload follows.
struct sCDMediaBusManagerEndPointSendBufMsgCmd {
  static constexpr std::uint32_t kBuffersMax = 8;

  sMediaBusHeader header = {};
  std::uint32_t sap = 0;  // service access point
  std::uint32_t count = 0;
  std::uint32_t handle[kBuffersMax] = {};
  std::uint64_t offset[kBuffersMax] = {};  // within the region
  std::uint64_t length[kBuffersMax] = {};
};
static_assert(sizeof(sCDMediaBusManagerEndPointSendBufMsgCmd) == 212 &&
              offsetof(sCDMediaBusManagerEndPointSendBufMsgCmd, offset) == 84);

#pragma pack(pop)
