#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "sensfirm/Vnx/service/VnxServiceExtension.h"
#include "sensfirm/kernel/MVK_mutex.h"

class VnxService;

// Aggregate statistics of a service for the host's analytics. Anybody counts with commands to the service, each with a
// key and a value; once the host has enabled it, the records go to the host, a few together or at once.
class VnxPelgarExt final : public VnxServiceExtension {
 public:
  explicit VnxPelgarExt(VnxService* owner);  // whose extension it becomes

  VnxStatus processCommand(std::uint32_t code, const void* input, std::uint32_t inputLength, void* out,
                           std::uint32_t* length) override;

 private:
  struct [[gnu::packed]] Record {
    std::uint8_t mark;
    std::uint8_t kind;  // 0 in a free one
    std::uint8_t key;
    std::uint32_t value;
  };
  static_assert(sizeof(Record) == 7);

  struct Sample {
    std::uint32_t key;
    std::uint32_t value;
  };

  void count(std::uint8_t kind, const Sample& sample);

  void flush();
  void send(std::span<const Record> group, std::uint16_t firstIndex) const;

  const VnxService* const owner_;
  MVK_std_mutex mutex_;
  std::array<Record, 16> records_ = {};
  std::size_t count_ = 0;
  bool enabled_ = false;
};
