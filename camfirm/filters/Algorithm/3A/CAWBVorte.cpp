// The white-balance filter's channels, their inputs and the per-frame step.

#include "camfirm/filters/Algorithm/3A/CAWBVorte.h"

#include <algorithm>
#include <bit>

#include "camfirm/common/framework/TracePoint.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/common/misc/Records.h"
#include "camfirm/drivers/Algorithm/3A/AWB/BayerGains.h"
#include "camfirm/ffw64_rtxc/board/Cache.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPool.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/Algorithm/3A/AWBChannel.h"
#include "camfirm/filters/Algorithm/3A/LocalStatistics.h"
#include "camfirm/service/CClassifierService.h"
#include "camfirm/service/CProcWindowService.h"
#include "camfirm/service/CROIService.h"

using awb::Channel;

namespace {

constexpr char kLogSource[] = "filters/Algorithm/3A/CAWBVorte";
constexpr std::uint64_t kStackBytes = 16384;

// The slots of each use case, a bit each.
constexpr std::uint8_t channelTable[] = {0b1, 0b100, 0b1, 0b11, 0b10011};

// The events of the flash phases, from phase 1 on.
constexpr awb::Event kEventOfPhase[] = {awb::kNormalFrame,    awb::kPreflash1Frame,    awb::kPreflash1Finished,
                                        awb::kPreflash2Frame, awb::kPreflash2Finished, awb::kMainFlashFrame};

void SceneHintGive(CAWBAFE& driver, const sMetaData& meta) {
  CClassifierService* classifier = CClassifierService::instance;
  sSceneDebugParam scene = {};
  scene.frameNumber = meta.frameNumber;
  bool fresh = false;
  const bool active =
      classifier && classifier->GetSceneClassConfidenceforAWB(meta.chIndex, &scene.smallest, &scene.largest,
                                                              &scene.confidence, &scene.secondConfidence, &fresh);
  if (active && fresh) driver.SetSceneClassificationHint(scene.confidence >= 1, false, scene);
}

}  // namespace

// Too large for the stack; the channels use it in turn.
struct CAWBVorte::FaceInput : ffwAllocated {
  _sROIInfoNode node;
  sCIspFDProcFaceDescr faces[fdAWBMetaData::kFacesMax];
};

CAWBVorte::CAWBVorte(const char* name, CObject* parent, int priority, eAWBMultiChUseCase useCase)
    : CAWBBase(name, parent, priority, std::bit_width(channelTable[useCase])), faceInput_(new FaceInput) {
  FFW_ASSERT(faceInput_ != nullptr);
  for (std::uint64_t slot = 0; slot < channels_; ++slot) {
    if (!(channelTable[useCase] >> slot & 1)) continue;
    char driverName[kNameBytes];
    slots_[slot] = served_[servedCount_++] = new Channel(*this, slot, NameAppend(driverName, "Dev"));
    FFW_ASSERT(slots_[slot] != nullptr);
  }
  Spawn(kStackBytes, 0, nullptr, true);
  TracePoint(KTRACE_EVENT_AWB_CREATED);
}

CAWBVorte::~CAWBVorte() {
  for (Channel* channel : Served()) delete channel;
  delete faceInput_;
}

int CAWBVorte::DbgLevelSet(int level) {
  for (Channel* channel : Served()) channel->driver.DbgLevelSet(level);
  return CAWBBase::DbgLevelSet(level);
}

int CAWBVorte::Info() const {
  CAWBBase::Info();
  for (const Channel* channel : Served()) {
    outputter_("  driver = %p [%s]\n", &channel->driver, channel->driver.Name());
    CFSM::instance->Log(channel->fsm, outputter_);
  }
  return 0;
}

bool CAWBVorte::ChannelInMF(std::uint64_t channel) const {
  constexpr std::uint64_t kChannelBits = 0x7fffffff;
  return ChannelAt(channel & kChannelBits) != nullptr;
}

int CAWBVorte::SuspendUponAEStableSet(std::uint64_t channel, bool on) {
  if (!ChannelAt(channel)) return kFailed;
  ChannelAt(channel)->suspendUponAEStable = on;
  return 0;
}

int CAWBVorte::SuspendUponAEStableGet(std::uint64_t channel, bool* on) const {
  if (!ChannelAt(channel)) return kFailed;
  *on = ChannelAt(channel)->suspendUponAEStable;
  return 0;
}

