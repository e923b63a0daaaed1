#pragma once

#include <cstddef>
#include <cstdint>

// The hardware's variants of the block, from 0 to LTM_MODE_LAST. In bypass no tables are computed.
enum eLTMMode : std::uint32_t { LTM_MODE_LAST = 4, LTM_MODE_BYPASS = 0xff };

// No core of this generation reads it.
struct sLTMConfigureParams {
  std::uint8_t options[2];
};

// Describes one result of local tone mapping. The grid holds a tone curve for each block of the image, padded to three
// more rows and columns; a block has 33 entries, or 60 with its colour matrix.
struct sLTMMetaData {
  static constexpr std::uint32_t kCurveKnots = 33;
  static constexpr std::uint32_t kTableEntries = 257;
  static constexpr std::uint32_t kCompGains = 81;

  // These point into the buffer that holds this record.
  std::uint16_t* gridData;
  std::uint16_t* gridData2;    // the grid for bracketed exposures
  std::uint16_t* curveParams;  // the global local-tone curve, of kCurveKnots
  std::uint16_t* globalCurve;  // the global table, of kTableEntries
  std::uint16_t* rgbToneCurve;

  std::uint32_t gridPitch;  // bytes
  std::uint32_t gridKind;   // the tone-mapping mode
  std::uint16_t blockWidth;
  std::uint16_t blockHeight;
  std::uint16_t phaseX;
  std::uint16_t phaseY;
  std::uint16_t compGainCount;  // a quarter of the compensation's strength
  std::uint8_t compGainMode;
  std::uint16_t compGains[kCompGains];
  std::uint16_t unityTable[kTableEntries];  // written only on the first frame after a start
  bool firstFrame;
  std::uint16_t exposureRatioFactor;
  std::uint16_t gridCols;  // without the padding
  std::uint16_t gridRows;
  std::uint16_t firstRatioFactor;  // of the frame's metadata, 8.8
  std::uint16_t frameFlags;        // the frame number's low byte, and above it flags of the frame's metadata
  std::uint16_t gamutBoundaryRatio;
  std::uint16_t temporalStrength;

  // The exposure of the frame from which the grid was computed.
  float digitalGainRef;
  std::uint64_t exposureRef;
  float exposureRatioRef;
  float hdrFactor;

  bool rgbToneCurveWritten;
  std::uint16_t sceneLevel;
  std::uint16_t channel;
  bool hdr;
  bool gridEnable;  // the grid and the curves are valid
  bool gridCcmOn;   // the blocks have colour matrices
  bool rgbToneCurveValid;
  std::uint32_t lensShadingSequence;
  std::uint32_t sequence;  // the frame number
  bool reprocessed;        // The frame is a stored one of the host's.
};

// The payload of the tone-mapping filter's buffers. The hardware reads the tables.
struct sLTMMetaDataBuffer {
  static constexpr std::uint32_t kGridBytes = 0x7800;

  // Points the record at this buffer's own tables. Every copy needs it.
  void PointersRenew() {
    meta.gridData = grid;
    meta.gridData2 = grid2;
    meta.curveParams = localToneCurve;
    meta.globalCurve = globalTable;
    meta.rgbToneCurve = rgbToneCurve;
  }

  std::uint16_t grid[kGridBytes / 2];
  std::uint16_t grid2[kGridBytes / 2];
  alignas(8) std::uint16_t globalTable[sLTMMetaData::kTableEntries];
  alignas(8) std::uint16_t localToneCurve[sLTMMetaData::kCurveKnots];
  alignas(8) std::uint16_t rgbToneCurve[sLTMMetaData::kTableEntries];
  sLTMMetaData meta;
};
static_assert(offsetof(sLTMMetaDataBuffer, globalTable) == 0xf000 &&
              offsetof(sLTMMetaDataBuffer, localToneCurve) == 0xf208 &&
              offsetof(sLTMMetaDataBuffer, rgbToneCurve) == 0xf250 && offsetof(sLTMMetaDataBuffer, meta) == 0xf458);
