#pragma once

#include <array>
#include <cstdint>

#include "camfirm/IspEngine/IspSections.h"

// The ISP's memory ports. Every register block of a port has a number, and so have the compression and companding
// blocks that follow some of them. Ports that the firmware does not use have no name.
enum _eISPHWTq11DMAId : std::uint32_t {
  kDmaSif0Thumbnail = 0,
  kDmaSif0Output = 1,
  kDmaSideBand0 = 4,
  kDmaSif1Thumbnail = 5,
  kDmaSif1Output = 6,
  kDmaSideBand1 = 9,
  kDmaSif2Thumbnail = 10,
  kDmaSif2Output = 11,
  kDmaSideBand2 = 14,
  kDmaSif3Thumbnail = 15,
  kDmaSif3Output = 16,
  kDmaSideBand3 = 19,
  kDmaRawInput0 = 20,
  kDmaRawInput1 = 22,
  kDmaRawInput2 = 24,
  kDmaRawInput3 = 25,
  kDmaBayerInput0 = 26,
  kDmaBayerInput1 = 27,
  kDmaRscl0StaticDefects = 29,
  kDmaRscl0Defects = 30,
  kDmaRscl0Afe = 31,
  kDmaRscl0Fpc = 32,
  kDmaRscl0Output = 33,
  kDmaRscl1StaticDefects = 37,
  kDmaRscl1Defects = 38,
  kDmaRscl1Afe = 39,
  kDmaRscl1Fpc = 40,
  kDmaRscl1Output = 41,
  kDmaStats0Defects = 44,
  kDmaStats0Sums = 49,
  kDmaStats0Tiles = 50,
  kDmaStats0FocusTiles = 51,
  kDmaStats0Thumbnail = 52,
  kDmaStats0LocalHistogram = 53,
  kDmaStats0Output = 54,
  kDmaStats0StaticDefects = 55,
  kDmaStats0Shading = 56,
  kDmaStats1Defects = 59,
  kDmaStats1Sums = 64,
  kDmaStats1Tiles = 65,
  kDmaStats1FocusTiles = 66,
  kDmaStats1Thumbnail = 67,
  kDmaStats1LocalHistogram = 68,
  kDmaStats1Output = 69,
  kDmaStats1StaticDefects = 70,
  kDmaStats1Shading = 71,
  kDmaBayerShading = 74,
  kDmaBayerHighlights = 75,
  kDmaBayerOutput = 77,
  kDmaRsmInput = 79,
  kDmaRsmOutput = 83,
  kDmaNoiseInput = 87,
  kDmaCtfLumaIn = 88,
  kDmaCtfChromaIn = 90,
  kDmaCtfLumaOut = 92,
  kDmaCtfChromaOut = 94,
  kDmaMsLevel0In = 99,
  kDmaMsLevel1In = 102,
  kDmaMsLevel2In = 106,
  kDmaMsLevel3In = 109,
  kDmaMsLevel4In = 112,
  kDmaMsLevel0Out = 115,
  kDmaMsLevel1Out = 118,
  kDmaMsLevel2Out = 122,
  kDmaMsLevel3Out = 125,
  kDmaMsLevel4Out = 128,
  kDmaClrToneMapping = 133,
  kDmaClrRsmInput = 134,
  kDmaClrHppGrid = 138,
  kDmaClrThumbnail = 139,
  kDmaClrLocalHistogram = 140,
  kDmaClrLumaCompressed = 141,
  kDmaClrChromaCompressed = 143,
  kDmaClrLuma = 145,
  kDmaClrChroma = 146,
  kDmaBesLumaInCompressed = 147,
  kDmaBesChromaInCompressed = 149,
  kDmaBesLumaIn = 151,
  kDmaBesChromaIn = 152,
  kDmaBesWarpMesh = 153,
  kDmaBesLumaCompressed = 154,
  kDmaBesChromaCompressed = 156,
  kDmaBesLuma = 158,
  kDmaBesChroma = 159,
  kDmaPyramidLumaIn = 160,
  kDmaPyramidChromaIn = 161,
  kDmaAuxLumaCompressed = 162,
  kDmaAuxChromaCompressed = 164,
  kDmaAuxLuma = 166,
  kDmaAuxChroma = 167,
  kDmaPyramidLuma1 = 168,
  kDmaPyramidChroma1 = 169,
  kDmaPyramidLuma2 = 170,
  kDmaPyramidChroma2 = 171,
  kDmaPyramidLuma3 = 172,
  kDmaPyramidChroma3 = 173,
  kDmaPyramidLuma4 = 174,
  kDmaPyramidChroma4 = 175,
  kDmaVision0Input = 176,
  kDmaVision0Output = 178,
  kDmaVision1Input = 179,
  kDmaVision1Output = 181,
  kDmaKeyInput = 182,
  kDmaKeyPoints = 183,
  kDmaKeyResized = 184,
  kDmaKeyExtra0 = 185,
  kDmaKeyExtra1 = 186,
  kDmaKeyExtra2 = 187,
  kDmaCv0Input = 195,
  kDmaCv0Second = 196,
  kDmaCv0Output = 197,
  kDmaCv1Input = 198,
  kDmaCv1Second = 199,
  kDmaCv1Output = 200,
  kDmaHueMapSecondPlane = 203,
  kDmaHueMapInput = 204,
  kDmaHueMapExtra0 = 205,
  kDmaHueMapExtra1 = 206,
  kDmaHueMapOutput = 207,
};

