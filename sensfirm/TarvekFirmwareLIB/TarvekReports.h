#pragma once

#include <cstddef>
#include <cstdint>

#include "sensfirm/TarvekFirmwareLIB/TarvekDetector.h"
#include "sensfirm/TarvekFirmwareLIB/TarvekMode.h"
#include "sensfirm/TarvekFirmwareLIB/TarvekTolvinCoexManager.h"
#include "sensfirm/TarvekFirmwareLIB/VL62L0.h"
#include "sensfirm/Vnx/radar/ProximitySubscription.h"

// The radar's reports to the host.
namespace TarvekReports {

enum Id : std::uint8_t { kState = 0xa0, kValues = 0xa1, kRecord = 0xa2, kSignals = 0xa3, kPaths = 0xa4 };

struct [[gnu::packed]] Header {
  Id id;
  std::uint8_t counter;
  std::uint16_t zero;
  std::uint32_t statusWord;
  std::uint64_t scanStart;  // microseconds
};
static_assert(sizeof(Header) == 16);

struct State {
  Header header;
  std::uint16_t state;
  std::uint16_t distance;
  float signal;
  float baseline, filteredDistance, mean, clientBaseline;
  std::uint32_t flags;
  TarvekMode mode;
  std::uint8_t zero[3];
};
static_assert(sizeof(State) == 48);

struct [[gnu::packed]] Values {
  Header header;
  std::uint32_t distance;
  float range;
  float signals[4];
  float sum;
  std::uint8_t temperature[2];  // the coarse one first
  std::uint8_t scanParameter;
  std::uint8_t gainCode;
  std::uint32_t sampleRate;
  std::uint16_t duration;
  std::uint16_t frequency;  // 10 kHz
  VL62L0::Result::Pair sums[3];
  std::uint8_t chirps;
  std::uint8_t channelTrim;
  std::int8_t phase;
  std::uint8_t zero;
  float modelSignal;
  std::uint32_t rate;
  float modelLoss;
  TarvekTolvinCoexManager::Snapshot faceModule;
  std::uint8_t hasClients;
};
static_assert(sizeof(Values) == 132);

struct Record {
  Header header;
  TarvekScanRecord record;
};
static_assert(sizeof(Record) == 140);

struct [[gnu::packed]] Signals {
  Header header;
  float signal, reference;
  float level, modelSignal, fullReference, fullLevel, modelLoss, modelLevel;
  std::uint8_t temperature;
};
static_assert(sizeof(Signals) == 49);

struct [[gnu::packed]] Paths {
  Header header;
  std::uint8_t one;
  std::uint8_t mask, index, isChanging;
  float upperBound, lowerBound, reference, factor;
  std::uint8_t isStable;
};
static_assert(sizeof(Paths) == 37);

// What the clients get, and read as a ProximityState.
struct [[gnu::packed]] Event {
  std::uint8_t type;
  State state;
};
static_assert(sizeof(Event) == sizeof(ProximityState));
static_assert(offsetof(Event, state.header.scanStart) == offsetof(ProximityState, time));
static_assert(offsetof(Event, state.state) == offsetof(ProximityState, state));

// The latest result, when the host asks for it.
struct [[gnu::packed]] Output {
  std::uint64_t scanStart;
  std::uint8_t isDetected, isHolding, wantsSingleChirp, isFast, isNearClient;
  std::uint16_t state;
  float filteredDistance, distance, signal, reference;
  float excess, baseline, baselineNoise, noise;
  float signalThreshold, nearDistance, holdDistance, signalToNoise;
};
static_assert(sizeof(Output) == 63);

}  // namespace TarvekReports
