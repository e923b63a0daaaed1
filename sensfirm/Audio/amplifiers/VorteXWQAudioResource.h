#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>

#include "sensfirm/Vnx/service/Vnx_status.h"
#include "sensfirm/kernel/MVK_tag.h"

// How the host uploads a sound: this header, then a resource descriptor.
struct [[gnu::packed]] AssetUploadHeader {
  // The descriptor, if it lies within the packet and its bytes give the check word.
  static std::optional<std::span<const std::uint8_t>> unpack(const void* packet, std::uint32_t size);

  std::uint32_t check;  // XOR of the descriptor's bytes
  std::uint32_t unused;
  std::uint64_t dataSize;
};
static_assert(sizeof(AssetUploadHeader) == 16);

// A resource descriptor starts with the first record. In version 2 the second follows, and then the samples.
struct [[gnu::packed]] VorteXWQAudioResource_t {
  std::uint32_t type = MVK_tag("none");
  std::uint16_t version = 0;
  std::uint16_t index = 0;  // the asset's slot
};
struct [[gnu::packed]] VorteXWQAudioPCMResourceV2_t {
  std::uint16_t sampleRate;  // Hz
  std::uint8_t bitDepth;
  std::uint8_t loopCount;
  std::uint16_t preSilenceFrames;
  std::uint16_t postSilenceFrames;
  std::uint16_t dataSize;  // bytes
};
static_assert(sizeof(VorteXWQAudioResource_t) + sizeof(VorteXWQAudioPCMResourceV2_t) == 18);

// One short sound. Without memory of its own it refers to the samples of the descriptor that it was parsed from.
class VorteXWQAudioPCMResource {
 public:
  VorteXWQAudioPCMResource() = default;
  VorteXWQAudioPCMResource(const VorteXWQAudioPCMResource&) = delete;
  // Copies the format and the samples, as far as they fit into this resource's memory.
  VorteXWQAudioPCMResource& operator=(const VorteXWQAudioPCMResource& source);

  // These two fail with VNX_ST_WRITE_LOCKED while the resource is locked.
  VnxStatus updateWithResource(std::span<const std::uint8_t> descriptor);
  VnxStatus relocate(std::span<std::uint8_t> memory);

  void lockWriteAccess(bool lock);  // counts
  bool isWriteAccessLocked() const { return mLockRefCount > 0; }

  std::span<const std::uint8_t> getData() const { return mSamples; }
  std::size_t getBufferSize() const { return mSamples.size(); }
  std::span<std::uint8_t> memory() const { return mMemory; }
  std::uint16_t index() const { return mHeader.index; }
  const VorteXWQAudioPCMResourceV2_t& format() const { return mFormat; }
  std::uint32_t bytesPerSample() const { return mFormat.bitDepth / 8; }

 private:
  VnxStatus parse(std::span<const std::uint8_t> descriptor);
  void keep(std::span<const std::uint8_t> samples);

  std::span<std::uint8_t> mMemory;
  std::span<const std::uint8_t> mSamples;
  VorteXWQAudioResource_t mHeader;
  VorteXWQAudioPCMResourceV2_t mFormat = {};
  std::int32_t mLockRefCount = 0;
};
