#pragma once

#include <memory>

#include "camfirm/filters/VIO/CVioProc.h"

// The start of each buffer for the host.
struct sVioOutputHeader {
  enum eSection { kParameters, kKeyPoints, kReserve, kImage, kSections };
  struct Section {
    std::uint32_t End() const { return offset + size; }

    std::uint32_t offset;
    std::uint32_t size;
  };

  std::uint32_t version = 1;
  std::uint32_t frameNumber = 0;
  std::uint32_t sectionCount = kSections;
  std::uint32_t size = 0;
  std::uint32_t reserved[4] = {};
  Section sections[kSections] = {};  // zeros for one that is absent
};
static_assert(sizeof(sVioOutputHeader) == 64);

// Runs the host's lists of operations on each pyramid level that the video flow sends, and returns the key points and
// the level itself in one buffer, together with the frame's metadata. A frame for which anything is missing is dropped.
class CVioProcTq11 : public CVioProc {
 public:
  CVioProcTq11(const char* name, CObject* parent, int priority, std::uint32_t queueDepth, std::uint64_t channels);
  ~CVioProcTq11() override;

  // These run in the caller's task. Sizes are rounded up to 64 bytes, and the first reserve gets 2 KB more.
  void SetBlobSize(std::uint64_t channel, std::uint32_t size);
  void SetReserveSize(std::uint64_t channel, std::uint32_t first, std::uint32_t second);
  std::uint32_t GetOutputSize(std::uint64_t channel);
  std::uint32_t EnableGet(std::uint64_t channel) override;

  void BufferProcessor(std::uint64_t pin, std::uint64_t count, CBuffer** buffers, std::uint64_t contextLength,
                       void* context) override;
  int CmdProcessor(std::int32_t code, std::uint64_t length, std::uint64_t replyCapacity, void* data) override;

 private:
  struct Channel;
  struct State;

  Channel& ChannelOf(std::uint64_t channel);
  void CmdSetConfig(Channel& channel, const VioCmd::SetConfig& config);
  void CmdSetEnable(Channel& channel, std::uint32_t enable);
  int EngineOpen();
  bool IsSetUp(std::uint64_t channel);
  void FrameProcess(std::uint64_t channel, CBuffer* pyramid, CBuffer* companion, const void* context);

  const std::unique_ptr<State> state_;
};
