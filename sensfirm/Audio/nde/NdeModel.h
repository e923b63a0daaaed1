#pragma once

#include <cstddef>
#include <cstdint>

// The format of a keyword model. It comes from the host as one blob: a header, five sections in the order of its
// fields, and room for everything that the detector allocates.

struct NdeBlobHeader {
  static constexpr char kMagic[8] = {'C', 'B', 'L', 'O', 'B', 'v', '1', '\n'};
  static constexpr std::uint32_t kVersion = 2;

  char magic[8];
  std::uint32_t version;
  std::uint32_t detector;  // offsets from the start of the blob
  std::uint32_t frontEnd;
  std::uint32_t normalisation;
  std::uint32_t network;
  std::uint32_t networkSize;
  std::uint32_t keywords;  // a count of models; each is a count of states, and that many NdeKeywordState
  std::uint32_t keywordsSize;
  std::uint32_t scratch;
  std::uint32_t scratchSize;
};
static_assert(sizeof(NdeBlobHeader) == 48);

struct [[gnu::packed]] NdeDetectorParameters {
  std::uint32_t sampleRate;  // Hz
  std::uint32_t keywordModel;
  std::int32_t fillerModel;     // negative: the filler takes the network's best output
  std::uint32_t fillerSeconds;  // how long it is expected to last
  std::uint32_t delayFrames;
  std::uint32_t frameSkip;         // the decoder runs once in this many frames plus one
  std::uint32_t secondScoreState;  // this and the second threshold change no output
  float threshold;
  float secondThreshold;
  float refractorySeconds;
  std::uint8_t normalises;
};
static_assert(offsetof(NdeDetectorParameters, normalises) == 40);

// With typical values.
struct NdeFrontEndParameters {
  float frameShift = 100000;  // in units of 100 ns, as the next
  float windowLength = 250000;
  float preEmphasis = 0.97f;
  std::uint8_t removesMean = 1;
  std::uint8_t usesHammingWindow = 1;
  std::uint8_t outputsEnergies = 0;  // and no cepstra
  std::uint8_t usesPower = 0;        // and not the magnitude
  std::uint32_t filters = 26;
  float lowerEdge = -1;    // Hz; negative for 0
  float upperEdge = 7999;  // Hz; negative for half the sample rate
  float frequencyScale = 1;
  float leastHalfWidth = 0;  // Hz
  std::uint32_t coefficients = 12;
  std::uint32_t lifter = 22;
  std::uint8_t addsCoefficient0 = 1;
  std::uint8_t keepsCoefficient0First = 0;
  std::uint8_t mustBeZero = 0;
  std::uint8_t unused = 0;
  float logFloorFactors[2] = {0, 1};
  std::uint8_t derivativeOrder = 0;  // only 0 is supported
  std::uint8_t zero[3] = {};
  std::uint32_t unused2[2] = {2, 2};
};
static_assert(sizeof(NdeFrontEndParameters) == 68 && offsetof(NdeFrontEndParameters, derivativeOrder) == 56);

struct NdeNormalisationParameters {
  std::uint32_t windowFrames;
  std::uint32_t unused;
  float decay;
};

// Followed by the name, padded to whole words, by the layers' records, and by their data.
struct NdeNetworkHeader {
  std::uint8_t unused[28];
  std::uint32_t inputSize;
  std::uint32_t outputSize;
  std::uint32_t layers;
  std::uint32_t contextFrames;  // from 2 on, so many feature vectors are spliced into one input
  std::uint32_t contextWidth;   // values taken from each; 0 for all
  std::uint32_t nameLength;
};
static_assert(sizeof(NdeNetworkHeader) == 52);

enum class NdeLayerKind : std::uint32_t {
  kAffineLogistic = 1,  // weights row by row, then biases
  kAffineLogSoftmax = 2,
  kShiftAndScale = 3,  // a pair for each input
  kBias = 4,
  kAffine8Logistic = 8,  // rows of bytes padded to 16, whole-number biases, and at the very end a factor
  kAffine8LogSoftmax = 9,
  kAffine = 10,
  kClamp = 11,
  kAffine8 = 12,
  kLogistic = 13,
  kSplice = 14,       // the newest frame's age, and the gap between frames
  kBlockAffine = 17,  // one small matrix for all blocks of the input, and at the very end their count
  kGather = 18,       // pairs of offset and count, until a count of 0
  kScale = 19,
};

struct NdeLayerRecord {
  NdeLayerKind kind;
  std::uint32_t outputSize;
  std::uint32_t dataOffset;  // from the end of the records
  std::uint32_t dataSize;
};

struct NdeKeywordState {
  std::uint32_t unit;  // of the network's output
  float expectedFrames;
};
