/*
 * Looks up the name and the pixel size of a DMA format in one table, which both static functions
 * reach through Describe.
 */
#include "camfirm/drivers/FE/CDMADrv.h"

namespace {

struct Format {
  eDMAPixelFormat format;
  const char* name;
  // Average over all planes. For 8-bit 4:2:0, a luma byte plus a 16-bit chroma pair shared by four
  // pixels gives 8 + 16 / 4 = 12.
  std::uint32_t bitsPerPixel;
};

constexpr Format kFormats[] = {
    {DMA_RAW8, "RAW8", 8},
    {DMA_RAW10, "RAW10", 10},
    {DMA_RAW12, "RAW12", 12},
    {DMA_RAW14, "RAW14", 14},
    {DMA_RAW16, "RAW16", 16},
    {DMA_ARGB565, "ARGB565", 16},
    {DMA_ARGB8888, "ARGB8888", 32},
    {DMA_ARGB16, "ARGB16", 64},
    {DMA_YCC4228_1PLANE, "YCC4228_1Plane", 16},
    {DMA_YCC42210_1PLANE, "YCC42210_1Plane", 32},
    {DMA_YCC4228_2PLANE, "YCC4228_2Plane", 16},
    {DMA_YCC42210_2PLANE, "YCC42210_2Plane", 32},
    {DMA_YCC4208_2PLANE, "YCC4208_2Plane", 12},
    {DMA_YCC42010_2PLANE, "YCC42010_2Plane", 24},
    {DMA_STATS_RGB, "Stats_RGB", 32},
    {DMA_STATS_SRGB_LINEAR, "Stats_sRGBlinear", 32},
    {DMA_STATS_SRGB, "Stats_sRGB", 32},
    {DMA_STATS_YCC, "Stats_YCC", 32},
    {DMA_STATS_CAM_YCC, "Stats_camYCC", 32},
    {DMA_STATS_AF_BAYER_Y_F0, "Stats_AFBayerYF0", 8},
    {DMA_STATS_AF_BAYER_Y_F1, "Stats_AFBayerYF1", 8},
    {DMA_STATS_AF_CAM_Y_F0, "Stats_AFCamYF0", 8},
    {DMA_STATS_AF_CAM_Y_F1, "Stats_AFCamYF1", 8},
};

// A format without a row yields a usable name and 0 bits, so callers need no null check but must
// not divide by the size.
Format Describe(eDMAPixelFormat format) {
  for (const Format& known : kFormats)
    if (known.format == format) return known;
  return {format, "UNKNOWN", 0};
}

}  // namespace

const char* CDMADrv::GetDMAPixelFormatString(eDMAPixelFormat format) { return Describe(format).name; }

std::uint32_t CDMADrv::GetBitsPerPixel(eDMAPixelFormat format) { return Describe(format).bitsPerPixel; }
