/*
 * Turns method calls on a camera capture filter into typed commands for the filter's channels. A
 * setter packs its arguments into an ICCmd structure for CChannelCmd; a getter either puts the
 * caller's pointer into the command, for the handler to write through, or asks and copies the
 * answer out of the reply. Settings of the filter as a whole go through CFilterCmd without a
 * channel. Binding, starting and stopping go to CMultiFilter instead, with the channel number made
 * relative to firstChannel_. Pointers inside a command have to stay valid until its handler has
 * run.
 */
#include "camfirm/bases/CICBase.h"

#include <algorithm>
#include <iterator>

#include "camfirm/bases/CaptureCommands.h"
#include "camfirm/bases/FrameWait.h"
#include "camfirm/common/framework/TracePoint.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

namespace {

constexpr char kLogSource[] = "bases/CICBase";

// Sends a command whose handler reports a failure in the reply.
template <typename Command>
int AskForResult(CIOObject& filter, std::uint64_t channel, Command command) {
  // Two kinds of failure become one kFailed: the command did not get through, or its handler put a
  // non-zero result in the reply. The order matters, since command.result has a meaning once Ask
  // has returned 0. The command is a by-value copy that the reply can overwrite, so callers may
  // pass temporaries and const objects.
  return CChannelCmd::Ask(filter, channel, &command) == 0 && command.result == 0 ? 0 : kFailed;
}

}  // namespace

// The channel count goes to CMultiFilter twice, and extraPools is raised by one, so a subclass
// that asks for 2 has 3 passed on. extraPools_ keeps the subclass's own number, without that one.
// firstChannel_ is the number by which callers know the filter's first channel.
CICBase::CICBase(const char* name, CObject* parent, int priority, std::uint64_t firstChannel, std::uint64_t channels,
                 std::uint32_t extraPools)
    : CMultiFilter(name, parent, priority, channels, channels, 1, 1, kCICInputs, kCICOutputs, extraPools + 1),
      extraPools_(extraPools),
      firstChannel_(firstChannel) {}

// The filter itself is started first, then its channels. ChannelStart takes the callers'
// numbering, so the loop adds firstChannel_ and ChannelStart takes it off again: with
// firstChannel_ 2 and two channels it is called with 2 and 3, and CMultiFilter gets 0 and 1. The
// return value is that of CIOObject::Start; what the channels return is not part of it.
int CICBase::Start() {
  const int result = CIOObject::Start();
  for (std::uint64_t i = 0; i < inputPins_.channels; ++i) ChannelStart(firstChannel_ + i);
  return result;
}

// The channels are stopped before the filter that they belong to, so the order is the reverse of
// Start. kForEver puts no limit on the wait, so a channel that does not finish holds up this call
// and CIOObject::Stop is not reached.
int CICBase::Stop() {
  for (std::uint64_t i = 0; i < inputPins_.channels; ++i) ChannelStop(firstChannel_ + i, kForEver);
  return CIOObject::Stop();
}

// CMultiFilter counts channels from 0, callers from firstChannel_. The numbers are unsigned, so a
// channel below firstChannel_ wraps to a huge index instead of turning negative: 1 - 2 gives 2^64
// - 1. Callers must stay at or above firstChannel_.
int CICBase::BindInput(std::uint64_t channel, std::uint64_t port, std::uint64_t pin, CPipe* pipe) {
  return CMultiFilter::BindInput(channel - firstChannel_, port, pin, pipe);
}

int CICBase::BindOutput(std::uint64_t channel, std::uint64_t port, std::uint64_t pin, CPipe* pipe) {
  return CMultiFilter::BindOutput(channel - firstChannel_, port, pin, pipe);
}

// The channel is shifted here as in the pin bindings, while port and slot pass unchanged. A pool
// is therefore bound with the same channel number as the pins beside it.
int CICBase::BindBufferPool(std::uint64_t channel, std::uint64_t port, std::uint64_t slot, CBufferPool* pool) {
  return CMultiFilter::BindBufferPool(channel - firstChannel_, port, slot, pool);
}

// The qualified name is needed here and in ChannelStop: without it the method would call itself,
// with firstChannel_ taken off once more at each turn.
int CICBase::ChannelStart(std::uint64_t channel) { return CMultiFilter::ChannelStart(channel - firstChannel_); }

int CICBase::ChannelStop(std::uint64_t channel, int timeout) {
  return CMultiFilter::ChannelStop(channel - firstChannel_, timeout);
}

// From here on the channel number goes into the command as the caller gave it, without the shift
// that the bindings above make. Methods with a `now` parameter hand it on with the command; most
// others leave it to CChannelCmd's default.
int CICBase::Reset(std::uint64_t channel, bool now) { return CChannelCmd::Send(*this, channel, ICCmd::Reset{}, now); }

int CICBase::CaptureStart(std::uint64_t channel) { return CChannelCmd::Send(*this, channel, ICCmd::CaptureStart{}); }

int CICBase::StreamingStart(std::uint64_t channel) {
  // The trace point comes before the send, so it marks the request, even if the command then has
  // to wait or fails.
  TracePoint(KTRACE_EVENT_CICBase_StreamingStart);
  return CChannelCmd::Send(*this, channel, ICCmd::StreamingStart{});
}

// Nothing comes back from Post, so 0 says that the command was handed over, not that it has been
// carried out. postedCommand_ is one member for the whole object, shared by its channels.
int CICBase::PostStreamingStart(std::uint64_t channel) {
  CChannelCmd::Post(*this, &postedCommand_, channel, ICCmd::PostStreamingStart{});
  return 0;
}

// The stop is sent with kApplyNow, so the caller has no say in when it applies, but the caller's
// timeout bounds the wait. A failure is logged if LogsErrors() allows it, and the result is
// returned whether or not it was logged.
int CICBase::CaptureStop(std::uint64_t channel, int timeout) {
  const int result = CChannelCmd::Send(*this, channel, ICCmd::CaptureStop{}, kApplyNow, timeout);
  if (result != 0 && LogsErrors()) FFW_ERROR("%s [%p]: Stop timed out!", Name(), static_cast<void*>(this));
  return result;
}

// The wait is kFrameWaitTicks instead of CChannelCmd's default, as in CapturePrepare. A caller has
// to reckon with being held up for that long.
int CICBase::StreamingModeSet(std::uint64_t channel, eStreamingMode mode, bool now) {
  return CChannelCmd::Send(*this, channel, ICCmd::StreamingModeSet{mode}, now, kFrameWaitTicks);
}

// The command's payload is the pointer itself, and the handler writes through it. If `now` is
// false, *mode must stay alive until the command has been carried out, which a local variable of
// the caller may not do.
int CICBase::StreamingModeGet(std::uint64_t channel, eStreamingMode* mode, bool now) {
  return CChannelCmd::Send(*this, channel, ICCmd::StreamingModeGet{mode}, now);
}

int CICBase::WarmStartupSet(std::uint64_t channel, bool on, bool now) {
  return CChannelCmd::Send(*this, channel, ICCmd::WarmStartupSet{on}, now);
}

int CICBase::ISPConfigured(std::uint64_t channel, bool on) {
  return CChannelCmd::Send(*this, channel, ICCmd::ISPConfigured{on});
}

int CICBase::RegisterBankOpModeSet(std::uint64_t channel, eBankOpMode mode) {
  return CChannelCmd::Send(*this, channel, ICCmd::RegisterBankOpModeSet{mode});
}

