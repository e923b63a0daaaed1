#include "sensfirm/Audio/nde/nde.h"

#include <algorithm>
#include <new>
#include <utility>

#include "sensfirm/Audio/nde/NdeDecoder.h"
#include "sensfirm/Audio/nde/NdeFrontEnd.h"
#include "sensfirm/Audio/nde/NdeMeanNormaliser.h"
#include "sensfirm/Audio/nde/NdeNetwork.h"

// Samples become features, features become scores, and scores advance the decoder. The path through the keyword with
// the best score for each of its frames is the candidate. When that is above the threshold, the keyword was spoken,
// unless it was so recently that this is still the same utterance.
struct NdeInstance {
 public:
  bool init(const NdeReader& blob, const NdeBlobHeader& header, NdeScratch& scratch);
  void reset();
  bool process(std::span<const std::int16_t> samples, NdeState* state);

 private:
  struct Candidate {
    std::uint32_t endFrame = 0;
    std::uint32_t frames = 0;
    float score = -1'000'000;
  };

  void resetDecoder();
  std::span<const float> advance(std::span<const std::int16_t> chunk);
  void takeFrame(std::span<const float> features);
  void decode(std::span<const float> input);
  bool decide();

  NdeDetectorParameters parameters_;
  std::uint32_t refractoryFrames_;
  NdeFrontEnd frontEnd_;
  NdeMeanNormaliser normaliser_;
  NdeNetwork network_;
  NdeDecoder decoder_;

  std::uint32_t position_;       // samples
  std::uint32_t frames_;         // since the position was 0
  std::uint32_t framesInCall_;   // of process
  std::uint32_t arrivedFrames_;  // these two since the decoder's reset; the second lags by the network's context
  std::uint32_t decodedFrames_;
  std::uint32_t framesToSkip_;
  NdeDecoder::Path path_;
  Candidate best_;
  std::uint32_t refractoryLeft_;  // frames
};
static_assert(sizeof(NdeInstance) <= 1200, "models leave this much room for it");

namespace {

NdeInstance* live = nullptr;
bool modelIsInvalid = false;

bool isValid(const NdeBlobHeader& header) {
  const std::uint64_t starts[] = {header.detector,
                                  header.frontEnd,
                                  header.normalisation,
                                  header.network,
                                  std::uint64_t{header.network} + header.networkSize,
                                  header.keywords,
                                  std::uint64_t{header.keywords} + header.keywordsSize,
                                  header.scratch};
  return std::ranges::equal(header.magic, NdeBlobHeader::kMagic) && header.version == NdeBlobHeader::kVersion &&
         std::ranges::is_sorted(starts);
}

template <typename Section>
bool readSection(const NdeReader& blob, std::uint32_t offset, Section* section) {
  NdeReader reader = blob.part(offset, sizeof *section);
  *section = reader.read<Section>();
  return reader.isGood();
}

}  // namespace

bool NdeInstance::init(const NdeReader& blob, const NdeBlobHeader& header, NdeScratch& scratch) {
  NdeFrontEndParameters frontEnd;
  if (!readSection(blob, header.detector, &parameters_) || !readSection(blob, header.frontEnd, &frontEnd)) return false;
  if (!frontEnd_.init(frontEnd, parameters_.sampleRate, scratch)) return false;

  NdeNormalisationParameters normalisation;
  if (parameters_.normalises && !(readSection(blob, header.normalisation, &normalisation) &&
                                  normaliser_.init(normalisation, frontEnd_.featureSize(), scratch)))
    return false;

  const float frameRate = static_cast<float>(parameters_.sampleRate) / static_cast<float>(frontEnd_.frameShift());
  refractoryFrames_ = nde_to_unsigned(frameRate * parameters_.refractorySeconds);
  return network_.init(blob.part(header.network, header.networkSize), frontEnd_.featureSize(), scratch) &&
         decoder_.init(blob.part(header.keywords, header.keywordsSize), parameters_, frameRate, network_.outputSize(),
                       scratch);
}

// The samples that the front end holds stay.
void NdeInstance::reset() {
  normaliser_.reset();
  resetDecoder();
  position_ = frames_ = refractoryLeft_ = 0;
  best_ = {};
}

