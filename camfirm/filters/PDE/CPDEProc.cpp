/*
 * Takes frames for the one depth engine, runs its passes and posts their results. BufferProcessor
 * makes a set of the buffers and their context. Admit then drops the set, puts it in a ring, or
 * stores it in its road and lets Dispatch choose the handler. EngineStart begins a pass; the ISR
 * only notes its end and signals the task, where SignalProcessor calls PassDone. FrameEnd gives
 * the buffers back and clears s_.busy, unless a correction from the host is still awaited, and the
 * rings then get their turn.
 */
#include "camfirm/filters/PDE/CPDEProc.h"

#include <cstring>

#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/common/misc/TunableManager.h"
#include "camfirm/ffw64_rtxc/board/Cache.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPool.h"
#include "camfirm/ffw64_rtxc/ffw/CISRManager.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CResourceLock.h"
#include "camfirm/ffw64_rtxc/ffw/CSharedMemory.h"
#include "camfirm/ffw64_rtxc/ffw/TriggerSemaphore.h"
#include "camfirm/filters/PDE/GMSLineFitting.h"
#include "camfirm/filters/PDE/PDEState.h"
#include "camfirm/service/PowerControlService/CPowerControlService.h"

using namespace pde;

namespace {

constexpr char kLogSource[] = "filters/PDE/CPDEProc";
constexpr std::uint64_t kStackBytes = 20480;
constexpr int kInterrupt = 14;
constexpr int kPowerDownWaitMs = 500, kPowerDownPollMs = 2;

// The state lives on the heap because the class holds it only by reference, to a type its header
// merely declares. The destructor deletes it through that reference.
State& StateCreate() {
  State* state = new State;
  FFW_ASSERT(state != nullptr);
  return *state;
}

CPowerControlService* PowerService() {
  CPowerControlService* service = CPowerControlService::instance;
  return service && service->IsPMUValid() ? service : nullptr;
}

// The inner exchange advances the read index and yields the old one; the outer leaves an empty set
// behind, so the ring keeps no reference to the buffers. The ring must not be empty, or the read
// index would overtake the write index.
InputSet Take(Ring& ring) {
  return std::exchange(ring.entries[std::exchange(ring.read, (ring.read + 1) % Ring::kEntries)], {});
}

}  // namespace

CPDEProc::CPDEProc(const char* name, CObject* parent, int priority, std::uint32_t)
    : CMultiFilter(name, parent, priority, kChannels, kChannels, 1, 1, kPDEProcInputs, kPDEProcOutputs, kPDEProcPools),
      s_(StateCreate()),
      driver_(new CPDEDrv("PDEDrv", this, CPDEDrv::kWindow)) {
  FFW_ASSERT(driver_ != nullptr);
  s_.interruptHandle = CISRManager::instance->Register(kInterrupt, ISR, this);
  // The interrupt stays masked until EngineStart, since no pass can end before one has begun.
  CISRManager::instance->Mask(kInterrupt);
  // Both semaphores are stored in the state while the list is built, because SignalProcessor tells
  // a finished pass from a host reply by comparing with them.
  const SemaphoreId triggers[] = {s_.doneSemaphore = TriggerAcquire(), s_.gmcSemaphore = TriggerAcquire()};
  Spawn(kStackBytes, std::size(triggers), triggers, true);
  Setup();

  constexpr std::uint64_t kSharedBytes = sizeof(GmcShared::snapshot) + sizeof(GmcShared::exchange);
  s_.shared = static_cast<GmcShared*>(CSharedMemory::Malloc(kSharedBytes, SharedMemoryTag("MISC"), this, nullptr,
                                                            CACHE_MODE_LEGACY, kLogSource, __LINE__));
  for (Scratch* scratch : s_.scratch.All())
    scratch->data = static_cast<std::uint8_t*>(driver_->allocateAligneddMem(scratch->size, scratch->alignment));
  // One failed allocation is enough to clear this flag. The filter still exists then, but Admit
  // releases whatever it is given.
  s_.hasMemory = s_.shared && std::ranges::all_of(s_.scratch.All(), &Scratch::data);
  if (s_.hasMemory) std::memset(s_.scratch.rearCalibration.data, 0, s_.scratch.rearCalibration.size);
  GMSLoopInit();
}

