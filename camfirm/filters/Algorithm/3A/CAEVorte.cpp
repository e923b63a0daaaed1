/*
 * Keeps one record for each channel of an exposure filter and feeds its state machine with frames.
 * BufferProcessor finds the record from the pin, and FrameTake fills rec.frame, checks whether the
 * last update has been echoed and posts an event that depends on the flash step. The frame is
 * cleared straight after that, so the actions must be done with it when Post returns. Starting,
 * stopping, resetting and pausing a channel each clear a different share of its record, while
 * latestSyncTag_ is common to all channels.
 */
#include "camfirm/filters/Algorithm/3A/CAEVorte.h"

#include <bit>
#include <cstring>
#include <utility>

#include "camfirm/bases/ToneCurveRecords.h"
#include "camfirm/common/framework/TracePoint.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPool.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/Algorithm/3A/AEChannel.h"
#include "camfirm/filters/Algorithm/3A/CFlickerDetection.h"

using namespace AE;

namespace {

constexpr char kLogSource[] = "filters/Algorithm/3A/CAEVorte";

constexpr std::uint64_t kStackBytes = 18432;
constexpr std::uint32_t kEventRing = 10;
constexpr int kFlickerFrameThreshold = 7;
constexpr std::uint64_t kChannelBits = 0x7fffffff;

// One bit for each channel of a use case.
constexpr std::uint8_t kChannelTable[] = {0b000001, 0b001000, 0b000100, 0b000001, 0b000011, 0b110011};

// The EIT that each channel's camera needs, relative to that of channel 0.
constexpr float kBaseExposureScales[CAEVorte::kChannelsMax] = {1, 1.7535f, 1, 1, 2.611f, 1};

// Gives the highest channel number plus one, not the number of channels served, because records
// are indexed by channel. The mask 0b001000 yields 4 though it holds channel 3 alone, and 0b110011
// yields 6 for four channels.
std::uint64_t ChannelCount(eAEMultiChUseCase useCase) {
  FFW_ASSERT(useCase < std::size(kChannelTable));
  return std::bit_width(kChannelTable[useCase]);
}

// Turns capture's step of the flash sequence into an event. A step counts once the frame shows the last update. A
// camera that takes the lead while its series ends doesn't know the last one's number before an ordinary frame.
void FrameEventPost(const sCAERec& rec) {
  constexpr std::uint32_t kNormalStep = 1, kFirstPreflashStep = 2, kMainFlashStep = 6;
  // The order follows the steps from 2 to 6: step 2 picks the first entry and step 6 the last.
  constexpr eEvent kFlashEvents[] = {kEventPreflash1Frame, kEventPreflash1Done, kEventPreflash2Frame,
                                     kEventPreflash2Done, kEventMainFlashFrame};
  const sMetaData& meta = *rec.frame.meta;
  const std::uint32_t step = meta.flash.aePhase;
  // An ordinary step, an inactive frame or one that follows an inactive frame counts as an
  // ordinary frame, whatever its echo.
  if (step == kNormalStep || !rec.frame.IsActive() || !rec.previousFrameActive) return rec.Post(kEventFrame);
  const bool hasFired = step == kMainFlashStep && meta.flashActive == 1;
  // A main flash that has really fired counts even without the echo. Other flash steps post
  // nothing until the echo comes, and neither does a step outside 2 to 6.
  if (step >= kFirstPreflashStep && step <= kMainFlashStep && (hasFired || rec.IsEchoed()))
    rec.Post(kFlashEvents[step - kFirstPreflashStep]);
}

// Leaves the earlier ratio in force if the context is absent, too short or not marked as changed.
// The bytes are copied because an untyped context promises no alignment.
void ExposureRatioTake(CAEAFE& algorithm, const void* context, std::uint64_t length) {
  sAEHDRExposureOutputMeta ratio;
  if (!context || length < sizeof ratio) return;
  std::memcpy(&ratio, context, sizeof ratio);
  if (ratio.changed) algorithm.SetExposureRatio(static_cast<HDRexposureAdjustmentMode>(ratio.kind), ratio.value);
}

}  // namespace

