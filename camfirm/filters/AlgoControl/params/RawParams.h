#pragma once

#include "camfirm/IspEngine/driver/RawProcTypes.h"
#include "camfirm/bases/DefectRecords.h"
#include "camfirm/bases/LensShadingParams.h"
#include "camfirm/bases/PDAF/PDC.h"
#include "camfirm/bases/PDAF/PDP.h"
#include "camfirm/common/misc/Rectangles.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferRef.h"
#include "camfirm/filters/AlgoControl/params/Topic.h"

struct sCIspCmdVorteChFlashLSCConfigure;
struct sCIspCmdVorteChLSCConfigure;

namespace algoctl {

constexpr std::size_t kBayerChannels = 4;
constexpr std::size_t kRawScaleUnits = 2;

// What the last update of the raw noise filter used, for the host metadata.
struct RnfReport {
  std::uint32_t totalSensorGain = kUnityQ8;
  std::uint32_t analogGain = kUnityQ8;
  std::uint32_t digitalGain = kUnityQ8;
  std::uint32_t ispGain = kUnityQ8;
  std::uint32_t reserved = 0;
  std::array<std::uint16_t, 3> noiseWbGain = {kUnityQ12, kUnityQ12, kUnityQ12};
  std::uint32_t exposureGainB = kUnityQ8;  // the scale of the colour statistics
  std::uint32_t exposureGainA = kUnityQ8;  // the scale of the noise model's levels
};

// The hue map that the first step of a frame writes and highlight recovery reads. The highlight-recovery setup clears
// its size and pitch while the block is off.
struct HrOutput {
  std::uint32_t hrDmaA = 0;  // size in bytes
  std::uint16_t hrDmaB = 0;  // bytes used in a line
  std::uint16_t hrDmaC = 0;  // lines
  std::uint32_t hrDmaD = 0;  // origin: x in the low half, y in the high half
  std::uint16_t hrDmaE = 0;  // pitch in bytes
};

// Black level, raw rescalers, raw noise filter, highlight recovery and demosaic.
struct RawFields {
  static constexpr std::size_t kGainAdaptPoints = 8;

  struct Kept {
    std::uint8_t rnfRadiusScale = 4;
    Curve rnfRadialGains = Filled<std::uint16_t, kCurvePoints>(kUnityQ12);  // as the host has set them
    bool rnfConfigA = false;
    bool rnfConfigB = false;
    sHRout hrConfig = {};
    WideCurve slinTable = {};         // takes the black-level gain when that is too large for its register
    std::uint32_t wbGainProduct = 0;  // of this frame, 8.8
  };
  struct Settings {
    std::uint16_t zeroBias = 0x2100;
    std::array<std::uint16_t, kBayerChannels> blcLevel = {};  // scaled to 16 bits
    std::array<std::uint16_t, kBayerChannels> blcLevel2 = {};
    std::array<std::uint32_t, kBayerChannels> blcGain = Filled<std::uint32_t, kBayerChannels>(kUnityQ16);
    bool blcDefaultFlag = true;  // enables the block
    std::int16_t blcState = 0;   // this frame's adjustment of the black level

    bool rnfEnable = false;
    std::uint8_t rnfKnob = kKnobNeutral;
    std::uint8_t rnfKnobActive = kKnobNeutral;  // of this frame
    bool rnfKnobGainAdaptationEnable = true;
    std::array<bool, 2> rnfBypassFlags = {true, true};
    bool rnfBinningA = true;
    bool rnfBinningB = true;
    RnfReport rnfReport;
    std::uint16_t rnfGainAdaptCount = 1;
    std::array<std::uint16_t, kGainAdaptPoints> rnfGainAdaptGain = Filled<std::uint16_t, kGainAdaptPoints>(kUnityQ8);
    std::array<std::uint8_t, kGainAdaptPoints> rnfGainAdaptKnob = Filled<std::uint8_t, kGainAdaptPoints>(kKnobNeutral);
    Curve rnfRadialGainsActive = {};  // the generation sets its default

    bool rvfEnable = true;  // the vertical filter
    bool hrdEnable = true;  // the filter of highlight recovery
    bool rawBlockEnable3 = true;
    bool rawBlockDebug = false;  // a property writes it
    std::uint32_t hrdParam = 0;  // the generation sets its default
    std::array<bool, kUseCases> hrEnable = {true, true, true};
    HrOutput hrOutput;

