#include "sensfirm/Audio/nde/NdeLayer.h"

#include <algorithm>
#include <cmath>
#include <functional>

#include "sensfirm/Audio/dsp/vdsp.h"

namespace {

using enum NdeLayerKind;

constexpr float kQuantisationSteps = 255;

constexpr std::uint32_t paddedRow(std::uint32_t inputs) { return (inputs + 15) / 16 * 16; }

void logistic(float* y, std::int32_t count) { dsp_sigmoid(y, &count); }

// The largest value is taken out first, so that no exponential overflows.
void logSoftmax(float* y, std::uint32_t count) {
  constexpr std::int32_t kOne = 1;
  const float largest = *std::max_element(y, y + count);
  float sum = 0;
  for (std::uint32_t i = 0; i < count; ++i) {
    float term = y[i] - largest;
    dsp_exp(&term, &term, &kOne);
    sum += term;
  }
  dsp_log(&sum, &sum, &kOne);
  const float shift = -(largest + sum);
  dsp_add_scalar(y, 1, &shift, y, 1, count);
}

}  // namespace

bool NdeLayer::init(NdeLayerKind kind, std::uint32_t inputSize, std::uint32_t outputSize, NdeReader data,
                    NdeScratch& scratch) {
  kind_ = kind;
  inputs_ = inputSize;
  outputs_ = outputSize;
  if (!inputs_ || !outputs_ || outputs_ > kWidest) return false;
  switch (kind) {
    case kAffine:
    case kAffineLogistic:
    case kAffineLogSoftmax:
      return initAffine(data, 1);
    case kBlockAffine:
      return initAffine(data, data.readLast<std::uint32_t>());
    case kAffine8:
    case kAffine8Logistic:
    case kAffine8LogSoftmax:
      return initAffine8(data);
    case kShiftAndScale:
    case kBias:
    case kScale:
      values_ = data.array<float>(std::uint64_t{inputs_} * (kind == kShiftAndScale ? 2 : 1)).data();
      return data.isGood() && inputs_ == outputs_;
    case kClamp:
      return inputs_ == outputs_;
    case kLogistic:
      return inputs_ >= outputs_;
    case kSplice:
      return initSplice(data, scratch);
    case kGather:
      return initGather(data);
  }
  return false;
}

bool NdeLayer::initAffine(NdeReader& data, std::uint32_t blocks) {
  if (!blocks || inputs_ % blocks || outputs_ % blocks) return false;
  blocks_ = blocks;
  values_ = data.array<float>((std::uint64_t{inputs_} / blocks + 1) * (outputs_ / blocks)).data();
  return data.isGood();
}

bool NdeLayer::initAffine8(NdeReader& data) {
  if (inputs_ > kWidest) return false;
  scale_ = static_cast<float>(data.readLast<float>() * (1.0 / kQuantisationSteps));
  bytes_ = data.array<std::int8_t>(outputs_ * paddedRow(inputs_)).data();
  data.array<std::int32_t>(outputs_);
  return data.isGood();
}

bool NdeLayer::initSplice(NdeReader& data, NdeScratch& scratch) {
  const auto newestAge = data.read<std::uint32_t>();
  const auto gap = data.read<std::uint32_t>();
  splicer_ = scratch.nde_alloc<NdeSplicer>(1).data();
  return data.isGood() && splicer_ && outputs_ % inputs_ == 0 &&
         splicer_->init({outputs_ / inputs_, inputs_, newestAge, gap}, scratch);
}

bool NdeLayer::initGather(NdeReader& data) {
  runs_ = data.array<Run>(0).data();
  std::uint64_t gathered = 0;
  for (Run run = data.read<Run>(); run.count; run = data.read<Run>()) {
    if (run.offset > inputs_ || run.count > inputs_ - run.offset) return false;
    gathered += run.count;
  }
  return data.isGood() && gathered == outputs_;
}

void NdeLayer::resetState() {
  if (kind_ == kSplice) splicer_->reset();
}

void NdeLayer::forward(const float* x, float* y) {
  switch (kind_) {
    case kAffine:
    case kAffineLogistic:
    case kAffineLogSoftmax:
    case kBlockAffine:
      affine(x, y);
      break;
    case kAffine8:
    case kAffine8Logistic:
    case kAffine8LogSoftmax:
      affine8(x, y);
      break;
    case kShiftAndScale:
      for (std::uint32_t i = 0; i < inputs_; ++i) y[i] = (x[i] + values_[2 * i]) * values_[2 * i + 1];
      break;
    case kBias:
      std::transform(x, x + inputs_, values_, y, std::plus{});
      break;
    case kScale:
      dsp_mul(x, 1, values_, 1, y, 1, inputs_);
      break;
    case kClamp:
      std::transform(x, x + inputs_, y, [](float value) { return value <= 0 ? 0 : std::min(value, 1.0f); });
      break;
    case kLogistic:
      std::copy_n(x, outputs_, y);
      break;
    case kSplice:
      splicer_->push({x, inputs_}, splicer_->depth());
      splicer_->write(y);
      break;
    case kGather:
      gather(x, y);
      break;
  }
  if (kind_ == kAffineLogistic || kind_ == kAffine8Logistic || kind_ == kLogistic) logistic(y, outputs_);
  if (kind_ == kAffineLogSoftmax || kind_ == kAffine8LogSoftmax) logSoftmax(y, outputs_);
}

void NdeLayer::affine(const float* x, float* y) const {
  const std::uint32_t columns = inputs_ / blocks_;
  const std::uint32_t rows = outputs_ / blocks_;
  for (std::uint32_t block = 0; block < blocks_; ++block, x += columns, y += rows) {
    std::copy_n(values_ + rows * columns, rows, y);
    dsp_sgemv(DSP_ROW_MAJOR, DSP_NO_TRANSPOSE, rows, columns, 1, values_, columns, x, 1, 1, y, 1);
  }
}

// Inputs from 0 to 1 become bytes, with zeros up to the end of a padded row. The sums wrap, as they do in the vector
// unit.
void NdeLayer::affine8(const float* x, float* y) const {
  static_assert(kWidest == paddedRow(kWidest));
  std::uint8_t quantised[kWidest] = {};
  for (std::uint32_t i = 0; i < inputs_; ++i)
    quantised[i] = static_cast<std::uint8_t>(std::lrint(x[i] * kQuantisationSteps));

  const std::size_t stride = paddedRow(inputs_);
  const std::int8_t* weights = bytes_;
  const auto* const biases = reinterpret_cast<const std::uint32_t*>(bytes_ + outputs_ * stride);
  for (std::uint32_t row = 0; row < outputs_; ++row, weights += stride) {
    std::uint32_t sum = biases[row];
    for (std::size_t i = 0; i < stride; ++i) sum += weights[i] * quantised[i];
    y[row] = static_cast<float>(static_cast<std::int32_t>(sum)) * scale_;
  }
}

void NdeLayer::gather(const float* x, float* y) const {
  for (const Run* run = runs_; run->count; ++run) y = std::copy_n(x + run->offset, run->count, y);
}
