#pragma once

#include "camfirm/drivers/SENSOR/VD56Gx/MakerData.h"

namespace VD56G0 {

using namespace VD56Gx;

inline constexpr sSensorRegister kClockList[] = {{0x0303, 0x02}, {0x0308, 0x6C}, {0x030A, 0x04},
                                                 {0x0301, 0x0C}, {0x0302, 0x00}, {kBootCommandG0, kClocksDone}};
inline constexpr sSensorRegister kReadyList[] = {{kBootCommandG0, kLeaveBoot}};
inline constexpr sSensorRegister kKeyRequestList[] = {{kBootCommandG0, kPostPatchDone},
                                                      {kBootCommandG0, kMakeSensorKeys}};
inline constexpr sSensorRegister kPlainOutput = {0x0131, 0x0A};  // for all modes but the secure one

// The pieces of the initial settings.
inline constexpr auto kLine = RegisterListBuilder<7>()
                                  .Value(0x0120, 2, 1368)
                                  .Add({{0x0122, 3}, {0x0123, 0}, {0x012D, 0x1A}, {0x0130, 0x14}, {0x0131, 0x1A}})
                                  .Done();
inline constexpr auto kFrame =
    RegisterListBuilder<7>().Value(0x0146, 2, 237).Value(0x014A, 1, 0).Value(0x015E, 2, 1972).Zeros(0x0160, 2).Done();
inline constexpr auto kColumns = RegisterListBuilder<2>().Value(0x0162, 2, 1104).Done();
inline constexpr auto kRows = RegisterListBuilder<4>().Zeros(0x0164, 2).Value(0x0166, 2, 1312).Done();
inline constexpr sSensorRegister kLinkTiming = {0x030B, 0x12};

inline constexpr sSensorRegister kAnalogB0[] = {{0x3DAF, 0x02}, {0x3DB0, 0x22}};
inline constexpr auto kSettingsB0 =
    RegisterListBuilder<21>().Add(kLine).Add(kFrame).Add(kRows).Add(kColumns).Add({kLinkTiming}).Done();
inline constexpr auto kSettingsB2 = RegisterListBuilder<27>()
                                        .Add(kLine)
                                        .Add({{0x0139, 0x08}, {0x013A, 0x00}, {0x0168, 0x01}, {0x0190, 0x11}})
                                        .Add(kFrame)
                                        .Add(kColumns)
                                        .Add(kRows)
                                        .Add({kLinkTiming})
                                        .Run(kChargePump, {12, 12})
                                        .Done();
inline constexpr auto kSettingsBA = RegisterListBuilder<28>()
                                        .Add(kLine)
                                        .Add({{0x0139, 0x00}, {0x013A, 0x00}, {0x0168, 0x01}, {0x0190, 0x11}})
                                        .Add(kFrame)
                                        .Add(kRows)
                                        .Add(kColumns)
                                        .Run(kLinkPll, {0x85, 0, 0})
                                        .Add({kLinkTiming})
                                        .Done();

// The A revisions are never configured on a real bus. Their lists are the later ones' pieces, filled up to length.
inline constexpr auto kClockListA = RegisterListBuilder<7>().Zeros(0x0300, 1).Add(kClockList).Done();
inline constexpr sSensorRegister kPatchEntryA0[] = {{0x1E0C, 0x00}, {0x1E0D, 0x07}};
inline constexpr auto kLineA0 = RegisterListBuilder<8>().Add(kLine).Add({kLinkTiming}).Done();
inline constexpr auto kSettingsA0 = RegisterListBuilder<27>()
                                        .Zeros(0x0168, 10)
                                        .Add(kColumns)
                                        .Add(kRows)
                                        .Run(kLinkPll, {0x85, 0, 0, 1})
                                        .Add(kFrame)
                                        .Done();
inline constexpr auto kSettingsA4 = RegisterListBuilder<37>().Add(kLineA0).Zeros(0x0172, 2).Add(kSettingsA0).Done();
inline constexpr sSensorRegister kPostStreamA[] = {{0x3D81, 0}, {0x3D82, 0}, {0x3D82, 0}};

}  // namespace VD56G0
