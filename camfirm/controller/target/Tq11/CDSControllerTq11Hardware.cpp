// Fits the pipeline's clock and the sensor interfaces' queues to the streams.

#include <algorithm>
#include <bit>

#include "camfirm/bases/CICBase.h"
#include "camfirm/bases/CImageSensor.h"
#include "camfirm/bases/CSensorTuningParam.h"
#include "camfirm/common/framework/CRPCClient.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/Boards.h"
#include "camfirm/common/misc/Platform.h"
#include "camfirm/controller/target/Tq11/CDSControllerTq11.h"
#include "camfirm/controller/target/Tq11/PipelineClock.h"
#include "camfirm/drivers/FE/CConfigDrv.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/IC/IcProperties.h"

namespace {

constexpr char kLogSource[] = "controller/target/Tq11/CDSControllerTq11";

constexpr std::uint64_t kBootArgFixedClock = 5;
// The rate has eight fractional bits, so this is 61 frames per second, and streams of 60 stay
// below it.
constexpr std::uint32_t kDitherBelowFrameRate = 61 << 8;
constexpr std::uint32_t kSensorInterfaces = 4;
// Indexed by channel: 0 and 1 name each other, as do 2 and 3, while 4 names 0 and 5 names 2.
constexpr std::uint8_t kPartners[] = {1, 0, 3, 2, 0, 2};

// A slave camera sends only one of so many frames.
std::uint32_t SkipRatio(const sDSCChannelInfo& info) {
  std::uint32_t ratio = 1;
  if (CSystemConfigurator::instance->MasterChannelGet(info.channel) != info.channel)
    info.capture->PropertyRead(info.channel, PAIR_PROPERTY_SKIP_INTERVAL, &ratio);
  // PixelRate and LineClock divide by the ratio, so it must not be zero.
  return std::max(ratio, 1u);
}

// Clock cycles per second that the frames need in the back end. The raw stages take two pixels in each cycle.
std::uint64_t PixelRate(const sDSCChannelInfo& info, std::uint32_t skipRatio) {
  // Rounds a fractional rate up: 7672, about 29.97, counts as 30. The 64-bit type also keeps the
  // products below from overflowing 32 bits.
  const std::uint64_t framesPerSecond = (info.configuration.frameRate + 255u) >> 8;
  const std::uint64_t raw = framesPerSecond * info.configuration.rawWidth * info.configuration.rawHeight / skipRatio;
  const std::uint64_t scaled = framesPerSecond * info.fes.width * info.fes.height / skipRatio;
  // The more demanding stage decides. At 30 frames per second, a raw frame of 4032x3024 needs
  // 365,783,040 / 2 = 182,891,520 cycles without a side-by-side shift.
  return std::max(raw >> info.fes.sideBySideShift >> 1, scaled >> info.fes.sideBySide);
}

// The front end must take each line within the sensor's line time.
std::uint64_t LineClock(const sDSCChannelInfo& info, std::uint32_t skipRatio, const sIspConfigurationParam& tuning) {
  const CImageSensor* sensor = info.capture->ImageSensorGet();
  // Zero drops out of the maximum that the caller takes, so such a stream asks nothing of the
  // front end.
  if (info.flow.BypassesFrontEnd() || !sensor) return 0;
  const auto pixelsPerSecond =
      Saturate<std::uint64_t>(Quotient(info.zoom.sensorCrop.width * 1e6, sensor->LineTimeGet()));
  // Pre-scaling halves the load once for each axis that uses it, and the last shift halves it
  // again. A crop 4000 wide with a line time of 10 gives 400,000,000 and, without pre-scaling or
  // skipping, a clock of 200,000,000.
  return pixelsPerSecond / skipRatio >> (tuning.preScaleX != 0) >> (tuning.preScaleY != 0) >> 1;
}

// Gives the channel's interface the queues from `first` on. Returns the first queue that remains free.
std::uint32_t QueuesAssign(std::uint64_t channel, std::uint32_t first) {
  const sConnectivity* wiring = CSystemConfigurator::ConnectivitiesGet(channel);
  if (!wiring || wiring->SIF == sConnectivity::kNone) return first;
  const std::optional<dsc::QueueChain> chain = dsc::QueueChainFor(*wiring);
  if (!chain) {
    const auto lanes = std::ssize(wiring->lpdpLanes) - std::ranges::count(wiring->lpdpLanes, sConnectivity::kNone);
    CLogger::Print("Not valid config, num of queues size %d\n", static_cast<int>(lanes));
  }
  // An unsupported lane count yields an empty chain: the interface gets mask 0 and `first` comes
  // back unchanged. Otherwise the mask moves up to the first free queue, so two lanes from queue 4
  // give 0xff0 and return 12.
  const auto [mask, queues] = chain.value_or(dsc::QueueChain{});
  CConfigDrv::Instance()->SensorInterfaceQChainSet(static_cast<std::uint64_t>(wiring->SIF),
                                                   ShiftLeft<std::uint64_t>(mask, first));
  return first + queues;
}

}  // namespace

