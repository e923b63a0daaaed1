#include "sensfirm/Audio/haptics/VorteXWQAudioButtonHaptics.h"

#include <algorithm>
#include <cstring>

#include "sensfirm/Vnx/util/FixedPoint.h"
#include "sensfirm/Vnx/util/VnxData.h"

namespace {

constexpr AudioLog kLog("VorteXWQAudioButtonHaptics");
using Key = VorteXWQButtonHapticsProperties;

constexpr std::uint32_t kNoAsset = 0xffffffff;

bool verifyAssetChecksum(const ButtonHapticsAsset& asset) {
  std::uint16_t sum = 0;
  for (std::uint32_t at = 0; at < offsetof(ButtonHapticsAsset, check); at += sizeof sum) {
    std::uint16_t word = 0;
    Vnx_read(&asset, sizeof asset, &word, at);
    sum ^= word;
  }
  return sum == asset.check;
}

// A track's first sample is never played. A product that is too large wraps.
std::int16_t sampleAt(const ButtonHapticsAsset::Track& track, std::uint32_t start, std::uint32_t position,
                      std::int32_t gain) {
  const std::uint32_t length = std::min<std::uint32_t>(track.length, ButtonHapticsAsset::kTrackSamples);
  if (position <= start || position - start >= length) return 0;
  return static_cast<std::int16_t>(std::int64_t{gain} * track.samples[position - start] >> 16);
}

}  // namespace

VorteXWQAudioButtonHaptics::VorteXWQAudioButtonHaptics(VorteXWQAudioPropertyTable& table, VorteXWQAudioChain* chain)
    : VorteXWQAudioNode(kIdentifier, kIdentifier, table, kAttachable, chain, {.downstream = 1, .upstream = 0}) {
  table.define(Key::kAssetCount, kSlots);
  table.define(Key::kSamplesPerTrack, ButtonHapticsAsset::kTrackSamples);
  table.define(Key::kCurrentAsset, kNoAsset);
  table.define(Key::kCurrentGain, VNX_FIXED_ONE);
  for (std::uint32_t key = Key::kFirstPlayCount; key <= Key::kLastPlayCount; ++key) table.define(key);
  table.define(Key::kChecksumFailures);
  for (std::uint16_t slot = 0; slot < kSlots; ++slot) {
    mAssets[slot].index = slot;
    table.defineData(Key::kFirstAsset + slot, &mAssets[slot]);
  }
}

VnxStatus VorteXWQAudioButtonHaptics::ready(RunLoop*) {
  const VorteXWQAudioChain* const chain = getChainControl();
  if (!chain) return kLog.null("chainControl", VNX_ST_NO_RESOURCE);
  if (!chain->hasAltOutputChannels()) return VNX_ST_OK;
  AUDIO_TRY("chainControl->getAltOutputChIndex(kButHapChIdHaptics, mHapticsIndex)",
            chain->getAltOutputChIndex(kButHapChIdHaptics, &mHapticsIndex));
  return kLog.call("chainControl->getAltOutputChIndex(kButHapChIdAudio, mAudioIndex)",
                   chain->getAltOutputChIndex(kButHapChIdAudio, &mAudioIndex));
}

VnxStatus VorteXWQAudioButtonHaptics::getProperty(std::uint32_t key, void* out, std::uint32_t* size) {
  if (key < Key::kFirstAsset || key > Key::kLastAsset) return VorteXWQAudioNode::getProperty(key, out, size);
  const std::uint32_t slot = key - Key::kFirstAsset;
  if (slot >= value(Key::kAssetCount)) return VNX_ST_UNSUPPORTED;
  if (!out) return kLog.null("outPropertyData", VNX_ST_BAD_ARGUMENT);
  if (!size) return kLog.null("inoutPropertyDataSize", VNX_ST_BAD_ARGUMENT);
  if (slot >= kSlots) return kLog.null("resourceAssetPtr", VNX_ST_BAD_ARGUMENT);

  const ButtonHapticsAsset& asset = mAssets[slot];
  const VorteXWQButtonHapticsAssetResourceInfo info{asset.index,   asset.audioOffset,   asset.altHapticStart,
                                                    asset.altTail, asset.haptic.length, asset.audio.length};
  if (Vnx_answer(out, size, info) == VNX_ST_OK) return VNX_ST_OK;
  return kLog.condition("!(dataSize < sizeof(VorteXWQButtonHapticsAssetResourceInfo))", VNX_ST_BAD_ARGUMENT);
}