CPDEProc::~CPDEProc() {
  GMSLoopDeInit();
  for (Scratch* scratch : s_.scratch.All()) CPDEDrv::aligned_free(scratch->data);
  // The ISR uses driver_ and s_, so both are deleted only after the interrupt has been masked and
  // unregistered. The state goes last because the steps before it read from it.
  CISRManager::instance->Mask(kInterrupt);
  CISRManager::instance->Unregister(s_.interruptHandle);
  delete driver_;
  if (s_.shared) CSharedMemory::Free(s_.shared);
  delete &s_;
}

int CPDEProc::DbgLevelSet(int level) {
  driver_->DbgLevelSet(level);
  return CMultiFilter::DbgLevelSet(level);
}

std::uint64_t CPDEProc::GetTimePassed(std::uint64_t start) { return IspTimeCodeGet() - start; }

// The remainder of the pin gives the kind of input, of which there are six: pin 7 leaves 1, the
// sync input, and there the channel decides between the rear pair and front stereo. Results of the
// GMS loop never get here, as BufferProcessor handles them first.
eCPDEUseCase CPDEProc::GetUseCaseFromPin(std::uint64_t pin) {
  const std::uint64_t channel = PinChannelGet(pin);
  switch (pin % kPDEProcInputs) {
    case CPDEPROC_INPUT_VIDEO:
    case CPDEPROC_INPUT_STILL:
      return CPDEPROC_USECASE_TOLVIN;
    case CPDEPROC_INPUT_SYNC:
      return channel <= kTeleChannel ? CPDEPROC_USECASE_SDOF : CPDEPROC_USECASE_FRONT_STEREO;
    case CPDEPROC_INPUT_SPLIT_PD:
      return CPDEPROC_USECASE_SPLIT_PD;
  }
  if (LogsErrors()) FFW_ERROR("unknown pin %zu, inputChannelId %zu", pin, channel);
  return CPDEPROC_USECASE_NONE;
}

void CPDEProc::BufferProcessor(std::uint64_t pin, std::uint64_t count, CBuffer** buffers, std::uint64_t contextLength,
                               void* context) {
  InputSet set;
  set.pin = pin;
  BuffersAdopt(set.buffers, {buffers, count});
  BuffersRelease({buffers, count});
  // A longer context is cut to the set's array. Without a context the length is 0, and the copy
  // below does nothing.
  set.contextLength = context ? std::min(contextLength, set.context.size()) : 0;
  std::copy_n(static_cast<std::uint8_t*>(context), set.contextLength, set.context.begin());

  if (pin % kPDEProcInputs == CPDEPROC_INPUT_GMS_LOOP) {
    sPDE_GMSOutputConfig result;
    std::memcpy(&result, set.context.data(), sizeof result);
    // A result shorter than the structure is ignored. A complete one goes straight to the loop,
    // without passing through the rings or occupying the engine.
    if (set.contextLength >= sizeof result) SDoFUpdateGMSLoopResults(result);
  } else if (Admit(std::move(set))) {
    PopAndHandleFromFilterQueue();
  }
}

