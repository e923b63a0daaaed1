#pragma once

#include <array>
#include <cstdint>

#include "camfirm/IspEngine/IspSections.h"
#include "hardware/RegisterField.h"

// A table of a processing block is reached through a window of two registers: a control word that selects an entry and
// a component, and after it a data port that advances with every access.
struct sIspTableDesc {
  std::uint8_t section;
  std::uint32_t window;   // offset of the control word within a bank
  std::uint16_t entries;  // 32-bit words in each component
  std::uint8_t components;
  bool result = false;  // the hardware fills it, and it is read back after a job

  constexpr std::uint32_t DataPort() const { return window + 4; }
  constexpr std::uint32_t Bytes() const { return 4u * entries * components; }
};

// The control word of a window.
namespace IspTableWindow {
inline constexpr RegisterField kIndex = FieldBits(0, 15);
inline constexpr RegisterField kIncrement = FieldBit(16);
inline constexpr RegisterField kComponent = FieldBits(24, 31);  // from 1; 0 writes all and reads the first
}  // namespace IspTableWindow

// Indexed by table number.
inline constexpr sIspTableDesc kIspTableMap[] = {
    {IspSection::Stats0FrontEnd, 0x1'C088, 257, 4},        // 0
    {IspSection::Stats0FrontEnd, 0x1'C0C8, 1156, 1},       // 1
    {IspSection::Stats0FrontEnd, 0x1'C3C8, 64, 1, true},   // 2
    {IspSection::Stats0FrontEnd, 0x1'C428, 257, 1},        // 3
    {IspSection::Stats0FrontEnd, 0x1'CBC8, 257, 3},        // 4
    {IspSection::Stats0BackEnd, 0x2'00B4, 257, 1},         // 5
    {IspSection::Stats0BackEnd, 0x2'025C, 4096, 1, true},  // 6
    {IspSection::Stats0BackEnd, 0x2'027C, 512, 1},         // 7
    {IspSection::Stats0BackEnd, 0x2'0574, 257, 1},         // 8
    {IspSection::Stats0BackEnd, 0x2'0740, 768, 1, true},   // 9
    {IspSection::Stats0BackEnd, 0x2'079C, 768, 1, true},   // 10
    {IspSection::Stats0BackEnd, 0x2'211C, 257, 1},         // 11
    {IspSection::Stats1FrontEnd, 0x2'8088, 257, 4},        // 12
    {IspSection::Stats1FrontEnd, 0x2'80C8, 1156, 1},       // 13
    {IspSection::Stats1FrontEnd, 0x2'83C8, 64, 1, true},   // 14
    {IspSection::Stats1FrontEnd, 0x2'8428, 257, 1},        // 15
    {IspSection::Stats1FrontEnd, 0x2'8BC8, 257, 3},        // 16
    {IspSection::Stats1BackEnd, 0x2'C0B4, 257, 1},         // 17
    {IspSection::Stats1BackEnd, 0x2'C25C, 4096, 1, true},  // 18
    {IspSection::Stats1BackEnd, 0x2'C27C, 512, 1},         // 19
    {IspSection::Stats1BackEnd, 0x2'C574, 257, 1},         // 20
    {IspSection::Stats1BackEnd, 0x2'C740, 768, 1, true},   // 21
    {IspSection::Stats1BackEnd, 0x2'C79C, 768, 1, true},   // 22
    {IspSection::Stats1BackEnd, 0x2'E11C, 257, 1},         // 23
    {IspSection::RawScale0, 0x3'0060, 257, 4},             // 24
    {IspSection::RawScale0, 0x3'00CC, 129, 1},             // 25
    {IspSection::RawScale0, 0x3'00D4, 65, 1},              // 26
    {IspSection::RawScale0, 0x3'00DC, 65, 1},              // 27
    {IspSection::RawScale0, 0x3'0120, 1156, 1},            // 28
    {IspSection::RawScale0, 0x3'042C, 33, 4},              // 29
    {IspSection::RawScale0, 0x3'0434, 33, 4},              // 30
    {IspSection::RawScale0, 0x3'043C, 33, 4},              // 31
    {IspSection::RawScale0, 0x3'0448, 33, 4},              // 32
    {IspSection::RawScale0, 0x3'0450, 33, 4},              // 33
    {IspSection::RawScale0, 0x3'0458, 33, 4},              // 34
    {IspSection::RawScale0, 0x3'0460, 33, 4},              // 35
    {IspSection::RawScale0, 0x3'0748, 1296, 1},            // 36
    {IspSection::RawScale0, 0x3'0754, 33, 4},              // 37
    {IspSection::RawScale0, 0x3'09B0, 65, 1},              // 38
    {IspSection::RawScale0, 0x3'0A84, 240, 1},             // 39
    {IspSection::RawScale1, 0x3'4060, 257, 4},             // 40
    {IspSection::RawScale1, 0x3'40CC, 129, 1},             // 41
    {IspSection::RawScale1, 0x3'40D4, 65, 1},              // 42
    {IspSection::RawScale1, 0x3'40DC, 65, 1},              // 43
    {IspSection::RawScale1, 0x3'4120, 1156, 1},            // 44
    {IspSection::RawScale1, 0x3'442C, 33, 4},              // 45
    {IspSection::RawScale1, 0x3'4434, 33, 4},              // 46
    {IspSection::RawScale1, 0x3'443C, 33, 4},              // 47
    {IspSection::RawScale1, 0x3'4448, 33, 4},              // 48
    {IspSection::RawScale1, 0x3'4450, 33, 4},              // 49
    {IspSection::RawScale1, 0x3'4458, 33, 4},              // 50
    {IspSection::RawScale1, 0x3'4460, 33, 4},              // 51
    {IspSection::RawScale1, 0x3'4748, 1296, 1},            // 52
    {IspSection::RawScale1, 0x3'4754, 33, 4},              // 53
    {IspSection::RawScale1, 0x3'49B0, 65, 1},              // 54
    {IspSection::RawScale1, 0x3'4A84, 240, 1},             // 55
    {IspSection::Bayer, 0x3'804C, 257, 1},                 // 56
    {IspSection::Bayer, 0x3'80E8, 33, 4},                  // 57
    {IspSection::Bayer, 0x3'8408, 33, 1},                  // 58
    {IspSection::Bayer, 0x3'8628, 65, 1},                  // 59
    {IspSection::Bayer, 0x3'8634, 129, 1},                 // 60
    {IspSection::Bayer, 0x3'863C, 129, 1},                 // 61
    {IspSection::Bayer, 0x3'8644, 289, 1},                 // 62
    {IspSection::Bayer, 0x3'864C, 289, 1},                 // 63
    {IspSection::Bayer, 0x3'8654, 289, 1},                 // 64
    {IspSection::Bayer, 0x3'865C, 325, 1},                 // 65
    {IspSection::Bayer, 0x3'8678, 1089, 1},                // 66
    {IspSection::Bayer, 0x3'86B8, 257, 4},                 // 67
    {IspSection::Rsm, 0x3'C134, 257, 1},                   // 68
    {IspSection::Rsm, 0x3'C1EC, 257, 3},                   // 69
    {IspSection::Rsm, 0x3'CCA0, 129, 1},                   // 70
    {IspSection::Rsm, 0x3'CCAC, 129, 1},                   // 71
    {IspSection::Rsm, 0x3'CCB8, 129, 1},                   // 72
    {IspSection::Rsm, 0x3'CCC4, 32, 1},                    // 73
    {IspSection::Rsm, 0x3'CD14, 65, 1},                    // 74
    {IspSection::Rsm, 0x3'CD38, 257, 1},                   // 75
    {IspSection::Rsm, 0x3'CD60, 35, 1},                    // 76
    {IspSection::Noise, 0x4'00D4, 257, 3},                 // 77
    {IspSection::Noise, 0x4'0180, 1089, 1},                // 78
    {IspSection::Noise, 0x4'024C, 325, 1},                 // 79
    {IspSection::Noise, 0x4'0260, 33, 3},                  // 80
    {IspSection::Noise, 0x4'0268, 81, 2},                  // 81
    {IspSection::Noise, 0x4'0270, 33, 3},                  // 82
    {IspSection::Noise, 0x4'03D8, 2048, 1},                // 83
    {IspSection::Noise, 0x4'0438, 64, 1, true},            // 84
    {IspSection::Noise, 0x4'0440, 4096, 1, true},          // 85
    {IspSection::Noise, 0x4'046C, 33, 1},                  // 86
    {IspSection::Noise, 0x4'0478, 289, 1},                 // 87
    {IspSection::Noise, 0x4'0480, 289, 1},                 // 88
    {IspSection::Noise, 0x4'0488, 289, 1},                 // 89
    {IspSection::Noise, 0x4'04A0, 1089, 1},                // 90
    {IspSection::Noise, 0x4'05B8, 65, 1},                  // 91
    {IspSection::Noise, 0x4'068C, 257, 3},                 // 92
    {IspSection::MultiScaleAnalysis, 0x4'420C, 65, 1},     // 93
    {IspSection::MultiScaleAnalysis, 0x4'445C, 257, 1},    // 94
    {IspSection::MultiScaleAnalysis, 0x4'4484, 35, 1},     // 95
    {IspSection::MultiScaleSynthesis, 0x4'802C, 35, 1},    // 96
    {IspSection::Color, 0x5'005C, 257, 1},                 // 97
    {IspSection::Color, 0x5'00A0, 257, 1},                 // 98
    {IspSection::Color, 0x5'00E4, 65, 1},                  // 99
    {IspSection::Color, 0x5'00EC, 65, 1},                  // 100
    {IspSection::Color, 0x5'00F4, 81, 1},                  // 101
    {IspSection::Color, 0x5'0230, 1024, 1, true},          // 102
    {IspSection::Color, 0x5'0338, 4913, 3},                // 103
    {IspSection::Color, 0x5'0340, 65, 3},                  // 104
    {IspSection::Color, 0x5'03CC, 257, 3},                 // 105
    {IspSection::Color, 0x5'0404, 1024, 1, true},          // 106
    {IspSection::Color, 0x5'04C4, 1024, 1, true},          // 107
    {IspSection::Color, 0x5'05CC, 65, 1},                  // 108
    {IspSection::Color, 0x5'4040, 35, 1},                  // 109
    {IspSection::Color, 0x5'4068, 257, 1},                 // 110
    {IspSection::Color, 0x5'41A4, 129, 1},                 // 111
    {IspSection::Color, 0x5'41B0, 65, 1},                  // 112
    {IspSection::Color, 0x5'41BC, 65, 1},                  // 113
    {IspSection::Color, 0x5'41E8, 257, 1},                 // 114
    {IspSection::Color, 0x5'41F4, 289, 1},                 // 115
    {IspSection::Color, 0x5'41FC, 257, 1},                 // 116
    {IspSection::Color, 0x5'422C, 768, 1, true},           // 117
    {IspSection::VisionPipe0, 0x5'C060, 1156, 1},          // 118
    {IspSection::VisionPipe0, 0x5'C20C, 65, 1},            // 119
    {IspSection::VisionPipe1, 0x6'0060, 1156, 1},          // 120
    {IspSection::VisionPipe1, 0x6'020C, 65, 1},            // 121
    {IspSection::KeyDetection, 0x6'4024, 65, 1},           // 122
    {IspSection::KeyMatch, 0x7'401C, 8192, 1},             // 123
    {IspSection::KeyDescriptor, 0x7'8500, 2048, 1},        // 124
    {IspSection::KeyPatch, 0x7'8540, 2048, 1},             // 125
    {IspSection::KeyPatch, 0x7'8580, 2048, 1},             // 126
    {IspSection::KeyMatch, 0x7'85B8, 2048, 1},             // 127
};
inline constexpr std::uint32_t kIspTables = 128;
static_assert(std::size(kIspTableMap) == kIspTables);