VnxStatus VorteXWQAudioButtonHaptics::_setProperty(std::uint32_t key, const void* data, std::uint32_t size) {
  if (!data) return kLog.null("inPropertyData", VNX_ST_BAD_ARGUMENT);
  if (key >= Key::kFirstAsset && key <= Key::kLastAsset) return storeAsset(key, data, size);

  const bool isCounter = (key >= Key::kFirstPlayCount && key <= Key::kLastPlayCount) || key == Key::kChecksumFailures;
  if (!isCounter && key != Key::kCurrentAsset && key != Key::kCurrentGain)
    return VorteXWQAudioNode::_setProperty(key, data, size);
  if (size > sizeof(std::uint32_t)) return kLog.condition("sizeof(uint32_t) >= inPropertySize", VNX_ST_BAD_ARGUMENT);
  value(key) = isCounter ? 0 : firstWord(data, size);
  return VNX_ST_OK;
}

// An asset with a wrong check word is reported, but stays and can be played.
VnxStatus VorteXWQAudioButtonHaptics::storeAsset(std::uint32_t key, const void* data, std::uint32_t size) {
  const AudioLog::Place place("_setProperty");
  const std::uint32_t slot = key - Key::kFirstAsset;
  if (slot >= kSlots) return kLog.refusal(VNX_ST_BAD_ARGUMENT, place);
  if (VorteXWQAudioNode::_setProperty(key, data, size) != VNX_ST_OK)
    return kLog.condition("super::_setProperty(inProperty, inPropertyData, inPropertySize) == kSuccess",
                          VNX_ST_BAD_ARGUMENT, place);
  if (verifyAssetChecksum(mAssets[slot])) return VNX_ST_OK;
  ++value(Key::kChecksumFailures);
  return kLog.condition("verifyAssetChecksum", VNX_ST_BAD_ARGUMENT, place);
}

const ButtonHapticsAsset* VorteXWQAudioButtonHaptics::_indexToAsset(std::uint32_t index) {
  const std::span inUse(mAssets.data(), std::min(value(Key::kAssetCount), kSlots));
  const auto found = std::ranges::find(inUse, index, &ButtonHapticsAsset::index);
  return found == inUse.end() ? nullptr : &*found;
}

VnxStatus VorteXWQAudioButtonHaptics::_startAudio(bool*) {
  mPosition = 0;
  const ButtonHapticsAsset* const asset = currentAsset();
  if (!asset)
    return kLog.condition(
        "_indexToAsset(mPropertyTable[VorteXWQButtonHapticsProperties::kCurrentAsset].value, nullptr, "
        "&curAssetPlayCountProperty)",
        VNX_ST_NO_ASSET);
  ++value(Key::kFirstPlayCount + (asset - mAssets.data()));
  ++value(AudioNodeProperties::kIOCycleCount);
  return VNX_ST_OK;
}

std::uint32_t VorteXWQAudioButtonHaptics::_getInputFramesAvailable(bool* isEnd) {
  *isEnd = true;
  const ButtonHapticsAsset* const asset = currentAsset();
  if (!asset) return 0;
  const std::uint32_t tail = getAltOutputMode() ? asset->altTail : 0;
  const std::uint32_t end = hapticStart(*asset) + std::max<std::uint32_t>(asset->haptic.length + tail,
                                                                          asset->audioOffset + asset->audio.length);
  *isEnd = mPosition >= end;
  return *isEnd ? 0 : end - mPosition;
}

VnxStatus VorteXWQAudioButtonHaptics::_readInputFrames(std::span<std::uint8_t> buffer, std::uint32_t frames,
                                                       FrameTime* when) {
  if (!buffer.data()) return kLog.null("inBuffer", VNX_ST_BAD_ARGUMENT);
  const ButtonHapticsAsset* const asset = currentAsset();
  if (!asset)
    return kLog.condition(
        "_indexToAsset(mPropertyTable[VorteXWQButtonHapticsProperties::kCurrentAsset].value, &resource, nullptr)",
        VNX_ST_NO_ASSET);

  const auto gain = static_cast<std::int32_t>(value(Key::kCurrentGain));
  const std::uint32_t start = hapticStart(*asset);
  std::int16_t frame[2];
  frames = std::min<std::uint32_t>(frames, buffer.size() / sizeof frame);
  for (std::uint32_t i = 0; i < frames; ++i, ++mPosition) {
    frame[mHapticsIndex] = sampleAt(asset->haptic, start, mPosition, gain);
    frame[mAudioIndex] = sampleAt(asset->audio, start + asset->audioOffset, mPosition, gain);
    std::memcpy(&buffer[i * sizeof frame], frame, sizeof frame);
  }
  value(AudioNodeProperties::kBytesWritten) += frames * sizeof frame;
  *when = _updateFrameCounter(frames);
  return VNX_ST_OK;
}
