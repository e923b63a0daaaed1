#pragma once

#include <cstddef>
#include <cstdint>

#include "sensfirm/Vnx/service/Vnx_status.h"

// What the hub exchanges with the host and with the camera firmware: a prefix, then packets back to back, each a header
// and its payload. The records may lie at any address.

inline constexpr std::uint8_t VNX_PACKET_VERSION = 2;

struct [[gnu::packed]] VnxMessagePrefix {
  std::uint8_t version;
  std::uint16_t counter;  // the sender's running number
  std::uint8_t zero[5];
  std::uint64_t time;  // microseconds; 0 for responses
};
static_assert(sizeof(VnxMessagePrefix) == 16 && offsetof(VnxMessagePrefix, counter) == 1);

enum VnxPacketKind : std::uint8_t {
  VNX_KIND_REPORT = 0,
  VNX_KIND_REQUEST = 1,  // its payload is a reserved word and the command's input
  VNX_KIND_RESPONSE = 2,
  VNX_KIND_BUFFER_REQUEST = 3,  // input and output are buffers in host memory
  VNX_KIND_CONFIRMED = 4,       // a report that asks for a confirmation
  VNX_KIND_CONFIRMATION = 5,
};

struct [[gnu::packed]] VnxPacketHeader {
  static constexpr std::uint8_t kWokeHost = 0x80;  // of `flags`

  VnxPacketKind kind() const { return static_cast<VnxPacketKind>(kindBits >> 4); }

  std::uint32_t length;  // of the payload
  std::uint8_t version;
  std::uint8_t kindBits;
  std::uint16_t code;
  std::uint16_t index;  // echoed in the response
  std::uint64_t time;   // microseconds
  std::uint8_t zero;
  std::uint8_t flags;
  std::uint32_t replyCapacity;  // of requests
};
static_assert(sizeof(VnxPacketHeader) == 24 && offsetof(VnxPacketHeader, time) == 10);

struct [[gnu::packed]] VnxResponseHeader {
  VnxPacketHeader packet;
  VnxStatus status;  // the first word of the payload
};
static_assert(sizeof(VnxResponseHeader) == 28);

inline constexpr std::uint32_t VNX_REPLY_CAPACITY = 228;  // of requests without a buffer for the answer
inline constexpr std::uint16_t VNX_RESPONSE_BIT = 0x80;   // of the code

// The payload of VNX_REPORT_ANNOUNCE.
struct VnxAnnouncement {
  char name[32];
  std::uint32_t id;
  std::uint32_t flags;  // of the service's row
  std::uint32_t zero;
};
static_assert(sizeof(VnxAnnouncement) == 44);

enum VnxReportCode : std::uint16_t {
  VNX_REPORT_ANNOUNCE = 192,
  VNX_REPORT_GYRO = 193,
  VNX_REPORT_ACCEL = 194,
  VNX_REPORT_COMPASS = 195,
  VNX_REPORT_SERVICE_DATA = 196,  // what it holds is up to the service
  VNX_REPORT_MOTION = 200,        // to the camera firmware
  VNX_REPORT_SCHEDULED_WAKE = 208,
  VNX_REPORT_UNFILTERED_ACCEL = 211,  // within the firmware only
  VNX_REPORT_AGGREGATE = 212,
  VNX_REPORT_FLOOD_MODULE = 229,
  VNX_REPORT_FACE_MODULE = 231,
  VNX_REPORT_FACE_MODULE_LINK = 234,  // to the camera firmware
  VNX_REPORT_AUDIO = 238,
  VNX_REPORT_PROFILE = 243,
  VNX_REPORT_INTERNAL = 244,  // within the firmware only
};

// Go with every report, in the low half of a word whose high half is the routing index.
enum VnxReportFlag : std::uint32_t {
  VNX_FLAG_STORE = 0x1,  // may be kept while the host's endpoint is closed
  VNX_FLAG_WAKE = 0x2,   // wakes the host
  VNX_FLAG_RESPONSE = 0x8,
  VNX_FLAG_REPLAYED = 0x10,     // is queued although the endpoint isn't open
  VNX_FLAG_REPORT_CODE = 0x80,  // the code is one of the reports', 192 to 255
};
constexpr std::uint32_t Vnx_routing_index(std::uint32_t flags) { return flags >> 16; }

void Vnx_request_prefix_init(VnxMessagePrefix* prefix, std::uint32_t counter, std::uint64_t time = 0);
void Vnx_packet_header_init(VnxPacketHeader* header, std::uint16_t code, std::uint32_t length, VnxPacketKind kind,
                            std::uint16_t index);
// `length` counts what follows the status.
void Vnx_response_header_init(VnxResponseHeader* header, std::uint16_t requestCode, std::uint16_t requestIndex,
                              VnxStatus status, std::uint32_t length);
