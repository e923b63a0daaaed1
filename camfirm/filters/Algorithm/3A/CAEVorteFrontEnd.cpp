// The operations that other tasks call.

#include <algorithm>

#include "camfirm/filters/Algorithm/3A/AECommandTable.h"

// `params` is dereferenced here, in the calling task and before anything is sent, so it must point
// to a valid structure.
int CAEVorte::DynamicSceneMeteringConfigSet(std::uint64_t channel, const sCAESceneDynamicMeteringParams* params,
                                            bool now) {
  return CChannelCmd::Send(*this, channel, AECmd::DynamicSceneMeteringConfigSet{*params}, now);
}

int CAEVorte::DynamicSceneMeteringStart(std::uint64_t channel, bool now) {
  return CChannelCmd::Send(*this, channel, AECmd::DynamicSceneMeteringStart{}, now);
}

int CAEVorte::DynamicSceneMeteringStop(std::uint64_t channel, bool now) {
  return CChannelCmd::Send(*this, channel, AECmd::DynamicSceneMeteringStop{}, now);
}

// The command carries the pointer and not the weights themselves, so the array must stay readable
// until the handler is done with it.
int CAEVorte::TileWeightsSet(std::uint64_t channel, std::uint32_t columns, std::uint32_t rows,
                             const std::uint8_t* weights, bool now) {
  // A grid that doesn't fit is refused with kFailed before a command exists, so nothing is sent
  // and the weights are not touched.
  if (!AE::TileGrid{columns, rows}.Fits()) return kFailed;
  return CChannelCmd::Send(*this, channel, AECmd::TileWeightsSet{columns, rows, weights}, now);
}

// The reference to an array of four lets the compiler reject a table of another size. The weights
// are copied into the command, so the caller may reuse its array after the call.
int CAEVorte::WindowWeightSet(std::uint64_t channel, const std::uint8_t (&weights)[4], bool now) {
  AECmd::WindowWeightSet command;
  std::ranges::copy(weights, command.weights);
  return CChannelCmd::Send(*this, channel, command, now);
}

int CAEVorte::MeteringModeSet(std::uint64_t channel, MeteringMode mode, bool now) {
  return CChannelCmd::Send(*this, channel, AECmd::MeteringModeSet{mode}, now);
}

// The three arrays run in parallel: entry i of each belongs to the same report. Each must hold at
// least as many entries as are copied, which is `count` or kReportsMax, whichever is smaller. With
// a count of 0 none of them is read.
int CAEVorte::FlickerFreqSet(std::uint64_t channel, eAEPhotometerDataStatus status, std::uint16_t count,
                             const std::uint32_t* frequencies, const std::uint16_t* wordsA, const std::uint16_t* wordsB,
                             bool now, bool useAsOverride) {
  // The copies below go by the limited command.count and not by `count`, so entries beyond
  // kReportsMax are dropped and can't run past the limit.
  AECmd::FlickerFreqSet command = {.status = status,
                                   .count = std::min<std::uint16_t>(count, AE::Flicker::kReportsMax),
                                   .useAsOverride = useAsOverride};
  std::copy_n(frequencies, command.count, command.frequencies);
  std::copy_n(wordsA, command.count, command.wordsA);
  std::copy_n(wordsB, command.count, command.wordsB);
  return CChannelCmd::Send(*this, channel, command, now);
}

int CAEVorte::MaxFrameRateGainLimitSet(std::uint64_t channel, std::uint32_t gain, bool now) {
  return CChannelCmd::Send(*this, channel, AECmd::MaxFrameRateGainLimitSet{gain}, now);
}

// A getter names its command type to Fetch and hands over the caller's pointer for the answer,
// where a setter fills a command and sends it.
int CAEVorte::MaxFrameRateGainLimitGet(std::uint64_t channel, std::uint32_t* gain) {
  return CChannelCmd::Fetch<AECmd::MaxFrameRateGainLimitGet>(*this, channel, gain);
}

// There is no `now` here or in the setters below, so their callers can't choose it and Send's own
// default applies.
int CAEVorte::TilesMatrixMetaDataEnable(std::uint64_t channel, std::uint32_t on) {
  return CChannelCmd::Send(*this, channel, AECmd::TilesMatrixMetaDataEnable{on});
}

