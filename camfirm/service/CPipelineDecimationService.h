#pragma once

#include <cstdint>
#include <span>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"

// Decides on which frames the optional processing steps ("slots") run. A slot's pattern is a cycle of positions with a
// bit for each, and there is a group of patterns for each range of frame rates. The service takes no lock.
//
// `index` and `group` are hints that the caller keeps between calls and starts at -1. A negative group is replaced by
// the selected one, and `index` receives the place of the slot within the group, or -1.
class CPipelineDecimationService : public CObject {
 public:
  enum eSlot : std::uint32_t {
    kRawNoiseFilter = 3,
    kExposureStats = 5,
    kFocusStats = 6,
    kWhiteBalanceStats = 7,
    kLocalToneMapping = 8,
    kFocusPixels = 10,  // every query advances this slot, even for a frame that was asked for before
    kSharpening = 12,
    kFrontScaler = 14,
    kMultiBandNoiseReduction = 15,
    kDepth = 16,
    kPreview = 17,
    kDynamicDefects = 19,
    kLensShading = 20,
    kOdometryKeypoints = 21,
    kOdometry = 22,
    kSecondFocusPixels = 24,
  };

  CPipelineDecimationService(const char* name, CObject* parent, std::uint32_t groups, std::uint32_t slotsPerGroup);
  ~CPipelineDecimationService() override;

  // Sets a slot's pattern and leaves its position in the cycle alone. Positions beyond the 32 bits of the mask are
  // skipped. Returns kFailed for a cycle of length 0, and if the group is full or does not exist.
  int AddOrModifyOneConfig(std::uint32_t slot, std::uint32_t channel, std::uint32_t runMask, std::uint32_t cycleLength,
                           int& index, int& group);
  // Returns kFailed for a slot without a pattern.
  int GetConfigSetting(std::uint32_t slot, int& index, int& group, std::uint32_t* runMask, std::uint32_t* cycleLength);
  // Moves the slot on by `step` positions for a new frame of the channel, and repeats its answer for any of the
  // last 32. When it runs on a new frame, `ratio` receives the positions per run. A slot without a pattern runs, with a
  // ratio of -1.
  bool IsSlotReadyToRun(std::uint32_t slot, std::uint32_t kind, std::uint32_t frame, float& ratio, int& index,
                        float step, int& group, std::uint64_t channel = 0);

  // Selects a group, whose positions pass at `frameRate` per second, and restarts its slots. Returns false if there is
  // no such group.
  bool GroupSelect(std::uint32_t group, float frameRate);
  // Returns the selected group's rate, which is 0 before the first selection.
  float FrameRateGet() const { return frameRates_[selected_]; }

  static CPipelineDecimationService* instance;

 private:
  static constexpr std::uint64_t kChannels = 4;

  struct Progress {
    double elapsed = 0;              // the sum of all steps
    double phase = 0;                // within the cycle
    std::uint32_t nextPosition = 0;  // the first one that has not been counted
    std::uint32_t pendingRuns = 0;
    std::uint32_t lastFrame = 0;
    std::uint32_t history = 0;  // bit n: the slot ran n frames before the last
  };
  struct Config {
    std::uint32_t slot;
    std::uint8_t kind;
    bool inUse;
    std::uint8_t restart;  // a bit for each channel
    std::uint32_t cycleLength;
    std::uint32_t runMask;
    float ratio;
    Progress channels[kChannels];  // Each camera counts its own frames.

    void Advance(Progress& progress, float step) const;
  };

  std::span<Config> Group(int& group);
  Config* Find(std::uint32_t slot, std::uint32_t kind, int& index, int& group);

  const std::uint32_t groups_;
  const std::uint32_t slotsPerGroup_;
  std::uint32_t selected_ = 0;
  Config* const configs_;
  float* const frameRates_;  // by group
};