CAEVorte::CAEVorte(const char* name, CObject* parent, int priority, eAEMultiChUseCase useCase)
    : CAEBase(name, parent, priority, ChannelCount(useCase)), useCase_(useCase) {
  // Channels without a bit in the mask keep a null record, which the other methods test for.
  for (std::uint8_t channel = 0; channel < channels_; ++channel)
    if (SetupChannelUseCase(channel, useCase)) ChannelCreate(channel);
  if (useCase != AE_USECASE_FRONT_IR) Spawn(kStackBytes, 0, nullptr, true);  // The IR filter spawns its own task.
  TracePoint(KTRACE_EVENT_AE_CREATED);
}

void CAEVorte::ChannelCreate(std::uint8_t channel) {
  sCAERec* rec = records_[channel] = new sCAERec(*this, channel);
  FFW_ASSERT(rec);
  char name[kNameBytes];
  rec->flickerDetection =
      new CFlickerDetection(NameAppend(name, "AntiFlicker", channel), this, kAntiFlicker60Hz, kFlickerFrameThreshold);
  FFW_ASSERT(rec->flickerDetection);
  rec->sensor.baseExposureScale = rec->sensor.currentExposureScale = kBaseExposureScales[channel];
  // For the IR use case the algorithm stays null here, and it must be set before a frame, start or
  // stop reaches this channel.
  if (useCase_ != AE_USECASE_FRONT_IR) {
    rec->algorithm = new CAEAFE(NameAppend(name, "Dev", channel), this);
    FFW_ASSERT(rec->algorithm);
  }
  rec->fsm = CFSM::instance->Create(m_staAEFSMDefinition, NameAppend(name, "FSM", channel), rec, kStateCreated,
                                    kEventRing, kEventRing, kDbgErrors);
}

CAEVorte::~CAEVorte() {
  for (sCAERec* rec : records_) {
    if (!rec) continue;
    delete rec->flickerDetection;
    delete rec->algorithm;
    if (rec->fsm) CFSM::instance->Delete(rec->fsm);
    delete rec;
  }
}

int CAEVorte::Info() const {
  CAEBase::Info();
  for (const sCAERec* rec : records_) {
    if (!rec) continue;
    outputter_("  lastRequest: %#x, Update # sent out: %d\n", rec->lastRequest, rec->sequenceNumber);
    outputter_("  incoming counter: %d, status %#x, request %#x\n", rec->incomingCounter, rec->status, rec->request);
    outputter_("  pcaeDesc->framesSkipped %d \n", rec->framesSkipped);
    outputter_("  AE driver = %p [%s]\n", rec->algorithm, rec->algorithm->Name());
    outputter_("  FlickerDetection driver = %p [%s]\n", rec->flickerDetection, rec->flickerDetection->Name());
    if (rec->fsm) CFSM::instance->Log(rec->fsm, outputter_);
  }
  return 0;
}

int CAEVorte::DbgLevelSet(int level) {
  for (sCAERec* rec : records_)
    if (rec) rec->algorithm->DbgLevelSet(level);
  return CAEBase::DbgLevelSet(level);
}

bool CAEVorte::SetupChannelUseCase(std::uint64_t channel, eAEMultiChUseCase useCase) {
  // The range tests come first because they guard the table index and the shift. For mask
  // 0b110011, channel 4 leaves 0b11 and is served, while channel 2 leaves 0b1100 and is not.
  return useCase < std::size(kChannelTable) && channel < kChannelsMax && (kChannelTable[useCase] >> channel & 1);
}

bool CAEVorte::ChannelInMF(std::uint64_t channel) const {
  // Bits from 31 upwards are dropped, so 0x80000003 is looked up as channel 3.
  return SetupChannelUseCase(channel & kChannelBits, useCase_);
}

void CAEVorte::OperationModeTake(sCAERec& rec, std::uint32_t mode) { rec.algorithm->SetOperationMode(mode); }

void CAEVorte::CounterReset(sCAERec& rec) { rec.sequenceNumber = 0; }

// A stream of exposure begins with the camera's, and when the host switches exposure control on.
void CAEVorte::ChannelStarted(std::uint64_t channel) {
  // A second start of a running channel skips all this and goes straight to the base class.
  if (sCAERec* rec = Record(channel); rec && rec->stopped) {
    static_cast<StreamState&>(*rec) = {};
    rec->stopped = false;
    if (rec->held) rec->algorithm->evMinus.evMinusGain = rec->saved.evMinusGain;
    CounterReset(*rec);
    latestSyncTag_ = 0;
    // A machine that has left its created state gets no second start event.
    if (rec->State() == kStateCreated) rec->Post(kEventStart);
  }
  CAEBase::ChannelStarted(channel);
}

