#pragma once

#include <cstdint>

// The properties of the frame history.
enum eQuorlithProperty : std::uint32_t {
  QUORLITH_PROPERTY_ATTACH_OLD_FRAME = 0xd00,
  QUORLITH_PROPERTY_SYNC_ENABLE = 0xd01,
  QUORLITH_PROPERTY_CONTINUE_BETWEEN_PASSES = 0xd02,
  QUORLITH_PROPERTY_STORED_FLAG = 0xd03,
  QUORLITH_PROPERTY_FLASH_MULTI_PASS = 0xd04,  // this and the next two cannot be read
  QUORLITH_PROPERTY_SUSPEND = 0xd05,           // until the next frame that is a capture itself
  QUORLITH_PROPERTY_ENQUEUE_FRAMES = 0xd06,
  QUORLITH_PROPERTY_STILL_CHANNEL_MASK = 0xd07,
};
