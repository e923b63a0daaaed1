#pragma once

#include <cstdint>

// The registers of the projector's driver chip.
namespace drelt {

inline constexpr std::uint8_t kAddress = 0x55;

enum eRegister : std::uint8_t {
  REG_DEVICE_ID = 0x00,  // two bytes, and the revision
  REG_DIE_SAMPLES = 0x03,
  REG_DEVICE_STATE = 0x07,
  REG_PULSE_COUNT = 0x08,
  REG_THROTTLE_A = 0x0A,
  REG_THROTTLE_B = 0x0C,
  REG_NTC_SAMPLES = 0x0E,
  REG_OUTPUT_PULSE_COUNTS = 0x12,
  REG_CC_STATE = 0x1C,
  REG_CONTINUITY_STATE = 0x1E,
  REG_OTP_PAGE = 0x24,
  REG_CONFIG_0 = 0x28,
  REG_CONFIG_1 = 0x29,
  REG_ARM = 0x2E,
  REG_SAMPLE = 0x31,  // converts the temperatures while no pulse does
  REG_SAMPLE_CONFIG = 0x32,
  REG_LATCH = 0x46,
  REG_AUX_ENABLE = 0x48,
  REG_CHANNEL_SELECT = 0x49,
  REG_CHANNEL_SELECT_C = 0x4A,
  REG_IOUT0 = 0x4B,  // IOUT1 and IOUT2 follow
  REG_CONTEXT_CONFIG_0 = 0x4E,
  REG_CONTEXT_CONFIG_1 = 0x4F,
  REG_CONTEXT_ENABLE = 0x54,
  REG_OUTPUT_CONFIG = 0x55,
  REG_CONTEXT_CONFIG_2 = 0x56,
  REG_DELAY = 0x57,  // 20 bits, the low byte first
  REG_IDLE_VOLTAGE_A = 0x5F,
  REG_IDLE_VOLTAGE_B = 0x60,
  REG_SECOND_DELAY = 0x61,
  REG_TIMING_0 = 0x73,
  REG_TIMING_1 = 0x74,
  REG_LAST_SETTING = 0x75,
  REG_INTERRUPT_STATUS = 0x7C,  // five, at every other number
  REG_INTERRUPT_MASK = 0x85,    // five
  REG_OTP = 0xB0,               // to the end, in page 1
  REG_TEST_MODE = 0xBC,
  REG_TEST_PAGE = 0xBF,
  REG_IOUT3 = 0xE0,        // IOUT4 follows
  REG_CC_SETTINGS = 0xE4,  // three, in the test page
  REG_CC_STATUS = 0xF0,
};

inline constexpr std::uint8_t kArmed = 0x69;
inline constexpr std::uint8_t kSampleNow = 0x10;
inline constexpr std::uint8_t kLatchNow = 4;
inline constexpr std::uint8_t kAllOutputs = 0x1F;
inline constexpr std::uint8_t kIgnoredInterrupt = 0x40;  // of the first status register

inline constexpr std::uint32_t kShortTimeout = 2;  // ms, for reads in the frame's path

}  // namespace drelt
