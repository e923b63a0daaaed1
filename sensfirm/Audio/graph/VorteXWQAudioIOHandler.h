#pragma once

#include "sensfirm/Audio/graph/VorteXWQAudioChain.h"

struct IOHandlerProperties {
  enum : std::uint32_t {
    kHandlerMode = 200,  // for the host only
    kChannelControl = 201,
    kSupportsListeningOnGestureProp = 202,
    kListeningOnGesture = 203,
  };
};

// The node that moves the frames of a chain through its buffer, from its one upstream node to all downstream ones.
// While it listens on gesture, a wake hint starts it and wakes the host.
class VorteXWQAudioIOHandler : public VorteXWQAudioNode {
 public:
  static constexpr std::uint32_t kType = MVK_tag("io  ");

  struct Setup {
    std::uint32_t identifier;
    std::uint32_t type = kType;
    VorteXWQAudioPropertyTable& table;
    VorteXWQAudioChain* chain;
    std::uint32_t downstreamCount;
    std::span<std::uint8_t> buffer;
    XWQChannelControl* channelControl = nullptr;
    std::uint8_t mode;
  };
  explicit VorteXWQAudioIOHandler(const Setup& setup);

  VnxStatus wakeHint() override;
  bool hasChainControl() const override { return true; }

 protected:
  ~VorteXWQAudioIOHandler() = default;

  VnxStatus _setProperty(std::uint32_t key, const void* data, std::uint32_t size) override;
  VnxStatus checkAudioBuffer(const AudioLog& log) const;  // for init
  // To all upstream nodes and then to all downstream ones.
  VnxStatus propagate(std::uint32_t key, const void* data, std::uint32_t size);

  const std::span<std::uint8_t> mAudioBuffer;

 private:
  VnxStatus startListening();
};
