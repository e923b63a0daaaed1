#pragma once

#include <cstdint>

// Codes that every service knows. Others below VNX_COMMAND_INTERNAL are the service's own.
enum VnxCommand : std::uint32_t {
  VNX_COMMAND_GET_DESCRIPTOR = 1,
  VNX_COMMAND_SET_PROPERTY = 4,
  VNX_COMMAND_READ_DATA = 6,
  VNX_COMMAND_WRITE_DATA = 7,
  VNX_COMMAND_GET_PROPERTY = 10,
  VNX_COMMAND_SET_PROPERTY_BY_NAME = 16,
  VNX_COMMAND_GET_PROPERTY_BY_NAME = 17,
  VNX_COMMAND_OPEN_CLIENT = 25,
  VNX_COMMAND_CLOSE_CLIENT = 26,

  // From here on arguments are pointers: never take such a code from outside the firmware.
  VNX_COMMAND_INTERNAL = 0x100,
  VNX_COMMAND_ATTACH_ENDPOINT = 0x100,     // endpoint, its kind, its name
  VNX_COMMAND_INIT = 0x101,                // run loop, the service's row
  VNX_COMMAND_PROBE = 0x102,               // run loop, std::uint32_t* score
  VNX_COMMAND_START = 0x103,               // run loop
  VNX_COMMAND_READY = 0x104,               // run loop
  VNX_COMMAND_BROADCAST = 0x105,           // event and three arguments
  VNX_COMMAND_ANNOUNCE = 0x106,            // run loop
  VNX_COMMAND_ENABLE_ENDPOINT = 0x108,     // endpoint, 0 (closed), 1 (open) or more (on the way)
  VNX_COMMAND_SUBSCRIBE_ENDPOINT = 0x109,  // endpoint
  VNX_COMMAND_SEND_REPORT = 0x10a,         // VnxBuffer array, its length
  VNX_COMMAND_HOST_PACKET = 0x112,         // packet with its header, the ring record's argument
  VNX_COMMAND_HOST_RESPONSE = 0x113,       // likewise
  VNX_COMMAND_ADD_SOURCE = 0x115,          // event source; not every service
  VNX_COMMAND_REMOVE_SOURCE = 0x116,       // likewise
  VNX_COMMAND_SEND_DATA = 0x120,           // key, data, length, null
  VNX_COMMAND_SEND_DATA_ASYNC = 0x121,     // key, data, length, VnxSendCompletion*
};

// Events of VNX_COMMAND_BROADCAST. `extra` is the sender's row.
inline constexpr std::uint32_t VNX_EVENT_PROPERTY_CHANGED = 1;  // key, the value's address, its size
inline constexpr std::uint32_t VNX_EVENT_SAMPLED = 2;           // address of the last sample's time, to "systick" only
inline constexpr std::uint32_t VNX_EVENT_ACCEL_VARIANCE = 4;    // addresses of three floats: x, y and z, in g²
inline constexpr std::uint32_t VNX_EVENT_HAPTICS_READY = 7;     // 1
inline constexpr std::uint32_t VNX_EVENT_SNAPSHOT = 8;          // something is wrong: keep what helps to find it
inline constexpr std::uint32_t VNX_EVENT_LINK_CLOSED = 9;       // 0; to the link itself and to "prox" only
inline constexpr std::uint32_t VNX_EVENT_SMC_READY = 10;        // the system management controller answers
