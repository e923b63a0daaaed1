#pragma once

#include <cstddef>
#include <cstdint>

// The host's records for warping a picture tile by tile.

// How a compressed picture lies in its planes.
struct sCompressedPicture {
  struct Plane {
    std::uint8_t reserved0[2];
    std::uint8_t headerMode;
    std::uint8_t reserved3;
    std::uint32_t offset;  // of the headers
    std::uint32_t stride;
    std::uint32_t headerSize;
    std::uint32_t payloadOffset;
    std::uint32_t payloadSize;
    std::uint8_t headerOption;
    std::uint8_t reserved25[7];
  };

  Plane planes[2];  // luma and chroma
  std::uint8_t reserved[1984];
};
static_assert(sizeof(sCompressedPicture::Plane) == 32 && sizeof(sCompressedPicture) == 2048);

// The head of a compression block. The input's sCompressedPicture follows it, and then the output's.
struct sCompressionFlags {
  std::uint16_t reserved0;
  std::uint8_t inputIsCompressed;
  std::uint8_t outputIsCompressed;
  std::uint32_t reserved4;
};

struct sCIspCmdChGeneralProcessCompressConfig {
  std::uint8_t commandHeader[12];
  sCompressionFlags flags;
  sCompressedPicture input;
  sCompressedPicture output;
};
static_assert(sizeof(sCIspCmdChGeneralProcessCompressConfig) == 4116);

// The start of a request's parameters. An offset of 0 means that there is no such record.
struct sStripParameters {
  static constexpr std::uint32_t kFirstVersionWithCompression = 5;

  std::uint32_t reserved0;
  std::uint32_t version;
  std::uint32_t reserved8[2];
  std::uint32_t tilesOffset;
  std::uint32_t reserved20;
  std::uint32_t compressionOffset;
};

struct sWarpTile {
  struct Area {
    std::uint16_t x, y, width, height;
  };

  Area input;
  Area output;
  std::uint16_t matrices;  // one for each strip of the output
  std::uint16_t gridSize;  // rows of a strip
};

// The tiles' 3 x 3 matrices follow it, in the order of the tiles.
struct _sCBesWarpPicTileInfo {
  std::uint8_t tileCount;
  std::uint8_t singlePass;
  std::uint8_t inputFormat;
  std::uint8_t outputFormat;
  sWarpTile tiles[32];
};
static_assert(sizeof(_sCBesWarpPicTileInfo) == 644);

// Where the compressed output ends. The word at kOffsetWord of the output's metadata says where this record goes.
struct sCIspGeneralProcessOutputCompressedSize {
  static constexpr std::uint32_t kOffsetWord = 8;

  std::uint32_t tileOffsets[2];  // luma and chroma
};
