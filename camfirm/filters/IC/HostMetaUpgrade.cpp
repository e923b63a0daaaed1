// Brings the record of a frame that older firmware has stored up to date. Each step is guarded by the first version of
// the record that had its fields.

#include <algorithm>
#include <cstring>

#include "camfirm/bases/HostMetaSections.h"
#include "camfirm/bases/sAEMetaData.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/filters/IC/BlackLevel.h"
#include "camfirm/filters/IC/HostMetaLayout.h"

namespace {

constexpr std::uint32_t kSensorsWithoutFocusPixels[] = {0x247, 0x237};

void SensorCropSetWhole(sCIspMetaDataSharedInput& input, std::uint16_t width, std::uint16_t height) {
  input.sensorCrop = {0, 0, width, height};
  input.sensorOutputWidth = width;
  input.sensorOutputHeight = height;
}

// Old firmware reported the sensor's crop from the origin of the array, not from that of the raw image.
bool HasAbsoluteCrop(std::uint32_t version, const sCIspMetaDataSharedInput& input) {
  const auto isRelease = [&](const char* name) {
    return std::strncmp(input.fwVersion, name, sizeof input.fwVersion) == 0;
  };
  return version < 1047 || (version == 1047 && (isRelease("Tq9ISP-14.64.00") || isRelease("Tq9ISP-14.63.03")));
}

void InputUpgrade(std::uint32_t version, sCIspMetaDataSharedInput& input) {
  if (version < 257) input.inputKind = sCIspMetaDataSharedInput::kInputKindRaw;
  if (version < 259) SensorCropSetWhole(input, input.rawWidth, input.rawHeight);
  if (!HasAbsoluteCrop(version, input)) return;
  if (input.cropMode == 0) {
    input.sensorCrop.x -= input.rawCrop.x;
    input.sensorCrop.y -= input.rawCrop.y;
  } else {
    SensorCropSetWhole(input, input.rawCrop.width, input.rawCrop.height);
    input.crop = input.outputCrop = input.sensorCrop;
  }
}

void OutputUpgrade(std::uint32_t version, sCIspMetaDataSharedOutput& output) {
  if (version < 295) output.crop = {0, 0, output.width, output.height};
  if (version < 514) output.cropScale = 0x101;
}

void RawProcUpgrade(std::uint32_t version, sCIspMetaDataSharedRawProc& raw, const sCIspMetaDataSharedInput* input,
                    const sCIspMetaDataSharedAE* ae) {
  if (version < 24) std::ranges::copy(raw.gains, raw.noiseWbGains);
  if (version < 30) raw.exposureGainB = kUnityGain;
  if (version < 31) raw.exposureGainFlags = 0;
  if (version < 260) raw.exposureGainA = kUnityGain;
  if (version < 264 && ae) {
    raw.analogGain = ae->analogGain;
    raw.sensorDigitalGain = ae->sensorDigitalGain;
  }
  if (version < 291) raw.blcState = 0;
  if (version < 783 && input)
    raw.blcRangeGain = ic::RangeExpansionGain(ic::To16Bits(input->blackLevel, input->rawBitDepth));
  if (input && std::ranges::count(kSensorsWithoutFocusPixels, input->sensorId) != 0) raw.fpcEnabled = 0;
  if (version < 2077) std::ranges::fill(raw.blackAverage, 0);
}

void NoiseProcUpgrade(std::uint32_t version, sCIspMetaDataSharedNoiseProc& noise, const sCIspMetaDataSharedAE* ae) {
  if (version < 283) noise.gainRatio = kUnityGain;
  if (version < 774 && ae) {
    noise.sceneBrightness = ae->curSceneBrightnessEstimate;
    noise.targetBrightness = ae->targetSceneBrightness;
  }
}

// The padded grid has three more cells each way, of 66 bytes each, and its rows are rounded up to 64 bytes.
void LtmUpgrade(std::uint32_t version, sCIspMetaDataSharedLtm& ltm) {
  constexpr int kPadding = 3, kCellBytes = 66, kRowAlignment = 64;
  if (version >= 806) return;
  ltm.paddedGrid = 0;
  ltm.paddedCols = ltm.gridCols + kPadding;
  ltm.paddedRows = ltm.gridRows + kPadding;
  ltm.pitch = ((ltm.gridCols + kPadding) * kCellBytes + kRowAlignment - 1) & -kRowAlignment;
}

}  // namespace

void HostMetadataUpdate(HostMetaData record) {
  if (!record) return;
  const std::uint32_t version = record.Header()->version;
  if (version >= sCIspMetaDataShared::kVersion) return;

  auto* input = record.Get<sCIspMetaDataSharedInput>();
  auto* ae = record.Get<sCIspMetaDataSharedAE>();
  if (input) InputUpgrade(version, *input);
  if (ae && version < 30) ae->evMinusGain = kUnityGain;
  if (auto* output = record.Get<sCIspMetaDataSharedOutput>()) OutputUpgrade(version, *output);
  if (auto* raw = record.Get<sCIspMetaDataSharedRawProc>()) RawProcUpgrade(version, *raw, input, ae);
  if (auto* noise = record.Get<sCIspMetaDataSharedNoiseProc>()) NoiseProcUpgrade(version, *noise, ae);
  if (auto* ltm = record.Get<sCIspMetaDataSharedLtm>()) LtmUpgrade(version, *ltm);
}