// The set is held by value, so each return that has neither queued nor stored it releases its
// buffers. False also stops the loop in PopAndHandleFromFilterQueue: a set that went back to its
// ring would otherwise be taken out again at once.
bool CPDEProc::Admit(InputSet set) {
  const sMetaData* meta = set.Meta();
  const eCPDEUseCase useCase = GetUseCaseFromPin(set.pin);
  if (useCase == CPDEPROC_USECASE_NONE || !s_.hasMemory) return !s_.busy;

  // While the host works on a projector sequence, its frames without dots pass, and its last frame is dropped.
  const bool wasBusy = s_.busy;
  if (wasBusy) {
    const bool inSequence = useCase == CPDEPROC_USECASE_TOLVIN && meta && RepeatIndexOf(*meta) != kNone &&
                            s_.WaitsForGmc() && !s_.PassRuns();
    // The metadata may be read here because inSequence is true only if it exists. A frame with
    // dots waits in the ring, except that the last of the sequence is kept only for enrolment.
    if (!inSequence || HasDots(*meta)) {
      if (!inSequence || RepeatIndexOf(*meta) != kLastRepeatIndex || meta->ae.bktMode == kPurposeEnrol)
        PushToFilterQueue(set);
      return false;
    }
  }
  if (useCase == CPDEPROC_USECASE_SDOF) {
    if (SDoFMustWait(set)) {
      PushToFilterQueue(set);
      return false;
    }
    // Only a structured light set gets past the check above while the engine is busy, so the
    // engine is free here and the next queued set may be tried.
    if (!SDoFAdmit(set)) return true;
  }

  s_.busy = true;
  s_.roads[useCase].input = std::move(set);
  // The second frame of a pair writes into the outputs taken for the first. Taking new ones would
  // drop those, along with the channel and context saved with them.
  const bool partnerHasOutputs = (useCase == CPDEPROC_USECASE_SDOF && s_.sdof.TeleWaits()) ||
                                 (useCase == CPDEPROC_USECASE_FRONT_STEREO && s_.stereo == StereoState::IrPass);
  if (!wasBusy && !partnerHasOutputs) SaveOutputBuffers(useCase);
  // A handler that returns false has kept nothing going, so the frame ends here and its input and
  // outputs are released.
  if (!Dispatch(useCase)) FrameEnd(useCase);
  return !s_.busy;
}

bool CPDEProc::Dispatch(eCPDEUseCase useCase) {
  const std::uint64_t channel = s_.roads[useCase].input.Channel();
  switch (useCase) {
    case CPDEPROC_USECASE_TOLVIN:
      return TolvinAdmit();
    case CPDEPROC_USECASE_SDOF:
      if (channel == kWideChannel) return SDoFHandleFrameWide();
      if (channel == kTeleChannel) return SDoFHandleFrameTele();
      if (LogsErrors()) FFW_ERROR("unknown input channel for rear portrait %zu", channel);
      return false;
    case CPDEPROC_USECASE_FRONT_STEREO:
      if (channel == kInfraredChannel) return FrontStereoHandleFrameIr();
      if (channel == kFrontChannel) return FrontStereoHandleFrameRGB();
      if (LogsErrors()) FFW_ERROR("unknown input channel for front portrait %zu", channel);
      return false;
    default:
      if (LogsErrors()) FFW_ERROR("Split PD is not supported in Ulvex or Qirano based devices");
      return false;
  }
}

void CPDEProc::PushToFilterQueue(InputSet& set) {
  Ring& ring = s_.rings[set.Channel()];
  const std::uint32_t next = (ring.write + 1) % Ring::kEntries;
  // One entry always stays free, as equal indices mean an empty ring: a ring of kEntries holds
  // kEntries - 1 sets. When it is full the new set is not moved, and is released by the caller,
  // while the older ones stay.
  if (next == ring.read) {
    if (LogsErrors()) FFW_ERROR("Busy. Queue is full!");
    return;
  }
  ring.entries[std::exchange(ring.write, next)] = std::move(set);
  // This ring has just been filled, so if all the others are empty the next turn is set to it.
  if (std::ranges::count_if(s_.rings, &Ring::IsEmpty) == State::kRings - 1) s_.nextRing = &ring - s_.rings;
}

