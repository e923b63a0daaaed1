#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "sensfirm/Vnx/profile/ProfileRecord.h"
#include "sensfirm/Vnx/service/Vnx_status.h"

class ProfileService;
class RunLoop;
struct ProfileHeap;

// Turns the events of one area of the firmware into records for the host, as far as the host has enabled them: each of
// a profiler's items is a group of events with a bit for each code.
class Profiler {
 public:
  enum Index : std::uint32_t { kLinks = 6, kSmartCover = 7, kHostWakes = 10, kMotion = 12 };

  // How an item is configured, and described. The host's may lie at any address.
  struct [[gnu::packed]] Entry {
    enum Operation : std::uint32_t { kSet = 0, kClear = 1, kClearAll = 2 };
    std::uint32_t profiler;
    std::uint32_t item;
    std::uint32_t operation;  // or 1 in the description of a profiler that is off
    std::uint32_t value;
    std::uint8_t own[36];  // the profiler's
  };
  static_assert(sizeof(Entry) == 52);

  // From any context. Nothing happens while there is no such profiler.
  static void logEvent(Index profiler, std::uint32_t group, std::uint32_t code, std::uint32_t value,
                       std::uint32_t second = 0, std::uint32_t third = 0, std::uint32_t fourth = 0,
                       std::uint32_t fifth = 0);
  static void logData(Index profiler, std::uint32_t group, std::uint32_t code, std::uint32_t tag, const void* data,
                      std::size_t length);

  static constexpr std::size_t kMostItems = 10;
  Profiler(ProfileService* service, Index index, std::size_t items);  // enters itself in the service
  Profiler(const Profiler&) = delete;
  Profiler& operator=(const Profiler&) = delete;

  bool isEnabled() const { return enabled_; }
  bool isEnabled(std::uint32_t group, std::uint32_t code) const;
  void logValues(std::uint32_t event, std::uint32_t sequence, std::uint64_t time,
                 std::span<const std::uint32_t> values);  // up to six

  virtual void reset();
  virtual void flush() {}  // what it holds back
  virtual VnxStatus configure(const Entry& entry);
  virtual VnxStatus describe(std::span<Entry> out, std::uint32_t* count);
  virtual VnxStatus init(RunLoop*, ProfileHeap*) { return VNX_ST_OK; }
  virtual VnxStatus ready(RunLoop*, ProfileHeap*) { return VNX_ST_OK; }
  virtual VnxStatus command(const void* /*payload*/, std::uint32_t /*size*/, void* /*out*/,
                            std::uint32_t* /*outSize*/) {
    return VNX_ST_UNSUPPORTED;
  }

 protected:
  virtual VnxStatus apply(const Entry&) { return VNX_ST_OK; }  // before the item changes for good
  virtual void fillDescription(Entry*) {}

  void append(const ProfileRecord& record);
  void checkFlush();

  ProfileService* const service_;
  const Index index_;
  bool enabled_ = false;
  std::array<std::uint32_t, kMostItems> storage_ = {};
  const std::span<std::uint32_t> items_;
};
