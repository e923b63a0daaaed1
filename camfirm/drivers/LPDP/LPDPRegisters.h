#pragma once

#include <cstdint>

#include "hardware/RegisterField.h"

// Registers of the serial-link receiver, by offsets from its block.
namespace LPDPRegisters {

inline constexpr std::uint64_t kReceiver = 0x2'2BC1'0000;
inline constexpr std::uint32_t kLinks = 4;
inline constexpr std::uint32_t kBackEnds = 4;
inline constexpr std::uint32_t kLanes = 8;

inline constexpr std::uint32_t kInterruptEnable = 0x10;

// Within a link.
constexpr std::uint32_t Link(std::uint32_t link) { return 0x4'0000 * link; }
inline constexpr std::uint32_t kLinkRate = 0x1'0400;
inline constexpr std::uint32_t kLaneCount = 0x1'0404;
inline constexpr std::uint32_t kTrainingPattern = 0x1'0408;
inline constexpr std::uint32_t kLinkPower = 0x1'0428;
inline constexpr std::uint32_t kLaneDrive = 0x1'042C;  // one word for each of four lanes
inline constexpr std::uint32_t kAlpm = 0x1'0458;
inline constexpr std::uint32_t kLinkStart = 0x1'09C0;
inline constexpr std::uint32_t kLinkReset = 0x3'0018;
inline constexpr std::uint32_t kLaneDisable = 0x3'0024;
inline constexpr std::uint32_t kTrainingControl = 0x3'0114;
inline constexpr std::uint32_t kLinkStatusClear = 0x3'0118;
inline constexpr std::uint32_t kLaneStatusClear = 0x3'011C;
inline constexpr std::uint32_t kBackEndSelect = 0x3'0180;

// Within a back end. A size is split into two registers, high byte first.
constexpr std::uint32_t BackEnd(std::uint32_t backEnd) { return 0x12'0000 + 0x4000 * backEnd; }
inline constexpr std::uint32_t kBackEndControl = 0x34;
inline constexpr std::uint32_t kBackEndTiming = 0x80;
inline constexpr std::uint32_t kWidth = 0xD0;
inline constexpr std::uint32_t kHeight = 0xD8;
inline constexpr std::uint32_t kStreamAttributes = 0xE0;

// Multiplexers, with a field of three bits in every nibble.
constexpr std::uint32_t LaneMap(std::uint32_t link) { return 0x14'0000 + 4 * link; }
inline constexpr std::uint32_t kBackEndLinks = 0x14'0010;
inline constexpr std::uint32_t kGroupLinks = 0x14'0014;
inline constexpr std::uint32_t kLaneLinks = 0x14'0018;
constexpr RegisterField MuxField(std::uint32_t index) { return FieldBits(4 * index, 4 * index + 2); }

// Power of the PHY.
inline constexpr std::uint32_t kPowerControl = 0x14'4028;
inline constexpr std::uint32_t kPowerRequest = 1 << 0;
inline constexpr std::uint32_t kPowerReady = 1 << 8;
inline constexpr std::uint32_t kResetReleased = 1 << 21;

// Power of one lane. The registers of the last three lanes were added later.
struct LanePower {
  std::uint32_t control;
  std::uint32_t timing;
  std::uint32_t status;
};
constexpr LanePower PowerOf(std::uint32_t lane) {
  if (lane < 5) return {0x14'4000 + 4 * lane, 0x14'4014 + 4 * lane, 0x14'4030 + 4 * lane};
  const std::uint32_t first = lane == 5 ? 0x14'4060 : 0x14'4090 + 12 * (lane - 6);
  return {first, first + 4, first + 8};
}
inline constexpr RegisterField kLaneRequest = FieldBit(0);
inline constexpr RegisterField kLaneCoefficientAccess = FieldBit(6);
inline constexpr RegisterField kLanePowerDown = FieldBit(10);
inline constexpr RegisterField kLaneWithoutGroup = FieldBit(17);
inline constexpr RegisterField kLaneHold = FieldBit(22);
inline constexpr RegisterField kLaneAcknowledge = FieldBit(24);  // in the status

// Within a lane of the PHY. The analogue settings are known only by their offsets.
constexpr std::uint32_t Lane(std::uint32_t lane) { return 0x14'9000 + 0x800 * lane; }
inline constexpr std::uint32_t kLaneRate = 0x004;
inline constexpr std::uint32_t kLaneControl = 0x008;
inline constexpr std::uint32_t kLaneGroup = 0x00C;
inline constexpr std::uint32_t kErrorControl = 0x040;
inline constexpr std::uint32_t kErrorCount = 0x044;
inline constexpr std::uint32_t kEqualizerControl = 0x200;
inline constexpr RegisterField kEqualizerBypass = FieldBit(28);
inline constexpr std::uint32_t kEqualizerTunables = 0x404;
inline constexpr std::uint32_t kEqualizerTaps = 0x420;
inline constexpr std::uint32_t kDfeMode = 0x640;
inline constexpr std::uint32_t kAdaptationTrigger = 0x694;
inline constexpr std::uint32_t kAdaptationResult = 0x698;

}  // namespace LPDPRegisters
