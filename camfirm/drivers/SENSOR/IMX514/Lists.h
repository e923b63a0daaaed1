/*
 * Builds the register lists of eight sensor modes at compile time and holds fixed lists that set
 * up, train and restart the link. ModeListMake joins the window that kWindows keeps for an index
 * with the line counts of a ModeSettings, and kModeLists stores each result under that same index.
 * Everything here is constant data, so nothing reaches a sensor until a driver sends a list. The
 * order of the entries matters, because the restart lists clear some registers and set them again
 * further down.
 */
#pragma once

#include "camfirm/drivers/SENSOR/IMXx14/CImageSensorIMXx14.h"
#include "camfirm/drivers/SENSOR/IMXx14/Registers.h"

namespace IMX514 {

using namespace IMXx14;

// Both ends belong to a window: kWhole is 4032 by 3024 pixels, kCentre 3136 by 2352 and kWide 4032
// by 2272.
inline constexpr CImageSensorIMXx14::Window kWhole = {0, 4031, 0, 3023}, kCentre = {448, 3583, 336, 2687},
                                            kWide = {0, 4031, 376, 2647};
// Entry i goes with entry i of kModeLists, so the two must be reordered together.
inline constexpr CImageSensorIMXx14::Window kWindows[] = {kWhole, kCentre, kWide, kWide,
                                                          kWhole, kCentre, kWide, kWhole};

struct ModeSettings {
  std::uint16_t integration, frameLength, sifrFrameLength;  // lines
  bool binned = false, sifr = false;
};

constexpr auto ModeListMake(std::size_t index, ModeSettings mode) {
  const CImageSensorIMXx14::Window window = kWindows[index];
  // The flag serves as the shift count. Binning halves both sides, so kWide comes out as 2016 by
  // 1136.
  const std::uint32_t width = (window.xEnd - window.xStart + 1) >> mode.binned;
  const std::uint32_t height = (window.yEnd - window.yStart + 1) >> mode.binned;
  // The length is part of the type: adding or dropping a register means changing 106 here and in
  // kModeLists.
  RegisterListBuilder<106> list;
  list.Add(kMakerAccess).Run(0x00A0, {0, 0, 4, 0}).Zeros(0x00A4, 12);
  list.Add({{0x0114, 0x01}, {0x0124, 0x0C}, {0x0125, 0x00}, {kAnalogGain, 0}});
  list.Value(kIntegration, 3, mode.integration).Value(kFrameLength, 3, mode.frameLength);
  list.Value(kLineLength, 2, mode.binned ? 4944 : 4712);
  list.Value(kFirstColumn, 2, window.xStart).Value(kLastColumn, 2, window.xEnd);
  list.Value(kFirstRow, 2, window.yStart).Value(kLastRow, 2, window.yEnd);
  list.Add({{0x0168, 0}}).Run(0x016C, {1, 1, 1, 3}).Run(kBinningH, {mode.binned, mode.binned}).Zeros(0x0172, 6);
  list.Value(kOutputWidth, 2, width).Value(kOutputHeight, 2, height).Run(kClampOff, {1, 0});
  list.Value(kSifrEnable, 1, mode.sifr ? kSifrOn : 0).Value(kSifrFrameLength, 3, mode.sifrFrameLength);
  // The integration stays 16 lines below its frame length, so 3092 gives 3076. Modes 0 to 3 keep
  // the same distance in their main frame, as with 3592 and 3608.
  list.Value(kSifrIntegration, 3, mode.sifrFrameLength - 16);
  list.Add({{0x01C8, 0}}).Run(0x01CC, {0x00, 0x10}).Zeros(0x01D0, 2).Run(0x01F0, {0x82, 0x80});
  list.Add({{0x01F4, 0}, {0x0301, 8}, {0x0304, 1}, {0x0306, 0}, {0x0307, 0xAA}, {0x0598, 2}, {0x0630, 0}});
  list.Run(0x0536, {0x48, 0x00}).Value(0x0538, 2, height).Value(0x053A, 2, width / 3);
  list.Add({{0x07CD, 0x10}}).Run(0x074D, {0x00, 0x03, 0xE8}).Run(0x075C, {0x00, 0x20, 0x0F, 0x9F});
  list.Run(0x0764, {0x00, 0x08, 0x0B, 0xC7}).Run(0x076D, {0x0F, 0x0F}).Add({{0x0771, 2}});
  return list.Run(0x0778, {0x00, 0xF8, 0x00, 0xBC}).Add({{0x07F4, 0}}).Done();
}

// In entries 4 to 7, integration, sifrFrameLength and 16 more lines add up to frameLength: 4108 +
// 3092 + 16 = 7216. A change to one of the three needs a matching change to another.
inline constexpr std::array<sSensorRegister, 106> kModeLists[] = {
    ModeListMake(0, {3592, 3608, 3092}),
    ModeListMake(1, {3592, 3608, 2420}),
    ModeListMake(2, {3592, 3608, 2340}),
    ModeListMake(3, {.integration = 1704, .frameLength = 1720, .sifrFrameLength = 1200, .binned = true}),
    ModeListMake(4, {.integration = 4108, .frameLength = 7216, .sifrFrameLength = 3092, .sifr = true}),
    ModeListMake(5, {.integration = 4780, .frameLength = 7216, .sifrFrameLength = 2420, .sifr = true}),
    ModeListMake(6, {.integration = 4860, .frameLength = 7216, .sifrFrameLength = 2340, .sifr = true}),
    ModeListMake(7, {.integration = 1848, .frameLength = 3440, .sifrFrameLength = 1576, .binned = true}),
};

inline constexpr std::uint32_t IMX514_LPDP_Freq_10[] = {33000, 32650, 32250, 31850, 31650, 32800};
inline constexpr CImageSensorIMXx14::ChargePumpRate IMX514_ChargePump_Freq[] = {{8, 31'875'000}};

// clang-format off
inline constexpr sSensorRegister kFastLinkSetUp[] = {
    {0x052C, 0x20}, {0x052D, 0x07}, {0x051D, 0x00}, {0x051B, 0x02}, {0x0518, 0x0C}, {0x0519, 0x0C}, {0x05EC, 0x01},
    {0x05ED, 0x3C}, {0x0554, 0x04}, {0x0555, 0x65}, {0x0560, 0x04}, {0x0561, 0x65}, {0x0550, 0x01}, {0x0524, 0x01},
    {0x0525, 0x01}, {0x0500, 0x01}, {0x0510, 0x01}};
// The entries of kFastLinkSetUp without the nine that stand between 0x051B and 0x0524.
inline constexpr sSensorRegister kFullLinkSetUp[] = {
    {0x052C, 0x20}, {0x052D, 0x07}, {0x051D, 0x00}, {0x051B, 0x02}, {0x0524, 0x01}, {0x0525, 0x01}, {0x0500, 0x01},
    {0x0510, 0x01}};

inline constexpr sSensorRegister kTrainingSettings[] = {
    {0x0534, 0x00}, {0x0659, 0x00}, {0x0658, 0x03}, {0x0511, 0x82}, {0x0528, 0x80}, {0x0529, 0xE8}, {0x052A, 0x00},
    {0x0517, 0x18}, {0x0518, 0x0C}, {0x0519, 0x0C}, {0x051D, 0x00}, {0x0512, 0x00}, {0x051C, 0x00}, {0x0550, 0x01},
    {0x0551, 0x02}, {0x0567, 0x02}, {0x0564, 0x3E}, {0x0554, 0x03}, {0x0555, 0xE8}, {0x0556, 0x03}, {0x0557, 0xE8},
    {0x0552, 0x02}, {0x0560, 0x03}, {0x0561, 0xE8}, {0x0562, 0x03}, {0x0563, 0xE8}, {0x052D, 0x00}};
inline constexpr sSensorRegister kTrainingRequest[] = {{0x052C, 1}, {0x0524, 1}};

// These restart the link without its sleep between frames.
inline constexpr sSensorRegister kRestartForPRBS7[] = {
    {0x0510, 0}, {0x0500, 0}, {0x0101, 0}, {0x052C, 0}, {0x0550, 0}, {0x0524, 1}, {0x0525, 1}, {0x052D, 0}, {0x0500, 1},
    {0x0510, 1}, {0x0600, 1}, {0x0601, 0}, {0x0100, 1}};
// Like the list for PRBS7, but 0x052D, 0x0600 and 0x0601 are left alone. Both lists clear 0x0510
// before 0x0500, set the two in the opposite order and write 0x0100 last.
inline constexpr sSensorRegister kRestartForD10_2[] = {
    {0x0510, 0}, {0x0500, 0}, {0x0101, 0}, {0x052C, 0}, {0x0550, 0}, {0x0524, 1}, {0x0525, 1}, {0x0500, 1}, {0x0510, 1},
    {0x0100, 1}};
inline constexpr sSensorRegister kPRBS7[] = {{0x05D2, 0x01}, {0x05D3, 0x0F}, {0x05D8, 0x06}, {0x05D9, 0x01}};
// clang-format on

}  // namespace IMX514