int CICBase::SensorStreamingStandby(std::uint64_t channel, bool on) {
  return CChannelCmd::Send(*this, channel, ICCmd::SensorStreamingStandby{on});
}

// This call sets no time limit of its own: how long the caller can be held up is decided by the
// default of CChannelCmd::Send.
int CICBase::WaitDeviceReady(std::uint64_t channel, eCICDevice device) {
  return CChannelCmd::Send(*this, channel, ICCmd::WaitDeviceReady{device});
}

int CICBase::PropertyWrite(std::uint64_t channel, std::uint32_t id, std::uint32_t value) {
  return CChannelCmd::Send(*this, channel, ICCmd::PropertyWrite{id, value});
}

int CICBase::PropertyRead(std::uint64_t channel, std::uint32_t id, std::uint32_t* value) {
  // *value travels in with the command as well as out with the reply, so it has to be initialised
  // before the call even though the method reads a property. On failure it keeps what the caller
  // put there.
  ICCmd::PropertyRead command{id, *value};
  if (CChannelCmd::Ask(*this, channel, &command) != 0) return kFailed;
  *value = command.value;
  return 0;
}

// The answer is written through the caller's pointer, so its contents mean something once the
// result is 0. The context is the last member of the command, behind the answer.
int CICBase::ConfigurationGet(std::uint64_t channel, std::uint32_t configuration, sCICConfigurationGet* answer,
                              eContextSwitchConfiguration context) {
  return CChannelCmd::Send(*this, channel, ICCmd::ConfigurationGet{configuration, answer, context});
}

int CICBase::ConfigurationCurrentGet(std::uint64_t channel, std::uint32_t* answer) {
  return CChannelCmd::Send(*this, channel, ICCmd::ConfigurationCurrentGet{answer});
}

int CICBase::ConfigurationSet(std::uint64_t channel, std::uint32_t configuration, bool now) {
  return CChannelCmd::Send(*this, channel, ICCmd::ConfigurationSet{configuration}, now);
}

int CICBase::CaptureConfig(std::uint64_t channel, std::uint16_t width, std::uint16_t height, const sBTRect* crop,
                           std::uint16_t scaledWidth, std::uint16_t scaledHeight, bool now) {
  // A null crop is sent as a default sBTRect, since the command holds the rectangle itself and
  // cannot carry a null. Because of the copy, the caller's rectangle is no longer needed after
  // this line.
  const ICCmd::CaptureConfig command{width, height, crop ? *crop : sBTRect{}, scaledWidth, scaledHeight};
  return CChannelCmd::Send(*this, channel, command, now);
}

int CICBase::CreateNewConfig(std::uint64_t channel, std::uint8_t baseConfiguration, std::uint16_t width,
                             std::uint16_t height, std::uint16_t maxFrameRate, std::uint16_t minFrameRate) {
  // With AskForResult a request that the handler turns down reaches the caller as kFailed. The
  // maximum frame rate comes before the minimum, and both are uint16_t, so a swapped pair would
  // compile unnoticed.
  return AskForResult(*this, channel,
                      ICCmd::CreateNewConfig{baseConfiguration, width, height, maxFrameRate, minFrameRate});
}

int CICBase::TestPatternConfig(std::uint64_t channel, std::uint16_t enable, std::uint16_t pattern, bool now) {
  return CChannelCmd::Send(*this, channel, ICCmd::TestPatternConfig{enable, pattern}, now);
}

int CICBase::SensorInterfaceConfig(std::uint64_t channel, eFEPixelFormat format, eFEPixelPackType packing,
                                   bool compressed, bool companded) {
  // Without companding the mode is 0 whatever the format is. With it, FE_RAW10 gives 1 and the
  // other formats give 2.
  const std::uint32_t compandMode = !companded ? 0 : format == FE_RAW10 ? 1 : 2;
  // The command takes compressed after compandMode, the reverse of the order in which this method
  // receives the two flags.
  return CChannelCmd::Send(*this, channel, ICCmd::SensorInterfaceConfig{format, packing, compandMode, compressed});
}

int CICBase::SetfileInfoSet(std::uint64_t channel, std::uint32_t version, std::uint32_t subVersion) {
  return CChannelCmd::Send(*this, channel, ICCmd::SetfileInfoSet{version, subVersion});
}

int CICBase::LSCTableSourceSet(std::uint64_t channel, std::uint8_t value) {
  return CChannelCmd::Send(*this, channel, ICCmd::LSCTableSourceSet{value});
}

int CICBase::SetImageOrientation(std::uint64_t channel, std::int32_t value) {
  return CChannelCmd::Send(*this, channel, ICCmd::SetImageOrientation{value});
}

int CICBase::PreviewStreamSet(std::uint64_t channel, ePreviewStreamSel stream) {
  return CChannelCmd::Send(*this, channel, ICCmd::PreviewStreamSet{stream});
}

int CICBase::PreviewScalerSet(std::uint64_t channel, std::uint8_t value) {
  return CChannelCmd::Send(*this, channel, ICCmd::PreviewScalerSet{value});
}

// The on/off methods keep no copy of what they last sent. A second call with the same value sends
// the command again, and there is no member here from which the present state could be read.
int CICBase::AFStatConfig(std::uint64_t channel, bool on) {
  return CChannelCmd::Send(*this, channel, ICCmd::AFStatConfig{on});
}

int CICBase::SBSEnable(std::uint64_t channel, bool on) {
  return CChannelCmd::Send(*this, channel, ICCmd::SBSEnable{on});
}

int CICBase::VisionRawResizeEnable(std::uint64_t channel, bool on) {
  return CChannelCmd::Send(*this, channel, ICCmd::VisionRawResizeEnable{on});
}

int CICBase::InitSifrBufferConfig(std::uint64_t channel) {
  return CChannelCmd::Send(*this, channel, ICCmd::InitSifrBufferConfig{});
}

int CICBase::VHDREnable(std::uint64_t channel, bool on) {
  return CChannelCmd::Send(*this, channel, ICCmd::VHDREnable{on});
}

// The answer structure stays in the caller's memory and the handler fills it in place, as in the
// information getters below. No copying step shields it from a command that fails half-way, so it
// should be used after a result of 0.
int CICBase::HwInfoGet(std::uint64_t channel, sCICHwInfo* answer, bool withSerialNumber) {
  return CChannelCmd::Send(*this, channel, ICCmd::HwInfoGet{answer, withSerialNumber});
}

int CICBase::InfoGet(std::uint64_t channel, sCICInfo* answer) {
  return CChannelCmd::Send(*this, channel, ICCmd::InfoGet{answer});
}

int CICBase::SensorInfoGet(std::uint64_t channel, sCICSensorInfo* answer) {
  return CChannelCmd::Send(*this, channel, ICCmd::SensorInfoGet{answer});
}

int CICBase::PDAFInfoGet(std::uint64_t channel, std::int32_t configuration, PDAF::Sensor* answer) {
  return CChannelCmd::Send(*this, channel, ICCmd::PDAFInfoGet{configuration, answer});
}

int CICBase::DistortionInfoGet(std::uint64_t channel, sCICCmdDistortionInfo* answer) {
  return CChannelCmd::Send(*this, channel, ICCmd::DistortionInfoGet{answer});
}

int CICBase::DistortionDataGet(std::uint64_t channel, sCICCmdDistortionData* answer) {
  return CChannelCmd::Send(*this, channel, ICCmd::DistortionDataGet{answer});
}

