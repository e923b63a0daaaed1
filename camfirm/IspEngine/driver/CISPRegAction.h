#pragma once

#include <cstdint>
#include <span>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"

class CBundle;
class CIspHWRegConfig;

struct _sRegActionPair {
  std::uint32_t offset;
  std::uint32_t value;
};

// Register writes that go into a bank after a job's sections: single writes, and classic PIO packets.
class CISPRegAction : public CObject {
 public:
  // The packet buffer lies in shared memory and stays its creator's. With `usePio`, runs become packets.
  CISPRegAction(const char* name, CObject* parent, std::uint32_t capacity, std::uint32_t registerSpaceBytes,
                void* packets, std::uint32_t packetBytes, bool usePio);
  ~CISPRegAction() override;

  // Appends writes to consecutive registers. A run for which there is no room is left out as a whole.
  void AddRun(std::uint32_t offset, std::span<const std::uint32_t> values);
  void AddContentsUisngPio(std::uint32_t offset, const std::uint32_t* data, std::uint32_t words);
  void AddPioPacketForATable(const std::uint32_t* data, std::uint32_t words, std::uint32_t component,
                             std::uint32_t table);

  std::span<const _sRegActionPair> Actions() const { return {actions_, count_}; }
  void Apply(CIspHWRegConfig& bank);  // writes everything, and empties the list
  void Clear();
  void DumpAction(CBundle* bundle, std::uint32_t directory);

 private:
  _sRegActionPair* const actions_;
  const std::uint32_t capacity_;
  std::uint32_t count_ = 0;
  std::uint32_t* const packets_;
  const std::uint32_t packetCapacity_;  // words
  std::uint32_t packetWords_ = 0;
  const bool usePio_;
};
