#pragma once

#include <cstdint>

#include "camfirm/drivers/FE/IspTypes.h"
#include "hardware/RegisterField.h"

// Registers of the ISP's top-level block, as offsets from kIspRegisterBase, and the wiring of its interrupt lines.
namespace IspTopLevel {

inline constexpr std::uint32_t kIdentity = 0x000;
inline constexpr std::uint32_t kControl = 0x008;
inline constexpr std::uint32_t kAxiFrontEndError = 0x01C;
inline constexpr std::uint32_t kAxiFrontEndWriteError = 0x020;
inline constexpr std::uint32_t kAxiBackEndError = 0x5A4;
inline constexpr std::uint32_t kSourceDoneStatus = 0x088;
inline constexpr std::uint32_t kBusySources = 0x348;  // a SourceDoneBit for each running source
inline constexpr std::uint32_t kBusyDestinations = 0x34C;
inline constexpr std::uint32_t kBytes = 0x5EC;

inline constexpr std::uint32_t kTimerConfig = 0x0CC;
inline constexpr RegisterField kTimerEnable = FieldBit(31);
inline constexpr RegisterField kTimerMode = FieldBits(0, 3);  // the time code counts at 24 MHz >> mode
inline constexpr std::uint32_t kTimeCode = 0x0D0;             // low word, then high word
// The time code at the latest start of frame of a sensor interface: low word, then high word.
constexpr std::uint32_t FrameTimeCode(std::uint32_t port) { return 0x0D8 + 8 * port; }

// A source's first 14 destinations are in its go word, the others in its extended destination word.
constexpr std::uint32_t GoWord(eDataSource source) { return 0x134 + 4 * Number(source); }
constexpr std::uint32_t ExtendedDestinations(eDataSource source) { return 0x0C0 + 4 * Number(source); }
inline constexpr RegisterField kGo = FieldBit(0);
inline constexpr RegisterField kGoBank = FieldBit(1);
inline constexpr RegisterField kGoDestinations = FieldBits(4, 17);

constexpr std::uint32_t SideBandGo(std::uint32_t unit) { return 0x2C8 + 4 * unit; }

}  // namespace IspTopLevel

// An interrupt source is the bits `mask` of a status register (write 1 to clear) and of an enable register. A line is
// raised while one of its sources has a bit set in both. A line has one or two sources.
struct sAispInterruptSourceRegs {
  std::uint32_t line;
  std::uint32_t status;
  std::uint32_t enable;
  std::uint32_t mask;
};

inline constexpr std::uint32_t kIspFirstLine = 32;
inline constexpr std::uint32_t kIspLines = 52;

// Indexed by interrupt source.
inline constexpr sAispInterruptSourceRegs sAispInterruptLine[] = {
    {32, 0x010, 0x00C, 0x03FF'FFFF},  // 0
    {33, 0x354, 0x350, 0x0000'9F8F},  // 1
    {34, 0x3B4, 0x3B0, 0x0000'9F8F},  // 2
    {35, 0x410, 0x40C, 0x0000'9F8F},  // 3
    {36, 0x428, 0x424, 0x0000'9F8F},  // 4
    {37, 0x060, 0x05C, 0x01FF'FFFF},  // 5
    {38, 0x440, 0x43C, 0x0000'00FF},  // 6
    {38, 0x460, 0x45C, 0x0000'001F},  // 7
    {39, 0x448, 0x444, 0x0000'00FF},  // 8
    {39, 0x468, 0x464, 0x0000'001F},  // 9
    {40, 0x450, 0x44C, 0x0000'00FF},  // 10
    {40, 0x470, 0x46C, 0x0000'001F},  // 11
    {41, 0x458, 0x454, 0x0000'00FF},  // 12
    {41, 0x478, 0x474, 0x0000'001F},  // 13
    {42, 0x354, 0x350, 0x0000'6010},  // 14
    {43, 0x3B4, 0x3B0, 0x0000'6010},  // 15
    {44, 0x410, 0x40C, 0x0000'6010},  // 16
    {45, 0x428, 0x424, 0x0000'6010},  // 17
    {46, 0x354, 0x350, 0x0000'0060},  // 18
    {47, 0x3B4, 0x3B0, 0x0000'0060},  // 19
    {48, 0x410, 0x40C, 0x0000'0060},  // 20
    {49, 0x428, 0x424, 0x0000'0060},  // 21
    {50, 0x500, 0x4FC, 0x0000'00FF},  // 22
    {50, 0x080, 0x07C, 0x007E'0000},  // 23
    {51, 0x374, 0x370, 0x0000'C000},  // 24
    {52, 0x3D4, 0x3D0, 0x0000'C000},  // 25
    {53, 0x374, 0x370, 0xA000'0000},  // 26
    {54, 0x3D4, 0x3D0, 0xA000'0000},  // 27
    {55, 0x374, 0x370, 0x5000'0000},  // 28
    {56, 0x3D4, 0x3D0, 0x5000'0000},  // 29
    {57, 0x374, 0x370, 0x0F00'0000},  // 30
    {58, 0x3D4, 0x3D0, 0x0F00'0000},  // 31
    {59, 0x36C, 0x368, 0x00FF'0000},  // 32
    {60, 0x3CC, 0x3C8, 0x00FF'0000},  // 33
    {61, 0x36C, 0x368, 0x0000'FFFF},  // 34
    {62, 0x3CC, 0x3C8, 0x0000'FFFF},  // 35
    {63, 0x36C, 0x368, 0x0400'0000},  // 36
    {64, 0x3CC, 0x3C8, 0x0400'0000},  // 37
    {65, 0x36C, 0x368, 0x0100'0000},  // 38
    {66, 0x3CC, 0x3C8, 0x0100'0000},  // 39
    {67, 0x36C, 0x368, 0x0200'0000},  // 40
    {68, 0x3CC, 0x3C8, 0x0200'0000},  // 41
    {69, 0x374, 0x370, 0x0038'0000},  // 42
    {70, 0x3D4, 0x3D0, 0x0038'0000},  // 43
    {71, 0x374, 0x370, 0x0042'0000},  // 44
    {72, 0x3D4, 0x3D0, 0x0042'0000},  // 45
    {73, 0x374, 0x370, 0x0084'0000},  // 46
    {74, 0x3D4, 0x3D0, 0x0084'0000},  // 47
    {75, 0x37C, 0x378, 0x0000'00FF},  // 48
    {76, 0x3DC, 0x3D8, 0x0000'00FF},  // 49
    {77, 0x374, 0x370, 0x0001'0000},  // 50
    {77, 0x068, 0x064, 0x0000'0050},  // 51
    {78, 0x3D4, 0x3D0, 0x0001'0000},  // 52
    {78, 0x068, 0x064, 0x0000'00A0},  // 53
    {79, 0x070, 0x06C, 0x7FFF'FFFF},  // 54
    {79, 0x080, 0x07C, 0x0001'FFFF},  // 55
    {80, 0x068, 0x064, 0x3FFF'FF0F},  // 56
    {81, 0x088, 0x084, 0x1FFF'FFFF},  // 57
    {82, 0x590, 0x58C, 0x0000'00FF},  // 58
    {83, 0x078, 0x074, 0x0000'000F},  // 59
};