int CICBase::MetaDataNVMEnable(std::uint64_t channel, bool on) {
  return CChannelCmd::Send(*this, channel, ICCmd::MetaDataNVMEnable{on});
}

std::uint64_t CICBase::MetaDataSizeGet(std::uint64_t channel) {
  // The result of Fetch is not passed on, because the return value is the size itself. The
  // starting value of 0 is what the caller gets if no answer is stored.
  std::uint64_t bytes = 0;
  CChannelCmd::Fetch<ICCmd::MetaDataSizeGet>(*this, channel, &bytes);
  return bytes;
}

int CICBase::ErrorCountGet(std::uint64_t channel, eCICErrorSource source, std::uint32_t* count) {
  return CChannelCmd::Send(*this, channel, ICCmd::ErrorCountGet{source, count});
}

int CICBase::PowerSupplyInfoGet(std::uint64_t channel, sCICPowerSupplyInfo* answer) {
  return CChannelCmd::Send(*this, channel, ICCmd::PowerSupplyInfoGet{answer});
}

// The rectangle is copied into the command, so crop must not be null here, unlike in
// CaptureConfig, where null is allowed.
int CICBase::Zoom1xFESCropSet(std::uint64_t channel, const sBTRect* crop) {
  return CChannelCmd::Send(*this, channel, ICCmd::Zoom1xFESCropSet{*crop});
}

// The pointer is sent, not a copy as in Zoom1xFESCropSet. The parameters must neither change nor
// go away before the handler has read them.
int CICBase::ZoomUpdate(std::uint64_t channel, const sZoomParam* params) {
  return CChannelCmd::Send(*this, channel, ICCmd::ZoomUpdate{params});
}

// The entries concern several cameras, so the caller names no channel and the command is sent with
// channel 0. The array must hold at least count entries and stay in place until the handler has
// read them.
int CICBase::MultiCamZoomUpdate(std::uint8_t count, const sMultiCamZoomCmdParam* entries) {
  return CChannelCmd::Send(*this, 0, ICCmd::MultiCamZoomUpdate{count, entries});
}

int CICBase::FSCLSizeSet(std::uint64_t channel, const sBTRect* crop, std::uint16_t width, std::uint16_t height) {
  return CChannelCmd::Send(*this, channel, ICCmd::FSCLSizeSet{*crop, width, height});
}

// Both pointers go into the command as they are, whereas FSCLSizeSet copies its rectangle. A
// caller that changes from one method to the other has to keep crop and size alive for longer.
int CICBase::ProcWindowSizeSet(std::uint64_t channel, eProcWindow window, const sBTRect* crop, const sRectSize* size) {
  return CChannelCmd::Send(*this, channel, ICCmd::ProcWindowSizeSet{window, crop, size});
}

int CICBase::CameraControlROISet(std::uint64_t channel, const sBTRect* region) {
  return CChannelCmd::Send(*this, channel, ICCmd::CameraControlROISet{*region});
}

int CICBase::MultiCamFOVDeltaSet(std::uint64_t channel, std::uint16_t horizontal, std::uint16_t vertical) {
  return CChannelCmd::Send(*this, channel, ICCmd::MultiCamFOVDeltaSet{horizontal, vertical});
}

int CICBase::CameraCalibrationDataSet(std::uint64_t channel, const sCameraCalibrationData* calibration) {
  return CChannelCmd::Send(*this, channel, ICCmd::CameraCalibrationDataSet{*calibration});
}

// The data is sent as an address and a length, while CameraCalibrationDataSet just above copies
// its whole structure. The bytes therefore have to remain until the handler has taken them.
int CICBase::CameraAlignmentCalSet(std::uint64_t channel, const void* data, std::uint64_t bytes) {
  return CChannelCmd::Send(*this, channel, ICCmd::CameraAlignmentCalSet{data, bytes});
}

int CICBase::MasterSlaveParamsSet(std::uint64_t channel, sCICMasterParams master, std::uint8_t slaveCount,
                                  const sCIspMultiCamSlaveConfig* slaves) {
  ICCmd::MasterSlaveParamsSet command{master};
  // The command has an array of fixed size, so a larger count is cut to that size and the slaves
  // beyond it are not sent. The copy below must use this limited count: with slaveCount it could
  // write past the array. A count of 0 copies nothing.
  command.slaveCount = std::min<std::uint8_t>(slaveCount, std::size(command.slaves));
  std::copy_n(slaves, command.slaveCount, command.slaves);
  return CChannelCmd::Send(*this, channel, command);
}

int CICBase::QudraFullResCaptureEnable(std::uint64_t channel, eCICQudraFullCaptureMode mode) {
  return CChannelCmd::Send(*this, channel, ICCmd::QudraFullResCaptureEnable{mode});
}

int CICBase::QuadraFullResCaptureConfig(std::uint64_t channel, bool on) {
  return CChannelCmd::Send(*this, channel, ICCmd::QuadraFullResCaptureConfig{on});
}

// The options are copied into the command, so the pointer must be valid at the call, but the
// structure may be reused straight afterwards.
int CICBase::CaptureNow(std::uint64_t channel, const sCICCaptureNowOptions* options) {
  return CChannelCmd::Send(*this, channel, ICCmd::CaptureNow{*options});
}

// Both the time and the wait are fixed: the command is sent with kApplyNow and may keep the caller
// for kFrameWaitTicks.
int CICBase::CapturePrepare(std::uint64_t channel, eCICStillCapturePrepareType type) {
  return CChannelCmd::Send(*this, channel, ICCmd::CapturePrepare{type}, kApplyNow, kFrameWaitTicks);
}

int CICBase::UBCaptureFramePropertySet(std::uint64_t channel, const std::uint8_t* frameTypes,
                                       const sAWBReflowParam* reflow, std::uint8_t count) {
  ICCmd::UBCaptureFramePropertySet command;
  // frameTypes and reflow share this one limited count. With a count above kBracketFramesMax the
  // entries at the end are left out, and each array that is given must hold at least the limited
  // number of elements.
  command.count = std::min<std::uint8_t>(count, kBracketFramesMax);
  std::copy_n(frameTypes, command.count, command.frameTypes);
  // A null reflow leaves the command's reflow entries at their initial values; the frame types are
  // sent all the same.
  if (reflow) std::copy_n(reflow, command.count, command.reflow);
  return CChannelCmd::Send(*this, channel, command);
}

// The single setters for exposure time and gain send separate commands, so the channel may carry
// out two calls at different times. Values that belong to the same exposure are better sent with
// ManualExposureGainSet.
int CICBase::ManualExposureTimeSet(std::uint64_t channel, std::uint32_t microseconds, bool now) {
  return CChannelCmd::Send(*this, channel, ICCmd::ManualExposureTimeSet{microseconds}, now);
}

int CICBase::InitExposureTimeSet(std::uint64_t channel, std::uint32_t microseconds, bool now) {
  return CChannelCmd::Send(*this, channel, ICCmd::InitExposureTimeSet{microseconds}, now);
}

int CICBase::ManualAnalogGainSet(std::uint64_t channel, std::uint16_t value, bool now) {
  return CChannelCmd::Send(*this, channel, ICCmd::ManualAnalogGainSet{value}, now);
}

int CICBase::ManualSensorDigitalGainSet(std::uint64_t channel, std::uint16_t value, bool now) {
  return CChannelCmd::Send(*this, channel, ICCmd::ManualSensorDigitalGainSet{value}, now);
}

