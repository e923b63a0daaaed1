#pragma once

#include <cstdint>

enum eFEPixelFormat : std::uint32_t { FE_RAW8 = 0, FE_RAW10 = 1, FE_RAW12 = 2, FE_RAW14 = 3, FE_RAW16 = 15 };
enum eFEPixelPackType : std::uint32_t { FE_PACKED = 0, FE_UNPACKED = 1 };
enum eFEFirstPixelType : std::uint32_t {};
enum eColorChannel : std::uint32_t { COLOR_GR = 0, COLOR_R = 1, COLOR_B = 2, COLOR_GB = 3 };
enum eCIspOutputFormats : std::uint32_t {};

enum eDMAPixelFormat : std::uint32_t {
  DMA_RAW8 = 0,
  DMA_RAW10 = 1,
  DMA_RAW12 = 2,
  DMA_RAW14 = 3,
  DMA_RAW16 = 4,
  DMA_ARGB565 = 8,
  DMA_ARGB8888 = 9,
  DMA_ARGB16 = 10,
  DMA_YCC4228_1PLANE = 16,
  DMA_YCC42210_1PLANE = 17,
  DMA_YCC4228_2PLANE = 18,
  DMA_YCC42210_2PLANE = 19,
  DMA_YCC4208_2PLANE = 20,
  DMA_YCC42010_2PLANE = 21,
  DMA_STATS_RGB = 32,
  DMA_STATS_SRGB_LINEAR = 33,
  DMA_STATS_SRGB = 34,
  DMA_STATS_YCC = 35,
  DMA_STATS_CAM_YCC = 36,
  DMA_STATS_AF_BAYER_Y_F0 = 37,
  DMA_STATS_AF_BAYER_Y_F1 = 38,
  DMA_STATS_AF_CAM_Y_F0 = 39,
  DMA_STATS_AF_CAM_Y_F1 = 40,
};

// Bits of one sample; 0 for formats that have none.
std::uint32_t RawPixelCountGet(eFEPixelFormat format);
std::uint32_t PixelBitCountGet(eCIspOutputFormats format);
std::uint32_t DMAPixelCountGet(eDMAPixelFormat format);

// The DMA's format for an eFEPixelFormat; all ones if it has none.
eDMAPixelFormat DmaFormatOf(std::uint32_t pixelFormat);

// The hardware's code of a Bayer order.
std::uint32_t BayerFirstPixelConvert(eFEFirstPixelType type);

// Bytes of a raw image whose lines start at multiples of 64 bytes.
std::uint64_t RawImageBufferSizeGet(std::uint32_t width, std::uint32_t height, eFEPixelFormat format,
                                    eFEPixelPackType packing);
