#pragma once

#include <cstdint>

// How a register image copies a section from another one.
enum eSectionCopy : std::uint32_t {
  kCopyPlain = 0,
  kCopyLast = 1 << 0,          // no section follows; this generation does nothing with it
  kCopyResultTables = 1 << 1,  // shadow images share even the tables that the hardware fills
  kCopyForced = 1 << 2,        // parts are copied even if their versions match
  kCopyControl = 1 << 3,       // of face detection: the control registers instead of the bank's own
  kCopyWhole = kCopyLast | kCopyResultTables | kCopyForced,
};
