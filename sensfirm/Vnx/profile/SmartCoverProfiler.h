#pragma once

#include <array>
#include <optional>

#include "sensfirm/Vnx/profile/Profiler.h"

struct VnxServiceRow;

// Also watches the buttons and the audio routes, on devices that have such services: their state is recorded when it
// has changed by the time of an event. The latest state is held back until the next change or flush.
class SmartCoverProfiler final : public Profiler {
 public:
  explicit SmartCoverProfiler(ProfileService* service) : Profiler(service, kSmartCover, 10) {}

  static void logSnapshotEvent(std::uint32_t group, std::uint32_t first, std::uint32_t second = 0,
                               std::uint32_t third = 0, std::uint32_t fourth = 0, std::uint32_t fifth = 0);

  void flush() override;
  VnxStatus ready(RunLoop* runLoop, ProfileHeap* heap) override;

 protected:
  VnxStatus apply(const Entry& entry) override;

 private:
  enum Watched { kButtons, kMux, kArc, kSpeaker, kWatched };

  void takeSnapshots(std::uint32_t sequence, std::uint64_t time);
  void hold(std::optional<ProfileRecord>* held, const ProfileRecord& latest);

  std::array<VnxServiceRow*, kWatched> services_ = {};  // null where there is none
  std::array<std::optional<ProfileRecord>, 2> held_;
};
