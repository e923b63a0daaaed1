/*
 * Writes the metadata that the host receives with a frame, in two ways. FillHostMetaData fills the
 * exposure and white balance sections straight from the frame's own record. GenerateHostMetaData
 * builds one host record from another: it copies sections through SectionCopier, then overwrites
 * the fields that differ for a still. The adjustments must come after the copies, which would
 * otherwise undo them. A section that is absent from a record is skipped.
 */
#include "camfirm/filters/Quorlith/QuorlithHostMetaData.h"
#include "camfirm/bases/WhiteBalanceReport.h"

#include <algorithm>
#include <cstring>

#include "camfirm/bases/HostMetaSections.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/protocol/CameraChannels.h"

namespace quorlith {
namespace {

void ExposureFill(const sAEMetaData& ae, sCIspMetaDataSharedAE& host) {
  host.written = 1;
  host.isStable = ae.isStable;
  host.flickerFreq = ae.flickerFreq;
  host.curSceneBrightnessEstimate = ae.curSceneBrightnessEstimate;
  host.targetSceneBrightness = ae.targetSceneBrightness;
  host.luxMean = ae.luxMean;
  host.luxP25 = ae.luxP25;
  host.luxP75 = ae.luxP75;
  host.gainAtCap = ae.gainAtCap;
  host.maxTileChange = ae.maxTileChange;
  host.meteringMode = ae.meteringMode;
  host.exposureBias = kUnityGain;
  std::ranges::copy(ae.faceDebug, host.faceDebug);

  // The counts are limited to the dimensions of the source array. The host's matrix is packed by
  // the actual column count: with 16 columns, row 2 starts at element 32. Elements past rows *
  // columns are left as they were, so a reader must go by the two counts.
  const std::uint32_t columns = std::min<std::uint32_t>(ae.numTilesX, sAEMetaData::kTileColumnsMax);
  const std::uint32_t rows = std::min<std::uint32_t>(ae.numTilesY, sAEMetaData::kTileRowsMax);
  host.numTilesX = columns;
  host.numTilesY = rows;
  for (std::uint32_t row = 0; row < rows; ++row)
    std::copy_n(ae.tileBrightness[row], columns, host.tileMatrix + row * columns);

  // The record does not carry these.
  host.sceneChangeRecompute = host.exposureMode = host.exposureAtFrameMax = host.frameSizeAtMax = 0;
  host.prevSceneBrightnessEstimate = host.suspended = 0;
  host.tileMatrixEnabled = host.aeMode = host.lockedEITRatio = 0;
  host.prevEIT = host.lockedEIT = std::uint64_t{0};
  host.bktEV = 0;
  std::ranges::fill(host.sceneAEResult, 0);
  std::ranges::fill(host.sceneZoneWeights, 0);
}

void WhiteBalanceFill(const sMetaData& meta, sCIspMetaDataSharedAWB& host) {
  WhiteBalanceReport(host, meta.awb);
  std::ranges::copy(meta.awb.rawWhitePoint, host.sceneCoordinates);
  // GenerateHostMetaData sets bracketCapture again for a frame of a bracket.
  host.locked = host.relativeEntropy = host.bracketCapture = 0;
}

// Copies sections between two records that have the same directory.
class SectionCopier {
 public:
  // Keeps references, so both records must outlive the copier.
  SectionCopier(const HostMetaData& to, const HostMetaData& from) : to_(to), from_(from) {}

  void Copy(eCISPMetaDataField section) const { Copy(section, 0, kHostMetaSectionSizes[section]); }

  // Copies `length` bytes at `offset`, as far as they lie in the section.
  void Copy(eCISPMetaDataField section, std::size_t offset, std::size_t length) const {
    std::uint8_t* to = to_.Bytes(section);
    const std::uint8_t* from = from_.Bytes(section);
    // Equal pointers mean that source and destination are the same record, where nothing needs to
    // move and memcpy does not allow the overlap. `offset` must not exceed the section's size, or
    // the unsigned subtraction would wrap and lift the limit.
    if (to && from && to != from)
      std::memcpy(to + offset, from + offset, std::min(length, kHostMetaSectionSizes[section] - offset));
  }