int CICBase::ManualDigitalGainSet(std::uint64_t channel, std::uint16_t value, bool now) {
  return CChannelCmd::Send(*this, channel, ICCmd::ManualDigitalGainSet{value}, now);
}

// The mode goes in the same command as the rate, so the handler cannot meet a new rate with an old
// mode. The rate is 16 bits wide here but 32 bits in ManualExposureGainSet, which matters when a
// value is moved from one to the other.
int CICBase::ManualFrameRateSet(std::uint64_t channel, std::uint16_t frameRate, eCICManualFrameRateMode mode,
                                bool now) {
  return CChannelCmd::Send(*this, channel, ICCmd::ManualFrameRateSet{frameRate, mode}, now);
}

int CICBase::InitFrameRateSet(std::uint64_t channel, std::uint32_t value) {
  return CChannelCmd::Send(*this, channel, ICCmd::InitFrameRateSet{value});
}

int CICBase::SensorHdrRatioSet(std::uint64_t channel, std::uint16_t value) {
  return CChannelCmd::Send(*this, channel, ICCmd::SensorHdrRatioSet{value});
}

int CICBase::ManualExposureGainSet(std::uint64_t channel, std::uint32_t microseconds, std::uint16_t analogGain,
                                   std::uint16_t ispGain, std::uint16_t sensorDigitalGain, std::uint32_t frameRate,
                                   std::uint32_t tag, bool now) {
  // One command carries the exposure time, the gains and the frame rate, so the handler receives a
  // matching set. The gains come in the order analog, ISP, sensor digital; all three are uint16_t,
  // so the compiler does not notice a swap. The tag is passed on untouched.
  return CChannelCmd::Send(
      *this, channel,
      ICCmd::ManualExposureGainSet{microseconds, analogGain, ispGain, sensorDigitalGain, frameRate, tag}, now);
}

int CICBase::ManualExposureGainProjectorSet(std::uint64_t channel, std::uint32_t microseconds, std::uint16_t analogGain,
                                            std::uint16_t ispGain, std::uint16_t sensorDigitalGain,
                                            std::uint32_t frameRate, const ProjectorMode* projector, std::uint32_t tag,
                                            bool now) {
  // This is the set of values from ManualExposureGainSet with a projector mode added. The mode is
  // copied, so projector must not be null but need not outlive the call.
  return CChannelCmd::Send(*this, channel,
                           ICCmd::ManualExposureGainProjectorSet{microseconds, analogGain, ispGain, sensorDigitalGain,
                                                                 frameRate, *projector, tag},
                           now);
}

// Suspending and resuming are two separate commands, and nothing here counts or pairs them. A
// caller that suspends the update is also the one that has to see to SensorBLCUpdateResume.
int CICBase::SensorBLCUpdateSuspend(std::uint64_t channel) {
  return CChannelCmd::Send(*this, channel, ICCmd::SensorBLCUpdateSuspend{});
}

int CICBase::SensorBLCUpdateResume(std::uint64_t channel) {
  return CChannelCmd::Send(*this, channel, ICCmd::SensorBLCUpdateResume{});
}

int CICBase::DynamicBLCEnable(std::uint64_t channel, bool on) {
  return CChannelCmd::Send(*this, channel, ICCmd::DynamicBLCEnable{on});
}

int CICBase::DynamicBLCConfig(std::uint64_t channel, bool sameLevel, std::uint8_t historyLength) {
  return CChannelCmd::Send(*this, channel, ICCmd::DynamicBLCConfig{sameLevel, historyLength});
}

int CICBase::SensorBLCReadEnable(std::uint64_t channel, bool on) {
  return CChannelCmd::Send(*this, channel, ICCmd::SensorBLCReadEnable{on});
}

int CICBase::StatsUseSlinForBLC(std::uint64_t channel, bool on) {
  return CChannelCmd::Send(*this, channel, ICCmd::StatsUseSlinForBLC{on});
}

int CICBase::SensorBlackLevelUpdate(std::uint64_t channel, std::uint16_t value) {
  return CChannelCmd::Send(*this, channel, ICCmd::SensorBlackLevelUpdate{value});
}

int CICBase::SensorCustomSettingsSet(std::uint64_t channel, std::uint16_t count, const std::uint16_t* registers,
                                     const std::uint8_t* values) {
  // The arrays are not copied: the command holds one count and two pointers. Both arrays need at
  // least count elements and must stay unchanged until the handler has read them.
  return CChannelCmd::Send(*this, channel, ICCmd::SensorCustomSettingsSet{count, registers, values});
}

int CICBase::SensorTemperatureGet(std::uint64_t channel, sCICSensorTemp* answer) {
  return CChannelCmd::Send(*this, channel, ICCmd::SensorTemperatureGet{answer});
}

int CICBase::SensorDefectTableGet(std::uint64_t channel, std::uint32_t configuration,
                                  sCImageSensorStaticDefecTableInfo* info, std::uint32_t* count,
                                  sCIspStaticDPCData* defects, bool binned) {
  // The answer comes back in two ways. info and defects are written through the caller's pointers,
  // while the number of defects returns in the command itself, where it starts at 0.
  ICCmd::SensorDefectTableGet command{configuration, info, 0, defects, binned};
  // On failure *count keeps its old value, so it does not tell how much of defects can be used;
  // the result has to be checked first.
  if (CChannelCmd::Ask(*this, channel, &command) != 0) return kFailed;
  *count = command.count;
  return 0;
}

int CICBase::SensorChareterizationSet(std::uint64_t channel, std::uint8_t sensorMode, const sSensorNoiseModel* model) {
  return CChannelCmd::Send(*this, channel, ICCmd::SensorChareterizationSet{sensorMode, *model});
}

int CICBase::ISOChareterizationSet(std::uint64_t channel, std::uint8_t sensorMode, std::uint32_t isoBase,
                                   std::uint32_t secondIso) {
  return CChannelCmd::Send(*this, channel, ICCmd::ISOChareterizationSet{sensorMode, isoBase, secondIso});
}

int CICBase::ISOBaseGet(std::uint64_t channel, std::uint32_t configuration, std::uint32_t* isoBase) {
  // The initialiser gives the configuration alone, because isoBase is the part of the command that
  // the handler fills. It is copied out after Ask has succeeded, so a failed call leaves *isoBase
  // as it was.
  ICCmd::ISOBaseGet command{configuration};
  if (CChannelCmd::Ask(*this, channel, &command) != 0) return kFailed;
  *isoBase = command.isoBase;
  return 0;
}

int CICBase::SensorPerModuleLSCInfoGet(std::uint64_t channel, std::uint8_t* columns, std::uint8_t* rows,
                                       std::uint16_t* bytes) {
  return CChannelCmd::Send(*this, channel, ICCmd::SensorPerModuleLSCInfoGet{columns, rows, bytes});
}

// The command has no buffer sizes, so the handler cannot tell how large table and the position
// arrays are. The caller has to know the dimensions beforehand, for which
// SensorPerModuleLSCInfoGet gives columns, rows and bytes.
int CICBase::SensorPerModuleLSCGet(std::uint64_t channel, std::uint8_t* valid, std::uint8_t* table, float* xPositions,
                                   float* yPositions) {
  return CChannelCmd::Send(*this, channel, ICCmd::SensorPerModuleLSCGet{valid, table, xPositions, yPositions});
}