void CAWBVorte::InputsCount(Channel& channel) {
  channel.inputsExpected = 0;
  for (const eInput pin : {INPUT_STATISTICS, INPUT_SECOND_STATISTICS})
    channel.inputsExpected += Input(PinIndexGet(channel.slot, 0, pin)) != nullptr;
  channel.inputs = {};
}

// A machine that has not returned to its stopped state ignores the start, but the pins may have been bound anew.
void CAWBVorte::ChannelStarted(std::uint64_t slot) {
  Channel* channel = ChannelAt(slot);
  if (!channel) return;
  channel->driver.Suspend(false);
  channel->previousFrame = 0;
  InputsCount(*channel);
  channel->Post(awb::kStart);
}

void CAWBVorte::ChannelStopped(std::uint64_t slot) {
  if (Channel* channel = ChannelAt(slot)) channel->Stop();
  CAWBBase::ChannelStopped(slot);
}

void CAWBVorte::Stopped() {
  for (Channel* channel : Served()) channel->Stop();
  CAWBBase::Stopped();
}

bool CAWBVorte::RequestOutputBuffer(Channel& channel) {
  if (CBufferPool* pool = Pool(PoolIndexGet(channel.slot, 0, POOL_RESULT)))
    channel.result = CBufferRef::Adopt(pool->Get(0));
  if (!BufferRecord<sAWBMetaData>(channel.result)) return false;
  channel.result->PayloadSet(sizeof(sAWBMetaData));
  RecordClear(channel.Result());
  return true;
}

void CAWBVorte::BufferProcessor(std::uint64_t pin, std::uint64_t count, CBuffer** buffers, std::uint64_t, void*) {
  const std::span list(buffers, count);
  Channel* channel = ChannelAt(PinChannelGet(pin));
  if (!channel) return BuffersRelease(list);
  Channel::Input& input = channel->inputs[pin % kInputs];
  input = {};
  input.arrived = true;
  BuffersAdopt(input.buffers, list);
  BuffersRelease(list);
  if (std::ranges::count(channel->inputs, true, &Channel::Input::arrived) != channel->inputsExpected) return;

  const auto* meta = BufferRecord<sMetaData>(channel->Buffer(Stat3ASlot::kMetaData));
  if (meta && Output(OutputIndexGet(channel->slot, 0, CAWB_OUTPUT_CAPTURE)) && RequestOutputBuffer(*channel))
    FrameProcess(*channel, *meta);
  channel->result.Reset();
  channel->hostSection = nullptr;
  channel->inputs = {};
}

void CAWBVorte::FrameProcess(Channel& channel, const sMetaData& meta) {
  if (const int state = CFSM::instance->Get(channel.fsm); state == awb::kStopped || state == awb::kNormal) {
    ProcessFDInput(channel, meta);
    SceneHintGive(channel.driver, meta);
  }
  channel.hostSection = channel.Host().Get<sCIspMetaDataSharedAWB>();
  channel.role = meta.statMS;

  sAWBMetaData& result = channel.Result();
  result.flashSequenceDone = 1;
  result.frameNumber = meta.frameNumber;
  result.frameTag = meta.SyncTag();
  result.tagFlag = (meta.syncTag & sMetaData::kSyncTagValid) && !meta.syncSolo;
  if (meta.awbMatched) channel.driver.UpdateMatchedWBGain(meta.awb.gains[0], meta.awb.gains[1], meta.awb.gains[3]);
  if (const std::uint32_t phase = meta.flash.awbPhase - 1; channel.role != 0 && phase < std::size(kEventOfPhase))
    channel.Post(kEventOfPhase[phase]);
}

