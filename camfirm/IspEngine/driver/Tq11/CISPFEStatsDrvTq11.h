#pragma once

#include <cstdint>

#include "camfirm/IspEngine/driver/CISPFEStatsDrv.h"
#include "camfirm/drivers/FE/StatsUnitSettings.h"

// One of the two statistics units of generation 11. Construction resets it in `image`, which must outlive the driver.
// Indices are not checked. Results come from the image of SetReadRegConfig; without one, reading a table fails and
// reading a window's results stops the firmware.
class CISPFEStatsDrvTq11 final : public StatsRegisters::UnitSettings<CISPFEStatsDrv, CIspHWRegConfigTq11,
                                                                     /*offsetBits=*/16, /*firstCsc2Offset=*/0> {
 public:
  static constexpr std::uint32_t kBases[] = {0x1'C000, 0x2'8000};

  CISPFEStatsDrvTq11(const char* name, CObject* parent, CIspHWRegConfigTq11* image, std::uint32_t base);

  int Reset() override;
  int Standby(bool) override { return 0; }
  void DMAInfo() override {}
  void HostMetaDataDMAConfigInfoSet(std::uint64_t, const HostMetaData&) override {}
  void RegisterBankSelect(eRegisterBankSelection) override {}
  void Config(std::uint16_t width, std::uint16_t height, eFEFirstPixelType first, std::uint16_t frameWidth,
              std::uint16_t frameHeight) override;

  int AFLutMemAccess(std::uint32_t* data, std::uint32_t, std::uint32_t count, bool write) override;
  int ColorHistMemAccess(std::uint32_t* data, std::uint32_t, std::uint32_t count, bool write) override;
  int ComponentHistMemAccess(std::uint32_t* data, std::uint32_t, std::uint32_t count, bool write) override;
  int SLinMemAccess(eFEStatsChannel channel, std::uint32_t* data, std::uint32_t, std::uint32_t count, bool) override;
  void SetCSCGamma(const std::uint16_t* table, std::uint16_t count) override;

  void AWBAEStatsGet(_AEAWB_Stat_Elem* element, std::uint16_t window) override;
  void AFStatsGet(_AF_Stat_Elem_Tq10* element, std::uint16_t window) override;
  void AFStatsGet_8Bit(_AF_Stat_Elem_8Bit_Tq10* element, std::uint16_t window) override;
  std::uint32_t DefectivePixelsGet(eFEStatsChannel channel) override;

  // This generation has no histogram 1.
  void Histogram1Enable(bool) override {}
  void Histogram1ScaleOffsetSet(std::uint32_t, std::uint32_t, std::uint16_t) override {}
  void Histogram1ScaleOffsetGet(std::uint32_t, std::uint32_t* scale, std::uint16_t* offset) override {
    *scale = *offset = 0;
  }
  void Histogram1RegionSet(std::uint16_t, std::uint16_t, std::uint16_t, std::uint16_t) override {}

 private:
  // As the first unit numbers them.
  enum Table : std::uint32_t {
    kLinearisationTable = 0,
    kGammaTable = 5,
    kColorHistTable = 6,
    kAfTable = 8,
    kComponentHistTable = 9
  };

  std::uint32_t TableId(Table table) const;
  int TableAccess(Table table, std::uint32_t* data, std::uint32_t count, bool write);
  // Reads a register of the finished job.
  auto Results() const {
    return [registers = FinishedJob()](std::uint32_t offset) { return registers.Get(offset); };
  }
  BlockRegisters FinishedJob() const;
};
