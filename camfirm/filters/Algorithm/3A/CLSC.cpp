/*
 * Produces the lens shading record for each frame from a calibration, a crop and the measured
 * light. Live frames enter through BufferProcessor, a new crop through GenerateLS4CroppedImage and
 * a frame from the host through ConfigLSC; the first and last of these meet in ProcessLSC. There
 * the profiles are generated or reused, then adapted to the light, turned into the configuration
 * and posted by RecordSend. `state_` runs through all the steps and is saved in the record, from
 * which ConfigLSC can later restore it. The two helpers must exist before any of this runs.
 */
#include "camfirm/filters/Algorithm/3A/CLSC.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "camfirm/bases/FrameMessages.h"
#include "camfirm/bases/HostMetaSections.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/common/framework/TracePoint.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/drivers/Algorithm/3A/CLensShading.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPool.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferRef.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

namespace {

constexpr std::uint32_t kDebugModulation = 1 << 4;

// The first versions of the host's metadata that record each part of the state.
constexpr std::uint16_t kVersionModulation = 19, kVersionBrightness = 22, kVersionCandidates = 780,
                        kVersionPerNode = 793, kVersionNormSelect = 806;

sLensShadingState DefaultState() {
  return {.alsActive = false,
          .cct = CAdaptiveLS::kDefaultCCT,
          .modulationEnable = true,
          .modulationMode = LS_MODULATION_TUNED,
          .brightnessTarget = ShadingModulation::kFullBrightness,
          .strength = ShadingModulation::kFullStrength,
          .luxStrength = ShadingModulation::kFullStrength,
          .modulationSuspend = false,
          .als2 = {},
          .perNodeNormalization = false,
          .normSelect = LS_NORM_BY_FLAGS};
}

// Starts from the defaults and overwrites only what the metadata's version records. Version 500,
// for instance, supplies the modulation and its suspension, but no candidates and no choice of
// normalisation.
sLensShadingState RecordedState(const sCIspMetaDataSharedAWB& section, std::uint16_t version) {
  sLensShadingState state = DefaultState();
  state.alsActive = section.alsActive;
  state.cct = section.alsCct;
  if (version >= kVersionModulation) {
    state.modulationEnable = section.lscModulationEnable;
    state.modulationMode = section.lscModulationMode;
    state.brightnessTarget = section.lscBrightnessTarget;
    // One recorded strength serves for both fields, capped so that no more than full strength can
    // come in from outside.
    state.strength = state.luxStrength = std::min(section.lscStrength, ShadingModulation::kFullStrength);
  }
  if (version >= kVersionBrightness) state.modulationSuspend = section.lscModulationSuspend;
  state.als2.method = ALS_METHOD_DEFAULT;
  // Metadata older than kVersionCandidates has no candidate history, so the indices must say so
  // rather than keep the zeros of the default state.
  std::ranges::fill(state.als2.index, CAdaptiveLS2::kNoCandidate);
  if (version >= kVersionCandidates) {
    state.als2.method = section.alsMethod;
    std::ranges::copy(section.alsIndexHistory, state.als2.index);
    // The count is that of the state's own array, so the copy cannot run past its end.
    std::copy_n(section.alsIndexAge, std::size(state.als2.age), state.als2.age);
  }
  if (version >= kVersionPerNode) state.perNodeNormalization = section.lscPerNodeNormalization != 0;
  if (version >= kVersionNormSelect) state.normSelect = static_cast<eLSNormSelect>(section.lscNormSelect);
  return state;
}

sLsConfigMeta ConfigMetaOf(const sMetaData& meta) {
  return {.analogGain = meta.ae.analogGain,
          .ispGain = meta.ae.ispGain,
          .sensorDigitalGain = meta.ae.sensorDigitalGain,
          .lux = meta.ae.luxMean,
          .brightness = Saturate<std::uint32_t>(meta.ae.avgBrightness),
          .cctValid = meta.awb.stable,
          .flash = meta.flashActive || meta.ae.bktValid,
          .geometry = meta.activeRect};
}

sLsConfigMeta ConfigMetaOf(const HostMetaData& host) {
  sLsConfigMeta frame;
  const auto* exposure = host.Get<sCIspMetaDataSharedAE>();
  const auto* input = host.Get<sCIspMetaDataSharedInput>();
  // Exposure and input are needed together. If either section is absent, the caller gets a default
  // frame instead of a half-filled one.
  if (!exposure || !input) return frame;
  frame.analogGain = exposure->analogGain;
  frame.ispGain = Saturate<std::uint16_t>(exposure->ispGainWide);
  frame.sensorDigitalGain = exposure->sensorDigitalGain;
  frame.lux = Saturate<std::uint16_t>(exposure->luxMean);
  if (host.Header()->version >= kVersionBrightness) frame.brightness = Saturate<std::uint32_t>(exposure->avgBrightness);
  frame.flash = exposure->bktValid;
  frame.geometry = input->sensorCrop.Wide();
  return frame;
}

CBufferRef RecordTake(CBufferPool* pool) { return CBufferRef::Adopt(pool ? pool->Get(0) : nullptr); }

}  // namespace

