#pragma once

#include <cstdint>

// The registers of the serial interface bridges (SIB) in the Keltor chip, one page for each I2C channel.
namespace keltor {

inline constexpr std::uint8_t kSlave = 9;
inline constexpr std::uint32_t kChannels = 4;
inline constexpr std::uint16_t kFirstPage = 0x3000;
inline constexpr std::uint16_t kPageBytes = 0x100;
inline constexpr std::uint16_t kEvent = 0x3400;  // a bit for each channel's NACK; a 1 clears it

// Where there are two, the high priority's register follows the low one's.
enum eRegister : std::uint8_t {
  REG_CONTROL = 0x00,
  REG_FIFO_WATERMARK = 0x01,  // four
  REG_ID_CHECK = 0x05,
  REG_COMMAND_OCCUPANCY = 0x11,  // two
  REG_READ_OCCUPANCY = 0x13,     // two
  REG_NACK_INFO0 = 0x15,
  REG_NACK_INFO1 = 0x16,
  REG_MAN_FIFO_CTRL = 0x17,
  REG_BUSY = 0x19,
  REG_LAST_INT_CMD_ID = 0x1A,  // two
  REG_LAST_COMMAND_INFO = 0x1C,
  REG_DONE = 0x1D,  // two
  REG_EVENT_ERROR_0 = 0x1F,
  REG_EVENT_ERROR_1 = 0x20,
  REG_EVENT_OFLOW_WARN = 0x21,  // four
  REG_COMMAND_FIFO = 0xE0,      // two
  REG_READ_FIFO = 0xE2,         // two
};

inline constexpr std::uint8_t kEnable = 1;
inline constexpr std::uint8_t kPause = 3;
inline constexpr std::uint8_t kIdCheckOff = 3;
inline constexpr std::uint8_t kNackValid = 0x80;
inline constexpr std::uint8_t kHighPriority = 0x80;  // beside a command's identifier
inline constexpr std::uint8_t kFlushAll = 0xFD;
inline constexpr std::uint8_t kOccupancyUnknown = 0xC0;

// What differs between the two priorities.
struct Lane {
  const char* name;
  std::uint32_t fifoBytes;
  std::uint32_t notifyPeriod;  // Every so many commands interrupt, so that the driver can follow the FIFO.
  std::uint8_t firstVector;    // of its completion, for channel 0
  std::uint8_t skipCommand;    // values for REG_MAN_FIFO_CTRL
  std::uint8_t skipCommandWithMore;
  std::uint8_t flushReads;
  std::uint8_t commandError;  // bits of REG_EVENT_ERROR_1
  std::uint8_t readError;
};
inline constexpr Lane kLanes[] = {{"LP", 192, 3, 30, 0x1D, 0x15, 0x2D, 0x01, 0x04},
                                  {"HP", 64, 5, 22, 0x4D, 0x45, 0x8D, 0x02, 0x08}};

inline constexpr std::uint8_t kFirstErrorVector = 26;
inline constexpr std::uint8_t kNackVector = 21;  // for all channels

inline constexpr int kBusyPolls = 30;

}  // namespace keltor