void CAEVorte::ChannelCleanUp(sCAERec& rec) {
  // Setting stopped lets the next ChannelStarted prepare a new stream.
  rec.previousFrameActive = rec.stopped = true;
  HoldFollow(rec, false);
  AutoResumeRelease(1 << rec.channel, false);
  SequenceEnd(rec);
  rec.algorithm->Reset();
  latestSyncTag_ = 0;
}

// Whoever waits for a flash or a series need not do so any more.
void CAEVorte::SequenceEnd(sCAERec& rec) {
  // The channel is added to the token, so channel 4 answers to 0x204. Channels stay below 6, so
  // these tokens can't run into those that start at 0x100.
  CmdAcknowledgeDeferred(kConvergeToken + rec.channel);
  FlashBiasRestore(rec);
  rec.desc = {};
  rec.Post(kEventStop);
}

void CAEVorte::ChannelStopped(std::uint64_t channel) {
  if (sCAERec* rec = Record(channel)) ChannelCleanUp(*rec);
  CAEBase::ChannelStopped(channel);
}

void CAEVorte::Stopped() {
  for (sCAERec* rec : records_)
    if (rec) ChannelCleanUp(*rec);
  CAEBase::Stopped();
}

// Goes further than ChannelCleanUp: it also drops the wishes, the handed-over data, the pause and
// the session. Of the sensor settings it clears just the clock, so the exposure scales from
// ChannelCreate survive.
void CAEVorte::ChannelReset(sCAERec& rec) {
  CmdAcknowledgeDeferred(kSuspendToken + rec.channel);
  SequenceEnd(rec);
  static_cast<Wishes&>(rec) = {};
  static_cast<StreamState&>(rec) = {};
  static_cast<HandedOver&>(rec) = {};
  rec.stopped = true;
  rec.paused = false;
  rec.session = AlgorithmCmd::SessionList::kNoSession;
  rec.sensor.clock = 0;
  rec.algorithm->Initialize();
}

// Updates are forgotten both when a pause begins and when it ends.
void CAEVorte::PauseTake(sCAERec& rec, bool paused) {
  rec.paused = paused;
  UpdatesForget(rec);
  HoldFollow(rec, false);
}

// What was on its way to the sensor may be lost, or a partner's update may have taken its place.
void CAEVorte::UpdatesForget(sCAERec& rec) {
  rec.sent = {};
  rec.desc.restorePending = rec.algorithm->updates.pendingUpdateValid = false;
  rec.forceFullUpdate = true;
}

void CAEVorte::BufferProcessor(std::uint64_t pin, std::uint64_t count, CBuffer** buffers, std::uint64_t contextLength,
                               void* context) {
  // The pin number encodes both the channel and, as its remainder by kInputs, the kind of input.
  // Without a record the buffers are merely released.
  if (sCAERec* rec = Record(PinChannelGet(pin))) {
    if (pin % kInputs == INPUT_HDR) ExposureRatioTake(*rec->algorithm, context, contextLength);
    if (pin % kInputs == INPUT_STATISTICS)
      FrameTake(*rec, {buffers, count}, contextLength >= sizeof(sFrameExtraInfo) ? context : nullptr);
  }
  // Runs on every path, so FrameTake must not release the buffers, and it must drop its pointers
  // into them before it returns.
  BuffersRelease({buffers, count});
}