CLSC::CLSC(const char* name, CObject* parent, int priority)
    : CAFilterBase(name, parent, priority, kInputs, kOutputs, kPools) {}

// The subclass creates the helpers, but they are deleted here. `calibration_` points into
// `lensShading_` and is invalid from then on.
CLSC::~CLSC() {
  delete std::exchange(lensShading_, nullptr);
  delete std::exchange(adaptiveLS_, nullptr);
}

int CLSC::Info() const {
  CAFilterBase::Info();
  outputter_("  settingCounter %d\n", settingCounter_);
  return 0;
}

void CLSC::Initialization() { StateRestart(); }

void CLSC::Started() {
  StateRestart();
  CAFilterBase::Started();
}

// Puts the settings that were made by command back on top of the defaults, while the strength and
// the colour temperature start afresh. Crop, calibration, scene coordinates and the setting
// counter survive. It reads `adaptiveLS_`, which must already exist.
void CLSC::StateRestart() {
  forceRegeneration_ = true;
  state_ = DefaultState();
  state_.alsActive = adaptiveLS_->IsEnabled();
  state_.modulationEnable = modulation_.enabled;
  state_.modulationMode = modulation_.mode;
  state_.modulationSuspend = modulation_.suspended;
  state_.perNodeNormalization = perNodeRequested_;
  state_.normSelect = normSelectRequested_;
  adaptiveLS_->getALS2state(&state_.als2);
}

void CLSC::BufferProcessor(std::uint64_t pin, std::uint64_t count, CBuffer** buffers, std::uint64_t contextLength,
                           void* context) {
  // The count is checked before any slot is indexed. Buffers from another pin, an incomplete set,
  // or a filter that is not ready lead to no record, only to the release below.
  const bool complete = pin == INPUT_CAPTURE && count >= ICLSCSlot::kCount;
  if (const auto* meta = complete && IsReady() ? BufferRecord<sMetaData>(buffers[ICLSCSlot::kMetaData]) : nullptr) {
    const auto* previous = BufferRecord<sLensShadingMeta>(buffers[ICLSCSlot::kShading]);
    if (previous) std::ranges::copy(previous->sceneCoordinates, sceneCoordinates_);
    const bool startsStream = contextLength != 0 && sFrameExtraInfo::From(context).frameNumber == 0;
    ProcessLSC(ConfigMetaOf(*meta), previous, startsStream, false);
  }
  // `previous` and the metadata point into these buffers, so they may be released only after
  // ProcessLSC has finished with them.
  BuffersRelease({buffers, count});
}

void CLSC::GenerateLS4CroppedImage() {
  // Set before the early returns, so that if no record can be made here, the next frame still
  // generates its profiles for the new crop.
  forceRegeneration_ = true;
  if (!calibration_) return;
  const CBufferRef buffer = RecordTake(Pool(POOL_RESULT));
  auto* record = BufferRecord<sLensShadingMeta>(buffer);
  if (!record) return;

  TracePoint(KTRACE_EVENT_B_LSProfile);
  state_.alsActive = adaptiveLS_->IsEnabled();
  state_.perNodeNormalization = perNodeRequested_;
  state_.normSelect = normSelectRequested_;
  ProfilesGenerate(*record, state_.alsActive);
  // The adaptation is handed the adjusted profile as generated, before normalisation and
  // adaptation work on it.
  adaptiveLS_->SetParamsCroppedImage(&crop_, &record->adjustedProfile);
  adaptiveLS_->SetALSManualCCT(state_.alsActive, state_.cct);
  ProfilesNormalize(*record);
  ProfilesAdapt(*record, false);
  lensShading_->GetLSConfigsFromProfiles(record);
  TracePoint(KTRACE_EVENT_E_LSProfile);

  record->cropChanged = true;
  record->sensorWindow = crop_.sensorWindow;
  RecordSend(buffer, *record);
}