// The rings take turns until a set occupies the engine, or goes back to wait.
void CPDEProc::PopAndHandleFromFilterQueue() {
  while (!std::ranges::all_of(s_.rings, &Ring::IsEmpty)) {
    // The turn moves on even if the ring is empty, and is kept between calls, so a channel with
    // many waiting sets cannot hold back the others.
    Ring& ring = s_.rings[std::exchange(s_.nextRing, (s_.nextRing + 1) % State::kRings)];
    if (!ring.IsEmpty() && !Admit(Take(ring))) return;
  }
}

void CPDEProc::SaveOutputBuffers(eCPDEUseCase useCase) {
  static constexpr ePDEProcPool kDepthPools[] = {
      CPDEPROC_POOL_VUK,        CPDEPROC_POOL_DX,    CPDEPROC_POOL_DY,          CPDEPROC_POOL_GMS_POINTS,
      CPDEPROC_POOL_NORMALIZED, CPDEPROC_POOL_DEPTH, CPDEPROC_POOL_NORMALIZED2, CPDEPROC_POOL_META};
  static constexpr ePDEProcPool kSplitPdPools[] = {CPDEPROC_POOL_SPLIT_PD0, CPDEPROC_POOL_SPLIT_PD1};
  const bool splitPd = useCase == CPDEPROC_USECASE_SPLIT_PD;
  const InputSet& input = s_.roads[useCase].input;
  OutputSet& output = s_.roads[useCase].output;
  if (LogsWarnings() && (output.passThrough || std::ranges::any_of(output.buffers, &CBufferRef::Get))) {
    if (splitPd)
      FFW_WARNING("one of the split PD outputs buffers was not released!!!");
    else
      FFW_WARNING("one of the output buffers was not released!!!");
  }
  // The old references are dropped here whether or not the warning was logged. Channel and context
  // are copied because the input may move to the adjacent place, or be replaced by its partner,
  // before the result is posted.
  output = {};
  output.channel = input.Channel();
  output.contextLength = input.contextLength;
  output.context = input.context;
  const pde::OutputConfig& map = s_.roads[useCase].config;
  for (const ePDEProcPool slot : splitPd ? std::span<const ePDEProcPool>(kSplitPdPools) : kDepthPools) {
    CBufferPool* pool = Pool(PoolIndexGet(output.channel, 0, slot));
    // A missing pool or one with no free buffer leaves a null reference, and the frame goes on
    // without that output.
    CBufferRef& buffer = output.buffers[slot] = CBufferRef::Adopt(pool ? pool->Get(0) : nullptr);
    // A line holds 16-bit values, so a map 640 wide takes 1280 bytes a line.
    if (buffer) buffer->LinesUpdate(0, map.width * sizeof(std::uint16_t), map.height);
  }
}

void CPDEProc::FreeOutputRefs(eCPDEUseCase useCase) {
  s_.roads[useCase].output = {};
  s_.gmsInternal.Reset();
}

// The state of a pair is reset together with its buffers, so that a later frame is not matched
// with a partner that is gone.
void CPDEProc::FreeInputRefs(eCPDEUseCase useCase) {
  s_.roads[useCase].input = {};
  s_.roads[useCase].adjacent = {};
  if (useCase == CPDEPROC_USECASE_SDOF) s_.sdof.stored = false;
  if (useCase == CPDEPROC_USECASE_FRONT_STEREO) s_.stereo = StereoState::Idle;
}

// Moves the first frame of a pair aside, as Admit will overwrite the road's input with the second.
void CPDEProc::StoreAdjacentInputBuffers(eCPDEUseCase useCase) {
  s_.roads[useCase].adjacent = std::exchange(s_.roads[useCase].input, {});
}

// Ends a frame, whether the engine has worked on it or not.
void CPDEProc::FrameEnd(eCPDEUseCase useCase) {
  FreeOutputRefs(useCase);
  FreeInputRefs(useCase);
  // The engine may be idle while the host still works on a correction. The filter then stays busy,
  // and the saved frame is kept for GmcReplied.
  s_.busy = s_.WaitsForGmc();
  if (!s_.busy) s_.saved = {};
}

