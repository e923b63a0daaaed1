#pragma once

#include "camfirm/drivers/VIS/GvsRecords.h"
#include "interproc/HostMetaData.h"

// What video stabilisation reports to the host with each frame.

#pragma pack(push, 4)

struct sCIspMetaDataSharedVisDebug {
  static constexpr eCISPMetaDataField kIndex = kHostMetaVisDebug;
  static constexpr std::uint32_t kVersion = 4;
  static constexpr std::uint32_t kEnabled = 1, kApplied = 2;  // `flags`

  std::uint32_t version;
  std::uint32_t flags;
  _sGVSOptionIn options;
  _sGVSFrameIn frameIn;
  GvsMatrix matrices[kGvsBandsMax];
  std::uint8_t reservedA[3840];
  std::uint32_t reserved21100[2];
  std::uint8_t reservedB[3456];
  std::uint32_t warpConfig;  // the main scaler's control word
  _sGVSPicInData picDataBefore;
  _sGVSStorageCore gvsCore;
  _sGVSPicInData picData;
  std::uint8_t reserved57400[8140];
};
static_assert(sizeof(sCIspMetaDataSharedVisDebug) == kHostMetaSectionSizes[kHostMetaVisDebug]);

struct sCIspMetaDataSharedVisWarp {
  static constexpr eCISPMetaDataField kIndex = kHostMetaVisWarp;
  static constexpr std::uint32_t kVersion = 4;

  std::uint32_t version;
  std::uint32_t count;
  GvsMatrix matrices[48];
};

#pragma pack(pop)