void NdeInstance::resetDecoder() {
  decoder_.reset();
  network_.resetStates();
  arrivedFrames_ = decodedFrames_ = framesToSkip_ = 0;
  path_ = {std::numeric_limits<float>::lowest(), 0};
}

bool NdeInstance::process(std::span<const std::int16_t> samples, NdeState* state) {
  const std::uint32_t shift = frontEnd_.frameShift();
  framesInCall_ = 0;
  while (!samples.empty()) {
    const std::span chunk = samples.first(std::min<std::size_t>(samples.size(), shift));
    if (const std::span features = advance(chunk); !features.empty()) takeFrame(features);
    samples = samples.subspan(chunk.size());
  }
  *state = {position_, (best_.endFrame - best_.frames) * shift, best_.endFrame * shift, best_.score, {}};
  return framesInCall_ && decide();
}

// The position wraps after three days, and all counting then starts again.
std::span<const float> NdeInstance::advance(std::span<const std::int16_t> chunk) {
  position_ += chunk.size();
  if (position_ < chunk.size()) {
    resetDecoder();
    normaliser_.recomputeSum();
    frames_ = 0;
  }
  return frontEnd_.frontEndProcess(chunk);
}

void NdeInstance::takeFrame(std::span<const float> features) {
  if (parameters_.normalises) features = normaliser_.process(features);
  if (features.empty()) return;
  if (const std::span input = network_.addContext(features); !input.empty()) decode(input);
  ++arrivedFrames_;
  ++frames_;
  ++framesInCall_;

  const std::uint32_t length = decodedFrames_ - path_.entryFrame;
  if (!length || !(path_.score / static_cast<float>(length) > best_.score)) return;
  const auto lag = static_cast<std::int32_t>(arrivedFrames_ - decodedFrames_ + parameters_.delayFrames);
  best_ = {frames_ - std::max(lag, 0), length, path_.score / static_cast<float>(length)};
}

// A frame that is decoded counts for those that are skipped.
void NdeInstance::decode(std::span<const float> input) {
  if (framesToSkip_) {
    --framesToSkip_;
    return;
  }
  framesToSkip_ = parameters_.frameSkip;
  decodedFrames_ += parameters_.frameSkip;
  path_ = decoder_.step(network_.forward(input), decodedFrames_++);
  path_.score *= static_cast<float>(parameters_.frameSkip) + 1;
}

bool NdeInstance::decide() {
  if (!(best_.score > parameters_.threshold)) {
    refractoryLeft_ -= std::min(refractoryLeft_, framesInCall_);
    return false;
  }
  best_ = {};
  return std::exchange(refractoryLeft_, refractoryFrames_) == 0;
}

NdeInstance* nde_create(std::span<std::uint8_t> buffer, std::size_t size) {
  if (!buffer.data() || size < sizeof(NdeBlobHeader) || size > buffer.size() || live) return nullptr;
  const auto header = NdeReader(buffer).read<NdeBlobHeader>();
  modelIsInvalid = !isValid(header);
  if (modelIsInvalid || std::uint64_t{header.scratch} + header.scratchSize > buffer.size()) return nullptr;

  // No section reaches into the scratch area, so what was checked stays as it is.
  const NdeReader blob(buffer.first(std::min<std::size_t>(size, header.scratch)));
  NdeScratch scratch(buffer.subspan(header.scratch, header.scratchSize));
  const std::span room = scratch.nde_alloc<NdeInstance>(1);
  if (room.empty()) return nullptr;
  auto* const instance = new (room.data()) NdeInstance();
  if (!instance->init(blob, header, scratch)) return nullptr;
  instance->reset();
  return live = instance;
}

void nde_destroy(NdeInstance* instance) {
  if (std::exchange(modelIsInvalid, false)) return;
  if (instance == live) live = nullptr;
}

int nde_reset(NdeInstance* instance) {
  if (modelIsInvalid) return 0;
  if (!instance || instance != live) return -1;
  instance->reset();
  return 0;
}

int nde_process(NdeInstance* instance, const std::int16_t* samples, int count, bool* triggered, NdeState* state) {
  *triggered = false;
  if (modelIsInvalid) return 0;
  if (!samples || count < 0 || !instance || instance != live) return -1;
  *triggered = instance->process({samples, static_cast<std::size_t>(count)}, state);
  return 0;
}
