#pragma once

#include <cstdint>
#include <span>

#include "camfirm/filters/Keypoint/CKeypoint.h"
#include "camfirm/filters/Keypoint/KeypointControl.h"
#include "camfirm/service/RoiRecords.h"

class HostMetaData;
struct sMetaData;

// Closes the loop round the vision pipe's key-point detector. For every frame that was searched with its latest
// settings it sends the next ones to algorithm control and copies the key points into the host's metadata. Starting the
// filter restores the defaults of all properties.
class CKeypointTq11 : public CKeypoint {
 public:
  CKeypointTq11(const char* name, CObject* parent, int priority, std::uint32_t poolDepth, std::uint64_t channels);
  ~CKeypointTq11() override;

 private:
  struct Channel : ffwAllocated {
    std::uint32_t sequence = 0;  // of the last settings sent
    std::uint32_t dumpRequest = 0;
    bool resetRequest = false;
    bool display = false;
    keypoint::Settings settings;
  };
  // The vision pipe's output, checked against its buffer.
  struct Detection {
    const sVisionKeypointOutput* output = nullptr;  // null: missing or malformed
    std::span<const sKeypointWord> keys;
  };

  void Started() override;
  void ChannelStarted(std::uint64_t channel) override;
  int CmdProcessor(std::int32_t code, std::uint64_t length, std::uint64_t replyCapacity, void* data) override;
  void BufferProcessor(std::uint64_t pin, std::uint64_t count, CBuffer** buffers, std::uint64_t contextLength,
                       void* context) override;

  static void CmdPropertyWrite(Channel& state, std::uint32_t id, std::uint32_t value);
  static void CmdPropertyRead(const Channel& state, std::uint32_t id, std::uint32_t& value);
  static Detection DetectionIn(const CBuffer* buffer);
  static void HostMetaDataUpdate(const HostMetaData& host, const Detection& detection);
  void ThresholdsSend(std::uint64_t channel, const Detection& detection, const sMetaData* frame,
                      const HostMetaData& host);
  void Dump(const Detection& detection, const sMetaData* frame, std::uint32_t maxMagnitude) const;
  void UpdateKeyROI(std::uint64_t channel, const sMetaData& frame, const Detection& detection, bool isStill);

  Channel* const channels_;
  sROIDisplayNode overlay_;  // too large for the task's stack
};
