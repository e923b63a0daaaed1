#pragma once

#include <cstdint>

#include "sensfirm/kernel/MVK_status.h"

// What services answer; the host knows these numbers.
enum VnxStatus : std::uint32_t {
  VNX_ST_OK = 0,
  VNX_ST_ERROR = 0xe00002bc,  // a device failed or is busy
  VNX_ST_NO_MEMORY = 0xe00002bd,
  VNX_ST_NO_RESOURCE = 0xe00002be,   // a buffer, a run loop or an event source is missing
  VNX_ST_NO_DEVICE = 0xe00002c0,     // or not permitted
  VNX_ST_NOT_ALLOWED = 0xe00002c1,   // of this service
  VNX_ST_BAD_ARGUMENT = 0xe00002c2,  // or a bad length
  VNX_ST_WRITE_LOCKED = 0xe00002c4,
  VNX_ST_CONFLICT = 0xe00002c5,        // with what was asked for before
  VNX_ST_WRONG_SEQUENCE = 0xe00002c6,  // was acknowledged
  VNX_ST_UNSUPPORTED = 0xe00002c7,
  VNX_ST_UNMAPPABLE = 0xe00002c9,       // a host address; also a count that doesn't match
  VNX_ST_INTERNAL = VNX_ST_UNMAPPABLE,  // what the number means for motion and audio
  VNX_ST_MISMATCH = 0xe00002ca,         // less or other data arrived than was sent
  VNX_ST_NOT_WRITABLE = 0xe00002cf,
  VNX_ST_UNALIGNED = 0xe00002d0,
  VNX_ST_EMPTY = 0xe00002d1,
  VNX_ST_BUSY = 0xe00002d5,  // locked, or a request is outstanding
  VNX_ST_TIMED_OUT = 0xe00002d6,
  VNX_ST_NOT_OPEN = 0xe00002d7,  // or a link is held in reset
  VNX_ST_NOT_READY = 0xe00002d8,
  VNX_ST_NO_ROOM = 0xe00002db,  // or too large
  VNX_ST_NOT_PERMITTED = 0xe00002e2,
  VNX_ST_NO_POWER = 0xe00002e3,
  VNX_ST_NO_ASSET = 0xe00002e4,
  VNX_ST_UNDERRUN = 0xe00002e8,  // packets are missing, or room for a descriptor
  VNX_ST_IO_ERROR = 0xe00002e9,  // on a bus, or the chip wasn't ready
  VNX_ST_ABORTED = 0xe00002eb,
  VNX_ST_NO_SERVICE = 0xe00002f0,
};

// What a service answers that passes on a refusal of the kernel's: its number, which no status above has.
constexpr VnxStatus Vnx_status_of(MVK_status status) { return MVK_ST_IS_ERROR(status) ? VnxStatus{status} : VNX_ST_OK; }
