/*
 * Builds and tears down the filter that runs algorithm control, and handles the start and stop of
 * its channels. The constructor creates a record for each channel, then the shared pools, and last
 * the task with its trigger semaphore. ChannelStart and ChannelStop check the channel and send a
 * command; ChannelStarted and ChannelStopped open or close the statistics pins and post the event
 * that changes the channel's state. The index helpers translate between a channel's pins and
 * positions in the filter's tables, and ListPost sends buffers to an output.
 */
#include "camfirm/filters/AlgoControl/CAlgoControl.h"
#include "camfirm/ffw64_rtxc/ffw/CPipe.h"

#include "camfirm/common/AlgoMisc/AlgoMisc.h"
#include "camfirm/drivers/VIS/CVisCtrlDrv.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPoolStatic.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CPool.h"
#include "camfirm/ffw64_rtxc/ffw/KernelObjectPools.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"
#include "camfirm/ffw64_rtxc/ffw/TriggerSemaphore.h"
#include "camfirm/filters/AlgoControl/AlgoControlChDescr.h"
#include "camfirm/filters/AlgoControl/setup/StillShading.h"
#include "camfirm/filters/DPC/CLuxAdaptiveController.h"
#include "camfirm/service/StillLosses.h"

using namespace algoctl;

namespace {

constexpr char kLogSource[] = "filters/AlgoControl/CAlgoControl";

constexpr std::uint64_t kStackBytes = 10240;
// The input, still and sent queues of ChannelCreate. With a depth of 4 and 2 channels the message
// pool gets 3 * 4 * 2 = 24 entries, which the held output queues share.
constexpr std::uint64_t kQueuesPerChannel = 3;
constexpr std::uint32_t kEventRing = 5;
constexpr std::uint32_t kSpareEvents = 16;

constexpr unsigned long kDmaAlignment = 64;
constexpr unsigned long kLtmAuxBytes = 35328;
constexpr std::uint64_t kLtmAuxPerChannel = 2;
constexpr unsigned long kStatHeaderAlignment = 8;
constexpr unsigned long kWarpMeshBytes = 1728;
// A total for the whole filter, not multiplied by the channel count as in the other pools.
constexpr std::uint64_t kWarpMeshes = 20;

}  // namespace

CAlgoControl::CAlgoControl(const char* name, CObject* parent, int priority, std::uint64_t queueDepth,
                           std::uint64_t channelCount)
    : CMultiFilter(name, parent, priority, channelCount, channelCount, CALGOCONTROL_GROUP_TOT, 1,
                   CALGOCONTROL_INPUT_TOT, CALGOCONTROL_OUTPUT_TOT, CALGOCONTROL_POOL_TOT),
      queueDepth_(queueDepth) {
  ShowCmdSendWarnMsg(false);  // any task may send commands
  msgPool_ = new CPool(kQueuesPerChannel * queueDepth * channelCount, sizeof(sEntry), alignof(sEntry));
  for (CMsgQueue*& held : heldOutput_) held = new CMsgQueue(msgPool_, this, channelCount);
  for (CFifo*& order : orderFifo_) order = new CFifo(channelCount * queueDepth);
  channels_ = new Channel[channelCount];
  FFW_ASSERT(channels_ != nullptr);
  for (std::uint64_t channel = 0; channel < channelCount; ++channel) ChannelCreate(channels_[channel], channel);
  // ChannelAt and Channels go by this count, so it is set only once the records are complete.
  channelCount_ = channelCount;

  ltmAuxPool_ = PoolCreate("LTMAux", kLtmAuxPerChannel * channelCount, kLtmAuxBytes, kDmaAlignment);
  statHeaderPool_ =
      PoolCreate("StatHeader", channelCount * queueDepth, sizeof(_FE_3A_Stats_Tq11), kStatHeaderAlignment);
  warperM3Pool_ = PoolCreate("WarperM3Buf", kWarpMeshes, kWarpMeshBytes, kDmaAlignment);
  algoMisc_ = AlgoMisc::mpInstance;
  lock_ = CSemaphorePool::instance->ObjectAcquire();
  // Named with the class because virtual calls do not reach a derived class during construction:
  // an override there would not run.
  CAlgoControl::SetMultiPassDataDependency();

  triggerSem_ = TriggerAcquire();
  StillLosses::Watch(triggerSem_);
  // Must stay last: the task may run at once, and needs the records, pools and semaphore made
  // above.
  Spawn(kStackBytes, 1, &triggerSem_, true);
}