void CAEVorte::FrameTake(sCAERec& rec, std::span<CBuffer*> buffers, const void* context) {
  // A list may be shorter than the slots asked for; a missing buffer then reads as null.
  const auto slot = [buffers](std::size_t index) { return index < buffers.size() ? buffers[index] : nullptr; };
  const auto* meta = BufferRecord<sMetaData>(slot(Stat3ASlot::kMetaData));
  // A frame without metadata, a connected output or a free result buffer is passed over entirely:
  // it posts no event and isn't counted.
  if (!meta || !Output(OutputIndexGet(rec.channel, 0, OUTPUT_CAPTURE)) || !RequestOutputBuffer(rec)) return;

  FrameInWork& frame = rec.frame;
  frame.meta = meta;
  frame.host = HostMetaDataOf(slot(Stat3ASlot::kHostMetaData));
  frame.hostAE = frame.host.Get<sCIspMetaDataSharedAE>();
  frame.statsBuffer = slot(Stat3ASlot::kStatistics);
  frame.captureKind = sFrameExtraInfo::From(context).kind;
  ++rec.framesProcessed;
  // These values outlive the frame, which is cleared below.
  rec.last.isKnown = true;
  rec.last.isActive = frame.IsActive();
  rec.last.isFastFocus = meta->ae.csTransition == CONTEXT_HIGH_FPS;
  rec.last.isBracket = meta->ae.bktValid;

  EchoAwait(rec);
  // Compares the count of cancelled flashes with the previous frame's, so a rise from 2 to 3 shows
  // once. It is stored in every state, so a cancellation seen outside the normal state isn't acted
  // on later.
  const bool isFlashCancelled =
      std::exchange(rec.last.cancelledFlashes, meta->flash.cancelled) != meta->flash.cancelled;
  if (isFlashCancelled && rec.State() == kStateNormal) FlashForgo(rec);

  // Relies on the numeric order of the states.
  if (rec.State() <= kStatePreflash2) ProcessFDInput(rec);
  // A flash may light the first frame of a camera that takes the lead. If that were taken later, the frame would pass
  // for an ordinary one. Steps that take the lead themselves find it taken: a second call for a frame changes nothing.
  if (rec.State() == kStateNormal) LeadTake(rec);
  FrameEventPost(rec);
  HoldFollow(rec, false);
  rec.algorithm->ReleaseStats();
  // Also gives up the reference to the result buffer, whether or not it was posted.
  frame = {};
}

// If no frame shows the last update, the frames' numbers count again, and exposure sends another.
void CAEVorte::EchoAwait(sCAERec& rec) {
  const std::uint16_t number = rec.frame.meta->ae.sequenceNumber;
  const bool isNew = std::exchange(rec.last.sequenceNumber, number) != number;
  const bool isAwaited = rec.frame.IsActive() && (rec.IsPartlyApplied() || !rec.IsEchoed());
  // Counts successive frames that repeat the old number while an update is awaited; a new number
  // or the end of the wait sets it to 0. The 60th such frame triggers the recovery below, which
  // repeats on each further one.
  rec.framesWithoutEcho = isAwaited && !isNew ? rec.framesWithoutEcho + 1 : 0;
  if (rec.framesWithoutEcho < kSkippedFramesMax) return;
  rec.isNumberOwn = false;
  rec.algorithm->convergence.forceUpdate = true;
  UpdatesForget(rec);
}

bool CAEVorte::RequestOutputBuffer(sCAERec& rec) { return OutputBufferGet(rec, sizeof(sAEMetaDataExt)); }

bool CAEVorte::OutputBufferGet(sCAERec& rec, std::uint32_t bytes) {
  CBufferPool* pool = Pool(PoolIndexGet(rec.channel, 0, POOL_RESULT));
  CBufferRef buffer = CBufferRef::Adopt(pool ? pool->Get(0) : nullptr);
  // The capacity is tested before anything is written. On failure rec.frame.out stays unset, so
  // FrameTake gives up the frame.
  if (!buffer || buffer->size[0] < bytes) return false;
  buffer->PayloadSet(bytes);
  rec.frame.out = BufferRecord<sAEMetaDataExt>(buffer);
  // Clears the requested bytes, not just the struct, since a caller may ask for a longer record.
  std::memset(static_cast<void*>(rec.frame.out), 0, bytes);
  // Moved last, because the lines above still use the local reference.
  rec.frame.outputBuffer = std::move(buffer);
  return true;
}

void CAEVorte::OutputPost(sCAERec& rec) {
  // The key results are noted in rec.last because rec.frame does not survive FrameTake.
  rec.last.hasOutput = true;
  rec.last.isStable = rec.frame.out->isStable;
  rec.last.lux = rec.frame.out->luxMean;
  BuffersPost(OutputIndexGet(rec.channel, 0, OUTPUT_CAPTURE), {rec.frame.outputBuffer.Get()});
}
