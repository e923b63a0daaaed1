#pragma once

#include <cstdint>

// The registers of an I2C master block.
namespace smb {

inline constexpr char kLogSource[] = "drivers/I2C/CSMBusController";

// One word for each byte on the bus.
inline constexpr std::uint32_t kCommand = 0x00;
inline constexpr std::uint32_t kStart = 0x100;
inline constexpr std::uint32_t kStop = 0x200;
inline constexpr std::uint32_t kReceiveCount = 0x400;
inline constexpr std::uint32_t kAddressRead = 1;
inline constexpr std::uint32_t kCommandWords = 120;

inline constexpr std::uint32_t kReceive = 0x04;
inline constexpr std::uint32_t kReceiveEmpty = 0x100;

inline constexpr std::uint32_t kLevels = 0x08;
inline constexpr std::uint32_t kPendingMask = 0xFF;
inline constexpr std::uint32_t kFillShift = 8;

inline constexpr std::uint32_t kTransferStatus = 0x0C;  // XFSTA
inline constexpr std::uint32_t kStateMask = 0xF000'0000;
inline constexpr std::uint32_t kBusyMask = 0x7000'0000;

inline constexpr std::uint32_t kSetUp = 0x10;
inline constexpr std::uint32_t kSetUpValue = 0x8000'0000;

inline constexpr std::uint32_t kStatus = 0x14;  // SMSTA; write 1 to clear
inline constexpr std::uint32_t kSdaHigh = 1u << 3;
inline constexpr std::uint32_t kSclHigh = 1u << 4;
inline constexpr std::uint32_t kTransmitFull = 1u << 17;     // MTF
inline constexpr std::uint32_t kReceiveNotEmpty = 1u << 19;  // MRNE
inline constexpr std::uint32_t kNack = 1u << 21;
inline constexpr std::uint32_t kTimedOut = 1u << 23;  // MTO
inline constexpr std::uint32_t kJammed = 1u << 24;
inline constexpr std::uint32_t kEnded = 1u << 27;
inline constexpr std::uint32_t kErrors = kTransmitFull | kNack | kTimedOut;
inline constexpr std::uint32_t kJamMask = 0x17FE'FEE7;
inline constexpr std::uint32_t kUnrecoverableMask = kJamMask | kEnded;

inline constexpr std::uint32_t kInterruptEnable = 0x18;

inline constexpr std::uint32_t kControl = 0x1C;
inline constexpr std::uint32_t kDividerMask = 0xFF;
inline constexpr std::uint32_t kEnable = 0x800;
inline constexpr std::uint32_t kRecover = 0xF00;  // also empties both FIFOs and ends the transaction

inline constexpr std::uint32_t kTiming0 = 0x2C;
inline constexpr std::uint32_t kTiming1 = 0x30;
inline constexpr std::uint32_t kTiming2 = 0x34;
inline constexpr std::uint32_t kFilter = 0x38;
inline constexpr std::uint32_t kTimeoutCount = 0x3C;

}  // namespace smb