// The layout of a register block.
enum class eDmaKind : std::uint8_t {
  Read,        // an image
  LinearRead,  // a run of bytes
  WideRead,    // an image with a register for each coordinate
  Write,
  LinearWrite,
  WideWrite,
  Compression,  // belongs to the port before it
  Companding,   // likewise
};

struct sIspDmaDesc {
  std::uint8_t section;
  std::uint32_t offset;  // of the register block within a bank
  std::uint8_t bytes;
  eDmaKind kind;

  constexpr bool IsPort() const { return kind != eDmaKind::Compression && kind != eDmaKind::Companding; }
};

// Indexed by _eISPHWTq11DMAId.
inline constexpr sIspDmaDesc kIspDmaMap[] = {
    {IspSection::SensorInterface0, 0x7'85F8, 52, eDmaKind::Write},          // 0
    {IspSection::SensorInterface0, 0x7'862C, 52, eDmaKind::Write},          // 1
    {IspSection::SensorInterface0, 0x7'8660, 36, eDmaKind::Compression},    // 2
    {IspSection::SensorInterface0, 0x7'8684, 52, eDmaKind::Write},          // 3
    {IspSection::SensorOutput0, 0x7'86B8, 28, eDmaKind::LinearWrite},       // 4
    {IspSection::SensorInterface1, 0x7'86D4, 52, eDmaKind::Write},          // 5
    {IspSection::SensorInterface1, 0x7'8708, 52, eDmaKind::Write},          // 6
    {IspSection::SensorInterface1, 0x7'873C, 36, eDmaKind::Compression},    // 7
    {IspSection::SensorInterface1, 0x7'8760, 52, eDmaKind::Write},          // 8
    {IspSection::SensorOutput1, 0x7'8794, 28, eDmaKind::LinearWrite},       // 9
    {IspSection::SensorInterface2, 0x7'87B0, 52, eDmaKind::Write},          // 10
    {IspSection::SensorInterface2, 0x7'87E4, 52, eDmaKind::Write},          // 11
    {IspSection::SensorInterface2, 0x7'8818, 36, eDmaKind::Compression},    // 12
    {IspSection::SensorInterface2, 0x7'883C, 52, eDmaKind::Write},          // 13
    {IspSection::SensorOutput2, 0x7'8870, 28, eDmaKind::LinearWrite},       // 14
    {IspSection::SensorInterface3, 0x7'888C, 52, eDmaKind::Write},          // 15
    {IspSection::SensorInterface3, 0x7'88C0, 52, eDmaKind::Write},          // 16
    {IspSection::SensorInterface3, 0x7'88F4, 36, eDmaKind::Compression},    // 17
    {IspSection::SensorInterface3, 0x7'8918, 52, eDmaKind::Write},          // 18
    {IspSection::SensorOutput3, 0x7'894C, 28, eDmaKind::LinearWrite},       // 19
    {IspSection::RawInput0, 0x7'80E8, 36, eDmaKind::Read},                  // 20
    {IspSection::RawInput0, 0x7'810C, 36, eDmaKind::Compression},           // 21
    {IspSection::RawInput1, 0x7'8130, 36, eDmaKind::Read},                  // 22
    {IspSection::RawInput1, 0x7'8154, 36, eDmaKind::Compression},           // 23
    {IspSection::RawInput2, 0x7'8178, 36, eDmaKind::Read},                  // 24
    {IspSection::RawInput3, 0x7'819C, 36, eDmaKind::Read},                  // 25
    {IspSection::BayerInput0, 0x7'8000, 36, eDmaKind::Read},                // 26
    {IspSection::BayerInput1, 0x7'8024, 36, eDmaKind::Read},                // 27
    {IspSection::RawScale0, 0x7'8360, 36, eDmaKind::Read},                  // 28
    {IspSection::RawScale0, 0x7'8384, 28, eDmaKind::LinearRead},            // 29
    {IspSection::RawScale0, 0x7'8E28, 28, eDmaKind::LinearWrite},           // 30
    {IspSection::RawScale0, 0x7'8E44, 28, eDmaKind::LinearWrite},           // 31
    {IspSection::RawScale0, 0x7'8E60, 28, eDmaKind::LinearWrite},           // 32
    {IspSection::RawScale0, 0x7'8E7C, 52, eDmaKind::Write},                 // 33
    {IspSection::RawScale0, 0x7'8EB0, 52, eDmaKind::Write},                 // 34
    {IspSection::RawScale0, 0x7'8EE4, 52, eDmaKind::Write},                 // 35
    {IspSection::RawScale1, 0x7'83A0, 36, eDmaKind::Read},                  // 36
    {IspSection::RawScale1, 0x7'83C4, 28, eDmaKind::LinearRead},            // 37
    {IspSection::RawScale1, 0x7'8F18, 28, eDmaKind::LinearWrite},           // 38
    {IspSection::RawScale1, 0x7'8F34, 28, eDmaKind::LinearWrite},           // 39
    {IspSection::RawScale1, 0x7'8F50, 28, eDmaKind::LinearWrite},           // 40
    {IspSection::RawScale1, 0x7'8F6C, 52, eDmaKind::Write},                 // 41
    {IspSection::RawScale1, 0x7'8FA0, 52, eDmaKind::Write},                 // 42
    {IspSection::RawScale1, 0x7'8FD4, 52, eDmaKind::Write},                 // 43
    {IspSection::Stats0FrontEnd, 0x7'8968, 28, eDmaKind::LinearWrite},      // 44
    {IspSection::Stats0FrontEnd, 0x7'8984, 52, eDmaKind::Write},            // 45
    {IspSection::Stats0FrontEnd, 0x7'89B8, 52, eDmaKind::Write},            // 46
    {IspSection::Stats0FrontEnd, 0x7'89EC, 52, eDmaKind::Write},            // 47
    {IspSection::Stats0FrontEnd, 0x7'8A20, 52, eDmaKind::Write},            // 48
    {IspSection::Stats0BackEnd, 0x7'8A54, 28, eDmaKind::LinearWrite},       // 49
    {IspSection::Stats0BackEnd, 0x7'8A70, 28, eDmaKind::LinearWrite},       // 50
    {IspSection::Stats0BackEnd, 0x7'8A8C, 28, eDmaKind::LinearWrite},       // 51
    {IspSection::Stats0BackEnd, 0x7'8AA8, 28, eDmaKind::LinearWrite},       // 52
    {IspSection::Stats0BackEnd, 0x7'8AC4, 28, eDmaKind::LinearWrite},       // 53
    {IspSection::Stats0BackEnd, 0x7'8AE0, 52, eDmaKind::Write},             // 54
    {IspSection::Stats0FrontEnd, 0x7'81C0, 28, eDmaKind::LinearRead},       // 55
    {IspSection::Stats0FrontEnd, 0x7'81DC, 36, eDmaKind::Read},             // 56
    {IspSection::Stats0FrontEnd, 0x7'8200, 28, eDmaKind::LinearRead},       // 57
    {IspSection::Stats0BackEnd, 0x7'821C, 36, eDmaKind::Read},              // 58
    {IspSection::Stats1FrontEnd, 0x7'8BC8, 28, eDmaKind::LinearWrite},      // 59
    {IspSection::Stats1FrontEnd, 0x7'8BE4, 52, eDmaKind::Write},            // 60
    {IspSection::Stats1FrontEnd, 0x7'8C18, 52, eDmaKind::Write},            // 61
    {IspSection::Stats1FrontEnd, 0x7'8C4C, 52, eDmaKind::Write},            // 62
    {IspSection::Stats1FrontEnd, 0x7'8C80, 52, eDmaKind::Write},            // 63
    {IspSection::Stats1BackEnd, 0x7'8CB4, 28, eDmaKind::LinearWrite},       // 64
    {IspSection::Stats1BackEnd, 0x7'8CD0, 28, eDmaKind::LinearWrite},       // 65
    {IspSection::Stats1BackEnd, 0x7'8CEC, 28, eDmaKind::LinearWrite},       // 66
    {IspSection::Stats1BackEnd, 0x7'8D08, 28, eDmaKind::LinearWrite},       // 67
    {IspSection::Stats1BackEnd, 0x7'8D24, 28, eDmaKind::LinearWrite},       // 68
    {IspSection::Stats1BackEnd, 0x7'8D40, 52, eDmaKind::Write},             // 69
    {IspSection::Stats1FrontEnd, 0x7'8290, 28, eDmaKind::LinearRead},       // 70
    {IspSection::Stats1FrontEnd, 0x7'82AC, 36, eDmaKind::Read},             // 71
    {IspSection::Stats1FrontEnd, 0x7'82D0, 28, eDmaKind::LinearRead},       // 72
    {IspSection::Stats1BackEnd, 0x7'82EC, 36, eDmaKind::Read},              // 73
    {IspSection::Bayer, 0x7'83E0, 36, eDmaKind::Read},                      // 74
    {IspSection::Bayer, 0x7'8404, 36, eDmaKind::Read},                      // 75
    {IspSection::Bayer, 0x7'9008, 28, eDmaKind::LinearWrite},               // 76
    {IspSection::Bayer, 0x7'9024, 52, eDmaKind::Write},                     // 77
    {IspSection::Bayer, 0x7'9058, 52, eDmaKind::Write},                     // 78
    {IspSection::Rsm, 0x7'C000, 36, eDmaKind::Read},                        // 79
    {IspSection::Rsm, 0x7'C024, 36, eDmaKind::Read},                        // 80
    {IspSection::Rsm, 0x7'C048, 36, eDmaKind::Read},                        // 81
    {IspSection::Rsm, 0x7'C470, 52, eDmaKind::Write},                       // 82
    {IspSection::Rsm, 0x7'C4A4, 28, eDmaKind::LinearWrite},                 // 83
    {IspSection::Rsm, 0x7'C4C0, 8, eDmaKind::Companding},                   // 84
    {IspSection::Rsm, 0x7'C4C8, 12, eDmaKind::Companding},                  // 85
    {IspSection::Rsm, 0x7'C4D4, 20, eDmaKind::Companding},                  // 86
    {IspSection::Noise, 0x7'C06C, 36, eDmaKind::Read},                      // 87
    {IspSection::Noise, 0x7'C090, 36, eDmaKind::Read},                      // 88
    {IspSection::Noise, 0x7'C0B4, 36, eDmaKind::Compression},               // 89
    {IspSection::Noise, 0x7'C0D8, 36, eDmaKind::Read},                      // 90
    {IspSection::Noise, 0x7'C0FC, 36, eDmaKind::Compression},               // 91
    {IspSection::Noise, 0x7'C4E8, 52, eDmaKind::Write},                     // 92
    {IspSection::Noise, 0x7'C51C, 36, eDmaKind::Compression},               // 93
    {IspSection::Noise, 0x7'C540, 52, eDmaKind::Write},                     // 94
    {IspSection::Noise, 0x7'C574, 36, eDmaKind::Compression},               // 95
    {IspSection::Noise, 0x7'C598, 52, eDmaKind::Write},                     // 96
    {IspSection::Noise, 0x7'C5CC, 28, eDmaKind::LinearWrite},               // 97
    {IspSection::MultiScaleAnalysis, 0x7'C134, 36, eDmaKind::Read},         // 98
    {IspSection::MultiScaleSynthesis, 0x7'C158, 28, eDmaKind::LinearRead},  // 99
    {IspSection::MultiScaleSynthesis, 0x7'C174, 12, eDmaKind::Companding},  // 100
    {IspSection::MultiScaleSynthesis, 0x7'C180, 20, eDmaKind::Companding},  // 101
    {IspSection::MultiScaleSynthesis, 0x7'C194, 28, eDmaKind::LinearRead},  // 102
    {IspSection::MultiScaleSynthesis, 0x7'C1B0, 4, eDmaKind::Companding},   // 103
    {IspSection::MultiScaleSynthesis, 0x7'C1B4, 12, eDmaKind::Companding},  // 104
    {IspSection::MultiScaleSynthesis, 0x7'C1C0, 20, eDmaKind::Companding},  // 105
    {IspSection::MultiScaleSynthesis, 0x7'C1D4, 28, eDmaKind::LinearRead},  // 106
    {IspSection::MultiScaleSynthesis, 0x7'C1F0, 12, eDmaKind::Companding},  // 107
    {IspSection::MultiScaleSynthesis, 0x7'C1FC, 20, eDmaKind::Companding},  // 108
    {IspSection::MultiScaleSynthesis, 0x7'C210, 28, eDmaKind::LinearRead},  // 109
    {IspSection::MultiScaleSynthesis, 0x7'C22C, 12, eDmaKind::Companding},  // 110
    {IspSection::MultiScaleSynthesis, 0x7'C238, 20, eDmaKind::Companding},  // 111
    {IspSection::MultiScaleSynthesis, 0x7'C24C, 28, eDmaKind::LinearRead},  // 112
    {IspSection::MultiScaleSynthesis, 0x7'C268, 12, eDmaKind::Companding},  // 113
    {IspSection::MultiScaleSynthesis, 0x7'C274, 20, eDmaKind::Companding},  // 114
    {IspSection::MultiScaleAnalysis, 0x7'C5E8, 28, eDmaKind::LinearWrite},  // 115
    {IspSection::MultiScaleAnalysis, 0x7'C604, 12, eDmaKind::Companding},   // 116
    {IspSection::MultiScaleAnalysis, 0x7'C610, 20, eDmaKind::Companding},   // 117
    {IspSection::MultiScaleAnalysis, 0x7'C624, 28, eDmaKind::LinearWrite},  // 118
    {IspSection::MultiScaleAnalysis, 0x7'C640, 8, eDmaKind::Companding},    // 119
    {IspSection::MultiScaleAnalysis, 0x7'C648, 12, eDmaKind::Companding},   // 120
    {IspSection::MultiScaleAnalysis, 0x7'C654, 20, eDmaKind::Companding},   // 121
    {IspSection::MultiScaleAnalysis, 0x7'C668, 28, eDmaKind::LinearWrite},  // 122
    {IspSection::MultiScaleAnalysis, 0x7'C684, 12, eDmaKind::Companding},   // 123
    {IspSection::MultiScaleAnalysis, 0x7'C690, 20, eDmaKind::Companding},   // 124
    {IspSection::MultiScaleAnalysis, 0x7'C6A4, 28, eDmaKind::LinearWrite},  // 125
    {IspSection::MultiScaleAnalysis, 0x7'C6C0, 12, eDmaKind::Companding},   // 126
    {IspSection::MultiScaleAnalysis, 0x7'C6CC, 20, eDmaKind::Companding},   // 127
    {IspSection::MultiScaleAnalysis, 0x7'C6E0, 28, eDmaKind::LinearWrite},  // 128
    {IspSection::MultiScaleAnalysis, 0x7'C6FC, 12, eDmaKind::Companding},   // 129
    {IspSection::MultiScaleAnalysis, 0x7'C708, 20, eDmaKind::Companding},   // 130
    {IspSection::MultiScaleSynthesis, 0x7'C71C, 52, eDmaKind::Write},       // 131
    {IspSection::Color, 0x7'C37C, 36, eDmaKind::Read},                      // 132
    {IspSection::Color, 0x7'C3A0, 36, eDmaKind::Read},                      // 133
    {IspSection::Color, 0x7'C3C4, 28, eDmaKind::LinearRead},                // 134
    {IspSection::Color, 0x7'C3E0, 4, eDmaKind::Companding},                 // 135
    {IspSection::Color, 0x7'C3E4, 12, eDmaKind::Companding},                // 136
    {IspSection::Color, 0x7'C3F0, 20, eDmaKind::Companding},                // 137
    {IspSection::Color, 0x7'C404, 36, eDmaKind::Read},                      // 138
    {IspSection::Color, 0x7'C868, 28, eDmaKind::LinearWrite},               // 139
    {IspSection::Color, 0x7'C884, 28, eDmaKind::LinearWrite},               // 140
    {IspSection::Color, 0x7'C8C0, 52, eDmaKind::Write},                     // 141
    {IspSection::Color, 0x7'C8F4, 36, eDmaKind::Compression},               // 142
    {IspSection::Color, 0x7'C918, 52, eDmaKind::Write},                     // 143
    {IspSection::Color, 0x7'C94C, 36, eDmaKind::Compression},               // 144
    {IspSection::Color, 0x7'C970, 52, eDmaKind::Write},                     // 145
    {IspSection::Color, 0x7'C9A4, 52, eDmaKind::Write},                     // 146
    {IspSection::Bes, 0x7'C288, 36, eDmaKind::Read},                        // 147
    {IspSection::Bes, 0x7'C2AC, 36, eDmaKind::Compression},                 // 148
    {IspSection::Bes, 0x7'C2D0, 36, eDmaKind::Read},                        // 149
    {IspSection::Bes, 0x7'C2F4, 36, eDmaKind::Compression},                 // 150
    {IspSection::Bes, 0x7'C318, 36, eDmaKind::Read},                        // 151
    {IspSection::Bes, 0x7'C33C, 36, eDmaKind::Read},                        // 152
    {IspSection::Bes, 0x7'C360, 28, eDmaKind::LinearRead},                  // 153
    {IspSection::Bes, 0x7'C750, 52, eDmaKind::Write},                       // 154
    {IspSection::Bes, 0x7'C784, 36, eDmaKind::Compression},                 // 155
    {IspSection::Bes, 0x7'C7A8, 52, eDmaKind::Write},                       // 156
    {IspSection::Bes, 0x7'C7DC, 36, eDmaKind::Compression},                 // 157
    {IspSection::Bes, 0x7'C800, 52, eDmaKind::Write},                       // 158
    {IspSection::Bes, 0x7'C834, 52, eDmaKind::Write},                       // 159
    {IspSection::PyramidInput, 0x7'C428, 36, eDmaKind::Read},               // 160
    {IspSection::PyramidInput, 0x7'C44C, 36, eDmaKind::Read},               // 161
    {IspSection::AuxScaler, 0x7'C9D8, 52, eDmaKind::Write},                 // 162
    {IspSection::AuxScaler, 0x7'CA0C, 36, eDmaKind::Compression},           // 163
    {IspSection::AuxScaler, 0x7'CA30, 52, eDmaKind::Write},                 // 164
    {IspSection::AuxScaler, 0x7'CA64, 36, eDmaKind::Compression},           // 165
    {IspSection::AuxScaler, 0x7'CA88, 52, eDmaKind::Write},                 // 166
    {IspSection::AuxScaler, 0x7'CABC, 52, eDmaKind::Write},                 // 167
    {IspSection::AuxScaler, 0x7'CAF0, 52, eDmaKind::Write},                 // 168
    {IspSection::AuxScaler, 0x7'CB24, 52, eDmaKind::Write},                 // 169
    {IspSection::AuxScaler, 0x7'CB58, 52, eDmaKind::Write},                 // 170
    {IspSection::AuxScaler, 0x7'CB8C, 52, eDmaKind::Write},                 // 171
    {IspSection::AuxScaler, 0x7'CBC0, 52, eDmaKind::Write},                 // 172
    {IspSection::AuxScaler, 0x7'CBF4, 52, eDmaKind::Write},                 // 173
    {IspSection::AuxScaler, 0x7'CC28, 52, eDmaKind::Write},                 // 174
    {IspSection::AuxScaler, 0x7'CC5C, 52, eDmaKind::Write},                 // 175
    {IspSection::VisionPipe0, 0x7'8428, 36, eDmaKind::Read},                // 176
    {IspSection::VisionPipe0, 0x7'844C, 28, eDmaKind::LinearRead},          // 177
    {IspSection::VisionPipe0, 0x7'908C, 52, eDmaKind::Write},               // 178
    {IspSection::VisionPipe1, 0x7'8468, 36, eDmaKind::Read},                // 179
    {IspSection::VisionPipe1, 0x7'848C, 28, eDmaKind::LinearRead},          // 180
    {IspSection::VisionPipe1, 0x7'90C0, 52, eDmaKind::Write},               // 181
    {IspSection::KeyDetection, 0x7'84A8, 36, eDmaKind::Read},               // 182
    {IspSection::KeyDetection, 0x7'90F4, 28, eDmaKind::LinearWrite},        // 183
    {IspSection::KeyDetection, 0x7'9110, 52, eDmaKind::Write},              // 184
    {IspSection::KeyDetection, 0x7'9144, 52, eDmaKind::Write},              // 185
    {IspSection::KeyDetection, 0x7'9178, 52, eDmaKind::Write},              // 186
    {IspSection::KeyDetection, 0x7'91AC, 52, eDmaKind::Write},              // 187
    {IspSection::KeyDescriptor, 0x7'84CC, 44, eDmaKind::WideRead},          // 188
    {IspSection::KeyDescriptor, 0x7'91E0, 68, eDmaKind::WideWrite},         // 189
    {IspSection::KeyDescriptor, 0x7'9224, 68, eDmaKind::WideWrite},         // 190
    {IspSection::KeyPatch, 0x7'850C, 44, eDmaKind::WideRead},               // 191
    {IspSection::KeyPatch, 0x7'854C, 44, eDmaKind::WideRead},               // 192
    {IspSection::KeyPatch, 0x7'9268, 68, eDmaKind::WideWrite},              // 193
    {IspSection::KeyPatch, 0x7'92AC, 28, eDmaKind::LinearWrite},            // 194
    {IspSection::CvPipe0, 0x7'8240, 36, eDmaKind::Read},                    // 195
    {IspSection::CvPipe0, 0x7'8264, 44, eDmaKind::WideRead},                // 196
    {IspSection::CvPipe0, 0x7'8B14, 52, eDmaKind::Write},                   // 197
    {IspSection::CvPipe1, 0x7'8310, 36, eDmaKind::Read},                    // 198
    {IspSection::CvPipe1, 0x7'8334, 44, eDmaKind::WideRead},                // 199
    {IspSection::CvPipe1, 0x7'8D74, 52, eDmaKind::Write},                   // 200
    {IspSection::KeyMatch, 0x7'858C, 36, eDmaKind::Read},                   // 201
    {IspSection::KeyMatch, 0x7'92C8, 68, eDmaKind::WideWrite},              // 202
    {IspSection::HueMap, 0x7'8048, 44, eDmaKind::WideRead},                 // 203
    {IspSection::HueMap, 0x7'8074, 44, eDmaKind::WideRead},                 // 204
    {IspSection::HueMap, 0x7'80A0, 36, eDmaKind::Read},                     // 205
    {IspSection::HueMap, 0x7'80C4, 36, eDmaKind::Read},                     // 206
    {IspSection::HueMap, 0x7'85C4, 52, eDmaKind::Write},                    // 207
};
inline constexpr std::uint32_t kIspDmas = 208;
static_assert(std::size(kIspDmaMap) == kIspDmas);

constexpr std::uint32_t DmaBlockOffset(_eISPHWTq11DMAId id) { return kIspDmaMap[id].offset; }
