#include "sensfirm/Audio/nde/nde.h"

#include <gmock/gmock.h>

#include <cmath>
#include <numbers>
#include <random>

#include "sensfirm/Audio/nde/NdeFrontEnd.h"
#include "sensfirm/Audio/nde/NdeMeanNormaliser.h"
#include "sensfirm/Audio/nde/NdeNetwork.h"
#include "standins/senshost/KeywordModel.h"

namespace {

using senshost::KeywordModel;
using testing::FloatNear;
using testing::Pointwise;
using Floats = std::vector<float>;
using Samples = std::vector<std::int16_t>;
using enum NdeLayerKind;

constexpr int kSampleRate = 16000;

Samples tone(double hertz, int milliseconds) {
  Samples samples(kSampleRate / 1000 * milliseconds);
  for (std::size_t i = 0; i < samples.size(); ++i)
    samples[i] = 8000 * std::sin(2 * std::numbers::pi * hertz * i / kSampleRate);
  return samples;
}

class KeywordDetector : public testing::Test {
 protected:
  ~KeywordDetector() override { nde_destroy(instance_); }

  bool load(const std::string& model) {
    nde_destroy(instance_);
    model.copy(reinterpret_cast<char*>(buffer_.data()), model.size());
    return (instance_ = nde_create(buffer_, model.size()));
  }

  // In packets, as the microphone sends them. Returns the number of detections.
  int hear(const Samples& samples) {
    int detections = 0;
    for (std::size_t at = 0; at < samples.size(); at += 320) {
      bool triggered = false;
      NdeState state;
      EXPECT_EQ(nde_process(instance_, &samples[at], 320, &triggered, &state), 0);
      if (triggered) detected_ = state;
      detections += triggered;
    }
    return detections;
  }

  int sayKeyword() {
    int detections = 0;
    for (const double hertz : KeywordModel::kTones) detections += hear(tone(hertz, 200));
    return detections;
  }

