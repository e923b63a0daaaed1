#include "sensfirm/Audio/nde/NdeNetwork.h"

bool NdeNetwork::init(NdeReader section, std::uint32_t featureSize, NdeScratch& scratch) {
  const auto header = section.read<NdeNetworkHeader>();
  section.array<std::uint32_t>((std::uint64_t{header.nameLength} + 3) / 4);
  const std::span records = section.array<NdeLayerRecord>(header.layers);
  layers_ = scratch.nde_alloc<NdeLayer>(records.size());
  if (layers_.empty()) return false;

  std::uint32_t size = header.inputSize;
  for (std::size_t i = 0; i < records.size(); ++i) {
    const NdeLayerRecord& record = records[i];
    if (!layers_[i].init(record.kind, size, record.outputSize, section.part(record.dataOffset, record.dataSize),
                         scratch))
      return false;
    size = record.outputSize;
  }
  if (size != header.outputSize) return false;
  output_ = scratch.nde_alloc<float>(size);
  if (header.contextFrames < 2) return scratch.isGood() && header.inputSize <= featureSize;

  const std::uint32_t width = header.contextWidth ? header.contextWidth : featureSize;
  spliced_ = scratch.nde_alloc<float>(std::uint64_t{header.contextFrames} * width);
  return width <= featureSize && header.inputSize <= spliced_.size() &&
         context_.init({header.contextFrames, width}, scratch);
}

void NdeNetwork::resetStates() {
  context_.reset();
  for (NdeLayer& layer : layers_) layer.resetState();
}

std::span<const float> NdeNetwork::addContext(std::span<const float> features) {
  if (spliced_.empty()) return features;
  const std::uint32_t untilMiddle = context_.depth() / 2 + 1;
  context_.push(features, untilMiddle);
  if (context_.pushes() < untilMiddle) return {};
  context_.write(spliced_.data());
  return spliced_;
}

std::span<const float> NdeNetwork::forward(std::span<const float> input) {
  float between[2][NdeLayer::kWidest];
  const float* x = input.data();
  for (std::size_t i = 0; i < layers_.size(); ++i) {
    float* const y = i + 1 == layers_.size() ? output_.data() : between[i % 2];
    layers_[i].forward(x, y);
    x = y;
  }
  return output_;
}