    bool sbsEnable = false;  // the sub-band split
    std::uint32_t demosaicParam = 0x80;
    std::uint32_t demosaicTotalGain = kUnityQ8;  // of this frame
    std::uint32_t digitalGainRatio = kUnityQ8;   // of this frame
  };
  struct Run {
    Knobs rnfStrength = kNeutralKnobs;
    bool dualRsclEnable = false;  // the raw rescale halves the width
    bool dualRsclSecond = false;  // two units share the width
    std::array<sBTRect, kRawScaleUnits> rsclWindow = {};
    bool rvfTuningLoaded = false;
    bool hrdTuningLoaded = false;
    bool demosaicInitialised = false;
    CBufferRef stepStatBuffer;  // the working buffer of the first step of a two-step frame
  };
};

// A table of static defects from the host.
struct StaticDpcTable {
  static constexpr std::size_t kBytesMax = 2400;

  std::array<std::uint32_t, kBytesMax / sizeof(std::uint32_t)> entries = {};
  std::uint32_t size = 0;        // in bytes
  std::uint32_t value = 0xFFFF;  // the sensor configuration that it is for
};

// Sizes that the defect and focus-pixel setups keep for the flow.
struct StaticDpcParams {
  std::array<std::uint32_t, kRawScaleUnits> focusOutputASize = {};
  std::array<std::uint32_t, kRawScaleUnits> focusOutputBSize = {};
  std::uint32_t dynamicOutputSize = 0;
  std::array<std::uint32_t, kRawScaleUnits> staticEntries = {};
};

// Correction of defect pixels and focus pixels.
struct DefectFields {
  // The indices of focusPixelEnable.
  enum FocusPixelStage { kExtraction, kCorrection, kCrosstalk, kPhaseExtraction, kPixelOutput, kPhaseOutput };

  struct Kept {
    std::array<StaticDpcTable, 2> staticDpcTable;  // the second serves capture type 3
    std::span<const std::uint32_t> dpcTableInUse;
    std::uint32_t dpcReportLimit = 0;
    sRawProcDPCTq8Settings computedSettings = {};  // for a frame from the host
    std::array<PDAF::ISP::PDP, kRawScaleUnits> pdpConfig = {};
    std::array<PDAF::ISP::PDC, kRawScaleUnits> pdcConfig = {};
  };
  struct Settings {
    bool dpcEnable = true;
    std::array<bool, 2> pdcRawEnable = {};   // video, still
    std::array<bool, 2> fpcDataEnable = {};  // likewise
    bool pdcRawEnableActive = false;         // of this frame
    bool fpcDataEnableActive = false;        // likewise
    StaticDpcParams staticDpcParams;
    PDAF::Sensor pdafSensor;
    std::array<bool, 6> focusPixelEnable = Filled<bool, 6>(true);
    bool rawPdpEnable = false;
    bool rawOutputSuppressed = false;
  };
  struct Run {
    std::array<CBufferRef, kRawScaleUnits> staticDpcBuffers;
    sBTRect staticDpcWindow;
    CBufferRef heldPin2Buffer;  // the newest settings from the defect-pixel filter
  };
};

// Lens shading.
struct ShadingFields {
  struct Kept {
    // These two point to the copies in the channel's StillShading.
    const sCIspCmdVorteChLSCConfigure* lsParamsFullImage = nullptr;
    const sCIspCmdVorteChFlashLSCConfigure* flashLsParamsFullImage = nullptr;
    bool flashLsParamsValid = false;
    sLSParamsCropped lsParamsCropped;
    bool lensShadingHalfMode = false;
    std::uint32_t lensShadingMode = 0;
  };
  struct Settings {
    bool lsParamsCroppedValid = false;
    bool lscState = false;  // enables the block for live frames
    std::uint32_t lscTableBufferSize = 0;
  };
  struct Run {
    CBuffer* lscBufferInUse = nullptr;  // belongs to the frame
    std::uint64_t lscTableAddress = 0;
    std::uint32_t lscTableSize = 0;
    std::array<std::uint16_t, 4> lscDma = {};
  };
};

}  // namespace algoctl