int CAEVorte::BinningGainLuxThresholdSet(std::uint64_t channel, std::uint32_t first, std::uint32_t second) {
  return CChannelCmd::Send(*this, channel, AECmd::BinningGainLuxThresholdSet{first, second});
}

int CAEVorte::PseudoYWeightSet(std::uint64_t channel, std::uint16_t red, std::uint16_t green, std::uint16_t blue) {
  return CChannelCmd::Send(*this, channel, AECmd::PseudoYWeightSet{red, green, blue});
}

// Unlike the other setters, this one posts a record that belongs to the filter, so the record
// outlives the call. The return value is 0 whatever becomes of the command.
int CAEVorte::FDMeteringConfigSet(std::uint64_t channel, const sCAEFDExposureParameters* params) {
  // The remainder keeps the index inside the table; channels that differ by a multiple of
  // kChannelsMax share a record.
  sCIOObjectCmd& record = faceConfigCommands_[channel % kChannelsMax];
  CChannelCmd::Post(*this, &record, channel, AECmd::FDMeteringConfigSet{*params});
  return 0;
}

int CAEVorte::FDMeteringConfigGet(std::uint64_t channel, sCAEFDExposureParameters* params) {
  return CChannelCmd::Fetch<AECmd::FDMeteringConfigGet>(*this, channel, params);
}

int CAEVorte::GainConvergenceNormalizationSet(std::uint64_t channel, std::uint8_t on) {
  return CChannelCmd::Send(*this, channel, AECmd::GainConvergenceNormalizationSet{on});
}

int CAEVorte::GainConvergenceNormalizationGet(std::uint64_t channel, std::uint8_t* on) {
  return CChannelCmd::Fetch<AECmd::GainConvergenceNormalizationGet>(*this, channel, on);
}

int CAEVorte::ContextSwitchTransitionPointSet(std::uint64_t channel, std::uint32_t point) {
  return CChannelCmd::Send(*this, channel, AECmd::ContextSwitchTransitionPointSet{point});
}

// The command works in both directions: Ask gets its address, the handler writes `allowed` into
// it, and the answer is copied out afterwards. The copy is made even if Ask fails, so look at the
// result before trusting `*allowed`.
int CAEVorte::SequenceAllowedGet(std::uint64_t channel, eAESequence sequence, bool* allowed) {
  AECmd::SequenceAllowedGet command = {sequence};
  const int result = CChannelCmd::Ask(*this, channel, &command);
  *allowed = command.allowed;
  return result;
}

int CAEVorte::FlashCancel(std::uint64_t channel) { return CChannelCmd::Send(*this, channel, AECmd::FlashCancel{}); }

int CAEVorte::ManualExposurePartSet(std::uint64_t channel, eAEManualPart part, std::uint32_t value) {
  return CChannelCmd::Send(*this, channel, AECmd::ManualExposurePartSet{part, value});
}

// The address of `manual` travels in the command, so the object must live until the handler has
// read it.
int CAEVorte::ManualExposureProjectorSet(std::uint64_t channel, const CAEManualExposureGainSet& manual) {
  return CChannelCmd::Send(*this, channel, AECmd::ManualExposureProjectorSet{&manual});
}

int CAEVorte::PauseSet(std::uint64_t channel, bool on) {
  return CChannelCmd::Send(*this, channel, AECmd::PauseSet{on});
}

int CAEVorte::MaxDGSet(std::uint64_t channel, std::uint32_t gain) {
  return CChannelCmd::Send(*this, channel, AECmd::MaxDGSet{gain});
}

int CAEVorte::AeBodyDetectionSet(std::uint64_t channel, std::uint8_t on) {
  return CChannelCmd::Send(*this, channel, AECmd::AeBodyDetectionSet{on});
}

int CAEVorte::FlickerDetectionTuningParamsConfigure(std::uint64_t channel, const sAntiFlickerTuningParamters* params) {
  return CChannelCmd::Send(*this, channel, AECmd::FlickerDetectionTuningParamsConfigure{*params});
}