void CPDEProc::OutputPost(const Road& road, std::initializer_list<ePDEProcPool> lastPools) {
  const OutputSet& output = road.output;
  CBuffer* list[ffwMsg::kBuffersMaxWithContext] = {output.passThrough};
  std::size_t count = 1;
  // The order is fixed: the pass-through buffer, then DX to DEPTH in places 1 to 5, then the
  // caller's extra pools from place 6. A missing buffer leaves a null in its place, so the later
  // ones do not shift.
  for (std::uint32_t pool = 0; pool <= CPDEPROC_POOL_DEPTH; ++pool) list[count++] = output.buffers[pool];
  for (const ePDEProcPool pool : lastPools) list[count++] = output[pool];
  BuffersPost(OutputIndexGet(output.channel, 0, CPDEPROC_OUTPUT_FRAME), std::span(list, count), output.context.data(),
              output.contextLength, 0);
}

bool CPDEProc::EngineProgram(const Road& road, const sCIspCmdChTolvinCalibration& calibration, eCPDERegsType kind) {
  // The registers are written only if they hold another kind. Whoever changes the calibration, the
  // map's size or the adjustment mode must therefore set regsType to PDE_REGS_NONE, or the old
  // values stay in use.
  if (kind == s_.regsType) return true;
  PDEPowerUp(road.input.Channel());
  s_.regsType = kind;
  // CalibrationReplace takes the same lock, so the calibration cannot change halfway through the
  // calculation.
  const CResourceLock lock(s_.calibrationLock);
  const int result =
      driver_->PrepareCfg(calibration, kind, s_.properties.adjustmentMode, road.config.width, road.config.height);
  driver_->SetShiftParams();
  // The registers do not hold a usable setup now, so the next frame must try again instead of
  // returning early above.
  if (result == RegsUpdate::kMapTooCoarse) s_.regsType = PDE_REGS_NONE;
  return result != RegsUpdate::kMapTooCoarse;
}

bool CPDEProc::EngineStart(Pass pass, ePDETrigger trigger) {
  if (!driver_->AreReadsWithinBuffers()) return false;
  driver_->DMAResetStatus();
  // The ISR masks its own interrupt, so every pass has to unmask it. The trigger comes last
  // because the pass may end at any moment after it, and its type and count must be set by then.
  CISRManager::instance->Unmask(kInterrupt);
  s_.pass = pass;
  ++s_.framesSent;
  driver_->DMATrigger(trigger);
  return true;
}

// A list of points begins with their number. Returns how many of them lie within the buffer.
std::uint32_t CPDEProc::GmsCountStore(CBuffer* list) {
  // A buffer smaller than the header would make the unsigned subtraction below wrap to a huge
  // room.
  if (!list || list->size[0] < CPDEDrv::kGmsHeaderBytes) return 0;
  const std::uint32_t room = (list->size[0] - CPDEDrv::kGmsHeaderBytes) / sizeof(sCIspGMSPoint);
  // The engine's counter can exceed what fits: with room for 1000 points and a counter of 1200,
  // 1000 is stored and returned.
  const auto count = static_cast<std::uint16_t>(std::min(driver_->GetWMADataCounter(PDE_WMA_GMS), room));
  std::memcpy(DataOf(list), &count, sizeof count);
  // The count was written through the cache, so it must be written back for readers that go to
  // memory directly. The points were not touched here.
  WriteBackDataCacheRange(DataOf(list), CPDEDrv::kGmsHeaderBytes);
  return count;
}

int CPDEProc::ISR(void* filter) {
  auto& self = *static_cast<CPDEProc*>(filter);
  CISRManager::instance->Mask(kInterrupt);
  // The status has to be saved before the next call clears it.
  self.driver_->StoreRMADoneStatus();
  self.driver_->DMAResetStatus();
  // PDEPowerDown polls this flag while it waits, since the semaphore is not handled during that
  // time.
  self.s_.done = true;
  KS_ISRsignal(self.s_.doneSemaphore);
  return 1;
}

