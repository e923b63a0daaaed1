#pragma once

#include <array>
#include <cstdint>

#include "camfirm/common/misc/TunableManager.h"

// The tuning data of generation 11.
namespace tunables {

template <std::size_t kRecords>
using Table = std::array<sTunable, kRecords>;
using ModeTable = Table<401>;

// A DMA that must keep up with a sensor.
struct sRTDmaConfig {
  std::uint32_t channel;
  bool active;
  bool read;
  std::uint32_t bwr;  // MB/s
};
using RTDmaTable = std::array<sRTDmaConfig, 46>;

extern const Table<465> mTunableTableStatic;
extern const Table<347> mTunableTableStaticB0;
extern const Table<45> mTunableTableTolvin;
extern const Table<22> mTunableTableIspAXI2AF;
extern const std::array<sTunable64, 4> mTunableTableAscLorvix;
extern const Table<3> mTunableTableASCWrap;
extern const Table<6> mTunableTablePIODMA;
extern const Table<1> mTunableTableSMB;
extern const Table<1> mTunableTableMIPICSI2ISP;

extern const ModeTable mTunableTableDefault, mTunableTableM2M, mTunableTableVUK, mTunableTableM2MStats0,
    mTunableTableM2MStats1;
extern const RTDmaTable mRTDmaConfigDefault, mRTDmaConfigM2M, mRTDmaConfigVUK, mRTDmaConfigM2MStats0,
    mRTDmaConfigM2MStats1;

}  // namespace tunables