// Pixel rates add up because the streams share the back end, while for the line clock only the
// most demanding stream counts. The larger of the two sums up what the clock must deliver.
void CDSControllerTq11::PipelineFrequencyRequest(sDSCChannelInfo& info) {
  if (BootArgOrZero(kBootArgFixedClock) != 0 || fixedClock_ || !CRPCClient::instance) return;
  std::uint64_t pixelRate = 0;
  std::uint64_t lineClock = 0;
  for (std::uint64_t channel = 0; channel < channels_; ++channel) {
    const sDSCChannelInfo& stream = Channel(channel);
    if (!stream.flow.streaming) continue;
    const std::uint32_t skipRatio = SkipRatio(stream);
    pixelRate += PixelRate(stream, skipRatio);
    lineClock = std::max(lineClock, LineClock(stream, skipRatio,
                                              Tuning(stream).IspConfigurationParamGet(stream.configuration.selected)));
  }
  const std::uint64_t required = std::max(pixelRate, lineClock);
  if (required == 0) return;

  const std::optional<dsc::PipelineClock> fitting = dsc::PipelineClockFor(required);
  if (!fitting && LogsWarnings())
    FFW_WARNING("Required freq = %d is more than ISP_PIPELINE_CLOCK = %d", Saturate<int>(required),
                int{dsc::kMaxPipelineClock});
  // A demand above the maximum still gets the highest level, at its fixed frequency.
  const dsc::PipelineClock clock = fitting.value_or(dsc::PipelineClock{ISP_CLOCK_HIGH, 0, dsc::kMaxPipelineClock});
  const bool mayDither = info.configuration.frameRate < kDitherBelowFrameRate && ThisBoard().dithersClock;
  const std::uint16_t dither = mayDither ? clock.dither : 0;
  CSystemConfigurator::instance->FreqDitherModeSet(dither);
  // A frequency is passed only together with dither, in MHz: a demand of 310,000,000 gives 372.
  // Without dither it is 0.
  CSystemConfigurator::instance->DefaultISPClkControlSet(clock.level, dither ? clock.frequency / 1'000'000 : 0);
}

// The queues cannot move while a camera streams, so the first stream also assigns those of the cameras that may follow.
void CDSControllerTq11::SensorInterfacesConfig(sDSCChannelInfo& info) {
  CConfigDrv& driver = *CConfigDrv::Instance();
  const sConnectivity* wiring = CSystemConfigurator::ConnectivitiesGet(info.channel);
  if (wiring && wiring->SIF != sConnectivity::kNone)
    driver.SIFLatencyToleranceFactorSet(static_cast<std::uint64_t>(wiring->SIF),
                                        CSystemConfigurator::instance->SIFLatencyToleranceGet(info.channel));
  // The latency tolerance above is set for each camera that starts, but the queues are left alone
  // once a stream runs.
  if (AnyChannelStreams()) return;

  std::uint32_t cameras = session_.channelMask;
  if (!session_.enabled) {
    for (std::uint32_t sif = 0; sif < kSensorInterfaces; ++sif) driver.SensorInterfaceQChainSet(sif, 0);
    cameras = 1u << info.channel;
    for (std::uint64_t channel = 0; channel < channels_; ++channel)
      cameras |= std::uint32_t{Channel(channel).multiCam.member} << channel;
    if (std::has_single_bit(cameras)) {
      // A lone camera takes the queues from 0 and its likely partner those after it. With four
      // lanes the camera uses 15 queues, so the partner's begin at 15.
      QueuesAssign(info.channel < std::size(kPartners) ? kPartners[info.channel] : 0, QueuesAssign(info.channel, 0));
      return;
    }
  }
  // The chains are packed in channel order without gaps, each starting where the previous one
  // ended.
  std::uint32_t next = 0;
  for (std::uint64_t channel = 0; channel < channels_; ++channel)
    if (cameras >> channel & 1) next = QueuesAssign(channel, next);
}

void CDSControllerTq11::PostCameraStopConfig(sDSCChannelInfo&) {
  if (!AnyChannelStreams()) CSystemConfigurator::instance->StreamsStopped();
}
