#pragma once

#include <cstdint>

// The interrupt controller, and the doorbells and mailboxes shared with the host.
namespace InterruptRegisters {

inline constexpr std::uint64_t kController = 0x2'2B40'0000;
inline constexpr std::uint64_t kEvent = kController + 0x81c;         // reading takes the next one; 0: none
inline constexpr std::uint64_t kMaskSet = kController + 0xa00;       // four words; writing 1 masks
inline constexpr std::uint64_t kMaskClear = kController + 0xa80;     // four words; writing 1 unmasks
inline constexpr std::uint64_t kTimerControl = kController + 0xc00;  // a word for each timer, here and below
inline constexpr std::uint64_t kTimerMask = kController + 0xc10;
inline constexpr std::uint64_t kTimerAcknowledge = kController + 0xc18;  // unmasks as well
inline constexpr std::uint32_t kTimerBit = 2;                            // of the last two
inline constexpr int kPhysicalTimerNumber = 105;                         // the interrupts' numbers
inline constexpr int kVirtualTimerNumber = 106;
inline constexpr std::uint64_t kMailboxMaskSet = kController + 0x4100;
inline constexpr std::uint64_t kMailboxMaskClear = kController + 0x4104;

inline constexpr std::uint64_t kHostPort = 0x2'2BAA'4000;
inline constexpr std::uint64_t kMailboxStatus = kHostPort + 0x14;  // of mailbox 0; the others follow
inline constexpr std::uint64_t kMailboxBytes = 0x20;
inline constexpr std::uint64_t kDoorbellPending = kHostPort + 0xa04;  // the host's; writing 1 clears
inline constexpr std::uint64_t kDoorbellSet = kHostPort + 0xa08;      // towards the host

}  // namespace InterruptRegisters
