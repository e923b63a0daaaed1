#pragma once

#include <cstdint>
#include <span>

#include "camfirm/common/misc/Tq11Tunables.h"
#include "camfirm/common/misc/TunableManager.h"

// The tunables of generation 11. Construction loads all of them.
class Tq11TunableManager : public TunableManager {
 public:
  Tq11TunableManager(CObject* parent, std::uint32_t sets);

  void LoadTunables(std::uint32_t pipe, eTunableMode mode) override;
  void RestoreTunables(std::uint32_t set) override { LoadTunables(set, TUNABLE_DEFAULT); }
  void ReLoadAllTunables() override;
  void ReLoadStaticTunables(eStaticTunables which) override;
  std::span<const sTunable> GetTunableTable(eTunableMode mode) const override;

  std::uint32_t GetRTBWR(std::uint64_t channel, std::uint32_t& read, std::uint32_t& write) const override;
  std::uint32_t GetRTBWR(std::uint32_t& read, std::uint32_t& write) const override;
  std::uint32_t GetRTBWR() const override;
  void ConfigRTDma(std::uint64_t channel, bool active, std::uint64_t dma, std::uint32_t bwr) override;
  void InitRTDmaConfig(std::uint64_t channel, bool deactivate) override;
  void DumpRTDmaConfig(std::uint64_t channel) const override;
  void DumpDmaInfo(bool verbose) override;

 private:
  static constexpr std::uint32_t kPipes = 2;

  void Unsupported(eTunableMode mode) const;

  const tunables::RTDmaTable* expected_ = &tunables::mRTDmaConfigDefault;
  tunables::RTDmaTable live_ = {};
  bool loaded_[kPipes] = {};
};

// Makes the manager of this chip generation.
TunableManager* TqxTunableManager(CObject* parent, std::uint32_t sets);