int CICBase::SensorInstall(std::uint64_t channel, std::uint32_t value) {
  return AskForResult(*this, channel, ICCmd::SensorInstall{value});
}

// key, keyBytes and check are passed as pointers, nonce and checkBytes by value. The handler can
// thus change the key's length as well as read it, while the length of check is fixed by the
// caller.
int CICBase::SensorPublicKey(std::uint64_t channel, bool get, std::uint8_t* key, std::uint32_t* keyBytes,
                             std::uint64_t nonce, std::uint8_t* check, std::uint32_t checkBytes) {
  return CChannelCmd::Send(*this, channel, ICCmd::SensorPublicKey{get, key, keyBytes, nonce, check, checkBytes});
}

int CICBase::SensorFPDCGet(std::uint64_t channel, sCIspCmdChSensorFPDCGet* answer) {
  return CChannelCmd::Send(*this, channel, ICCmd::SensorFPDCGet{answer});
}

int CICBase::SensorBinningModeSet(std::uint64_t channel, eImageSensorBinningType mode) {
  return CChannelCmd::Send(*this, channel, ICCmd::SensorBinningModeSet{mode});
}

int CICBase::SensorBinningModeSupportGet(std::uint64_t channel, std::uint32_t configuration, std::uint32_t* modes) {
  return CChannelCmd::Send(*this, channel, ICCmd::SensorBinningModeSupportGet{configuration, modes});
}

// The address is a plain 32-bit number that is passed on without being dereferenced here, and
// ProjectorScriptSet treats its own in the same way. A pointer of this 64-bit code does not fit
// into it.
int CICBase::SensorSecureBootSequenceSet(std::uint64_t channel, std::uint32_t address, std::uint32_t bytes) {
  return CChannelCmd::Send(*this, channel, ICCmd::SensorSecureBootSequenceSet{address, bytes});
}

// `now` is a byte in this method and a bool in the others. The comparison makes any non-zero value
// count as true, so 2 works like 1.
int CICBase::SensorEnableSideband(std::uint64_t channel, std::uint8_t enable, std::uint8_t now) {
  return CChannelCmd::Send(*this, channel, ICCmd::SensorEnableSideband{enable}, now != 0);
}

int CICBase::SensorPowerOffCmd(std::uint64_t channel) {
  return CChannelCmd::Send(*this, channel, ICCmd::SensorPowerOffCmd{});
}

int CICBase::SensorPowerOnCmd(std::uint64_t channel) {
  return CChannelCmd::Send(*this, channel, ICCmd::SensorPowerOnCmd{});
}

// Two things have to be checked: the return value tells whether the question was answered, and
// *result holds the verdict itself.
int CICBase::SensorValidateConfig(std::uint64_t channel, std::uint32_t* result) {
  return CChannelCmd::Fetch<ICCmd::SensorValidateConfig>(*this, channel, result);
}

int CICBase::SensorCurrentMipiFreqGet(std::uint64_t channel, sCICCurrentMipi* answer) {
  return CChannelCmd::Send(*this, channel, ICCmd::SensorCurrentMipiFreqGet{answer});
}

int CICBase::SensorMipiFrequencyGet(std::uint64_t channel, sCICMipiFreq* answer, std::uint32_t index) {
  return CChannelCmd::Send(*this, channel, ICCmd::SensorMipiFrequencyGet{answer, index});
}

// Only the index is taken out of the request, so the request may go away after the call. An index
// that the handler rejects comes back as kFailed by way of AskForResult.
int CICBase::SensorMipiFreqSet(std::uint64_t channel, const sCICCmdSensorCurrentMipiFreqSet* request) {
  return AskForResult(*this, channel, ICCmd::SensorMipiFreqSet{request->index});
}

int CICBase::SensorCurrentMipiFrequencyTotalGet(std::uint64_t channel, sCICCurrCfgMIPITotal* answer) {
  return CChannelCmd::Send(*this, channel, ICCmd::SensorCurrentMipiFrequencyTotalGet{answer});
}

int CICBase::SensorCurrentChargePumpFreqGet(std::uint64_t channel, sCICCurrentChargePump* answer) {
  return CChannelCmd::Send(*this, channel, ICCmd::SensorCurrentChargePumpFreqGet{answer});
}

int CICBase::SensorChargePumpFrequencyGet(std::uint64_t channel, sCICChargePumpFreq* answer, std::uint32_t index) {
  return CChannelCmd::Send(*this, channel, ICCmd::SensorChargePumpFrequencyGet{answer, index});
}

// This works as SensorMipiFreqSet does: the index alone is sent, and a non-zero result in the
// reply becomes kFailed.
int CICBase::SensorChargePumpFreqSet(std::uint64_t channel, const sCICCmdSensorCurrentChargePumpFreqSet* request) {
  return AskForResult(*this, channel, ICCmd::SensorChargePumpFreqSet{request->index});
}

int CICBase::SensorCurrentChargePumpFrequencyTotalGet(std::uint64_t channel, sCICCurrCfgChargePumpTotal* answer) {
  return CChannelCmd::Send(*this, channel, ICCmd::SensorCurrentChargePumpFrequencyTotalGet{answer});
}

int CICBase::SensorCurrentAgileFreqArrayGet(std::uint64_t channel, sCICCurrentAgileFreqArray* answer) {
  return CChannelCmd::Send(*this, channel, ICCmd::SensorCurrentAgileFreqArrayGet{answer});
}

int CICBase::SensorCurrentAgileFreqArraySet(std::uint64_t channel, const sCIspCmdChCameraAgileFreqArraySet* request) {
  // The command is built from the request's parts and does not hold the request itself, so count
  // has to agree with what Values() gives. It can be const because AskForResult works on its own
  // copy.
  const ICCmd::SensorCurrentAgileFreqArraySet command{request->index, request->count, request->Values()};
  return AskForResult(*this, channel, command);
}

int CICBase::SensorAgileFreqArrayTotalGet(std::uint64_t channel, sCICAgileFreqArrayTotal* answer) {
  return CChannelCmd::Send(*this, channel, ICCmd::SensorAgileFreqArrayTotalGet{answer});
}

int CICBase::SensorCurrentPixFreqGet(std::uint64_t channel, sCICCurrentPix* answer) {
  return CChannelCmd::Send(*this, channel, ICCmd::SensorCurrentPixFreqGet{answer});
}

int CICBase::SensorPixFrequencyGet(std::uint64_t channel, sCICPixFreq* answer, std::uint32_t index) {
  return CChannelCmd::Send(*this, channel, ICCmd::SensorPixFrequencyGet{answer, index});
}

// Unlike the MIPI and charge pump setters, this one goes through Send and does not look at a
// result field in a reply.
int CICBase::SensorPixFreqSet(std::uint64_t channel, const sCICCmdSensorCurrentPixFreqSet* request) {
  return CChannelCmd::Send(*this, channel, ICCmd::SensorPixFreqSet{request->index});
}

int CICBase::SensorLpdpFrequencyGet(std::uint64_t channel, sCICLpdpFreq* answer, std::uint32_t index) {
  return CChannelCmd::Send(*this, channel, ICCmd::SensorLpdpFrequencyGet{answer, index});
}

int CICBase::SensorHsOutputLevelSet(std::uint64_t channel, std::uint16_t level) {
  return AskForResult(*this, channel, ICCmd::SensorHsOutputLevelSet{level});
}

