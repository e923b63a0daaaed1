#pragma once

#include <cstddef>
#include <cstdint>

enum eCIspDataFileType : std::uint32_t {
  DATA_FILE_OBSOLETE_FIRST = 1,
  DATA_FILE_OBSOLETE_LAST = 4,
  DATA_FILE_SECURE_BOOT = 5,
  DATA_FILE_PROJECTOR_MODULE = 6,
  DATA_FILE_FLOOD_ILLUMINATOR = 7,
  DATA_FILE_LENS_SCRIPT = 0x10,  // replaces the loaded script
  DATA_FILE_PROJECTOR_SCRIPT = 0x11,
  DATA_FILE_KEPT = 0x12,  // the controller only remembers where it is
  DATA_FILE_SPOT_DATABASE = 0x13,
  DATA_FILE_DEPTH_CALIBRATION = 0xff,
  DATA_FILE_DEPTH_REFERENCE_FIRST = 0x100,
  DATA_FILE_DEPTH_REFERENCE_LAST = 0x1ff,
  DATA_FILE_LENS_SCRIPT_PART_FIRST = 0x200,  // these are appended to the loaded script
  DATA_FILE_LENS_SCRIPT_PART_LAST = 0x220,
};

// The host names a file that it has placed in shared memory.
struct sCIspCmdChDataFileLoad {
  std::uint32_t header[3];
  std::uint32_t type;  // an eCIspDataFileType
  std::uint32_t address;
  std::uint32_t size;
};
static_assert(offsetof(sCIspCmdChDataFileLoad, type) == 12 && sizeof(sCIspCmdChDataFileLoad) == 24);