void CLSC::ConfigLSC(CBuffer* metaData, CBuffer* hostMetaData, CBuffer* record) {
  if (!IsReady()) return;
  // The frame borrows `state_` and the adaptation's settings, so both are saved here and put back
  // at the end. Its state comes from the old record if there is one, else from the host's
  // metadata, else from the defaults.
  const sLensShadingState own = state_;
  bool adapts = false;
  eCIspALSMethod method = ALS_METHOD_DEFAULT;
  adaptiveLS_->GetEnable(&adapts, &method);

  const auto* previous = BufferRecord<sLensShadingMeta>(record);
  const HostMetaData host = HostMetaDataOf(hostMetaData);
  sLsConfigMeta frame;
  if (previous) {
    state_ = previous->state;
  } else if (const auto* section = host.Get<sCIspMetaDataSharedAWB>()) {
    state_ = RecordedState(*section, host.Header()->version);
    adaptiveLS_->SetEnable(state_.alsActive, static_cast<eCIspALSMethod>(state_.als2.method));
    frame = ConfigMetaOf(host);
  } else {
    state_ = DefaultState();
    // With `fixed`, ProfilesAdapt chooses by the method in the state, so the default state has to
    // take over the current one.
    state_.als2.method = adaptiveLS_->Method();
  }
  // The filter's own metadata takes precedence over the frame values derived from the host's.
  if (const auto* meta = BufferRecord<sMetaData>(metaData)) frame = ConfigMetaOf(*meta);
  ProcessLSC(frame, previous, /*startsStream=*/false, /*fixed=*/true);

  // The sensor's next frame goes on from its last one.
  state_ = own;
  adaptiveLS_->SetEnable(adapts, method);
  // ProcessLSC has left the profiles of the host's frame in `lensShading_`. Without this the
  // sensor's next frame could reuse them.
  forceRegeneration_ = true;
}

// Takes over a requested normalisation at the start of a live record, so that one record never
// mixes two settings. Clearing the flag makes the request force a regeneration just once.
bool CLSC::PendingSettingsTake() {
  if (!std::exchange(normalizationPending_, false)) return false;
  state_.perNodeNormalization = perNodeRequested_;
  state_.normSelect = normSelectRequested_;
  return true;
}

// With `fixed` the record is made from the state as it stands, for a frame that the host has handed back.
void CLSC::ProcessLSC(const sLsConfigMeta& frame, const sLensShadingMeta* previous, bool startsStream, bool fixed) {
  const CBufferRef buffer = RecordTake(Pool(POOL_RESULT));
  auto* record = BufferRecord<sLensShadingMeta>(buffer);
  // Capture still gets a post, though an empty one. Pending settings and a forced regeneration
  // have not been touched yet and wait for the next frame.
  if (!record) {
    BuffersPost(OUTPUT_RESULT, {nullptr});
    return;
  }

  const bool normalizationChanged = !fixed && PendingSettingsTake();
  // These must be read before Update changes the state, since the comparison below decides whether
  // the profiles still fit.
  const std::uint32_t lastStrength = state_.strength, lastTarget = state_.brightnessTarget;
  modulation_.Update(frame, startsStream, fixed, state_);
  if (debugFlags_ & kDebugModulation)
    CLogger::Print("brightness: %8d - %8d(%08x) tg %8d(%08x) p = %8d  c = %8d  i = %8d  m = %8d\n", frame.brightness,
                   lastTarget, lastTarget, state_.brightnessTarget, state_.brightnessTarget, lastStrength,
                   state_.strength, state_.luxStrength, modulation_.manualStrength);
  if (state_.alsActive && !fixed) adaptiveLS_->UpdateT(&frame, &state_.cct);

  // The last record's base profile tells for which shift it was made. Without a previous record
  // nothing counts as shifted, but the profiles are generated anyway.
  const bool shifted =
      previous && (previous->baseProfile.shiftX != crop_.shiftX || previous->baseProfile.shiftY != crop_.shiftY);
  if (state_.strength != lastStrength || shifted || forceRegeneration_ || normalizationChanged || fixed || !previous) {
    forceRegeneration_ = false;
    // Changes only with the profiles, so a record with reused profiles reports the window for
    // which they were generated.
    geometry_ = frame.geometry;
    ProfilesGenerate(*record, state_.alsActive);
    ProfilesNormalize(*record);
  } else {
    ProfilesReuse(*record, *previous);
  }
  // Taken after UpdateT, so that the record carries the adaptation's current state. A fixed frame
  // keeps the state that it was given.
  if (!fixed) adaptiveLS_->getALS2state(&state_.als2);

  // The stored profiles are not adapted, so a frame needs the adaptation even if the colour temperature has not moved.
  TracePoint(KTRACE_EVENT_B_ALS);
  if (state_.alsActive || adaptiveLS_->Method() == ALS_METHOD_CANDIDATES) ProfilesAdapt(*record, fixed);
  TracePoint(KTRACE_EVENT_E_ALS);

  // Must follow the adaptation, or the configuration would be computed from the profiles before
  // they were adapted.
  lensShading_->GetLSConfigsFromProfiles(record);
  record->cropChanged = shifted;
  record->sensorWindow = geometry_;
  RecordSend(buffer, *record);
}

