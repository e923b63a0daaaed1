#pragma once

#include <cstddef>
#include <cstdint>

// The settings of the time-of-flight sensor, as the host, the capture filter and the sensor's driver exchange them. A
// super pixel is one spot of the laser's pattern; they form a grid of 12 by 12, row after row. Records that end in ES1
// are for the sensor's first revision. Bytes that are named after a register go to it as they are.

inline constexpr std::uint32_t kTofBanks = 4;
inline constexpr std::uint32_t kTofSpots = 144;
inline constexpr std::uint32_t kTofModulationEntries = 16;

struct sCIspTofBankCommandParams {
  static constexpr std::uint8_t kContextOfBank = 4;

  std::uint8_t bank;
  std::uint8_t context;   // 0 to 7.
  std::uint8_t checksum;  // Not 0: the sensor checks the bank's CRC.
  std::uint8_t reserved;
  std::uint16_t crc;  // For the commit of an offset frame.
};
static_assert(sizeof(sCIspTofBankCommandParams) == 6);

struct sCIspTofBankSpCfg {
  std::uint8_t spx[kTofSpots];
  std::uint8_t spy[kTofSpots];
  std::uint8_t setting[kTofSpots];
  std::uint8_t refSpx[2];  // The two reference super pixels.
};
static_assert(sizeof(sCIspTofBankSpCfg) == 434);

// The image of a bank's registers from 0x0300 on. Its words are big-endian.
struct [[gnu::packed]] sCIspTofBankConfig {
  std::uint8_t header[2];
  sCIspTofBankSpCfg spots;
  std::uint8_t reserved0[2];
  std::uint16_t spotValues[4][kTofSpots];
  std::uint8_t reserved1[2];
  std::uint32_t totalCount;     // Modulation cycles of the frame,
  std::uint32_t exposureCount;  // and of its integration. This is also the period of the breakdown-voltage monitor.
  std::uint8_t reserved2;
  std::uint8_t complianceValue;
  std::uint8_t reserved3[34];
};
static_assert(sizeof(sCIspTofBankConfig) == 1636 && offsetof(sCIspTofBankConfig, spotValues) == 438 &&
              offsetof(sCIspTofBankConfig, exposureCount) == 1596);

struct sCIspTofBankConfigES1 {
  std::uint8_t header[2];
  sCIspTofBankSpCfg spots;
  std::uint8_t rest[1182];
};
static_assert(sizeof(sCIspTofBankConfigES1) == 1618);

struct sCIspTofBankXyShiftParams {
  std::int8_t dx;
  std::int8_t dy;
};

// What an offset frame changes in its bank beside the positions.
struct sCIspTofOffsetFrameInternal {
  static constexpr std::uint32_t kReplaceCounts = 1u << 0;

  std::uint32_t flags;
  std::uint32_t exposureCount;
  std::uint32_t totalCount;
};

// In the three tables the entries from 0 to `last` are in use.
struct sCIspTofPriModulation {
  struct [[gnu::packed]] Entry {
    std::uint8_t reserved;
    std::uint8_t period;  // Ticks of 1.2 GHz.
    std::uint16_t cycles;
  };

  std::uint8_t last;
  Entry entries[kTofModulationEntries];
};
static_assert(sizeof(sCIspTofPriModulation) == 65);

struct sCIspTofPriModulationES1 {
  struct [[gnu::packed]] Entry {
    std::uint8_t period;
    std::uint16_t cycles;
  };

  std::uint8_t last;
  Entry entries[kTofModulationEntries];
};
static_assert(sizeof(sCIspTofPriModulationES1) == 49);

struct sCIspTofDithering {
  std::uint8_t last;
  std::uint8_t entries[kTofModulationEntries][4];
};
static_assert(sizeof(sCIspTofDithering) == 65);

struct [[gnu::packed]] sCIspTofGlobalConfig {
  sCIspTofPriModulation modulation;
  sCIspTofDithering dithering;
  std::uint16_t laserIntensity;  // For the emitter; the sensor does not use it.
  std::uint16_t register01F4;
  std::uint8_t register01F6;
  std::uint8_t register0177;
  std::uint8_t register0176;
  std::uint8_t repetitions;  // Register 0x01E0; 0 is the pattern mode.
  std::uint8_t register0079;
  std::uint8_t register0078;
  std::uint8_t register01F1;
  std::uint8_t register007F;
  std::uint8_t registers0068[6];
  std::uint8_t register485F;
  std::uint8_t register0128;
  std::uint8_t register0129;
  std::uint16_t ditheringWord;
};
static_assert(sizeof(sCIspTofGlobalConfig) == 153 && offsetof(sCIspTofGlobalConfig, repetitions) == 137);

struct sCIspTofSpecConfigES1 {
  std::uint8_t bytes[12];
};

struct [[gnu::packed]] sCIspTofGlobalConfigES1 {
  sCIspTofSpecConfigES1 spec;
  sCIspTofPriModulationES1 modulation;
  std::uint16_t register01F4;
  std::uint8_t register40CE;
};
static_assert(sizeof(sCIspTofGlobalConfigES1) == 64);

// The order in which the sensor goes through its contexts.
struct sCIspTofTransmitterBankContext {
  std::uint8_t sequence[5];
};

// The calibration of the diodes' breakdown voltage (VBD), from the module's memory.
struct sTofCalData {
  std::uint8_t nvmVersion = 0;
  std::uint8_t layoutVersion = 0;
  std::uint16_t vbdSet = 0;
  std::uint16_t vbdDie = 0;
  std::uint32_t words[3] = {};
  float p0 = 0;
  float p1 = 0;
  float p2 = 0;
  std::uint8_t flag = 0;
  float scale = 1.0f;
};
static_assert(sizeof(sTofCalData) == 40);

enum eTofOutputParam : std::uint32_t { TOF_OUTPUT_RAW = 0, TOF_OUTPUT_MODULATION = 1, TOF_OUTPUT_BANK = 2 };