int CPDEProc::SignalProcessor(SemaphoreId semaphore) {
  if (semaphore == s_.doneSemaphore && s_.PassRuns()) PassDone();
  if (semaphore == s_.gmcSemaphore) {
    // The host has finished with the request even if the correction was given up meanwhile; the
    // reply is used only while one is in flight.
    s_.hostHasRequest = false;
    if (s_.gmc.inFlight) GmcReplied();
  }
  // Sets that arrived during the pass have no other event to start them, so the queue is tried
  // after every signal.
  if (!s_.busy) PopAndHandleFromFilterQueue();
  return 0;
}

void CPDEProc::PassDone() {
  ++s_.framesCompleted;
  s_.done = false;
  switch (s_.pass) {
    case Pass::Tolvin: {
      const bool stereo = s_.stereo == StereoState::IrPass;
      const eCPDEUseCase useCase = stereo ? CPDEPROC_USECASE_FRONT_STEREO : CPDEPROC_USECASE_TOLVIN;
      if (s_.powered) TolvinHandleFrameDone(useCase);
      // The IR frame of a stereo pair is not ended: its buffers and outputs must last until the
      // RGB frame has been processed.
      if (!s_.powered || !stereo) return FrameEnd(useCase);
      s_.busy = false;  // For the RGB frame.
      return;
    }
    case Pass::Reprocess:
      TolvinHandleReprocessFrameDone(CPDEPROC_USECASE_TOLVIN);
      return FrameEnd(CPDEPROC_USECASE_TOLVIN);
    case Pass::RearGms:
      // With power on, the frame is left to the handler, which must carry it on or end it. The
      // first stereo pass below works the same way.
      return s_.powered ? SDoFHandleFramesSIP0Done() : FrameEnd(CPDEPROC_USECASE_SDOF);
    case Pass::Rear:
    case Pass::RearSip0:
      if (s_.powered) SDoFHandleFramesDone();
      return FrameEnd(CPDEPROC_USECASE_SDOF);
    case Pass::StereoRgb:
      return s_.powered ? FrontStereoHandleFrameFirstPassDone() : FrameEnd(CPDEPROC_USECASE_FRONT_STEREO);
    case Pass::StereoIr:
      if (s_.powered) FrontStereoHandleFrameSecondPassDone();
      return FrameEnd(CPDEPROC_USECASE_FRONT_STEREO);
  }
  if (LogsErrors()) FFW_ERROR("unknown frame type %u", static_cast<unsigned>(s_.pass));
  s_.busy = false;
}

void CPDEProc::GmcReplied() {
  const Sequence sequence = s_.tolvin.sequence;
  eCPDEUseCase useCase = CPDEPROC_USECASE_TOLVIN;
  if (sequence == Sequence::SingleFrame && s_.stereo != StereoState::Idle) useCase = CPDEPROC_USECASE_FRONT_STEREO;
  // This relies on Projector being the last known value of the enumeration.
  if (sequence > Sequence::Projector) {
    useCase = CPDEPROC_USECASE_NONE;
    if (LogsErrors())
      FFW_ERROR("unknown case: currTolvinUseCase %u, currFrontStereoState %u", static_cast<unsigned>(sequence),
                static_cast<unsigned>(s_.stereo));
  }
  TolvinGMCProcessResults(useCase);
  // Handling the reply may have started another pass. The engine is then still occupied, and
  // PassDone will end the frame.
  if (s_.PassRuns()) return;

  s_.busy = false;
  InputSet saved = std::exchange(s_.saved, {});
  if (sequence == Sequence::Projector && s_.gmc.phase == GmcPhase::Scanning && saved.Meta()) {
    // During a scan the same frame is processed again for each step, so a copy stays for the next
    // reply. Busy was cleared above, or Admit would treat the frame as a newcomer.
    s_.saved = saved;
    Admit(std::move(saved));
  }
}

