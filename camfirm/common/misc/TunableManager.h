#pragma once

#include <atomic>
#include <cstdint>
#include <span>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"
#include "camfirm/ffw64_rtxc/kernel/KernelIds.h"

// Bits of a register that need a value other than the one after reset.
template <typename Word>
struct sTunableOf {
  Word offset;
  Word mask;
  Word value;

  constexpr Word AppliedTo(Word old) const { return (value & mask) | (old & ~mask); }
};
using sTunable = sTunableOf<std::uint32_t>;
using sTunable64 = sTunableOf<std::uint64_t>;
static_assert(sizeof(sTunable) == 12 && sizeof(sTunable64) == 24);

// How the two front-end pipes are used. M2M is from memory to memory.
enum eTunableMode : std::uint32_t {
  TUNABLE_DEFAULT = 0,
  TUNABLE_M2M = 1,
  TUNABLE_DEFAULT_FRONT = 2,
  TUNABLE_M2M_FRONT = 3,
  TUNABLE_HIGH_RATE = 4,  // these two have no table on this chip
  TUNABLE_HIGHEST_RATE = 5,
  TUNABLE_FACE_ID = 6,
  TUNABLE_M2M_PIPE0 = 7,
  TUNABLE_M2M_PIPE1 = 8,
};

enum eStaticTunables : std::uint32_t { STATIC_TUNABLES_ISP = 0, STATIC_TUNABLES_DEPTH = 1 };

// Writes the register tunables into the hardware, and keeps the budget of real-time DMA bandwidth (BWR, in MB/s). It
// takes no lock.
class TunableManager : public CObject {
 public:
  // Returns the one manager, which it creates for a chip that it knows; else null.
  static TunableManager* Create(std::uint32_t chipId, std::uint32_t sets, CObject* parent);
  static TunableManager* GetInstance() { return instance; }
  ~TunableManager() override;

  using CObject::Info;
  int Info() const override;

  virtual void LoadTunables(std::uint32_t pipe, eTunableMode mode) = 0;
  virtual void RestoreTunables(std::uint32_t set);
  virtual void ReLoadAllTunables() {}
  virtual void ReLoadStaticTunables(eStaticTunables) {}
  virtual void StaticTunablesCheck() {}
  virtual std::span<const sTunable> GetTunableTable(eTunableMode) const { return {}; }  // empty for a mode without one
  eTunableMode ModeGet() const { return mode_; }

  static void LoadStaticTunables(std::uint64_t base, std::span<const sTunable> table);
  static void LoadStaticTunables(std::uint64_t base, std::span<const sTunable64> table);

  // The budget of one channel, or of all. Each returns the sum of reading and writing.
  virtual std::uint32_t GetRTBWR(std::uint64_t, std::uint32_t&, std::uint32_t&) const { return 2408; }
  virtual std::uint32_t GetRTBWR(std::uint32_t&, std::uint32_t&) const { return 0; }
  virtual std::uint32_t GetRTBWR() const { return 0; }
  // Books or releases one DMA. With a bandwidth of 0 it keeps what it had, or takes the expected one.
  virtual void ConfigRTDma(std::uint64_t /*channel*/, bool /*active*/, std::uint64_t /*dma*/, std::uint32_t /*bwr*/) {}
  // Books the DMAs that the mode expects of a channel, or releases them.
  virtual void InitRTDmaConfig(std::uint64_t /*channel*/, bool /*deactivate*/) {}
  virtual void DumpRTDmaConfig(std::uint64_t /*channel*/) const {}
  virtual void DumpDmaInfo(bool verbose);

  // A task that reads the stall counters. The argument has the DMA in bits 0-7 and the period in ms from bit 16 on.
  void Spawn(std::uint32_t argument);
  void Abort();
  virtual void SelectDma(std::uint32_t dma);
  virtual void ReadSifQStat(std::uint32_t dma);
  virtual void ReadDmaStallCnt();
  virtual void EnablePerfMonitorCounters(std::uint32_t dma);
  virtual void DisablePerfMonitorCounters(std::uint32_t dma);

 protected:
  TunableManager(const char* name, CObject* parent, std::uint32_t sets, std::uint32_t capacity);

  // Reads a register, and saves its value until the set is complete.
  std::uint32_t TunableRegisterRead(std::uint32_t set, std::uint64_t base, std::uint32_t offset);
  void CompleteLoading(std::uint32_t set);

  eTunableMode mode_ = TUNABLE_DEFAULT;

 private:
  struct Saved {
    std::uint64_t address;
    std::uint32_t value;
  };
  struct SaveSet {
    bool complete;
    std::uint32_t count;
    Saved* entries;
  };

  static void PerfMonitorTask();
  void NotOverridden() const;

  static TunableManager* instance;

  SaveSet* sets_;
  const std::uint32_t setCount_;
  const std::uint32_t capacity_;
  TaskId monitor_ = 0;
  std::uint32_t monitoredDma_ = 0;
  std::uint32_t monitorPeriod_ = 0;
  std::atomic<bool> abort_ = false;
};