int CICBase::DeviceNVMGet(std::uint64_t channel, eCICDevice device, std::uint8_t* buffer, std::uint32_t offset,
                          std::uint32_t* bytes) {
  // *bytes is both input and output: it holds the number of bytes wanted at the call and the
  // number reported by the handler afterwards. It must be set beforehand, and buffer must have
  // room for that many.
  ICCmd::DeviceNVMGet command{device, buffer, offset, *bytes};
  // On failure *bytes still holds the number wanted, so it must not be taken for the number read.
  // The field in the command is wider than 32 bits; the cast that follows loses nothing as long as
  // the handler reports no more than was asked for.
  if (CChannelCmd::Ask(*this, channel, &command) != 0) return kFailed;
  *bytes = static_cast<std::uint32_t>(command.bytes);
  return 0;
}

// No buffer is sent, so this call returns none of the contents; DeviceNVMGet does that. Offset and
// length are 64 bits wide here and 32 bits there.
int CICBase::DeviceNVMReload(std::uint64_t channel, eCICDevice device, std::uint64_t offset, std::uint64_t bytes) {
  return CChannelCmd::Send(*this, channel, ICCmd::DeviceNVMReload{device, offset, bytes});
}

int CICBase::DeviceReset(std::uint64_t channel, eCICDevice device) {
  return CChannelCmd::Send(*this, channel, ICCmd::DeviceReset{device});
}

int CICBase::PowerSupplyValidateConfig(std::uint64_t channel, std::uint32_t* result) {
  return CChannelCmd::Fetch<ICCmd::PowerSupplyValidateConfig>(*this, channel, result);
}

int CICBase::DevAccessAllowed(std::uint64_t channel, std::uint32_t busAddress, bool* allowed) {
  // A refusal is an answer, not a failure: the method then returns 0 with *allowed false. On
  // kFailed nothing is known and *allowed is not written, so callers should test the result before
  // the flag.
  ICCmd::DevAccessAllowed command{busAddress};
  if (CChannelCmd::Ask(*this, channel, &command) != 0) return kFailed;
  *allowed = command.allowed;
  return 0;
}

// The status LED and the storage information belong to the filter as a whole, so these four
// methods use CFilterCmd and take no channel.
int CICBase::StatusLEDBrightnessManSet(std::uint16_t value) {
  return CFilterCmd::Send(*this, ICCmd::StatusLEDBrightnessManSet{value});
}

int CICBase::StatusLEDBrightnessManGet(std::uint16_t* answer) {
  return CFilterCmd::Send(*this, ICCmd::StatusLEDBrightnessManGet{answer});
}

int CICBase::StatusLEDDebugSet(std::uint8_t selector, std::uint16_t first, std::uint16_t second) {
  return CFilterCmd::Send(*this, ICCmd::StatusLEDDebugSet{selector, first, second});
}

int CICBase::NVStorageInfoGet(sCICNVStorageInfo* answer) {
  return CFilterCmd::Send(*this, ICCmd::NVStorageInfoGet{answer});
}

// The caller supplies moveSeq. Nothing here counts the moves or compares the number with an
// earlier one; it simply reaches the handler in the same command as the position it belongs to.
int CICBase::FocusPositionSet(std::uint64_t channel, std::uint32_t moveSeq, std::uint16_t position, bool now) {
  return CChannelCmd::Send(*this, channel, ICCmd::FocusPositionSet{moveSeq, position}, now);
}

int CICBase::FocusStepSizeSet(std::uint64_t channel, std::uint16_t value, bool now) {
  return CChannelCmd::Send(*this, channel, ICCmd::FocusStepSizeSet{value}, now);
}

// The limits are sent as given and are not compared here, so it is up to the caller to pass the
// lower one first.
int CICBase::FocusLimitsSet(std::uint64_t channel, std::uint16_t lower, std::uint16_t upper, bool now) {
  return CChannelCmd::Send(*this, channel, ICCmd::FocusLimitsSet{lower, upper}, now);
}

int CICBase::FocusConfigGet(std::uint64_t channel, sCICFocusConfig* answer) {
  return CChannelCmd::Send(*this, channel, ICCmd::FocusConfigGet{answer});
}

// The configuration is copied into the command, while the getter below sends the address of its
// answer. The structure passed here may therefore be short-lived, but the one passed there has to
// last until the handler has filled it.
int CICBase::FocusSoftLandingConfigSet(std::uint64_t channel, const sCICFocusSoftLandingConfig* config) {
  return CChannelCmd::Send(*this, channel, ICCmd::FocusSoftLandingConfigSet{*config});
}

int CICBase::FocusSoftLandingConfigGet(std::uint64_t channel, sCICFocusSoftLandingConfig* answer) {
  return CChannelCmd::Send(*this, channel, ICCmd::FocusSoftLandingConfigGet{answer});
}

int CICBase::HighFPSAFConfig(std::uint64_t channel, bool on) {
  return CChannelCmd::Send(*this, channel, ICCmd::HighFPSAFConfig{on});
}

int CICBase::HighFPSAFRestoreAEEnable(std::uint64_t channel, bool on) {
  return CChannelCmd::Send(*this, channel, ICCmd::HighFPSAFRestoreAEEnable{on});
}

int CICBase::FocusDACLimitingEnable(std::uint64_t channel, bool on, bool now) {
  return CChannelCmd::Send(*this, channel, ICCmd::FocusDACLimitingEnable{on}, now);
}

int CICBase::FocusEnable(std::uint64_t channel, bool on, std::uint16_t parkPosition, std::uint32_t* notSupported,
                         bool now) {
  // Lack of support is reported apart from failure: the method returns 0 and *notSupported tells
  // whether the actuator can do it. If the command itself fails, *notSupported is not written.
  ICCmd::FocusEnable command{on, parkPosition};
  if (CChannelCmd::Ask(*this, channel, &command, now) != 0) return kFailed;
  *notSupported = command.notSupported;
  return 0;
}

int CICBase::FocusGravityZOverride(std::uint64_t channel, bool on, std::int16_t gravityZ, bool now) {
  ICCmd::FocusGravityZOverride command{on, gravityZ};
  const int result = CChannelCmd::Ask(*this, channel, &command, now);
  // A refused value gives kFailed even if the command was delivered and Ask returned 0. The flag
  // is tested without a look at result, so for a command that gets no reply it counts on the
  // flag's initial value. Otherwise the result of Ask is returned unchanged.
  return command.refused ? kFailed : result;
}

int CICBase::NativeFocusLimitsSet(std::uint64_t channel, std::uint16_t lower, std::uint16_t upper, bool now) {
  return CChannelCmd::Send(*this, channel, ICCmd::NativeFocusLimitsSet{lower, upper}, now);
}

// The limits need bits to be understood, since they are codes whose scale depends on the actuator.
// The base focus driver reports 10 bits, for example, so its codes run from 0 to 1023.
int CICBase::NativeFocusLimitsGet(std::uint64_t channel, std::uint16_t* lower, std::uint16_t* upper,
                                  std::uint16_t* bits, bool now) {
  return CChannelCmd::Send(*this, channel, ICCmd::NativeFocusLimitsGet{lower, upper, bits}, now);
}

int CICBase::OisStatusGet(std::uint64_t channel, sCICOisStatus* answer) {
  return CChannelCmd::Fetch<ICCmd::OisStatusGet>(*this, channel, answer);
}

int CICBase::CameraOisVideoExtendedStroke(std::uint64_t channel, bool on) {
  return CChannelCmd::Send(*this, channel, ICCmd::CameraOisVideoExtendedStroke{on});
}

