// The reference frame of the temporal noise filter.

#include <algorithm>

#include "camfirm/bases/FilterCommand.h"
#include "camfirm/common/imageflow/CImageFlowTq11.h"
#include "camfirm/controller/target/Tq8/CDSControllerTq8.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/Rounding.h"
#include "camfirm/filters/AlgoControl/AlgoControlProxies.h"
#include "camfirm/filters/AlgoControl/CAlgoControl.h"

namespace {

constexpr char kLogSource[] = "controller/target/Tq8/CDSControllerTq8";

constexpr std::uint32_t kMinBitDepth = 14;
constexpr std::uint32_t kLineSlack = 32;  // bytes
constexpr std::uint32_t kLineAlignment = 64;

int BuffersAnnounce(CAlgoControlNoiClrProc& proxy, std::uint64_t channel, const sDSCTemporalFilter& filter,
                    void* reference, std::uint32_t width, std::uint32_t height, eFEPixelFormat format) {
  return proxy.BufConfig(channel, reference, filter.stride, filter.motionHistory, filter.motionHistoryStride,
                         static_cast<std::uint16_t>(width), static_cast<std::uint16_t>(height), format, kApplyNow);
}

}  // namespace

std::uint32_t CDSControllerTq8::GetCTFDataBitDepth(std::uint32_t pixelFormat) {
  return RawPixelCountGet(static_cast<eFEPixelFormat>(pixelFormat)) + 2;
}

int CDSControllerTq8::TemporalFilterStart(std::uint64_t channel, std::uint32_t width, std::uint32_t height,
                                          bool withMotionHistory) {
  sDSCTemporalFilter& filter = extension_[channel].temporalFilter;
  const std::uint32_t depth = std::max(GetCTFDataBitDepth(Channel(channel).configuration.pixelFormat), kMinBitDepth);
  filter.stride = RoundUp((depth * width + 7) / 8 + kLineSlack, kLineAlignment);
  // The image flow has no memory for a motion history.
  filter.reference =
      withMotionHistory ? nullptr : flow_->CTFBufferMalloc(channel, filter.stride * height, filter.stride);
  if (!filter.reference) {
    if (LogsErrors()) FFW_ERROR("TF reference frame memory unavailable!");
    return kFailed;
  }
  const int result = BuffersAnnounce(*noiseColorProc_, channel, filter, filter.reference, width, height, FE_RAW12);
  filter.state = sDSCTemporalFilter::RUNNING;
  return result |
         noiseColorProc_->TFConfig(channel, filter.parameter[0], filter.parameter[1], filter.configured, kApplyNow);
}

int CDSControllerTq8::TemporalFilterStop(std::uint64_t channel, std::uint32_t width, std::uint32_t height) {
  sDSCTemporalFilter& filter = extension_[channel].temporalFilter;
  int result = 0;
  if (filter.enabled) {
    noiseColorProc_->TFEnable(channel, false, kApplyNow);
    result = BuffersAnnounce(*noiseColorProc_, channel, filter, nullptr, width, height, FE_RAW8);
  }
  // A running flow never gives the buffers back, so they stay until the channel stops.
  if (filter.reference && !(algoControl_ && algoControl_->IsChannelStarted(channel))) {
    flow_->CTFBufferFree(channel);
    filter.reference = nullptr;
    filter.stride = 0;
    filter.state = sDSCTemporalFilter::STOPPED;
  }
  return result;
}
