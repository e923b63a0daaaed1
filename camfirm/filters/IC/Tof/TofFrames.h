#pragma once

#include <cstddef>
#include <cstdint>

#include "camfirm/bases/TofRecords.h"

// The frames of a time-of-flight sensor as the host describes them, their timing, and their images in the sensor.

struct [[gnu::packed]] sCIspTofFrameConfig {
  std::uint16_t version;
  std::uint16_t operatingMode;
  sCIspTofBankConfig bank;  // Its header is the frame's identifier.
  sCIspTofGlobalConfig global;
  std::uint8_t reserved[255];
};
static_assert(sizeof(sCIspTofFrameConfig) == 2048 && offsetof(sCIspTofFrameConfig, global) == 1640);

struct [[gnu::packed]] sCIspTofFrameConfigES1 {
  std::uint16_t version;
  std::uint16_t operatingMode;
  sCIspTofBankConfigES1 bank;
  sCIspTofGlobalConfigES1 global;
  std::uint8_t reserved[362];
};
static_assert(sizeof(sCIspTofFrameConfigES1) == 2048 && offsetof(sCIspTofFrameConfigES1, global) == 1622);

struct sCIspTofFrameSequence {
  std::uint16_t firstId;
  std::uint16_t lastId;
  std::uint16_t repeat;  // 0 counts as 1.
};

struct sCIspTofFrameSequences {
  static constexpr std::uint32_t kSequencesMax = 16;

  std::uint8_t count;
  std::uint8_t tbcLength;  // The banks that the sensor has queued ahead.
  sCIspTofFrameSequence sequences[kSequencesMax];
};

struct sCIspTofAgileClockingParams {
  std::uint32_t pll;
  std::uint32_t periods[kTofBanks][2];
};

namespace tof {

inline constexpr double kTickSeconds = 8.333333333333335e-10;  // At the nominal clock.
inline constexpr std::uint32_t kNominalPll = 800;
inline constexpr std::uint8_t kAllRepetitions = 255;

// What an offset frame changes in its bank. The bits that are not named select single registers.
enum eOffsetFlag : std::uint32_t {
  kShift = 1u << 0,
  kReferenceSpots = 1u << 1,
  kIntensity = 1u << 2,
  kModulation = 1u << 5,
  kRepetitions = 1u << 9,
  kAbsolute = 1u << 15,  // The changes count from the bank's base configuration, and leave that as it is.
};

struct Periods {
  float total = 0;  // Seconds.
  float exposure = 0;
};

struct Counts {
  std::uint32_t total = 0;  // Modulation cycles.
  std::uint32_t exposure = 0;
};

// Returns false if the tables or the repetitions need more entries than there are.
bool IsWellFormed(const sCIspTofGlobalConfig& global);

// Returns the seconds that `count` cycles take. Without repetitions the cycles run through the table's pattern, each
// entry for its own number of cycles. With them, repetition i spends all `count` cycles at the period of entry i.
float TofGetFrameDuration(std::uint32_t count, const sCIspTofPriModulation& table, std::uint8_t repetitions,
                          std::uint8_t repetition, double tickSeconds = kTickSeconds);

// Returns the frame's periods as the host meant them, and shortens an exposure that leaves too little blanking.
// `derate` takes 2 % off both counts.
Periods ValidateFrameConfig(sCIspTofFrameConfig& config, std::uint8_t bank, bool derate);

// Returns the counts that keep `periods` with two other modulation periods and another clock.
Counts CountsRetime(Periods periods, std::uint8_t repetitions, const std::uint32_t (&modulation)[2], std::uint32_t pll);

void TofCopyOffsetFrameFields(const sCIspTofGlobalConfig& from, sCIspTofGlobalConfig& to, std::uint32_t flags);

// These make the sensor's big-endian images of the host's records.
void TofBankConfigSetHwByteOrder(sCIspTofBankConfig* bank);
void TofFrameConfigSetHwByteOrder(const sCIspTofFrameConfig& config, sCIspTofFrameConfigES1* image);
sCIspTofGlobalConfig GlobalImage(sCIspTofGlobalConfig global);
sCIspTofGlobalConfigES1 GlobalImageES1(const sCIspTofGlobalConfig& global);

// A byte of a frame's configuration that has no name here.
inline std::uint8_t& ByteAt(sCIspTofFrameConfig& config, std::size_t offset) {
  return reinterpret_cast<std::uint8_t*>(&config)[offset];
}

}  // namespace tof
