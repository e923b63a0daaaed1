#pragma once

#include <cstdint>

// The registers of a multi-channel audio serial port. It has two receive and two transmit sub-modules, A and B, and a
// sync generator that makes their frame clock.
namespace mca {

inline constexpr std::uint32_t kGlobal = 0x000;
inline constexpr std::uint32_t kSyncControl = 0x100;
inline constexpr std::uint32_t kSyncConfiguration = 0x104;
inline constexpr std::uint32_t kSyncWord1 = 0x108;
inline constexpr std::uint32_t kSyncWord2 = 0x10c;
inline constexpr std::uint32_t kOutputs = 0x600;
inline constexpr std::uint32_t kMode = 0x604;
inline constexpr std::uint32_t kDataEnables = 0x608;
inline constexpr std::uint32_t kFollower = 0x60c;
inline constexpr std::uint32_t kInterruptStatus = 0x700;  // cleared by writing 1
inline constexpr std::uint32_t kInterruptEnable = 0x704;

inline constexpr std::uint32_t kClockOutputBits = 0x7;  // of kOutputs
inline constexpr std::uint32_t kDoutEnable = 1u << 3;
inline constexpr std::uint32_t kInstanceModeBits = 0x7;  // of kMode
inline constexpr std::uint32_t kSioModeBits = 0xf00;
inline constexpr std::uint32_t kSioOutputEnable = 1u << 15;  // of kDataEnables

// The control register of the sync generator and of each sub-module.
enum Command : std::uint32_t { kDisable = 0, kEnable = 1, kStop = 2 };
inline constexpr std::uint32_t kIsEnabled = 1u << 0;
inline constexpr std::uint32_t kIsBusy = 1u << 1;

// Where a sub-module is, and its three bits in the interrupt registers.
struct SubModule {
  constexpr std::uint32_t interrupts() const { return firstError | dataEvent | secondError; }

  std::uint32_t control;  // the configuration follows it
  std::uint32_t firstError;
  std::uint32_t dataEvent;
  std::uint32_t secondError;
};
inline constexpr SubModule kReceivers[] = {{0x200, 1u << 0, 1u << 1, 1u << 11}, {0x400, 1u << 2, 1u << 3, 1u << 15}};
inline constexpr SubModule kTransmitters[] = {{0x300, 1u << 4, 1u << 5, 1u << 9}, {0x500, 1u << 6, 1u << 7, 1u << 13}};

// The window of a sub-module's FIFO.
inline constexpr std::uint32_t kFifoConfiguration = 0;
inline constexpr std::uint32_t kFifoFlush = 4;  // the bits clear themselves
inline constexpr std::uint32_t kFifoLevel = 8;
inline constexpr std::uint32_t kFlushTransmit = 1u << 0;
inline constexpr std::uint32_t kFlushReceive = 1u << 1;
inline constexpr std::uint32_t kFifoLevelBits = 0x7f;

// The window of a shim channel, in bit 0 of each.
inline constexpr std::uint32_t kShimTransmitRun = 0x10;
inline constexpr std::uint32_t kShimTransmitEnabled = 0x14;
inline constexpr std::uint32_t kShimReceiveEnabled = 0x814;

// The port's register in the clock block.
inline constexpr std::uint32_t kClockIdle = 0x10'0000;
inline constexpr std::uint32_t kClockBusy = 1u << 30;

// The board's windows.
inline constexpr std::uint64_t kClockBase = 0x2'4AAF'0000;
inline constexpr std::uint64_t kWindowBytes = 0x1000;
struct Windows {
  std::uint64_t port;
  std::uint64_t fifos[2];
};
inline constexpr Windows kWindows[] = {{0x2'4AA2'0000, {0x2'4AA0'C000, 0x2'4AA1'0000}},
                                       {0x2'4AA2'4000, {0x2'4AA1'4000, 0x2'4AA1'8000}}};

}  // namespace mca
