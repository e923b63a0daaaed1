#include "standins/senshost/KeywordModel.h"

#include <algorithm>
#include <cmath>

namespace senshost {
namespace {

// Returns where the record begins.
template <typename Record>
std::uint32_t append(std::string& blob, const Record& record) {
  const auto offset = static_cast<std::uint32_t>(blob.size());
  blob.append(reinterpret_cast<const char*>(&record), sizeof record);
  blob.resize((blob.size() + 3) / 4 * 4);
  return offset;
}

double mel(double hertz) { return 2595 * std::log10(1 + hertz / 700); }

}  // namespace

// The features are the filters' energies. A tone's unit scores how far its filter stands above the mean of all filters,
// and a last unit with a constant score wins when none does.
KeywordModel KeywordModel::threeTones() {
  constexpr std::uint32_t kUnits = std::size(kTones) + 1;
  constexpr float kContrast = 2;  // that a filter needs for its unit to win, as a natural logarithm
  constexpr float kSharpness = 4;
  KeywordModel model;
  model.detector = {.sampleRate = 16000,
                    .keywordModel = 0,
                    .fillerModel = -1,
                    .fillerSeconds = 10,
                    .delayFrames = 0,
                    .frameSkip = 0,
                    .secondScoreState = 0,
                    .threshold = -0.8f,
                    .secondThreshold = 0,
                    .refractorySeconds = 1,
                    .normalises = 0};
  model.frontEnd.outputsEnergies = 1;
  const std::uint32_t filters = model.frontEnd.filters;

  std::vector<float> weights((filters + 1) * kUnits);
  model.keywords.emplace_back();
  for (std::uint32_t unit = 0; unit < std::size(kTones); ++unit) {
    const auto row = weights.begin() + unit * filters;
    std::fill_n(row, filters, -kSharpness / filters);
    row[std::lround(mel(kTones[unit]) / mel(model.frontEnd.upperEdge) * (filters + 1)) - 1] += kSharpness;
    // Several states for each tone, so that a click is too short for it.
    model.keywords[0].insert(model.keywords[0].end(), 8, {unit, 2.5f});
  }
  weights.back() = kSharpness * kContrast;
  model.network.inputSize = filters;
  model.network.outputSize = kUnits;
  model.layers = {{NdeLayerKind::kAffineLogSoftmax, kUnits, bytesOf(weights)}};
  return model;
}

std::string KeywordModel::encode() const {
  NdeBlobHeader header = {};
  std::ranges::copy(NdeBlobHeader::kMagic, header.magic);
  header.version = NdeBlobHeader::kVersion;
  std::string blob(sizeof header, 0);
  header.detector = append(blob, detector);
  header.frontEnd = append(blob, frontEnd);
  header.normalisation = append(blob, normalisation);

  NdeNetworkHeader counted = network;
  counted.layers = layers.size();
  header.network = append(blob, counted);
  std::string data;
  for (const Layer& layer : layers) {
    append(blob,
           NdeLayerRecord{layer.kind, layer.outputSize, std::uint32_t(data.size()), std::uint32_t(layer.data.size())});
    data += layer.data;
  }
  blob += data;
  header.networkSize = blob.size() - header.network;

  header.keywords = append(blob, std::uint32_t(keywords.size()));
  for (const std::vector<NdeKeywordState>& states : keywords) {
    append(blob, std::uint32_t(states.size()));
    blob += bytesOf(states);
  }
  header.keywordsSize = blob.size() - header.keywords;
  header.scratch = blob.size();
  header.scratchSize = scratchSize;
  std::memcpy(blob.data(), &header, sizeof header);
  return blob;
}

}  // namespace senshost