void CAlgoControl::ChannelCreate(Channel& ch, std::uint64_t channel) {
  char name[kNameBytes];
  ch.owner = this;
  ch.channel = channel;
  // The state machine gets a pointer to the record as its context, so the record must not move
  // afterwards.
  ch.fsm = CFSM::instance->Create(channelFSMDefinition, NameAppend(name, "FSMCh", channel), &ch, kStopped, kEventRing,
                                  kSpareEvents, kDbgErrors);
  for (CMsgQueue** queue : {&ch.inputQueue, &ch.stillQueue, &ch.sentQueue})
    *queue = new CMsgQueue(msgPool_, this, queueDepth_);
  ch.luxController = new CLuxAdaptiveController(NameAppend(name, "LUX_CTRL", channel), this);
  ch.visCtrlDrv = new CVisCtrlDrv(NameAppend(name, "", channel), this, channel);
  CAlgoControl::ParamReset(ch);
}

CBufferPoolStatic* CAlgoControl::PoolCreate(const char* suffix, std::uint64_t count, unsigned long size,
                                            unsigned long alignment) {
  char name[kNameBytes];
  return new CBufferPoolStatic(NameAppend(name, suffix), this, count, 1, &size, &alignment, nullptr);
}

// The records go before the pools, because they may hold buffers of those.
CAlgoControl::~CAlgoControl() {
  StillLosses::Unwatch(triggerSem_);
  for (Channel& ch : Channels()) ChannelDelete(ch);
  // From here on ChannelAt returns null and Channels an empty span.
  channelCount_ = 0;
  delete[] channels_;
  for (CFifo* order : orderFifo_) delete order;
  for (CMsgQueue* held : heldOutput_) delete held;
  delete msgPool_;
  delete ltmAuxPool_;
  delete warperM3Pool_;
  delete statHeaderPool_;
  CSemaphorePool::instance->Return(lock_);
}

void CAlgoControl::ChannelDelete(Channel& ch) {
  // Goes first, because the state machine refers to the record whose parts are deleted next.
  CFSM::instance->Delete(ch.fsm);
  delete ch.inputQueue;
  delete ch.sentQueue;
  delete ch.stillQueue;
  delete ch.luxController;
  // ChannelCreate does not make this one; delete does nothing if it is null.
  delete ch.stillShading;
  delete ch.visCtrlDrv;
}

std::span<sAlgoControlChDescr> CAlgoControl::Channels() const { return {channels_, channelCount_}; }

sAlgoControlChDescr* CAlgoControl::ChannelAt(std::uint64_t channel) const {
  return channel < channelCount_ ? &channels_[channel] : nullptr;
}

std::uint64_t CAlgoControl::PinIndexGet(std::uint64_t channel, std::uint64_t group, std::uint64_t pin) {
  // Groups vary slowest, then channels, then pins, so one channel's pins in a group are
  // consecutive. With 2 channels, pin 6 of channel 1 in group 1 has the index 6 + 14 * (1 + 2 * 1)
  // = 48.
  return pin + CALGOCONTROL_INPUT_TOT * (channel + inputPins_.channels * group);
}

std::uint64_t CAlgoControl::PinChannelGet(std::uint64_t index) {
  // Undoes PinIndexGet: with 2 channels, 48 / 14 = 3, and 3 % 2 = 1 is the channel.
  return index / CALGOCONTROL_INPUT_TOT % inputPins_.channels;
}

std::uint64_t CAlgoControl::PinPortGet(std::uint64_t index) {
  // The other half of the same division is the group: 3 / 2 = 1.
  return index / CALGOCONTROL_INPUT_TOT / inputPins_.channels;
}

CPipe* CAlgoControl::OutputOf(const Channel& ch, eCAlgoControlOutputPin pin) const {
  return Output(OutputIndexGet(ch.channel, 0, pin));
}

