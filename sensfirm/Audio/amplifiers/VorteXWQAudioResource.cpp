#include "sensfirm/Audio/amplifiers/VorteXWQAudioResource.h"

#include <algorithm>
#include <numeric>

#include "sensfirm/Audio/graph/AudioLog.h"
#include "sensfirm/Vnx/util/VnxData.h"

namespace {
constexpr AudioLog kLog("VorteXWQAudioResource");
}

std::optional<std::span<const std::uint8_t>> AssetUploadHeader::unpack(const void* packet, std::uint32_t size) {
  AssetUploadHeader header;
  if (!Vnx_read(packet, size, &header) || header.dataSize > size - sizeof header) return std::nullopt;
  const std::span descriptor(static_cast<const std::uint8_t*>(packet) + sizeof header, header.dataSize);
  if (std::accumulate(descriptor.begin(), descriptor.end(), 0u, std::bit_xor{}) != header.check) return std::nullopt;
  return descriptor;
}

VnxStatus VorteXWQAudioPCMResource::updateWithResource(std::span<const std::uint8_t> descriptor) {
  const VnxStatus status = parse(descriptor);
  if (status != VNX_ST_OK)
    AUDIO_LOG("VorteXWQAudioPCMResource::%s(inResourceDataSize=%lu, inResourceData=%p) failed [errorCode: 0x%x]",
              __func__, descriptor.size(), descriptor.data(), status);
  return status;
}

VnxStatus VorteXWQAudioPCMResource::parse(std::span<const std::uint8_t> descriptor) {
  constexpr std::uint16_t kVersionWithSamples = 2;
  constexpr char kHoldsHeader[] = "sizeof(VorteXWQAudioResource_t<VorteXWQAudioPCMResourceV2_t>) <= inResourceDataSize";
  const AudioLog::Place place("updateWithResource");
  if (!descriptor.data())
    return kLog.assertion("result == 0 ", kLog.null("resourceDescriptor", VNX_ST_BAD_ARGUMENT, place));
  if (isWriteAccessLocked())
    return kLog.assertion("result == 0 ", kLog.condition("!(isWriteAccessLocked())", VNX_ST_WRITE_LOCKED, place));

  if (!Vnx_read(descriptor.data(), descriptor.size(), &mHeader))
    return kLog.assertion(kHoldsHeader, VNX_ST_BAD_ARGUMENT);
  if (mHeader.version != kVersionWithSamples) return VNX_ST_OK;
  VorteXWQAudioPCMResourceV2_t format;
  if (!Vnx_read(descriptor.data(), descriptor.size(), &format, sizeof mHeader))
    return kLog.assertion(kHoldsHeader, VNX_ST_BAD_ARGUMENT);
  const std::span samples = descriptor.subspan(sizeof mHeader + sizeof format);
  if (format.dataSize > samples.size()) return kLog.assertion(kHoldsHeader, VNX_ST_BAD_ARGUMENT);

  mFormat = format;
  mSamples = samples.first(format.dataSize);
  if (!mSamples.empty() && mSamples.size() <= mMemory.size()) keep(mSamples);
  return VNX_ST_OK;
}

void VorteXWQAudioPCMResource::keep(std::span<const std::uint8_t> samples) {
  std::ranges::copy(samples, mMemory.begin());
  mSamples = mMemory.first(samples.size());
}

VorteXWQAudioPCMResource& VorteXWQAudioPCMResource::operator=(const VorteXWQAudioPCMResource& source) {
  mFormat = source.mFormat;
  if (!mMemory.data()) {
    AUDIO_LOG("VorteXWQAudioPCMResource::%s(..) unable to copy resource. No memory resource available", __func__);
    return *this;
  }
  if (source.getBufferSize() > mMemory.size())
    AUDIO_LOG("VorteXWQAudioPCMResource::%s(..) bufferSizeToCopy(%lu) > mAllocatedMemoryDataSize(%lu)", __func__,
              source.getBufferSize(), mMemory.size());
  keep(source.mSamples.first(std::min(source.getBufferSize(), mMemory.size())));
  return *this;
}

VnxStatus VorteXWQAudioPCMResource::relocate(std::span<std::uint8_t> memory) {
  if (isWriteAccessLocked()) return kLog.condition("!(isWriteAccessLocked())", VNX_ST_WRITE_LOCKED);
  mMemory = memory;
  mSamples = {};
  return VNX_ST_OK;
}

void VorteXWQAudioPCMResource::lockWriteAccess(bool lock) {
  mLockRefCount += lock ? 1 : -1;
  kLog.expect(mLockRefCount >= 0, "!(mLockRefCount < 0)");
}
