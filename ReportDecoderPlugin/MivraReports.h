#pragma once

#include <cstddef>
#include <cstdint>

// Reports of the Mivra sensor module: little-endian, their identifier in byte 0. A record that is not named a report
// starts behind the identifier, at kPayload, where its fields need not be aligned.

inline constexpr std::size_t kPayload = 1;
inline constexpr std::size_t kMivraChannels = 48;

struct MivraImageReport {  // input 0x76
  std::uint8_t reportID;
  std::uint8_t cookie;
  std::uint16_t flags;
  std::uint32_t frameNumber;
  std::uint32_t frameParams;
  std::uint32_t timestampMs;
  std::int32_t dScanI[kMivraChannels];
  std::int32_t dScanQ[kMivraChannels];
  std::int32_t pScanI[kMivraChannels];
  std::int32_t pScanQ[kMivraChannels];
  std::uint32_t tmonParams;
  float tmonDegC;
};
static_assert(sizeof(MivraImageReport) == 792 && offsetof(MivraImageReport, pScanQ) == 592);

struct AdcDumpPacketReport {  // input 0x77
  std::uint8_t reportID;
  std::uint8_t magic[3];  // most significant first
  std::uint32_t packetID;
  std::uint32_t payloadSize;
  std::uint32_t totalDumpSize;
  std::uint32_t payload[512];
};
static_assert(sizeof(AdcDumpPacketReport) == 2064);

struct AdcDumpConfig {  // feature 0xDC
  std::uint32_t startAddress;
  std::uint32_t channelMaskLow;
  std::uint32_t channelMaskHigh;
  std::uint32_t sampleCount;
  std::uint32_t stimTimerCompare;
  std::uint32_t triggerSource;
};
static_assert(sizeof(AdcDumpConfig) == 24);

struct [[gnu::packed]] BlackBoxSummary {  // feature 0xE0
  std::uint8_t severity;
  std::uint16_t moduleCount;
  std::uint8_t modules[3];  // one bit per module, by its index
};
static_assert(sizeof(BlackBoxSummary) == 6);

struct OpenShortResult {  // feature 0xE3; one bit per channel
  std::uint64_t shortTxPos;
  std::uint64_t shortTxNeg;
  std::uint64_t shortBoth;
  std::uint64_t openTxPos;
  std::uint64_t openTxNeg;
  std::uint64_t openBoth;
  std::uint64_t weak;
};
static_assert(sizeof(OpenShortResult) == 56);

struct OpenShortData {  // features 0xE4 (D-scan) and 0xE5 (P-scan)
  std::uint64_t saturation;
  std::uint32_t scanI[kMivraChannels];
  std::uint32_t scanQ[kMivraChannels];
  std::uint8_t brownout;  // bit 0
  std::uint8_t reserved[7];
};
static_assert(sizeof(OpenShortData) == 400 && offsetof(OpenShortData, brownout) == 392);

struct ChannelFloats {  // features 0xA2 and 0xEC
  float values[kMivraChannels];
};
static_assert(sizeof(ChannelFloats) == 192);

struct [[gnu::packed]] WatchdogState {  // feature 0xDF
  std::uint32_t feedCount;
  std::uint64_t feedTimestampUs;
  std::uint32_t watchdogRegister;
  std::uint32_t wakeCount;
  std::uint32_t sleepCount;
};
static_assert(sizeof(WatchdogState) == 24);

struct PowerModeStats {  // feature 0xA9
  struct {
    std::uint32_t totalMs;
    std::uint32_t timesEntered;
  } modes[6];
};
static_assert(sizeof(PowerModeStats) == 48);