// The parameters are copied, so params must not be null but may be reused after the call. A flash
// that the handler turns down gives kFailed, whereas FlashCancel sends its command without asking
// for such a result.
int CICBase::DoFlash(std::uint64_t channel, const sCICFlashParam* params) {
  return AskForResult(*this, channel, ICCmd::DoFlash{*params});
}

int CICBase::FlashCancel(std::uint64_t channel) { return CChannelCmd::Send(*this, channel, ICCmd::FlashCancel{}); }

// The return value says whether the question was answered, and *runs is the answer. When no flash
// is running, that is still a successful call, so the two must not be mixed up.
int CICBase::FlashRunsGet(std::uint64_t channel, bool* runs) {
  return CChannelCmd::Fetch<ICCmd::FlashRunsGet>(*this, channel, runs);
}

int CICBase::LampsFreeGet(std::uint64_t channel, bool* free) {
  return CChannelCmd::Fetch<ICCmd::LampsFreeGet>(*this, channel, free);
}

// A level that the handler does not accept comes back as kFailed. The level is 32 bits wide here
// and 16 bits in LEDTorchManualSet, so the two cannot be exchanged without a look at the range.
int CICBase::LEDTorchSet(std::uint64_t channel, std::uint32_t level) {
  return AskForResult(*this, channel, ICCmd::LEDTorchSet{level});
}

int CICBase::LEDTorchManualSet(std::uint64_t channel, std::uint16_t level) {
  return AskForResult(*this, channel, ICCmd::LEDTorchManualSet{level});
}

int CICBase::LEDTorchColorModeSet(std::uint64_t channel, std::uint8_t mode, std::uint16_t value) {
  return AskForResult(*this, channel, ICCmd::LEDTorchColorModeSet{mode, value});
}

int CICBase::LEDTorchCurrentsGet(std::uint64_t channel, std::uint16_t* first, std::uint16_t* second) {
  ICCmd::LEDTorchCurrentsGet command;
  // Both outputs are written after this check, so a failed call changes neither of them and the
  // caller never sees one new current beside an old one.
  if (CChannelCmd::Ask(*this, channel, &command) != 0) return kFailed;
  *first = command.first;
  *second = command.second;
  return 0;
}

int CICBase::LEDIndicatorSet(std::uint64_t channel, std::uint8_t red, std::uint8_t green, std::uint8_t blue) {
  return AskForResult(*this, channel, ICCmd::LEDIndicatorSet{red, green, blue});
}

// Turning off can fail as well: 0 means that the handler was reached and reported success, so a
// caller that relies on darkness has to look at the result.
int CICBase::LEDTurnOff(std::uint64_t channel) { return AskForResult(*this, channel, ICCmd::LEDTurnOff{}); }

int CICBase::StrobeNTCStatusGet(std::uint64_t channel, std::uint8_t* answer) {
  return CChannelCmd::Fetch<ICCmd::StrobeNTCStatusGet>(*this, channel, answer);
}

int CICBase::StrobeNTCStatusGetEnable(std::uint64_t channel, bool on) {
  return CChannelCmd::Send(*this, channel, ICCmd::StrobeNTCStatusGetEnable{on});
}

int CICBase::LEDParmsSet(std::uint64_t channel, std::uint16_t ledType, std::uint16_t option) {
  return CChannelCmd::Send(*this, channel, ICCmd::LEDParmsSet{ledType, option});
}

int CICBase::LEDFlashlightSelectSet(std::uint64_t channel, std::uint32_t value) {
  return AskForResult(*this, channel, ICCmd::LEDFlashlightSelectSet{value});
}

// This setter and the three after it have the same parameters and differ in the type of the
// command. percent and value are both uint16_t and both are sent; judging them is left to the
// handler, whose non-zero result becomes kFailed.
int CICBase::LEDPreFlashCurrentSet(std::uint64_t channel, std::uint16_t percent, std::uint16_t value) {
  return AskForResult(*this, channel, ICCmd::LEDPreFlashCurrentSet{percent, value});
}

int CICBase::LEDMainFlashCurrentSet(std::uint64_t channel, std::uint16_t percent, std::uint16_t value) {
  return AskForResult(*this, channel, ICCmd::LEDMainFlashCurrentSet{percent, value});
}

int CICBase::LEDTorchCurrentSet(std::uint64_t channel, std::uint16_t percent, std::uint16_t value) {
  return AskForResult(*this, channel, ICCmd::LEDTorchCurrentSet{percent, value});
}

int CICBase::LEDFlashlightCurrentSet(std::uint64_t channel, std::uint16_t percent, std::uint16_t value) {
  return AskForResult(*this, channel, ICCmd::LEDFlashlightCurrentSet{percent, value});
}

int CICBase::LEDTotalStrobeOverrideSet(std::uint64_t channel, std::uint32_t first, std::uint32_t second) {
  return AskForResult(*this, channel, ICCmd::LEDTotalStrobeOverrideSet{first, second});
}

int CICBase::LEDColorConfigParamsSet(std::uint64_t channel, std::uint16_t minCCT, std::uint16_t maxCCT,
                                     std::uint16_t entries, const void* table) {
  // The table goes out as an untyped address with a number of entries, not of bytes. Caller and
  // handler therefore have to agree on the layout and size of an entry, and a change to it
  // concerns both sides.
  return AskForResult(*this, channel, ICCmd::LEDColorConfigParamsSet{minCCT, maxCCT, entries, table});
}

int CICBase::LEDLumaConfigParamsSet(std::uint64_t channel, std::uint16_t maxLuma, std::uint16_t entries,
                                    const void* table) {
  return AskForResult(*this, channel, ICCmd::LEDLumaConfigParamsSet{maxLuma, entries, table});
}

// The length is in bytes here, unlike the entry counts of the two table setters above. The data is
// not copied, so it has to stay in place until the handler has taken it.
int CICBase::LEDPerModuleCalibDataSet(std::uint64_t channel, const void* data, std::uint64_t bytes) {
  return CChannelCmd::Send(*this, channel, ICCmd::LEDPerModuleCalibDataSet{data, bytes});
}

int CICBase::ProjectorScriptSet(std::uint64_t channel, std::uint32_t address, std::uint32_t bytes) {
  return CChannelCmd::Send(*this, channel, ICCmd::ProjectorScriptSet{address, bytes});
}

int CICBase::ProjectorWDTSet(std::uint64_t channel, std::uint32_t milliseconds) {
  return CChannelCmd::Send(*this, channel, ICCmd::ProjectorWDTSet{milliseconds});
}

// Forcing the projector off and allowing it on are two commands, not one flag, and no state is
// kept here between them. Whoever forces it off has to see to it that ProjectorAllowOn follows
// when it may run again.
int CICBase::ProjectorForceOff(std::uint64_t channel) {
  return CChannelCmd::Send(*this, channel, ICCmd::ProjectorForceOff{});
}

int CICBase::ProjectorAllowOn(std::uint64_t channel) {
  return CChannelCmd::Send(*this, channel, ICCmd::ProjectorAllowOn{});
}

int CICBase::ProjectorLUTSet(std::uint64_t channel, const ProjectorMode* mode, std::uint32_t parameter) {
  return CChannelCmd::Send(*this, channel, ICCmd::ProjectorLUTSet{*mode, parameter});
}

