#pragma once

#include <cstdint>

#include "camfirm/bases/FilterCommand.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferRef.h"
#include "camfirm/ffw64_rtxc/ffw/CMultiFilter.h"

class CPool;
struct sKeypointThresholds;

enum : std::uint32_t { CKEYPOINT_INPUT = 0 };
enum : std::uint32_t { CKEYPOINT_OUTPUT = 0 };
enum : std::uint32_t { CKEYPOINT_POOL = 0 };

enum eKeypointProperty : std::uint32_t {
  ISP_PROPERTY_KEYPOINT_DUMP = 4736,          // not 0: the next frame is logged
  ISP_PROPERTY_KEYPOINT_RESET_THRESH = 4737,  // any value: the shifts start over
  ISP_PROPERTY_KEYPOINT_RESPONSE_SHIFT = 4739,
  ISP_PROPERTY_KEYPOINT_KEY_OUT_SHIFT = 4740,
  ISP_PROPERTY_KEYPOINT_FIXED_THRESHOLD = 4741,  // stays in force until the filter is started again
  ISP_PROPERTY_KEYPOINT_DISPLAY = 4742,
  ISP_PROPERTY_KEYPOINT_LOWER_MAGNITUDE = 4743,
  ISP_PROPERTY_KEYPOINT_UPPER_MAGNITUDE = 4744,
  ISP_PROPERTY_KEYPOINT_ADAPTIVE = 4745,
  ISP_PROPERTY_KEYPOINT_ADAPT_KEY_OUT_SHIFT = 4752,
};

namespace KeypointCmd {

using PropertyWrite = PropertyCmd<0>;
using PropertyRead = PropertyCmd<1>;

}  // namespace KeypointCmd

// The base of the filters that steer key-point detection, with their front end and their output buffer.
class CKeypoint : public CMultiFilter {
 public:
  CKeypoint(const char* name, CObject* parent, int priority, std::uint32_t poolDepth, std::uint64_t channels,
            std::uint64_t inputs, std::uint64_t outputs, std::uint64_t pools);
  ~CKeypoint() override;

  // Unknown properties and channels are ignored, and leave `value` as it is.
  int PropertyWrite(std::uint64_t channel, std::uint32_t id, std::uint32_t value);
  int PropertyRead(std::uint64_t channel, std::uint32_t id, std::uint32_t* value);

 protected:
  // Takes a buffer of the channel's pool without waiting. Returns false if none is held afterwards.
  bool RequestOutputBuffer(std::uint64_t channel);
  void ReleaseOutputBuffer();

  const std::uint64_t channelCount_;
  CBufferRef outputBuffer_;
  sKeypointThresholds* outputPayload_ = nullptr;

 private:
  CPool* const records_;
};
