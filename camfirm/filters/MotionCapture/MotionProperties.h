#pragma once

#include <cstdint>

// The properties of the link to the always-on processor.
enum eMotionCaptureProperty : std::uint32_t {
  MC_PROPERTY_LOG_FLAGS = 0x901,
  MC_PROPERTY_OUTPUT_KIND = 0x902,  // 0: raw samples; otherwise parsed ones
  MC_PROPERTY_LOOP_BACK = 0x903,    // every packet of the motion endpoint is echoed
  // Writing one of these tests a request.
  MC_PROPERTY_TOLVIN_MESSAGE = 0x904,
  MC_PROPERTY_I2C_READ = 0x905,
  MC_PROPERTY_I2C_WRITE = 0x906,
  MC_PROPERTY_TARVEK_REPORT = 0x907,
  MC_PROPERTY_TARVEK_DETECTION_MODE = 0x908,
  MC_PROPERTY_I2C_READ_WRITE = 0x909,
  MC_PROPERTY_RATE_SET = 0x90a,
  MC_PROPERTY_RATE_GET = 0x90b,
};
