#pragma once

#include <cstdint>

// The registers that lie at the same place in the VD56G0 and the VD56G2.
namespace VD56Gx {

inline constexpr std::uint16_t kId = 0x0D56, kBusAddress = 0x18;
inline constexpr std::uint32_t kNvmBytes = 1024;
inline constexpr std::uint32_t kSecureMode = 2;  // also the variant of its initial settings

enum Register : std::uint16_t {
  kIdentification = 0x0000,
  kBootImage = 0x0026,
  kSensorKey = 0x0037,
  kSystemStatus = 0x00A7,
  kBootStatus = 0x00A8,
  kBootProgress = 0x00A9,
  kKeyStatus = 0x00B8,
  kNonceCommand = 0x0102,
  kMiscellaneous = 0x0124,
  kDebugBytes = 0x0125,
  kModeSetting = 0x0140,
  kLinkPll = 0x0304,
  kChargePump = 0x030D,
  kMemoryRevision = 0x04AC,
  kNonce = 0x0722,
  kHostKey = 0x072A,
  kDerivationInput = 0x0762,
  kKeyCheckValue = 0x07EC,
  kCertificateArea = 0x0900,
  kPatchArea = 0x0C00,
};

enum State : std::uint8_t { kClocksSet = 4, kReady = 7, kStreaming = 8, kHalted = 0xFF };
enum SystemStatus : std::uint8_t { kSystemUp = 1 << 0, kProvisioned = 1 << 3 };
enum StreamCommand : std::uint8_t { kStop = 1, kStart = 2, kStartSecure = 4, kLoadNonce = 0x10 };

enum BootCommand : std::uint8_t {
  kClocksDone = 0x01,
  kCertificateDone = 0x04,
  kPatchDone = 0x08,
  kPostPatchDone = 0x10,
  kMakeSensorKeys = 0x20,
  kHostKeyDone = 0x40,
  kLeaveBoot = 0x80,
};

// The rate of the link's PLL is 6 MHz times a number with sixteen fractional bits.
struct LinkRate {
  constexpr std::uint64_t Hz() const { return (std::uint64_t{multiplier} << 16 | fraction) * 6'000'000 >> 16; }

  std::uint8_t multiplier;
  std::uint16_t fraction;
};
inline constexpr LinkRate kLinkRates[] = {
    {0x84, 0x7B00}, {0x82, 0xD000}, {0x81, 0x3600}, {0x7F, 0xA800}, {0x7E, 0x2200}, {0x7C, 0xA800}, {0x7B, 0x3400},
    {0x79, 0xC800}, {0x78, 0x6800}, {0x82, 0xF300}, {0x84, 0x5300}, {0x84, 0x9B00}, {0x84, 0x7B00}};
static_assert(kLinkRates[0].Hz() == 794'882'812);

}  // namespace VD56Gx
