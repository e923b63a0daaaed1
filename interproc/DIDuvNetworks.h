#pragma once

#include <cstdint>

// The contract between the DIDuv networks and their post-processing. The coprocessor's own networks are not at hand, so
// the quantisation steps are stand-ins. Inputs are rows of A, R, G and B bytes, each padded to 64 bytes.
namespace DIDuvNetworks {

inline constexpr std::uint32_t kInputPixelBytes = 4;
inline constexpr std::uint32_t kRowAlignment = 64;  // of inputs and outputs
constexpr std::uint32_t RowBytes(std::uint32_t bytes) {
  return (bytes + kRowAlignment - 1) / kRowAlignment * kRowAlignment;
}

// The detector. Each map scores one or two square anchor boxes for each of its cells, in signed bytes. The first maps
// have an output of their own for each of the two classes.
namespace Detector {

inline constexpr std::uint32_t kInputWidth = 597;
inline constexpr std::uint32_t kInputHeight = 448;
inline constexpr std::uint32_t kSplitMaps = 2;
inline constexpr std::uint32_t kNegativeChannels = 4;  // of each anchor of a split map
inline constexpr float kLogitStep = 1 / 8.0f;
inline constexpr float kLocationStep = 1 / 64.0f;

// In pixels of the input.
struct Map {
  std::uint32_t width, height;  // cells
  float x, y;                   // the centre of the first cell
  float stride;
  std::uint32_t anchors;
  float anchorSize[2];
};
inline constexpr Map kMaps[] = {
    {73, 55, 7.5f, 7.5f, 8, 2, {17.92f, 26.88f}},     {35, 26, 27.5f, 27.5f, 16, 2, {40.32f, 60.106f}},
    {18, 13, 27.5f, 43.5f, 32, 2, {89.6f, 126.71f}},  {9, 7, 59.5f, 43.5f, 64, 2, {179.2f, 219.47f}},
    {7, 5, 123.5f, 107.5f, 64, 2, {268.8f, 329.21f}}, {5, 3, 187.5f, 171.5f, 64, 1, {403.2f, 0}}};
inline constexpr std::uint32_t kMapCount = sizeof kMaps / sizeof *kMaps;

// The outputs of a map. The positive class comes first where the two are split, else last in each anchor's pair.
enum eOutput : std::uint32_t { kClasses = 0, kLocations = 8, kRolls = 14, kYaws = 20, kOutputs = 26 };
constexpr std::uint32_t ClassOutput(std::uint32_t map) { return map < kSplitMaps ? 2 * map : map + kSplitMaps; }

struct Tensor {
  std::uint32_t bytes, offset;
};
inline constexpr Tensor kTensors[kOutputs] = {
    {14080, 0x30000}, {56320, 0x20000}, {3328, 0x88000},   {13312, 0x84000}, {3328, 0xa4000},  {1792, 0xb8000},
    {1280, 0},        {384, 0x10000},   {56320, 0x34000},  {13312, 0x8c000}, {6656, 0xa8000},  {3584, 0xbc000},
    {2560, 0x4000},   {768, 0x14000},   {168960, 0x44000}, {39936, 0x90000}, {19968, 0xac000}, {10752, 0xc0000},
    {7680, 0x8000},   {2304, 0x18000},  {70400, 0x70000},  {16640, 0x9c000}, {8320, 0xb4000},  {4480, 0xc4000},
    {3200, 0xc000},   {960, 0x1c000}};

}  // namespace Detector

// The tracker's first network makes a kernel of each face's exemplar, a square crop. With it, the second one gives a
// square map of half-precision scores for each search crop. The middle cell stands for a face in the middle of the
// crop.
namespace Tracker {

inline constexpr std::uint32_t kExemplarSize = 64;
inline constexpr std::uint32_t kKernelBytes = 7 * 7 * 128;
inline constexpr std::uint32_t kCropSize = 128;
inline constexpr std::uint32_t kMapSize = 23;
inline constexpr std::uint32_t kCellPixels = 4;

}  // namespace Tracker

}  // namespace DIDuvNetworks
