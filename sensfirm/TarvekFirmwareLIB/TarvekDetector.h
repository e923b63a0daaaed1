#pragma once

#include <array>
#include <cstdint>

#include "sensfirm/TarvekFirmwareLIB/TarvekDistanceModel.h"

// What the detector has made of a scan, as the host gets it. Distances are in millimetres.
struct TarvekScanRecord {
  struct Accumulator {
    float mean = 0;
    float noise = 1e9f;
    float weightedSum = 0;
    float weightSum = 0;
    std::int32_t count = 0;
  };

  float noise = 0;
  float baseline = 0;
  float baselineNoise = 1e9f;
  float threshold = 0;
  float excess = 0;
  float signalThreshold = 200;
  float distance = 300;
  float nearDistance = 50;
  float holdDistance = 100;
  float temperature = 0;
  std::int32_t adaptation = 1;  // scans that it still takes
  Accumulator accumulators[2];  // of scans with all chirps, and with one
  float loss = 0;
  float decay = 0;
  float signalToNoise = 3;
  std::uint32_t flags = 0;
  float level = 0;
  float clientBaseline = 1e9f;
  float clientFlag = 0;
  float decayReference = 0;
  float modelParameter = 0;  // in 1/10^9
  float scale = 1;
};
static_assert(sizeof(TarvekScanRecord) == 124);

// Tells from the scans' signals whether something is near. Without anything near there is a signal too, the baseline,
// which drifts; after a restart it is found anew.
class TarvekDetector {
 public:
  enum Flag : std::uint32_t {
    kDecayed = 1u << 0,
    kConfirmed = 1u << 1,
    kStrongSeen = 1u << 2,
    kCloseSeen = 1u << 3,
    kAlternative = 1u << 4,
    kRaised = 1u << 5,
    kLowered = 1u << 6,
    kAdaptation = 1u << 7,
    kRequested = 1u << 9,
    kFirstJump = 1u << 10,
    kSecondJump = 1u << 11,
    kBelow = 1u << 12,
    kAdapting = 1u << 13,
    kStrong = 1u << 14,
    kLowRatio = 1u << 15,
    kLargeDrop = 1u << 16,
    kSingleChirp = 1u << 17,
    kBadHistory = 1u << 18,
    kRise = 1u << 19,
    kFastOnly = 1u << 20,
    kFast = 1u << 21,
    kDetected = 1u << 22,
  };

  struct Scan {
    std::uint64_t time;     // microseconds
    std::uint64_t elapsed;  // since the previous one
    float temperature;
    std::uint16_t duration;
    std::uint8_t chirps;
    bool isEco;
    bool isSingleChirp;
    bool allowsSingleChirp;  // the next ones may be such
    bool isTracked;          // the baseline is
    bool isActive;           // somebody waits for a detection
    bool hasLargeDrop;
    float signal;
    float reference;
    float level;
    float distance;
  };

  struct Event {  // for the statistics
    std::uint8_t id;
    std::uint32_t value;
  };
  struct Events {
    void add(Event event) {
      if (count < list.size()) list[count++] = event;
    }
    std::array<Event, 8> list;
    std::uint32_t count = 0;
  };

  struct History {
    std::array<float, 7> slots = {};  // means of a second each
    std::int32_t current = 0;
    std::int32_t count = 0;
    std::int32_t marked = 0;  // -1: none
  };
  static_assert(sizeof(History) == 40);

  void setUp(const TarvekDetection& detection, std::uint64_t time);
  void restart() { isRestartRequested_ = true; }
  void restartClients() { isClientRestartRequested_ = true; }
  void clearModes();  // no more scans
  void clearClient() { record_.clientFlag = 0; }

  void process(const Scan& scan);
  void processForClient(const Scan& scan);  // nothing but the clients' detection
  void processFast(const Scan& scan);       // between scans that are processed
  void applyClientHysteresis(const Scan& scan);

  bool isDetected() const { return isDetected_; }
  bool isNearClient() const { return record_.clientFlag != 0; }
  bool isFast() const { return isFast_; }
  bool wantsSingleChirp() const { return wantsSingleChirp_; }
  bool isHolding() const { return isAdapting_ || isStrong_; }
  bool isRestartPending() const { return isRestartRequested_; }
  const TarvekScanRecord& record() const { return record_; }
  const TarvekDistanceModel& model() const { return model_; }
  const History& history() const { return history_; }
  Events takeEvents();

 private:
  static constexpr float kUnknownNoise = 1e9f;
  static constexpr float kLeastSignalToNoise = 3;
  static constexpr float kNear = 50;
  static constexpr float kHold = 90;

  // The median of the last three inputs.
  class Filter {
   public:
    float feed(float input);
    float rise() const;  // over the last two steps
    float riseStart() const;

   private:
    std::array<float, 3> inputs_ = {};  // the latest first
    std::uint32_t count_ = 0;
  };

  void begin(const Scan& scan);
  void adapt(const Scan& scan);
  void startAdapting(std::uint64_t time);
  void setBaseline(float baseline, float noise);
  void track(const Scan& scan);
  void accumulate(const Scan& scan);
  bool jump(const Scan& scan);
  void average(const Scan& scan);
  void add(TarvekScanRecord::Accumulator& accumulator, float value, float weight);
  void forgetConfirmation();
  void finishAdapting(bool hasJumped);
  bool isBelow(const Scan& scan, float excess);
  void estimateDistance(const Scan& scan, float excess, bool below);
  void detect(const Scan& scan, bool below);
  void setThresholds();
  bool updateHistory(const Scan& scan);
  void confirm(const Scan& scan, bool isGood);
  void restartDecayed(const Scan& scan, bool isGood);
  void updateClientBaseline(const Scan& scan);
  void publish(const Scan& scan);
  void flag(Flag flag, bool on = true) { record_.flags |= on ? flag : 0u; }

  TarvekScanRecord record_;
  TarvekDistanceModel model_;
  Filter signals_;
  Filter distances_;
  History history_;
  std::uint64_t slotStart_ = 0;
  std::uint64_t fastTime_ = 0;
  Events events_;

  float baselineDistance_ = 0;
  float nearDistance_ = 90;
  float signalLimit_ = 29;
  float signalFloor_ = 0;

  bool isDetected_ = false;
  bool isFast_ = false;
  bool isAdapting_ = true;
  bool isStrong_ = false;
  bool hasLowRatio_ = false;
  bool wantsSingleChirp_ = false;
  bool isConfirmed_ = false;
  bool isStrongSeen_ = false;
  bool isCloseSeen_ = false;
  bool wasDetected_ = false;  // while somebody waited for it
  bool isRestartRequested_ = false;
  bool isClientRestartRequested_ = false;
};