// Hands the newest faces to the driver, in pixels of the statistics' input.
void CAWBVorte::ProcessFDInput(Channel& channel, const sMetaData& meta) {
  constexpr float kSmallFacePixels = 50000;
  const CProcWindowService* windows = CProcWindowService::instance;
  auto& [node, faces] = *faceInput_;
  if (!windows || !CROIService::instance || CROIService::instance->GetLatest(ROI_FACES, &node, meta.chIndex) != 0)
    return;

  const sRectSize size = *windows->ProcWindowOutputSizeGet(meta.chIndex, PROC_SIZE_SENSOR, meta.frameNumber);
  sBTRect origin = *windows->ProcWindowAbsoluteCropGet(meta.chIndex, PROC_CROP_SENSOR, meta.frameNumber);
  if (!meta.frontEndStatistics) {
    const sBTRect aligned = *windows->ProcWindowAbsoluteCropGet(meta.chIndex, PROC_CROP_FES_ALIGN, meta.frameNumber);
    origin.x += aligned.x;
    origin.y += aligned.y;
  }
  const auto from = [](float position, std::uint32_t start) {
    return Saturate<std::uint32_t>(std::int64_t{Saturate<std::int32_t>(position)} - static_cast<std::int32_t>(start));
  };

  sCIspFDProcDescr header = {};
  header.frameNumber = node.frameNumber;
  header.timestamp = node.timeCode;
  header.width = size.width;
  header.height = size.height;
  header.mainFace = sCIspFDProcDescr::kNoFace;
  float largest = 0;
  for (const sROIInfo& region : std::span(node.regions).first(std::min(node.count, fdAWBMetaData::kFacesMax))) {
    const sFloatRect& rect = region.rawRect;
    const float width = rect.width * size.width, height = rect.height * size.height;
    if (region.kind == sROIInfo::kEmpty || !(width * height > kSmallFacePixels)) continue;
    if (rect.width * rect.height > largest) {
      largest = rect.width * rect.height;
      header.mainFace = header.faceCount;
    }
    sCIspFDProcFaceDescr& face = faces[header.faceCount++] = {};
    face.rect = {from(rect.x * size.width, origin.x), from(rect.y * size.height, origin.y),
                 Saturate<std::uint32_t>(width), Saturate<std::uint32_t>(height)};
    face.kind = region.kind;
    face.score = Saturate<std::uint32_t>(region.score);
    face.id = region.id;
  }
  channel.driver.SetFaceData(header, faces);
}

void CAWBVorte::Process(Channel& channel) {
  constexpr std::uint32_t kPreflashStrobe = 2, kFocusAssistStrobe = 4;
  const sMetaData& meta = channel.Meta();
  CAWBAFE& driver = channel.driver;
  driver.SetFrameRoleByte(channel.role);
  channel.StatisticsBind();
  // This kind of flash is as bright during the preflash as later, so the preflash already gives its white balance.
  const bool steadyFlash = meta.flash.ledType == LED_TYPE_GPIO;
  channel.FlashStateGive(steadyFlash &&
                         (meta.flash.strobePhase == kPreflashStrobe || meta.flash.strobePhase == kFocusAssistStrobe));

  // The driver is told the rate at which it runs, which is lower if statistics leave frames out.
  const auto frames =
      static_cast<std::int32_t>(meta.frameNumber - std::exchange(channel.previousFrame, meta.frameNumber));
  driver.SetFrameRateForHistAWB(meta.frameRate / std::max(frames, 1));

  TracePoint(KTRACE_EVENT_B_AWB);
  const bool skip = channel.suspendUponAEStable && driver.GetStability() && meta.ae.isStable;
  if (!skip) driver.Process(meta);
  if (steadyFlash && channel.preflashCountdown == channel.preflash1Frames) channel.FlashProject();

  // A frame from the host keeps the section that it was recorded with while white balance is suspended.
  const bool reprocessed = meta.rawPixelInfo.frameOrigin == sRawPixelInfo::kOriginReprocess;
  const bool keepsHost = reprocessed && driver.IsSuspended();
  sCIspMetaDataSharedAWB* host = keepsHost ? nullptr : channel.hostSection;
  sAWBMetaData& result = channel.Result();
  driver.GetMetaData(result, host);
  ProcessMatchingSlaveCameraAWBParam(channel, result, host);
  if (reprocessed && !keepsHost) driver.GetHostMetaData4Reprocess(result, channel.Host());
  if (reprocessed) result.hostMetaDataPresent = 1;
  result.suspended = driver.IsSuspended();
  if (skip) result.version = 0;
  TracePoint(KTRACE_EVENT_E_AWB);
}

void CAWBVorte::ResultSend(const Channel& channel, CBuffer* result, eCAWBOutput output) {
  outputMessage_.WordSet(MsgWord(ffwMsg::kBufferListLength, messagesDelivered_++, eMsgClass::BufferList));
  outputMessage_.list.count = 3;  // Capture's list has room for two further settings.
  outputMessage_.list.buffers[0] = result;
  OutputData(channel.slot, output);
}