// The command holds two bare pointers and no length, so the number of elements has to be agreed
// between caller and handler. The same is true of the currents in ProjectorCalCurrentSet.
int CICBase::ProjectorSequenceSet(std::uint64_t channel, const std::uint16_t* indices,
                                  const std::uint16_t* parameters) {
  return CChannelCmd::Send(*this, channel, ICCmd::ProjectorSequenceSet{indices, parameters});
}

int CICBase::ProjectorCalCurrentSet(std::uint64_t channel, const std::uint32_t* currents) {
  return CChannelCmd::Send(*this, channel, ICCmd::ProjectorCalCurrentSet{currents});
}

int CICBase::ProjectorSerialNumSet(std::uint64_t channel, std::uint32_t kind, const void* serial, std::uint32_t bytes) {
  return CChannelCmd::Send(*this, channel, ICCmd::ProjectorSerialNumSet{kind, serial, bytes});
}

int CICBase::ProjectorTemperatureGet(std::uint64_t channel, sCICProjectorTemp* answer) {
  return CChannelCmd::Send(*this, channel, ICCmd::ProjectorTemperatureGet{answer});
}

int CICBase::ProjectorSpecGet(std::uint64_t channel, std::uint16_t* id, std::uint16_t* version,
                              std::uint32_t* calibratedCurrents, std::uint32_t* maxCurrents, std::uint32_t* periods,
                              std::uint16_t* flags) {
  // Six separate outputs share one command. The calibrated currents, the maximum currents and the
  // periods are all uint32_t pointers, so a swapped pair compiles; the order here must stay that
  // of the command's members.
  return CChannelCmd::Send(*this, channel,
                           ICCmd::ProjectorSpecGet{id, version, calibratedCurrents, maxCurrents, periods, flags});
}

int CICBase::ProjectorRequest(std::uint64_t channel, std::uint32_t kind, std::uint32_t subKind,
                              std::uint32_t* firstResult, std::uint32_t* secondResult, std::uint32_t* thirdResult,
                              std::uint64_t argument) {
  // kind and subKind are passed on without being interpreted, so a new kind of request needs no
  // change in this method. The three results are written by the handler through the caller's
  // pointers.
  return CChannelCmd::Send(*this, channel,
                           ICCmd::ProjectorRequest{kind, subKind, firstResult, secondResult, thirdResult, argument});
}

int CICBase::ZemraParamsSet(std::uint64_t channel, const std::uint8_t* params, std::uint32_t bytes) {
  return CChannelCmd::Send(*this, channel, ICCmd::ZemraParamsSet{params, bytes});
}

int CICBase::ProjectorUsageGet(std::uint64_t channel, sProjectorUsage* answer) {
  return CChannelCmd::Send(*this, channel, ICCmd::ProjectorUsageGet{answer});
}

// A caller may count on the new page once the result is 0. After kFailed it has no grounds to
// assume that the page has changed.
int CICBase::ProjectorChangeOTPPage(std::uint64_t channel, std::uint32_t page) {
  return AskForResult(*this, channel, ICCmd::ProjectorChangeOTPPage{page});
}

int CICBase::ProjectorEnableTestMode(std::uint64_t channel, bool on) {
  return AskForResult(*this, channel, ICCmd::ProjectorEnableTestMode{on});
}

int CICBase::ProjectorValidateConfig(std::uint64_t channel, std::int32_t selector, std::uint32_t* result) {
  ICCmd::ProjectorValidateConfig command{selector};
  // A non-zero command.result is the verdict that the caller asked for, not a failed command.
  // AskForResult would turn it into kFailed and lose its value, so Ask is used directly and the
  // verdict is copied out.
  if (CChannelCmd::Ask(*this, channel, &command) != 0) return kFailed;
  *result = command.result;
  return 0;
}

int CICBase::Replay(std::uint64_t channel, const char* baseName, std::uint64_t frameCount, bool loop,
                    eReplayInputOption source, const char* metadataName, CBuffer* rawBuffer, CBuffer* metadataBuffer) {
  // The handler reports through a pointer to this local variable instead of a field in the reply.
  // The variable ends with this call, so the command must not be turned into one that is posted or
  // carried out later.
  bool failed = false;
  const ICCmd::Replay command{baseName, frameCount, loop, source, metadataName, rawBuffer, metadataBuffer, &failed};
  // Success needs both: the command got through and the handler left failed at false. A replay
  // that was delivered but could not be set up thus gives kFailed.
  return CChannelCmd::Send(*this, channel, command) == 0 && !failed ? 0 : kFailed;
}

int CICBase::ReplayPixelFormatGet(std::uint64_t channel, eFEPixelFormat* format, eFEPixelPackType* packing,
                                  bool* companded, eDMACompandExpandType* compandType) {
  return CChannelCmd::Send(*this, channel, ICCmd::ReplayPixelFormatGet{format, packing, companded, compandType});
}

int CICBase::ReplaySifDMAEn(std::uint64_t channel, bool on) {
  return CChannelCmd::Send(*this, channel, ICCmd::ReplaySifDMAEn{on});
}

// bank and frame are sent as pointers, here and in TofFrameSet, which adds an id. Both structures
// must stay unchanged until the handler has read them, so a caller cannot refill them for the next
// frame before that.
int CICBase::TofPreloadFrameSet(std::uint64_t channel, const sCIspTofBankCommandParams* bank,
                                const sCIspTofFrameConfig* frame) {
  return CChannelCmd::Send(*this, channel, ICCmd::TofPreloadFrameSet{bank, frame});
}

int CICBase::TofFrameSet(std::uint64_t channel, const sCIspTofBankCommandParams* bank, const sCIspTofFrameConfig* frame,
                         std::uint32_t id) {
  return CChannelCmd::Send(*this, channel, ICCmd::TofFrameSet{bank, frame, id});
}

int CICBase::TofOffsetFrameSet(std::uint64_t channel, const sCIspTofBankCommandParams* bank,
                               const sCIspTofBankXyShiftParams* shift, const std::uint8_t* spots,
                               const sCIspTofGlobalConfig* global, std::uint32_t id, std::uint32_t flags) {
  // spots is a bare byte pointer without a count, so caller and handler have to agree on its
  // extent. id and flags are neighbours of the same type, and the compiler does not notice if they
  // are swapped.
  return CChannelCmd::Send(*this, channel, ICCmd::TofOffsetFrameSet{bank, shift, spots, global, id, flags});
}

int CICBase::TofFrameSequenceSet(std::uint64_t channel, const sCIspTofFrameSequences* sequences) {
  return CChannelCmd::Send(*this, channel, ICCmd::TofFrameSequenceSet{sequences});
}

// oneShot travels with the mode in one command. Nothing here sets the mode back afterwards, so
// ending a one-shot mode is not done by this method.
int CICBase::TofComplianceModeSet(std::uint64_t channel, std::uint32_t mode, bool oneShot) {
  return CChannelCmd::Send(*this, channel, ICCmd::TofComplianceModeSet{mode, oneShot});
}

int CICBase::TofBuiltinSequenceSet(std::uint64_t channel, std::uint32_t id, std::uint32_t intensity,
                                   std::uint32_t paramA, std::uint32_t paramB, std::uint32_t bank) {
  // The five numbers are copied into the command, so no memory of the caller has to outlive the
  // call, unlike in TofFrameSet. They are all uint32_t, and their order alone tells them apart.
  return CChannelCmd::Send(*this, channel, ICCmd::TofBuiltinSequenceSet{id, intensity, paramA, paramB, bank});
}