  // Reads one of the 16-bit words at the start of a source section; 0 if the section is absent.
  std::uint16_t Word(eCISPMetaDataField section, std::size_t index) const {
    // The index is not checked against the section's size; the callers use words 0 to 2.
    const auto* words = reinterpret_cast<const std::uint16_t*>(from_.Bytes(section));
    return words ? words[index] : 0;
  }

 private:
  const HostMetaData& to_;
  const HostMetaData& from_;
};

// A run of samples within a section, whose count is one of the section's first words.
struct SampleLog {
  // `countWord` is an index in 16-bit words, while `offset` is in bytes from the start of the
  // section.
  eCISPMetaDataField section;
  std::uint32_t countWord;
  std::uint32_t offset;
  std::uint32_t sampleBytes;
};
constexpr std::uint32_t kLogHeadBytes = 8;
// The stabiliser section holds two runs with separate counts: word 1 counts the 80-byte samples
// from byte 8, and word 2 the 100-byte samples from byte 40808. That leaves room for 510 samples
// in the first run.
constexpr SampleLog kSampleLogs[] = {
    {kHostMetaApsSamples, 1, 4, 120},
    {kHostMetaApsSamplesReduced, 1, 4, 12},
    {kHostMetaOisSamples, 1, 8, 80},
    {kHostMetaOisSamples, 2, 40808, 100},
    {kHostMetaMotion, 1, 8, sizeof(sHostMotionSample)},
};
constexpr eCISPMetaDataField kLogStatistics[] = {kHostMetaApsStatistics, kHostMetaOisStatistics,
                                                 kHostMetaMotionStatistics};

constexpr eCISPMetaDataField kWholeSections[] = {
    kHostMetaInput,       kHostMetaAE,           kHostMetaSifr,     kHostMetaAF,        kHostMetaAWB,
    kHostMetaToneCurve,   kHostMetaPdaf,         kHostMetaFocusMap, kHostMetaEventRing, kHostMetaCbafDebug,
    kHostMetaBlurAFDebug, kHostMetaSlaveCameras, kHostMetaTimes,    kHostMetaProjector, kHostMetaAEAFData,
};

// The stabiliser's log includes the motion samples, and replaces their own.
void LogsCopy(const SectionCopier& copier, bool hasStabiliserLog) {
  for (const SampleLog& log : kSampleLogs) {
    if (log.section == kHostMetaMotion && hasStabiliserLog) continue;
    // Copies the words with the counts, but stops where the samples begin if that is sooner: 4
    // bytes for an offset of 4, 8 bytes for 40808.
    copier.Copy(log.section, 0, std::min(log.offset, kLogHeadBytes));
    // Only the samples in use are copied: a count of 10 with 120-byte samples moves 1200 bytes.
    // Copy cuts the length at the section's end if the count is too large for it.
    copier.Copy(log.section, log.offset, copier.Word(log.section, log.countWord) * log.sampleBytes);
  }
  for (const eCISPMetaDataField section : kLogStatistics) copier.Copy(section);
}

// A still shows the whole raw image.
void InputAdjust(const sMetaData& meta, sCIspMetaDataSharedInput& input) {
  // Reads the raw size from the destination itself, so the input section must have been copied
  // already.
  input.cropMode = 1;
  input.sensorCrop = {0, 0, input.rawWidth, input.rawHeight};
  input.sensorOutputWidth = input.rawWidth;
  input.sensorOutputHeight = input.rawHeight;
  input.sifrFrameType = meta.sifrFrameType;
}

// Takes over only parts of the section: the range gain comes from `meta`, the offset is fixed, and
// members not named here keep what the destination held.
void BlackLevelsCopy(const sMetaData& meta, const HostMetaData& destination, const HostMetaData& source) {
  using RawProc = sCIspMetaDataSharedRawProc;
  constexpr std::uint16_t kBlackLevelOffset = 2112;
  auto* to = destination.Get<RawProc>();
  const auto* from = source.Get<RawProc>();
  if (!to || !from) return;
  to->blcRangeGain = meta.blcRangeGain;
  to->blcOffset = kBlackLevelOffset;
  to->softwareBlc = from->softwareBlc;
  const SectionCopier copier(destination, source);
  // One run covers both members, so measuredBlackThird must directly follow measuredBlack.
  copier.Copy(RawProc::kIndex, offsetof(RawProc, measuredBlack),
              sizeof to->measuredBlack + sizeof to->measuredBlackThird);
  // Runs from focusReport to the end of the struct, so a member added after it is copied too.
  copier.Copy(RawProc::kIndex, offsetof(RawProc, focusReport), sizeof(RawProc) - offsetof(RawProc, focusReport));
}

// Unless flashActive is exactly 1, the flash fields stay as copied. For a flash frame, the second
// output gives flag 1 and type 2, and any other gives flag 0 and type 1.
void ExposureAdjust(const sMetaData& meta, sCIspMetaDataSharedAE& ae) {
  if (meta.frameType == 0) ae.written = 1;
  if (meta.flashActive != 1) return;
  ae.flashCaptureFlag = meta.flashSecondOutput == 1;
  ae.flashCaptureType = ae.flashCaptureFlag ? 2 : 1;
}

}  // namespace

void FillHostMetaData(const sMetaData& meta, CBuffer* buffer) {
  const HostMetaData record = HostMetaDataOf(buffer);
  if (auto* ae = record.Get<sCIspMetaDataSharedAE>()) ExposureFill(meta.ae, *ae);
  if (auto* awb = record.Get<sCIspMetaDataSharedAWB>()) WhiteBalanceFill(meta, *awb);
}

void GenerateHostMetaData(const sMetaData& meta, CBuffer* destination, CBuffer* source, std::uint32_t channelsInSync,
                          eCopy copy) {
  const HostMetaData to = HostMetaDataOf(destination), from = HostMetaDataOf(source);
  if (!to || !from) return;
  *to.Header() = *from.Header();
  // The source may state more payload than the destination can hold.
  destination->PayloadSet(std::min(source->payload[0], destination->size[0]));
  // Writes the tag into the source before the input section is copied, so that both records carry
  // it.
  if (auto* input = from.Get<sCIspMetaDataSharedInput>(); input && IsInRearPair(meta.chIndex))
    input->syncTag = meta.SyncWordWith(channelsInSync);

  const SectionCopier copier(to, from);
  for (const eCISPMetaDataField section : kWholeSections) copier.Copy(section);
  // Of the output section, just this one 32-bit field is taken over.
  copier.Copy(kHostMetaOutput, offsetof(sCIspMetaDataSharedOutput, compressedTileOffset), sizeof(std::uint32_t));
  // A first word of zero means that the histogram is not copied, and the destination's section
  // stays as it was.
  if (copier.Word(kHostMetaLocalHistogram, 0) != 0) copier.Copy(kHostMetaLocalHistogram);
  if (copy == eCopy::Full) LogsCopy(copier, from.Bytes(kHostMetaOisSamples));
  BlackLevelsCopy(meta, to, from);

  if (auto* input = to.Get<sCIspMetaDataSharedInput>()) InputAdjust(meta, *input);
  if (auto* ae = to.Get<sCIspMetaDataSharedAE>()) ExposureAdjust(meta, *ae);
  // Only ever sets the flag; for other frames the value copied from the source remains.
  if (auto* awb = to.Get<sCIspMetaDataSharedAWB>(); awb && meta.ae.bktValid) awb->bracketCapture = 1;
}

}  // namespace quorlith
