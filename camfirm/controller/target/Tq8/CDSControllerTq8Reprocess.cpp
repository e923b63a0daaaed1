// Takes a channel's geometry from the metadata of a raw frame that the host hands back.

#include <cstring>
#include <utility>

#include "camfirm/bases/HostMetaSections.h"
#include "camfirm/common/controller/target/CommandTraits.h"
#include "camfirm/controller/target/Tq8/CDSControllerTq8.h"

namespace {

// Replaces a channel's stream geometry with that of a raw frame and later puts the stream's back.
// RawReprocessConfigurationUpdate brings old crops into the current form, saves the stream's
// geometry in the channel's extension, adopts the frame's and has CropRegionSet program it. The
// saved copy is made once and lasts over any number of frames, until a command or the end of
// reprocessing restores and empties it.
constexpr std::uint16_t kVersionWithRelativeCrops = 0x417;
constexpr std::uint16_t kVersionWithCropMode = 0x73c;
constexpr std::uint16_t kLastUncroppedInputKind = 3;

// The last two builds with the old crops already carried the new version number.
bool HasLegacyCrops(std::uint16_t version, const sCIspMetaDataSharedInput& input) {
  // Versions below 0x417 have the old crops and those above do not. At 0x417 itself the build name
  // decides.
  if (version != kVersionWithRelativeCrops) return version < kVersionWithRelativeCrops;
  const auto builtAs = [&](const char* build) {
    // Bounded by the size of the field, so a name that fills it without a terminator is not read
    // past its end.
    return std::strncmp(input.fwVersion, build, sizeof input.fwVersion) == 0;
  };
  return builtAs("Tq9ISP-14.64.00") || builtAs("Tq9ISP-14.63.03");
}

// Changes the section in place and must run once per section, since mode 0 subtracts the raw
// crop's origin: a sensor crop at 108 in a raw crop at 8 becomes 100. In other modes the three
// crops become the whole raw crop at the origin, with an output of the same size, so nothing is
// scaled.
void LegacyCropsConvert(sCIspMetaDataSharedInput& input) {
  if (input.cropMode == 0) {
    input.sensorCrop.x -= input.rawCrop.x;
    input.sensorCrop.y -= input.rawCrop.y;
    return;
  }
  input.sensorCrop = input.crop = input.outputCrop = {0, 0, input.rawCrop.width, input.rawCrop.height};
  input.sensorOutputWidth = input.rawCrop.width;
  input.sensorOutputHeight = input.rawCrop.height;
}

void GeometryAdopt(sDSCChannelInfo& info, const sCIspMetaDataSharedInput& input) {
  const sBTRect capture = input.captureRect.Wide();
  const sBTRect align = input.crop.Wide();
  // Kinds up to 3 keep the sensor and raw sizes that the record already has.
  if (input.inputKind > kLastUncroppedInputKind) {
    info.configuration.sensor = {0, 0, capture.width, capture.height};
    info.configuration.rawWidth = input.captureRect.width;
    info.configuration.rawHeight = input.captureRect.height;
  }
  info.output[OUTPUT_MAIN].crop = input.outputCrop.Wide();
  info.output[OUTPUT_SCL1].crop = input.fieldOfView.Wide();
  // Reads back one of the two crops stored just above, so it must stay below them. cropMode has to
  // be set before this function runs.
  info.zoom.sensorCrop = info.output[info.reprocess.cropMode == CROP_MAIN ? OUTPUT_MAIN : OUTPUT_SCL1].crop;
  // Relative to the aligned crop: a sensor crop at 120 in an aligned crop at 20 starts at 100.
  info.fes.crop = {input.sensorCrop.x - align.x, input.sensorCrop.y - align.y, input.sensorCrop.width,
                   input.sensorCrop.height};
  info.fes.width = input.sensorOutputWidth;
  info.fes.height = input.sensorOutputHeight;
  info.fes.size1x = {info.fes.width, info.fes.height};
  info.fes.crop1x = {0, 0, capture.width, capture.height};
  // Here the origins add up instead, which gives a position on the sensor: 16 and 20 make 36.
  info.fes.align = {capture.x + align.x, capture.y + align.y, align.width, align.height};
}

// Fills the structure by position, so the order must match its declaration. Whatever is added here
// also needs a line in SensorGeometryRestore.
sDSCSensorGeometry GeometryOf(const sDSCChannelInfo& info) {
  const auto& configuration = info.configuration;
  return {configuration.sensor,
          configuration.rawWidth,
          configuration.rawHeight,
          info.zoom.sensorCrop,
          {info.output[OUTPUT_MAIN].crop, info.output[OUTPUT_SCL1].crop},
          info.fes};
}

}  // namespace

