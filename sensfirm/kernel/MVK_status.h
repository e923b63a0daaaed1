#pragma once

#include <cstdint>

enum MVK_status : std::uint32_t {
  MVK_ST_OK = 0,
  MVK_ST_STILL_USED = 4,           // unmapped for the caller, other users remain
  MVK_ST_NOBODY_WAITED = 0x20001,  // nothing was waiting or woken
  MVK_ST_ALREADY_OWNED = 0x20002,  // the caller must not release what it got
  MVK_ST_OVERRUN = 0x10000001,
  MVK_ST_BAD_ARGUMENT = 0x80000001,
  MVK_ST_BAD_ALIGNMENT = 0x80000002,
  MVK_ST_BAD_FUNCTION = 0x80000003,
  MVK_ST_TOO_SMALL = 0x80000004,
  MVK_ST_NO_MEMORY = 0x80000005,  // from a mailbox: empty
  MVK_ST_NOT_OWNER = 0x80000006,
  MVK_ST_NOT_READY = 0x80000007,  // or not started, or stopped
  MVK_ST_NO_DEVICE = 0x80000008,
  MVK_ST_FAILED = 0x8000000a,
  MVK_ST_NOT_SUPPORTED = 0x8000000b,
  MVK_ST_NOT_FOUND = 0x8000000c,
  MVK_ST_ALREADY_ATTACHED = 0x8000000d,
  MVK_ST_FULL = 0x8000000e,
  MVK_ST_TIMED_OUT = 0x8000000f,
  MVK_ST_EMPTY = 0x80000010,
  MVK_ST_BUS_ERROR = 0x80000011,  // that stopped a sequencer
  MVK_ST_NO_KEY = 0x80000012,
  MVK_ST_BAD_CHECKSUM = 0x80000014,
  MVK_ST_ABORTED = 0x80020011,
};

constexpr bool MVK_ST_IS_ERROR(MVK_status status) { return status & 0x90000000; }
