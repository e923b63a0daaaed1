#pragma once

#include <cstddef>
#include <cstdint>

#include "camfirm/common/misc/Rectangles.h"

// Which normalisation is asked for.
enum eLSNormSelect : std::uint32_t {
  LS_NORM_BY_FLAGS = 0,
  LS_NORM_NODE_MAXIMUM = 1,
  LS_NORM_NODE_MINIMUM = 2,
  LS_NORM_GLOBAL_MAXIMUM = 3,
};

// Which normalisation was done.
enum eLSCNormalizationType : std::uint32_t {
  LSC_NORMALIZED_NONE = 0,
  LSC_NORMALIZED_GLOBAL_MAXIMUM = 1,
  LSC_NORMALIZED_NODE_MINIMUM = 2,
  LSC_NORMALIZED_NODE_MAXIMUM = 3,
};

// The lens-shading gains of the four Bayer colours on a grid of nodes.
struct sLensShadingProfile {
  static constexpr std::uint32_t kUnitGain = 8192;
  static constexpr std::uint32_t kPlanes = 4;  // 0 and 1 are the greens
  static constexpr std::uint32_t kRowsMax = 64;
  static constexpr std::uint32_t kColumnsMax = 72;
  static constexpr std::uint32_t kNodesMax = kRowsMax * kColumnsMax;

  // Points `plane` at this profile's own gains. Every copy needs it.
  void PointersRenew() {
    for (std::uint32_t i = 0; i < kPlanes; ++i) plane[i] = gains[i];
  }

  std::uint16_t gains[kPlanes][kNodesMax];  // node (row, column) is entry row * columns + column
  bool normalized;
  std::uint16_t originX;
  std::uint16_t originY;
  std::uint16_t stepX;  // half the distance between nodes, in pixels
  std::uint16_t stepY;
  std::uint16_t columns;
  std::uint16_t rows;
  std::uint16_t roiColumns;  // the nodes that cover the window
  std::uint16_t roiRows;
  std::uint16_t startX;  // the window's origin after the binning shifts
  std::uint16_t startY;
  std::uint16_t cellWidthMinus1;  // the steps after the binning shifts, less one
  std::uint16_t cellHeightMinus1;
  std::uint16_t* plane[kPlanes];
  std::uint32_t windowWidth;
  std::uint32_t windowHeight;
  std::uint32_t windowX;
  std::uint32_t windowY;
  std::uint16_t shiftX;
  std::uint16_t shiftY;
  std::uint32_t ratioMinimum[6];  // times 2^29: P2/G, P2/P3, G/P2, G/P3, P3/P2, P3/G
  std::uint32_t normalization;    // the divisor that brought the largest gain to kUnitGain, or kUnitGain
};
static_assert(sizeof(sLensShadingProfile) == 36976);

// The set-up of a lens-shading block for one gain table.
struct uLensShadingConfiguration {
  std::uint8_t firstPixel;  // an eFEFirstPixelType
  std::uint8_t reserved1[3];
  std::uint16_t cellWidthMinus1;
  std::uint16_t cellHeightMinus1;
  std::uint16_t startX;
  std::uint16_t startY;
  std::uint16_t gridSpacingH;
  std::uint16_t gridSpacingV;
  std::uint32_t cellAreaReciprocal;  // 2^32 / (cell width * cell height)
  std::uint16_t columns;             // of the full image
  std::uint16_t rows;
  std::uint64_t tableAddress;
  std::uint32_t tablePitch;  // bytes; each row of the grid takes two lines
};
static_assert(sizeof(uLensShadingConfiguration) == 40 && offsetof(uLensShadingConfiguration, tableAddress) == 24);

// The recent choices of adaptive lens shading, newest first.
struct sALS2state {
  std::int16_t index[16];
  std::int16_t age[15];  // in frames since the oldest choice
  std::uint16_t reserved;
  std::uint32_t method;
};
static_assert(sizeof(sALS2state) == 68);

// What shaped a record's profiles. Capture reports it to the host, and reprocessing restores it.
struct sLensShadingState {
  std::uint32_t alsActive;
  std::uint32_t cct;  // kelvin
  std::uint32_t modulationEnable;
  std::uint32_t modulationMode;
  std::uint32_t brightnessTarget;
  std::uint32_t strength;  // 256 is the full correction
  std::uint32_t luxStrength;
  std::uint32_t modulationSuspend;
  sALS2state als2;
  bool perNodeNormalization;
  eLSNormSelect normSelect;
};
static_assert(sizeof(sLensShadingState) == 108);

// The result of the lens-shading filter, which travels with every frame. The hardware reads the two gain tables.
struct sLensShadingMeta {
  static constexpr std::uint32_t kTableBytes = 36864;

  // Points the profiles and the configurations at this record's own gains. Every copy needs it.
  void PointersRenew() {
    baseProfile.PointersRenew();
    adjustedProfile.PointersRenew();
    baseConfig.tableAddress = reinterpret_cast<std::uintptr_t>(baseTable);
    adjustedConfig.tableAddress = reinterpret_cast<std::uintptr_t>(adjustedTable);
  }

  std::uint16_t baseTable[kTableBytes / 2];
  std::uint16_t adjustedTable[kTableBytes / 2];
  sLensShadingProfile baseProfile;  // the full correction
  uLensShadingConfiguration baseConfig;
  sLensShadingProfile adjustedProfile;  // adapted to the scene and weakened by the strength
  uLensShadingConfiguration adjustedConfig;
  sLensShadingState state;
  std::uint32_t settingCounter;
  bool cropChanged;                   // the record comes from a crop set-up, or the crop has shifted
  sBTRect sensorWindow;               // the geometry for which the profiles were made
  std::uint32_t sceneCoordinates[2];  // written by capture, for adaptive lens shading
  std::uint16_t normalizers[sLensShadingProfile::kNodesMax];
  eLSCNormalizationType normalizationType;
};
static_assert(sizeof(sLensShadingMeta) == 157120 && offsetof(sLensShadingMeta, adjustedTable) == 36864);