  std::vector<std::uint8_t> buffer_ = std::vector<std::uint8_t>(40960);
  NdeScratch scratch_{buffer_};
  NdeInstance* instance_ = nullptr;
  NdeState detected_ = {};
};

TEST_F(KeywordDetector, FindsTheKeywordOncePerRefractoryTimeAlsoWhenItSkipsFrames) {
  for (const std::uint32_t skip : {0, 1}) {
    KeywordModel model = KeywordModel::threeTones();
    model.detector.frameSkip = skip;
    for (NdeKeywordState& state : model.keywords[0]) state.expectedFrames /= skip + 1;  // they count decoded frames
    ASSERT_TRUE(load(model.encode()));
    EXPECT_EQ(hear(tone(0, 1000)), 0);
    EXPECT_EQ(sayKeyword(), 1);
    EXPECT_NEAR(detected_.start, 1.1 * kSampleRate, 0.11 * kSampleRate);
    EXPECT_NEAR(detected_.end, 1.5 * kSampleRate, 0.1 * kSampleRate);
    EXPECT_EQ(sayKeyword(), 0);
    hear(tone(0, 2000));
    EXPECT_EQ(sayKeyword(), 1);
  }
}

TEST_F(KeywordDetector, ABadHeaderLeavesItIdleButNotFailing) {
  std::string model = KeywordModel::threeTones().encode();
  EXPECT_FALSE(load(model.substr(0, 47)));
  EXPECT_EQ(nde_reset(nullptr), -1);
  model[0] = 'X';
  EXPECT_FALSE(load(model));
  EXPECT_EQ(nde_reset(nullptr), 0);
}

// Under the sanitizers this shows that no word of a model leads outside its buffer.
TEST_F(KeywordDetector, SurvivesAnyWordOfItsModelBeingWrong) {
  KeywordModel rich = KeywordModel::threeTones();
  rich.frontEnd.outputsEnergies = 0;
  rich.detector.normalises = 1;
  rich.normalisation = {.windowFrames = 3, .unused = 0, .decay = 0.9f};
  rich.network.contextFrames = 2;
  rich.network.contextWidth = 2;
  rich.network.inputSize = 4;
  rich.layers = {{kSplice, 8, KeywordModel::bytesOf<std::uint32_t>({1, 1})},
                 {kGather, 2, KeywordModel::bytesOf<std::uint32_t>({6, 2, 0, 0})},
                 {kBlockAffine, 2, KeywordModel::bytesOf<std::uint32_t>({0, 0, 2})},
                 {kAffine8LogSoftmax, 4, std::string(4 * 16 + 4 * 4 + 4, 1)}};
  const std::string model = rich.encode();
  ASSERT_TRUE(load(model));

  const Samples sound = tone(700, 80);
  for (std::size_t at = 0; at < model.size(); at += 4) {
    for (const std::uint32_t word : {0u, 3u, 400u, 0x7fc00000u, 0x4b000000u, 0xffffffffu}) {
      if (load(std::string(model).replace(at, 4, KeywordModel::bytesOf<std::uint32_t>({word})))) hear(sound);
    }
  }
}

TEST_F(KeywordDetector, LayersComputeWhatTheirKindSays) {
  const auto floats = KeywordModel::bytesOf<float>;
  const auto words = KeywordModel::bytesOf<std::int32_t>;
  const std::string rowOfBytes = KeywordModel::bytesOf<std::int8_t>({2, -4, 0, 10}) + std::string(12, 0);
  const struct {
    NdeLayerKind kind;
    std::string data;
    Floats y;
  } cases[] = {
      {kAffine, floats({1, 2, 3, 4, 0, 0, 0, -1, 10, 20}), {10 + 0.2f + 0.8f - 3 + 8, 18}},
      {kAffineLogistic, floats({0, 0, 0, 1, -1}), {0.731059f}},
      {kAffineLogSoftmax, floats({0, 0, 0, 1, 0, 0, 0, 0, 500, 501}), {-0.313262f, -1.313262f}},
      {kBlockAffine, floats({1, 10, 5}) + words({2}), {9.2f, 24}},
      {kAffine8, rowOfBytes + words({100}) + floats({51}), {(2 * 51 - 4 * 102 + 10 * 254 + 100) * 0.2f}},
      {kShiftAndScale, floats({1, 2, 0, 3, 2, 4, -2, 5}), {2.4f, 1.2f, 4, 0}},
      {kBias, floats({1, 2, 3, 4}), {1.2f, 2.4f, 2, 6}},
      {kScale, floats({1, 2, 3, 4}), {0.2f, 0.8f, -3, 8}},
      {kClamp, "", {0.2f, 0.4f, 0, 1}},
      {kGather, words({2, 2, 0, 1, 0, 0}), {-1, 2, 0.2f}},
  };
  const Floats x = {0.2f, 0.4f, -1, 2};
  for (const auto& [kind, data, expected] : cases) {
    const std::vector<std::uint8_t> bytes(data.begin(), data.end());
    NdeLayer layer;
    ASSERT_TRUE(layer.init(kind, x.size(), expected.size(), NdeReader(bytes), scratch_)) << int(kind);
    Floats y(expected.size());
    layer.forward(x.data(), y.data());
    EXPECT_THAT(y, Pointwise(FloatNear(1e-3), expected)) << int(kind);
  }
}

TEST_F(KeywordDetector, ASplicerTakesEveryOtherFrameBeforeTheNewest) {
  NdeSplicer splicer;
  ASSERT_TRUE(splicer.init({.frames = 3, .width = 1, .newestAge = 1, .gap = 1}, scratch_));
  Floats y(3);
  for (float frame = 1; frame <= 5; ++frame) splicer.push({&frame, 1}, splicer.depth());
  splicer.write(y.data());
  EXPECT_EQ(y, (Floats{1, 2, 4}));
}

TEST_F(KeywordDetector, TheNormaliserSubtractsTheWindowsMeanFromItsMiddle) {
  NdeMeanNormaliser normaliser;
  ASSERT_TRUE(normaliser.init({.windowFrames = 3, .unused = 0, .decay = 1}, 1, scratch_));
  Floats output;
  for (const float feature : {2.0f, 4.0f, 12.0f, 5.0f})
    for (const float value : normaliser.process({&feature, 1})) output.push_back(value);
  EXPECT_EQ(output, (Floats{2 - 3, 4 - 6, 12 - 7}));
}

// Ten times the amplitude adds ln(10) to each of the 26 energies, which only coefficient 0 sees.
TEST_F(KeywordDetector, OnlyTheLastCepstralCoefficientTellsTheLoudness) {
  const auto cepstrum = [&](int gain) {
    NdeFrontEnd frontEnd;
    EXPECT_TRUE(frontEnd.init({}, kSampleRate, scratch_));
    std::minstd_rand random;
    Samples noise(401);
    for (std::int16_t& sample : noise) sample = gain * (static_cast<int>(random() % 2001) - 1000);
    EXPECT_TRUE(frontEnd.frontEndProcess(std::span(noise).first(400)).empty());
    const std::span features = frontEnd.frontEndProcess(std::span(noise).last(1));
    return Floats(features.begin(), features.end());
  };
  Floats expected = cepstrum(1);
  ASSERT_EQ(expected.size(), 13u);
  expected.back() += std::sqrt(2.0f / 26) * 26 * std::log(10.0f);
  EXPECT_THAT(cepstrum(10), Pointwise(FloatNear(0.01), expected));
}

}  // namespace