int CDSControllerTq8::RawReprocessConfigurationUpdate(sDSCChannelInfo& info, const HostMetaData& metadata, bool force) {
  auto* input = metadata.Get<sCIspMetaDataSharedInput>();
  // A frame without the section brings no geometry; a forced update then programs the record's own
  // once more.
  if (!input) return force ? CropRegionSet(info) : 0;
  const std::uint16_t version = metadata.Header()->version;
  if (HasLegacyCrops(version, *input)) LegacyCropsConvert(*input);

  // Compares sizes alone. A frame whose crops move while its sizes stay the same is adopted only
  // when the caller forces it.
  const bool changed = force || input->rawWidth != info.configuration.rawWidth ||
                       input->rawHeight != info.configuration.rawHeight || input->sensorOutputWidth != info.fes.width ||
                       input->sensorOutputHeight != info.fes.height;
  // The section's byte for video HDR also selects the output that the raw crop follows.
  info.reprocess.cropMode = version < kVersionWithCropMode ? std::uint8_t{CROP_MAIN} : input->vhdrEnabled;
  if (!changed) return 0;
  // Must precede GeometryAdopt, which overwrites the fields to be saved.
  SensorGeometryKeep(info);
  GeometryAdopt(info, *input);
  return CropRegionSet(info);
}

// Saves the first time only. At a second raw frame the record holds the first frame's geometry,
// which would otherwise replace the stream's.
void CDSControllerTq8::SensorGeometryKeep(const sDSCChannelInfo& info) {
  if (auto& replaced = Extension(info).replacedGeometry; !replaced) replaced = GeometryOf(info);
}

// A command reads and changes the settings of the stream. The host's next frame brings its own again.
void CDSControllerTq8::CommandPrepare(std::uint16_t code) {
  // Commands with this trait work on the raw frames, so the frames' geometry stays in place for
  // them.
  if (Has(code, kNeedsRawFrames)) return;
  for (std::uint64_t channel = 0; channel < channels_; ++channel)
    if (sDSCChannelInfo& info = Channel(channel); info.flow.inStandby) PausedSettingsRestore(info);
}

void CDSControllerTq8::PausedSettingsRestore(sDSCChannelInfo& info) {
  // With nothing saved the stream's settings are still in force, and the hardware need not be
  // programmed again.
  if (!Extension(info).replacedGeometry) return;
  SensorGeometryRestore(info);
  CropRegionSet(info);
}

void CDSControllerTq8::PausedStreamRestore(sDSCChannelInfo& info) { PausedSettingsRestore(info); }

void CDSControllerTq8::SensorGeometryRestore(sDSCChannelInfo& info) {
  info.reprocess.cropMode = CROP_MAIN;
  // Takes the copy out and leaves the place empty, so that the next raw frame can save anew. The
  // crop mode above is reset even if nothing was saved.
  const auto geometry = std::exchange(Extension(info).replacedGeometry, std::nullopt);
  if (!geometry) return;
  info.configuration.sensor = geometry->sensor;
  info.configuration.rawWidth = geometry->rawWidth;
  info.configuration.rawHeight = geometry->rawHeight;
  info.zoom.sensorCrop = geometry->zoomCrop;
  info.output[OUTPUT_MAIN].crop = geometry->outputCrops[OUTPUT_MAIN];
  info.output[OUTPUT_SCL1].crop = geometry->outputCrops[OUTPUT_SCL1];
  info.fes = geometry->fes;
}