CBufferPool* CAlgoControl::PoolOf(const Channel& ch, eCAlgoControlPool slot) const {
  return Pool(PoolIndexGet(ch.channel, 0, slot));
}

void CAlgoControl::Wake() const { KS_signal(triggerSem_); }

int CAlgoControl::ChannelStart(std::uint64_t channel) {
  if (!ChannelAt(channel)) return kFailed;
  // Names only the 14 pins of the frame group; ChannelStarted opens the statistics pins itself.
  return FrameworkCmd(kChannelStart,
                      {channel, PinIndexGet(channel, CALGOCONTROL_GROUP_FRAME, 0), CALGOCONTROL_INPUT_TOT});
}

int CAlgoControl::ChannelStop(std::uint64_t channel, int timeout) {
  if (!ChannelAt(channel)) return kFailed;
  const int result = FrameworkCmd(
      kChannelStop, {channel, PinIndexGet(channel, CALGOCONTROL_GROUP_FRAME, 0), CALGOCONTROL_INPUT_TOT}, timeout);
  // Any non-zero result is logged as a timeout. The caller gets the same result whether or not it
  // is logged.
  if (result == 0 || !LogsWarnings()) return result;
  CLogger::Error("WRN: ", "CAlgoControl", __LINE__, "%s [ch %zu]: ChannelStop timed out!", Name(), channel);
  Info(CLogger::Log);
  return result;
}

bool CAlgoControl::IsChannelStarted(std::uint64_t channel) const {
  const Channel* ch = ChannelAt(channel);
  return ch && ch->started;
}

void CAlgoControl::ChannelStarted(std::uint64_t channel) {
  Channel& ch = channels_[channel];
  // Opened before the start event is posted, so statistics can already arrive when the channel
  // reacts to it.
  InputsAccept(PinIndexGet(channel, CALGOCONTROL_GROUP_STAT, 0), CALGOCONTROL_INPUT_TOT, true);
  ch.visCtrlDrv->RunStateReset();
  ch.Post(algoctl::kStart);
  ch.started = true;
}

// The statistics pins close last. A message that a closed pin dropped would lose the references inside its bundle.
void CAlgoControl::ChannelStopped(std::uint64_t channel) {
  Channel& ch = channels_[channel];
  // Saved only if the video or auxiliary output was on. Stopping a channel with both off keeps the
  // record of the earlier stream.
  if (ch.out.besOutEnable[kOutVideo] || ch.out.besOutEnable[kOutAux]) ch.out.besOutOfLastStream = ch.out.besOutEnable;
  ch.out.besOutEnable = {};
  ch.out.besAuxDecimate = false;
  // Cleared so that a switch still waiting does not carry over into the next run.
  ch.out.besOutEnablePending[kOutVideo] = ch.out.besOutEnablePending[kOutAux] = false;
  ch.out.yccEnable = ch.out.yccEnablePending = false;
  if (ch.State() == kWaitingForResource)
    FFW_WARNING("ch %zu Unexpected stop invoked while waiting for resource", channel);
  ch.Post(algoctl::kStop);
  ch.started = false;
  StatsParamReset(ch);
  InputsAccept(PinIndexGet(channel, CALGOCONTROL_GROUP_STAT, 0), CALGOCONTROL_INPUT_TOT, false);
}

// Sends the buffers and context bytes as one list message. It returns false without a pipe or if
// Post fails. It takes and releases no references itself, so the caller has to deal with the
// buffers then.
bool CAlgoControl::ListPost(const Channel& ch, eCAlgoControlOutputPin pin, std::initializer_list<CBuffer*> buffers,
                            Bytes context) {
  CPipe* pipe = OutputOf(ch, pin);
  if (!pipe) return false;
  ffwMsg message{};
  // The length covers the fixed part and only the context bytes in use: 8 bytes of context make it
  // kBufferListLength + 8.
  message.WordSet(MsgWord(ffwMsg::kBufferListLength + context.size(), messagesDelivered_++, eMsgClass::BufferList));
  message.list.count = buffers.size();
  // Both copies need lists that fit the message's arrays. Slots left over stay zero from the
  // initialisation.
  std::ranges::copy(buffers, message.list.buffers);
  std::ranges::copy(context, message.list.context);
  return pipe->Post(&message, 0) == 0;
}