void CLSC::ProfilesGenerate(sLensShadingMeta& record, bool adaptive) {
  constexpr bool kWholeGrid = false, kHalvedIfBinned = true;
  // Both profiles get the same factor. They differ in that the base profile has full strength, no
  // normalisation and the whole grid, while the adjusted one follows the strength and mode in
  // effect.
  const float factor = adaptive ? CLensShading::kAdaptiveHeadroom : 1;
  lensShading_->GenerateLSParamFESCroppedImage(calibration_, &crop_, Normalises());
  lensShading_->GenerateLSProfile(calibration_, &crop_, false, factor, CLensShading::kFullStrength, kWholeGrid,
                                  &record.baseProfile);
  lensShading_->GenerateLSProfile(calibration_, &crop_, Normalises(), factor, state_.strength, kHalvedIfBinned,
                                  &record.adjustedProfile);
}

// Also stores the two profiles, for the frames that reuse them.
void CLSC::ProfilesNormalize(sLensShadingMeta& record) {
  lensShading_->NormalizeAdjustedProfile(&record.adjustedProfile, state_.perNodeNormalization, state_.normSelect,
                                         Normalises(), record.normalizers, &record.normalizationType);
  // The place of this storing matters: after normalisation, so that reuse need not repeat it, and
  // before ProfilesAdapt, or a reused profile would be adapted twice.
  lensShading_->SetBaseProfile(&record.baseProfile);
  lensShading_->SetAdjustedProfile(&record.adjustedProfile);
}

void CLSC::ProfilesReuse(sLensShadingMeta& record, const sLensShadingMeta& previous) const {
  lensShading_->GetBaseProfile(&record.baseProfile);
  lensShading_->GetAdjustedProfile(&record.adjustedProfile);
  record.normalizationType = previous.normalizationType;
  // The normalizers come from the previous record, one for each node: 10 rows of 12 columns make
  // 120. The grid's size is read from the profile fetched above, so that call has to come first.
  std::copy_n(previous.normalizers, record.adjustedProfile.rows * record.adjustedProfile.columns, record.normalizers);
}

void CLSC::ProfilesAdapt(sLensShadingMeta& record, bool fixed) {
  // A fixed frame follows the recorded method, a live one the current setting. Every method but
  // the candidates one adapts the adjusted profile alone, by colour temperature.
  if ((fixed ? state_.als2.method : adaptiveLS_->Method()) != ALS_METHOD_CANDIDATES)
    return adaptiveLS_->UpdateALS(state_.cct, &record.adjustedProfile);
  // A fixed frame repeats the candidate recorded first in its state, whereas a live frame names
  // none. The same index goes to both profiles, which keeps them consistent.
  const std::int16_t index = fixed ? state_.als2.index[0] : CAdaptiveLS2::kNoCandidate;
  const auto& [a, b] = thumbnails_;
  adaptiveLS_->ApplyALS2(sceneCoordinates_[0], sceneCoordinates_[1], index, &record.adjustedProfile, a.ratio, b.ratio,
                         a.mask, b.mask, fixed, Normalises());
  adaptiveLS_->ApplyALS2BaseProfile(index, &record.baseProfile, fixed, /*normalised=*/false, /*half=*/false);
}

void CLSC::RecordSend(CBuffer* buffer, sLensShadingMeta& record) {
  record.state = state_;
  // Incremented before use, so the first record has number 1. Records for crops and for the host's
  // frames count as well.
  record.settingCounter = ++settingCounter_;
  std::ranges::copy(sceneCoordinates_, record.sceneCoordinates);
  // Size and contents must be final and written back before the post, because from then on the
  // receiver may read the buffer.
  buffer->PayloadSet(sizeof record);
  buffer->WriteBack();
  BuffersPost(OUTPUT_RESULT, {buffer});
}
