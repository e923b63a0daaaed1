// Most registers are left as they are after reset until the chip has been characterised. Their records have a mask of 0
// and keep their places, so that the tables have their final sizes and load times.
#include "camfirm/common/misc/Tq11Tunables.h"

#include <initializer_list>

namespace tunables {
namespace {

// Records without effect for the registers from `first` on.
template <std::size_t kRecords, typename Word = std::uint32_t>
constexpr std::array<sTunableOf<Word>, kRecords> Untuned(Word first) {
  std::array<sTunableOf<Word>, kRecords> table = {};
  for (std::size_t i = 0; i < kRecords; ++i) table[i].offset = static_cast<Word>(first + sizeof(Word) * i);
  return table;
}

// The tables of the modes cover the DMA registers.
constexpr ModeTable ModeTableOf(std::uint32_t fifoThreshold, bool faceId) {
  constexpr std::size_t kFaceIdRecord = 200;
  constexpr std::uint32_t kFaceIdRegister = 0x7908c;
  constexpr std::uint32_t kLastRegister = 0x7cc64;
  ModeTable table = Untuned<ModeTable{}.size()>(0x78000u);
  for (std::size_t i = kFaceIdRecord; i < table.size(); ++i)
    table[i].offset = static_cast<std::uint32_t>(kFaceIdRegister + 4 * (i - kFaceIdRecord));
  table.back().offset = kLastRegister;
  table[1] = {0x78004, 0x07ff'07ff, fifoThreshold};
  table[kFaceIdRecord] = {kFaceIdRegister, 0x2, faceId ? 0x2u : 0};
  return table;
}

constexpr std::uint32_t kLiveThreshold = 0x17;
constexpr std::uint32_t kM2MThreshold = 0x16;

constexpr bool R = true, W = false;
constexpr RTDmaTable kRTDmas = {{
    // Pixel input and side data of the four channels.
    {0, false, W, 2981},
    {1, false, W, 2289},
    {2, false, W, 1325},
    {3, false, W, 229},
    {0, false, W, 33},
    {1, false, W, 33},
    {2, false, W, 10},
    {3, false, W, 10},
    // Tables that each of the two pipes reads.
    {0, false, R, 68},
    {0, false, R, 1},
    {0, false, R, 36},
    {0, false, R, 68},
    {1, false, R, 52},
    {1, false, R, 1},
    {1, false, R, 28},
    {1, false, R, 68},
    // Statistics and small images that each pipe writes.
    {0, false, W, 26},
    {0, false, W, 5},
    {0, false, W, 852},
    {0, false, W, 80},
    {0, false, W, 80},
    {0, false, W, 105},
    {0, false, W, 22},
    {0, false, W, 144},
    {0, false, W, 1},
    {0, false, W, 1},
    {0, false, W, 160},
    {0, false, W, 160},
    {0, false, W, 516},
    {1, false, W, 20},
    {1, false, W, 4},
    {1, false, W, 654},
    {1, false, W, 61},
    {1, false, W, 61},
    {1, false, W, 81},
    {1, false, W, 17},
    {1, false, W, 88},
    {1, false, W, 1},
    {1, false, W, 1},
    {1, false, W, 123},
    {1, false, W, 490},
    {1, false, W, 516},
    // Metadata of the four channels.
    {0, false, W, 1},
    {1, false, W, 1},
    {2, false, W, 1},
    {3, false, W, 1},
}};

// Sets of DMAs, with a bit for each.
constexpr std::uint64_t Dmas(std::initializer_list<int> indices) {
  std::uint64_t set = 0;
  for (const int index : indices) set |= std::uint64_t{1} << index;
  return set;
}
constexpr std::uint64_t kInputs = Dmas({0, 1, 2, 3, 4, 5, 6, 7, 42, 43, 44, 45});
constexpr std::uint64_t kPipe0 = Dmas({8, 9, 16, 17, 18});
constexpr std::uint64_t kPipe1 = Dmas({12, 13, 29, 30, 31});
constexpr std::uint64_t kFaceId = Dmas({28});

constexpr RTDmaTable RTDmaTableOf(std::uint64_t active) {
  RTDmaTable table = kRTDmas;
  for (std::size_t i = 0; i < table.size(); ++i) table[i].active = active >> i & 1;
  return table;
}

}  // namespace

constexpr Table<465> mTunableTableStatic = Untuned<465>(0x70000u);
constexpr Table<347> mTunableTableStaticB0 = Untuned<347>(0x70000u);
constexpr Table<45> mTunableTableTolvin = Untuned<45>(0xF000u);
constexpr Table<22> mTunableTableIspAXI2AF = Untuned<22>(0u);
constexpr std::array<sTunable64, 4> mTunableTableAscLorvix = Untuned<4, std::uint64_t>(0);
constexpr Table<3> mTunableTableASCWrap = Untuned<3>(0x10u);
constexpr Table<6> mTunableTablePIODMA = Untuned<6>(0x1F00u);
constexpr Table<1> mTunableTableSMB = {{{0x38, 0x0fff'03a0, 0x0444'03a0}}};
constexpr Table<1> mTunableTableMIPICSI2ISP = {{{0x50, 0xf, 0}}};

constexpr ModeTable mTunableTableDefault = ModeTableOf(kLiveThreshold, false);
constexpr ModeTable mTunableTableM2M = ModeTableOf(kM2MThreshold, false);
constexpr ModeTable mTunableTableVUK = ModeTableOf(kLiveThreshold, true);
constexpr ModeTable mTunableTableM2MStats0 = ModeTableOf(kM2MThreshold, false);
constexpr ModeTable mTunableTableM2MStats1 = ModeTableOf(kLiveThreshold, false);

constexpr RTDmaTable mRTDmaConfigDefault = RTDmaTableOf(kInputs | kPipe0 | kPipe1);
constexpr RTDmaTable mRTDmaConfigM2M = RTDmaTableOf(kInputs);
constexpr RTDmaTable mRTDmaConfigVUK = RTDmaTableOf(kInputs | kPipe0 | kPipe1 | kFaceId);
constexpr RTDmaTable mRTDmaConfigM2MStats0 = RTDmaTableOf(kInputs | kPipe1);
constexpr RTDmaTable mRTDmaConfigM2MStats1 = RTDmaTableOf(kInputs | kPipe0);

}  // namespace tunables