// Channels without a session match each other if the system pairs them.
void CAWBVorte::ProcessMatchingSlaveCameraAWBParam(Channel& channel, sAWBMetaData& result,
                                                   sCIspMetaDataSharedAWB* host) {
  if (channel.role == 0 || result.version == 0) return;
  const CSystemConfigurator* system = CSystemConfigurator::instance;
  const bool paired = system && (system->MasterSlaveMaskGet() >> channel.slot & 1);
  if (channel.session == AlgorithmCmd::SessionList::kNoSession && !paired) return;

  if (host) host->slaveMatchCount = 0;
  for (std::uint64_t slot = 0; slot < channels_; ++slot) {
    sSlaveCameraAWBParam& entry = result.slaves[slot];
    entry.valid = false;
    entry.slot = slot;
    Channel* other = ChannelAt(slot);
    if (other && other != &channel && other->session == channel.session)
      channel.driver.ProcessMatchSlaveAWB(slot, other->sensor, entry, host);
  }
}

bool CAWBVorte::SetStatsSlaveCameraAWBSetting(sMetaData* frame, const sAWBMetaData* masterResult) {
  frame->awbMatched = frame->chIndex < sAWBMetaData::kSlaves && masterResult->slaves[frame->chIndex].valid;
  if (frame->awbMatched) SlaveSettingApply(frame, masterResult->slaves[frame->chIndex]);
  return frame->awbMatched;
}

void CAWBVorte::SlaveSettingApply(sMetaData* frame, const sSlaveCameraAWBParam& entry) {
  sAWBSettings& settings = frame->awb;
  settings.cct = entry.cct;
  awb::BayerGainsStore(entry.gains, settings.gains);
  awb::BayerGainsStore(entry.calibratedGains, settings.calibratedGains);
  awb::GainsNormalise(settings);
  std::ranges::copy(entry.ccm, settings.ccm);
  settings.calGainR = entry.calGainR;
  settings.calGainB = entry.calGainB;
  frame->awbSeedX = entry.whitePointX;
  frame->awbSeedY = entry.whitePointY;
  frame->awbSeedDaylight = entry.daylightProbability;
  std::ranges::copy(frame->hrActive ? settings.normalizedGains : settings.calibratedGains, frame->wbGains);
}

void Channel::StatisticsBind() {
  const auto blockOf = [](CBuffer* buffer) {
    if (buffer) StatisticsInvalidate(*buffer);
    return BufferRecord<_FE_3A_Stats_Tq11>(buffer);
  };
  const _FE_3A_Stats_Tq11* second = blockOf(inputs[CAWBBase::INPUT_SECOND_STATISTICS].buffers[Stat3ASlot::kStatistics]);
  if (const std::span shared = StatisticsInHostMetaData(Host()); !shared.empty()) {
    // Other sections may follow, and may have been written.
    WriteBackInvalidateDataCacheRange(shared.data(), shared.size());
    driver.SetStats(reinterpret_cast<const _FE_3A_Stats_Tq11*>(shared.data()), shared.size(), second);
  } else {
    CBuffer* own = Buffer(Stat3ASlot::kStatistics);
    driver.SetStats(blockOf(own), own ? own->size[0] : 0, second);
  }
}

void Channel::FlashStateGive(bool flashOn) {
  driver.SetFlashStateForHistAWB(flashOn, std::to_array(Meta().ae.flashLux));
}

void Channel::FlashProject() {
  const sFlashMetaData& flash = Meta().flash;
  driver.ProjectFlashWP(flash.intensity, flash.warmShare, eFlashLEDType{flash.ledType}, flash.ledCalibration);
}

awb::Rgb Channel::Light() const {
  const sAEMetaData& ae = Meta().ae;
  const float exposure =
      static_cast<float>(ae.exposure) * ae.analogGain * ae.sensorDigitalGain * ae.ispGain / (kUnityGain * kUnityGain);
  awb::Rgb light = driver.GetMeanColour();
  for (float& component : light) component = Quotient(component, exposure);
  return light;
}

void Channel::Stop() {
  Post(kStop);
  driver.SetLitByFlash(false);
  normalResult.Reset();
  inputs = {};
}