void CPDEProc::PDEPowerUp(std::uint64_t channel) {
  if (s_.powered || !PowerService()) return;
  PowerService()->PowerControl(POWER_DOMAIN_DEPTH, true);
  // The tunables are loaded at every power-up, and only once the domain has power.
  if (TunableManager* tunables = TunableManager::GetInstance()) tunables->ReLoadStaticTunables(STATIC_TUNABLES_DEPTH);
  s_.powered = true;
  s_.powerChannel = channel;
}

void CPDEProc::PDEPowerDown() {
  if (s_.startedChannels) return;
  if (s_.PassRuns()) {
    int waited = 0;
    // Waits in steps of 2 ms, at most 250 of them, and then goes on even if the pass has not
    // ended.
    for (; !s_.done && waited < kPowerDownWaitMs; waited += kPowerDownPollMs) KS_delay(0, kPowerDownPollMs);
    CLogger::Print("PDEPowerDown, wait completed, total delay %d\n", waited);
  }
  // The last pass must not complete a frame of the next stream.
  CISRManager::instance->Mask(kInterrupt);
  KS_pend(s_.doneSemaphore);
  // If the engine was never powered, only the stream's state is reset and the output
  // configurations stay.
  if (!s_.powered || !PowerService()) return StreamReset();
  PowerService()->PowerControl(POWER_DOMAIN_DEPTH, false);
  s_.powered = false;
  s_.powerChannel = kNone;
  ResetVars();
}

// Each channel has its own bit, so channel 2 sets 4. The engine may lose its power only when the
// mask is 0.
void CPDEProc::ChannelStarted(std::uint64_t channel) { s_.startedChannels |= 1u << channel; }

void CPDEProc::ChannelStopped(std::uint64_t channel) {
  s_.startedChannels &= ~(1u << channel);
  CLogger::Print(
      "PCE ChannelStopped ch %zu. Frames sent to PCE %d, Completed by PCE %d, isBusy %u, startedChannels mask 0x%x\n",
      channel, s_.framesSent, s_.framesCompleted, s_.busy, s_.startedChannels);
  // All the rings are emptied, including those of channels that go on streaming.
  for (Ring& ring : s_.rings)
    while (!ring.IsEmpty()) Take(ring);
  if (channel == kInfraredChannel) {
    TolvinGMCScanAbandon();
    // The next IR stream has to begin with a new correction.
    s_.gmc.phase = GmcPhase::Wanted;
    s_.tolvin.sequence = Sequence::SingleFrame;
    // Releases an IR frame still waiting for its RGB partner. If a pass is running, its buffers
    // are in use, and PassDone ends the frame.
    if (!s_.PassRuns()) FrameEnd(CPDEPROC_USECASE_FRONT_STEREO);
  }
  PDEPowerDown();
}

void CPDEProc::StreamReset() {
  for (const eCPDEUseCase useCase :
       {CPDEPROC_USECASE_TOLVIN, CPDEPROC_USECASE_SDOF, CPDEPROC_USECASE_FRONT_STEREO, CPDEPROC_USECASE_SPLIT_PD}) {
    FreeInputRefs(useCase);
    FreeOutputRefs(useCase);
  }
  s_.saved = {};
  s_.nextRing = s_.framesSent = s_.framesCompleted = 0;
  s_.busy = false;
  s_.done = false;
  // Makes the next frame program the registers afresh, whatever its kind.
  s_.regsType = PDE_REGS_NONE;
  s_.tolvin = {};
  s_.gmc = {};
  s_.sdof = {};
}

// The host's settings end with the engine's power.
void CPDEProc::ResetVars() {
  StreamReset();
  // After a power-down the host has to send its output configurations again. Of the properties
  // only the safety mode is reset.
  for (Road& road : s_.roads) road.config = {};
  s_.outOfBound[kWideChannel] = s_.outOfBound[kTeleChannel] = false;
  s_.properties.safetyMode = 0;
}
