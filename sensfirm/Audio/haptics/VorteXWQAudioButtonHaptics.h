#pragma once

#include <array>

#include "sensfirm/Audio/graph/VorteXWQAudioChain.h"

// The click of a button: a track for the actuator and one for the speaker. Times and lengths are in frames.
struct ButtonHapticsAsset {
  static constexpr std::uint32_t kTrackSamples = 1024;

  struct Track {
    std::uint16_t length;
    std::int16_t samples[kTrackSamples];
  };

  std::uint16_t index;
  std::uint16_t audioOffset;     // from the start of the haptic track
  std::uint16_t altHapticStart;  // these two count only in the alternate output mode
  std::uint16_t altTail;
  Track haptic;
  Track audio;
  std::uint32_t check;  // XOR of all 16-bit words before it
};
static_assert(sizeof(ButtonHapticsAsset) == 4112 && offsetof(ButtonHapticsAsset, audio) == 2058);

struct VorteXWQButtonHapticsAssetResourceInfo {
  std::uint16_t index;
  std::uint16_t audioOffset;
  std::uint16_t altHapticStart;
  std::uint16_t altTail;
  std::uint16_t hapticLength;
  std::uint16_t audioLength;
};

struct VorteXWQButtonHapticsProperties {
  enum : std::uint32_t {
    kAssetCount = 200,
    kSamplesPerTrack = 201,
    kCurrentAsset = 202,
    kCurrentGain = 203,     // signed, 16 bits behind the point
    kFirstPlayCount = 204,  // of eight slots; a write clears the count
    kLastPlayCount = 211,
    kFirstAsset = 212,  // written as a ButtonHapticsAsset, read as its summary
    kLastAsset = 219,
    kChecksumFailures = 220,
  };
};

// The source of the haptic path. It plays the current asset once, as frames of two 16-bit channels.
class VorteXWQAudioButtonHaptics final : public VorteXWQAudioNode {
 public:
  static constexpr std::uint32_t kIdentifier = MVK_tag("bhap");

  VorteXWQAudioButtonHaptics(VorteXWQAudioPropertyTable& table, VorteXWQAudioChain* chain);

  VnxStatus ready(RunLoop* runLoop) override;
  using VorteXWQAudioNode::getProperty;
  VnxStatus getProperty(std::uint32_t key, void* out, std::uint32_t* size) override;

 private:
  static constexpr std::uint32_t kSlots = 6;

  VnxStatus _setProperty(std::uint32_t key, const void* data, std::uint32_t size) override;
  VnxStatus storeAsset(std::uint32_t key, const void* data, std::uint32_t size);
  VnxStatus _startAudio(bool* pending) override;
  std::uint32_t _getInputFramesAvailable(bool* isEnd) override;
  VnxStatus _readInputFrames(std::span<std::uint8_t> buffer, std::uint32_t frames, FrameTime* when) override;

  const ButtonHapticsAsset* _indexToAsset(std::uint32_t index);  // the first slot in use that has it, or null
  const ButtonHapticsAsset* currentAsset() {
    return _indexToAsset(value(VorteXWQButtonHapticsProperties::kCurrentAsset));
  }
  std::uint32_t hapticStart(const ButtonHapticsAsset& asset) const {
    return getAltOutputMode() ? asset.altHapticStart : 0;
  }

  std::array<ButtonHapticsAsset, kSlots> mAssets = {};
  std::uint32_t mPosition = 0;      // frames since the start
  std::uint32_t mHapticsIndex = 0;  // the channels of a frame
  std::uint32_t mAudioIndex = 1;
};
