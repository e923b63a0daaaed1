// The serial port's start-up and settings.

#include "sensfirm/Audio/ports/VorteXWQAudioMCA2Device.h"

#include <algorithm>
#include <bit>

#include "sensfirm/Audio/ports/MCARegisters.h"
#include "sensfirm/Vnx/runloop/MethodAction.h"
#include "sensfirm/Vnx/util/VnxData.h"
#include "sensfirm/Vnx/util/Vnx_time.h"
#include "sensfirm/kernel/MVK_register.h"
#include "sensfirm/kernel/drivers/MVK_pmgr.h"

namespace {

constexpr AudioLog kLog("VorteXWQAudioMCA2Device");
using Key = MCA2Properties;

// _enableI2SSIO takes this value to mean that no mode has been set yet, which matters for the
// first kSioOff of a follower.
constexpr std::uint32_t kSioUndecided = MVK_tag("any ");
constexpr std::uint32_t kSioSlave = MVK_tag("slav");
constexpr std::uint32_t kSioOff = MVK_tag("off ");

// A transmitter's four slot masks, in which a 0 marks a slot that is used. The first two give the number of channels.
constexpr std::uint32_t kNoSlots = 0xffffffff;
// The low byte 0xaf is 1010'1111 in binary, so bits 4 and 6 are the zeros. Inverted, the word is
// 0x50 and has two bits set, which openShims counts as two channels for A. All of B's masks are
// full, which gives it none.
constexpr std::uint32_t kSlots4And6 = 0xffffffaf;
constexpr std::uint32_t kTxSlotMasks[][4] = {{kNoSlots, kSlots4And6, kNoSlots, kSlots4And6},
                                             {kNoSlots, kNoSlots, kNoSlots, kNoSlots}};

template <typename Pointers>
bool hasAny(const Pointers& pointers) {
  // The identity lets each pointer convert to bool, so a list of nulls gives false.
  return std::ranges::any_of(pointers, std::identity{});
}

// Reads before it sleeps, so a bit that is already right costs no delay. Otherwise it gives up
// after ten reads with a sleep of 1 µs after each, which bounds every register wait in this class.
bool poll(MVK_device* window, std::uint32_t offset, std::uint32_t bit, std::uint32_t wanted) {
  constexpr int kPolls = 10;
  for (int i = 0; i < kPolls; ++i) {
    if ((MVK_read32(window, offset) & bit) == wanted) return true;
    Vnx_sleep_us(1);
  }
  return false;
}

template <typename Status>
VnxStatus clearStatus(Status* status, std::uint32_t size, const char* sizeCondition) {
  // The size must match exactly, but the bytes that were sent are never looked at: writing the
  // property means clearing it.
  if (size != sizeof *status) return kLog.condition(sizeCondition, VNX_ST_BAD_ARGUMENT, "_setProperty");
  *status = {};
  return VNX_ST_OK;
}

}  // namespace

VorteXWQAudioMCA2Device::VorteXWQAudioMCA2Device(std::uint32_t identifier, VorteXWQAudioPropertyTable& table,
                                                 VorteXWQAudioChain* chain, Links links, const Wiring& wiring)
    : VorteXWQAudioNode(identifier, MVK_tag("mca2"), table, kAttachable, chain, links),
      mWiring(wiring),
      mTxIOTimeout(
          [](void* self, SystickClient*) { static_cast<VorteXWQAudioMCA2Device*>(self)->endOverdueDraining(); }, this) {
  // The two ranges, 117 to 120 and 200 to 213, also take in B's keys 205 and 207, which have no
  // names of their own and are reached as A's key plus the side.
  for (std::uint32_t key = Key::kMCA2SyncClientTx; key <= Key::kMCA2PrestartTxExternal; ++key) table.define(key);
  for (std::uint32_t key = Key::kMCA2XIOOutputEnable; key <= Key::kMCA2SIOOUTEnable; ++key) table.define(key);
  for (const std::uint32_t key :
       {Key::kMCA2ShortWrites, Key::kMCA2SyncGenEnable, Key::kMCA2FollowerWord, Key::kMCA2SyncClientNOLKFollower})
    table.define(key);
  table.define(Key::kMCA2SIOMode, kSioUndecided);
  table.defineData(Key::kMCA2RxStatus, &mRxStatus);
  table.defineData(Key::kMCA2TxStatus, &mTxStatus);
}

// The order matters. The wiring is checked before its pointers are used, the shims are opened
// before the time-out is worked out from their thresholds, and the interrupt's event source is set
// up before the handler that signals it.
VnxStatus VorteXWQAudioMCA2Device::init(VorteXWQAudioController* provider, RunLoop* runLoop) {
  AUDIO_PASS(checkWiring());
  AUDIO_PASS(mapWindows());
  AUDIO_TRY("super::init(inProvider, inRunLoop)", VorteXWQAudioNode::init(provider, runLoop));
  if (mWiring.isFollower) {
    if (!mWiring.followedPorts) return kLog.condition("!(mNumNOLKMCAs == 0)", VNX_ST_UNSUPPORTED);
    const std::uint32_t on = 1;
    AUDIO_PASS(_setProperty(Key::kMCA2FollowerWord, &on, sizeof on));
  }
  AUDIO_PASS(openShims());
  if (hasTransmitter()) {
    constexpr std::uint64_t kTwoSeconds = 2'000'000;  // microseconds
    mTxIOTimeout.setOption(/*repeat=*/false);
    // One timer serves both sides, so the larger threshold counts, and a side without a shim adds
    // 0. The product is 64 bits wide and is divided last, which keeps the precision: a threshold
    // of 512 bytes gives 512 * 2'000'000 / 48000 = 21333 microseconds.
    mTxIOTimeout.setParameter(std::max(mTx[kA].threshold, mTx[kB].threshold) * kTwoSeconds / kSampleRate);
  }

  mIESMCAInt.init(methodAction<&VorteXWQAudioMCA2Device::serveInterrupt>, this);
  MVK_write32(mWiring.clocks, mWiring.clockOffset, mca::kClockIdle);
  // The handler does no port work itself. It masks the interrupt, so that a cause still pending in
  // the port can't raise it again at once, and signals the event source, whose action is
  // serveInterrupt.
  const auto onInterrupt = [](void* context) {
    auto* const self = static_cast<VorteXWQAudioMCA2Device*>(context);
    MVK_interrupt_disable(self->mWiring.interrupt);
    self->mIESMCAInt.signal();
  };
  MVK_interrupt_set_handler(mWiring.interrupt, onInterrupt, this);
  MVK_interrupt_enable(mWiring.interrupt);
  // Takes one power user, so that the domain has been asked to switch on before configurePort
  // programs the port.
  AUDIO_TRY("_powerOnMCA(true)", _powerOnMCA(true));
  return configurePort();
}

// Accepts at most one neighbour on each side and at least one in all. The failures are logged as
// those of init, which is the only step that makes this check.
VnxStatus VorteXWQAudioMCA2Device::checkWiring() {
  const AudioLog::Place place("init");
  const std::uint32_t downstream = value(AudioNodeProperties::kDeviceDownstreamDeviceCount);
  const std::uint32_t upstream = value(AudioNodeProperties::kDeviceUpstreamDeviceCount);
  if (downstream > 1)
    return kLog.condition("!(1 < mPropertyTable[AudioNodeProperties::kDeviceDownstreamDeviceCount].value)",
                          VNX_ST_UNSUPPORTED, place);
  if (upstream > 1)
    return kLog.condition("!(1 < mPropertyTable[AudioNodeProperties::kDeviceUpstreamDeviceCount].value)",
                          VNX_ST_UNSUPPORTED, place);
  if (!downstream && !upstream) return kLog.refusal(VNX_ST_BAD_ARGUMENT, place);
  if (!mWiring.port) return kLog.null("mAudioMCA", VNX_ST_BAD_ARGUMENT, place);
  if (!mWiring.clocks) return kLog.null("mAudioMCAClkCfg", VNX_ST_BAD_ARGUMENT, place);
  if (!mWiring.isFollower) {
    if (!mWiring.shims) return kLog.null("mShimHandle", VNX_ST_BAD_ARGUMENT, place);
    // A port that carries audio needs at least one FIFO and at least one shim channel, in either
    // direction. A follower carries none, so it is let through without them.
    if (!hasAny(mWiring.fifos) || (!hasAny(mWiring.rxShims) && !hasTransmitter()))
      return kLog.refusal(VNX_ST_BAD_ARGUMENT, place);
  }
  if (mWiring.mclkMHz == 12 || mWiring.mclkMHz == 24) return VNX_ST_OK;
  return kLog.condition("!((mMCLKSpeedMHZ != 12) && (mMCLKSpeedMHZ != 24))", VNX_ST_UNSUPPORTED, place);
}

VnxStatus VorteXWQAudioMCA2Device::mapWindows() {
  // Only the FIFOs can be null here, since checkWiring has refused a missing port or clock window.
  for (MVK_device* window : {mWiring.port, mWiring.clocks, mWiring.fifos[kA], mWiring.fifos[kB]})
    if (window && MVK_dev_map(window) != MVK_ST_OK) return kLog.refusal(VNX_ST_NO_MEMORY, "init");
  return VNX_ST_OK;
}

// Opens the shim channels that are wired and skips the null ones, so a follower without shims
// passes straight through. For a transmitter it also fills in the fields of mTx that init and the
// padding depend on.
VnxStatus VorteXWQAudioMCA2Device::openShims() {
  constexpr std::uint32_t kBurstCode = 1;  // two units
  static constexpr const char* kOpenRx[] = {"MVK_dev_control(mRxAShimInst, MVK_DEV_INIT, (uintptr_t)mShimHandle, 0)",
                                            "MVK_dev_control(mRxBShimInst, MVK_DEV_INIT, (uintptr_t)mShimHandle, 0)"};
  static constexpr const char* kOpenTx[] = {"MVK_dev_control(mTxAShimInst, MVK_DEV_INIT, (uintptr_t)mShimHandle, 0)",
                                            "MVK_dev_control(mTxBShimInst, MVK_DEV_INIT, (uintptr_t)mShimHandle, 0)"};
  for (const Side side : kBothSides) {
    MVK_shim_channel* const shim = mWiring.rxShims[side];
    if (!shim) continue;
    shim->mode_hi = kWidthCode;
    AUDIO_PASS(kLog.call(kOpenRx[side], MVK_dev_control(shim, MVK_DEV_INIT, mWiring.shims), "init"));
    value(Key::kMCA2RxAWidth, side) = kWidthCode;
  }
  for (const Side side : kBothSides) {
    MVK_shim_channel* const shim = mWiring.txShims[side];
    if (!shim) continue;
    Transmitter& tx = mTx[side];
    tx.channels = std::popcount(~kTxSlotMasks[side][0]) + std::popcount(~kTxSlotMasks[side][1]);
    value(Key::kMCA2TxAChannels, side) = tx.channels;
    shim->mode_hi = kWidthCode;
    shim->mode_lo = kBurstCode;
    AUDIO_PASS(kLog.call(kOpenTx[side], MVK_dev_control(shim, MVK_DEV_INIT, mWiring.shims), "init"));
    // The threshold is the whole size of the shim's FIFO, and init derives the draining time-out
    // from it.
    tx.threshold = shim->fifo_bytes;
    MVK_dev_control(shim, MVK_SHIM_SET_THRESHOLD, tx.threshold);
    // A burst of two units of 4 bytes each, so 2 * 4 = 8 bytes.
    tx.padGranularity = (1u << kBurstCode) * (1u << kWidthCode);
  }
  return VNX_ST_OK;
}

// Stops the sync generator and the transmitters first, then writes their settings, and only then
// starts the generator again for a receiver. The serial output and the data pin come last, when
// the clocks and FIFOs are set up.
VnxStatus VorteXWQAudioMCA2Device::configurePort() {
  constexpr std::uint32_t kFifoDefaults = 0x5010;
  constexpr std::uint32_t kFifoWidthShift = 5;
  // No client need have asked for the generator before: a release that leaves no clients stops it
  // in any case and waits until it is off.
  AUDIO_PASS(requestSyncGen(false, syncGenClient::kReceive, "init"));
  if (!mWiring.isFollower) {
    for (const Side side : kBothSides) {
      AUDIO_PASS(_enableTx(side, false));
      configureTransmitter(side);
    }
  }
  // Instance 1 gives 1 and any other instance gives 0. The register is written only if its mode
  // bits differ.
  const std::uint32_t instanceMode = mWiring.instance == 1;
  if ((read(mca::kMode) & mca::kInstanceModeBits) != instanceMode)
    update(mca::kMode, mca::kInstanceModeBits, instanceMode);
  write(mca::kGlobal, 0);
  configureSyncGenerator();
  // A side with a transmit shim gets 0x5010 | 2 << 5 = 0x5050, and a side without one gets 0x5010.
  for (const Side side : kBothSides)
    if (!mWiring.isFollower && mWiring.fifos[side])
      MVK_write32(mWiring.fifos[side], mca::kFifoConfiguration,
                  kFifoDefaults | (mWiring.txShims[side] ? kWidthCode << kFifoWidthShift : 0));

  // A receiver holds the generator from start-up on. No request is made here for a transmitter.
  if (hasAny(mWiring.rxShims)) AUDIO_PASS(requestSyncGen(true, syncGenClient::kReceive, "init"));
  AUDIO_PASS(_enableI2SSIO(mWiring.isFollower ? kSioOff : kSioSlave));
  return _doutPinEnable();
}

// Writes the registers that follow the sub-module's control register. For A at 0x300 these are the
// format at 0x304, the delay at 0x308 and the four slot masks from 0x30c to 0x318.
void VorteXWQAudioMCA2Device::configureTransmitter(Side side) {
  constexpr std::uint32_t kFormat = 0x704e;
  constexpr std::uint32_t kSetFirst = 1u << 13;  // of the format; the port wants it before the rest
  constexpr std::uint32_t kSyncSourceShift = 16;
  constexpr std::uint32_t kBitDelay = 2;
  const std::uint32_t format = mca::kTransmitters[side].control + 4;
  // The mask lets only bit 13 of kFormat through, and the other bits keep their old values until
  // the full write below.
  update(format, kSetFirst, kFormat);
  // The sum is shifted before it is combined, so instance 0 writes 0x1704e and instance 1 writes
  // 0x2704e.
  write(format, kFormat | (mWiring.instance + 1) << kSyncSourceShift);
  write(format + 4, kBitDelay);
  for (std::uint32_t i = 0; i < std::size(kTxSlotMasks[side]); ++i) write(format + 8 + 4 * i, kTxSlotMasks[side][i]);
}

void VorteXWQAudioMCA2Device::configureSyncGenerator() {
  constexpr std::uint32_t kFirstClockSource = 7;
  constexpr std::uint32_t kFollows = 1u << 9;
  constexpr std::uint32_t kLongFrame = 0xf8;
  constexpr std::uint32_t kShortFrame = 0x5e;
  // Later lines override earlier ones: a transmit shim on A wins over a receive shim on A, and
  // either wins over the follower's default. With none of these the word is 0.
  std::uint32_t frame = mWiring.isFollower ? kLongFrame : 0;
  if (mWiring.rxShims[kA]) frame = kShortFrame;
  if (mWiring.txShims[kA]) frame = kLongFrame;
  // Instance 0 selects source 7 and instance 1 source 8. A follower adds bit 9, so a follower that
  // is instance 1 writes 0x208.
  write(mca::kSyncConfiguration, (kFirstClockSource + mWiring.instance) | (mWiring.isFollower ? kFollows : 0));
  write(mca::kSyncWord1, 0);
  write(mca::kSyncWord2, frame);
}

// Places the event sources before the base class carries on. The timer goes on the run loop only
// with a transmitter, the same condition under which init gives it a period.
VnxStatus VorteXWQAudioMCA2Device::ready(RunLoop* runLoop) {
  if (!runLoop) return kLog.null("inRunLoop", VNX_ST_INTERNAL);
  if (hasTransmitter()) AUDIO_PASS(placeEventSource(&mTxIOTimeout, runLoop));
  AUDIO_PASS(placeEventSource(&mIESMCAInt, runLoop));
  return VorteXWQAudioNode::ready(runLoop);
}

// The status and sync generator cases insist on an exact size. The cases that count or switch
// something look only at the first word, where any non-zero value means on.
VnxStatus VorteXWQAudioMCA2Device::_setProperty(std::uint32_t key, const void* data, std::uint32_t size) {
  if (!data) return kLog.condition("!(inPropertyData == __null)", VNX_ST_UNSUPPORTED);
  const std::uint32_t word = firstWord(data, size);
  switch (key) {
    case Key::kMCA2PrestartTxExternal:
      return setExternalPrestart(word);
    case Key::kMCA2RxStatus:
      return clearStatus(&mRxStatus, size, "!(inPropertySize != sizeof(VorteXWQAudioMCARxStatus))");
    case Key::kMCA2TxStatus:
      return clearStatus(&mTxStatus, size, "!(inPropertySize != sizeof(VorteXWQAudioMCATxStatus))");
    case Key::kMCA2XIOOutputEnable:
    case Key::kMCA2LPLLOutputEnable:
      _setOutputClk(key, word);
      return VNX_ST_OK;
    case Key::kMCA2SIOMode:
      return _enableI2SSIO(word);
    case Key::kMCA2PowerEnable:
      return _powerOnMCA(word);
    case Key::kMCA2TxAEnable:
      // These writes are accepted without effect, so a caller that sends them sees no error.
      AUDIO_LOG("MCA2::_setProperty, unsupported set property kMCA2TxAEnable");
      return VNX_ST_OK;
    case Key::kMCA2TxBEnable:
      AUDIO_LOG("MCA2::_setProperty, unsupported set property kMCA2TxBEnable");
      return VNX_ST_OK;
    case Key::kMCA2RxAUsers:
    case Key::kMCA2RxBUsers: {
      const Side side = key == Key::kMCA2RxAUsers ? kA : kB;
      if (word) return _startAudioRx(side);
      _stopAudioRx(side);
      return VNX_ST_OK;
    }
    case Key::kMCA2ShortWrites:
      // Whatever was written, the property goes back to 0.
      value(key) = 0;
      return VNX_ST_OK;
    case Key::kMCA2SyncGenEnable: {
      syncGenClient request;
      if (size != sizeof request || !Vnx_read(data, size, &request)) return kLog.refusal(VNX_ST_BAD_ARGUMENT);
      return setSyncClient(request);
    }
    case Key::kMCA2FollowerWord:
      if (!mWiring.isFollower) return kLog.refusal(VNX_ST_NOT_PERMITTED);
      write(mca::kFollower, word);
      return VNX_ST_OK;
    default:
      // Callers see one error for all the failures of the base class, whose own status is dropped
      // here.
      return VorteXWQAudioNode::_setProperty(key, data, size) == VNX_ST_OK ? VNX_ST_OK : VNX_ST_BAD_ARGUMENT;
  }
}

// Returns the new count. One release too many gives a negative answer and leaves the count at 0, or the requests after
// it would have the opposite effect.
std::int32_t VorteXWQAudioMCA2Device::count(std::uint32_t key, bool up) {
  // The counts are unsigned, so taking 1 from 0 would store 0xffffffff, which the callers' tests
  // for users would read as still in use.
  if (!up && !value(key)) return -1;
  return static_cast<std::int32_t>(up ? ++value(key) : --value(key));
}

// The pre-start begins before the request is counted, so a failure to begin leaves no request
// behind that would need a release.
VnxStatus VorteXWQAudioMCA2Device::setExternalPrestart(bool on) {
  if (on && !isPrestartWanted()) AUDIO_PASS(beginPrestart());
  if (count(Key::kMCA2PrestartTxExternal, on) < 0)
    return kLog.condition("!(((int32_t)mPropertyTable[MCA2Properties::kMCA2PrestartTxExternal].value < 0))",
                          VNX_ST_ERROR, "_setProperty");
  // Ends the pre-start only when nothing else wants it. A release too many has returned above and
  // never gets here.
  return isPrestartWanted() ? VNX_ST_OK : endPrestart();
}

// Counts the request, then works out the clock afresh from both counts. XIO wins while it has
// users, and LPLL takes over when the last of them goes. At 12 MHz with only LPLL in use the word
// is 0x8410'0000, and with no users it is 0. A release too many is logged and the current choice
// is written again.
void VorteXWQAudioMCA2Device::_setOutputClk(std::uint32_t key, bool on) {
  const bool isSlow = mWiring.mclkMHz == 12;
  const std::uint32_t xioClock = isSlow ? 0x8610'0000 : 0x8310'0000;
  const std::uint32_t lpllClock = isSlow ? 0x8410'0000 : 0x8010'0000;
  if (count(key, on) < 0)
    kLog.condition(key == Key::kMCA2XIOOutputEnable
                       ? "!(((int32_t)mPropertyTable[MCA2Properties::kMCA2XIOOutputEnable].value < 0))"
                       : "!(((int32_t)mPropertyTable[MCA2Properties::kMCA2LPLLOutputEnable].value < 0))",
                   VNX_ST_ERROR);

  const std::uint32_t clock = value(Key::kMCA2XIOOutputEnable)    ? xioClock
                              : value(Key::kMCA2LPLLOutputEnable) ? lpllClock
                                                                  : 0;
  update(mca::kOutputs, mca::kClockOutputBits, clock != 0);
  MVK_write32(mWiring.clocks, mWiring.clockOffset, clock);
  // The result is dropped because this method has no status to return; a time-out shows up only in
  // the log.
  waitUntilClear(mWiring.clocks, mWiring.clockOffset, mca::kClockBusy);
}

// Each mode other than kSioOff adds a user and kSioOff takes one away, and the output stays
// enabled while users remain. The mode bits are cleared whatever the mode is.
VnxStatus VorteXWQAudioMCA2Device::_enableI2SSIO(std::uint32_t mode) {
  update(mca::kMode, mca::kSioModeBits, 0);
  // A follower starts switched off, without a request to take back.
  const bool isFirstOff = mode == kSioOff && mWiring.isFollower && value(Key::kMCA2SIOMode) == kSioUndecided;
  // Without the exception the count would be released at 0, and the resulting error would make a
  // follower's init fail.
  const std::int32_t users = isFirstOff ? 0 : count(Key::kMCA2SIOOUTEnable, mode != kSioOff);
  if (users < 0)
    return kLog.condition("!(((int32_t)mPropertyTable[MCA2Properties::kMCA2SIOOUTEnable].value < 0))", VNX_ST_ERROR);
  update(mca::kDataEnables, mca::kSioOutputEnable, users ? mca::kSioOutputEnable : 0);
  // Storing the mode ends the undecided state, so the exception above works only once, and a later
  // kSioOff has to match an earlier request.
  value(Key::kMCA2SIOMode) = mode;
  return VNX_ST_OK;
}

// The first user switches the domain on and the last one to leave switches it off. Calls in
// between repeat the ON request. Instance 1 uses domain 21 + 1 = 22.
VnxStatus VorteXWQAudioMCA2Device::_powerOnMCA(bool on) {
  constexpr std::uint32_t kFirstPowerDomain = 21;
  const std::int32_t users = count(Key::kMCA2PowerEnable, on);
  if (users < 0)
    return kLog.condition("!(((int32_t)mPropertyTable[MCA2Properties::kMCA2PowerEnable].value < 0))", VNX_ST_ERROR);
  return Vnx_status_of(MVK_dev_call(&_mvk_pmgr, MVK_PMGR_SET_STATE, kFirstPowerDomain + mWiring.instance,
                                    users ? MVK_PMGR_ON : MVK_PMGR_OFF));
}

VnxStatus VorteXWQAudioMCA2Device::_doutPinEnable() {
  const std::int32_t users = count(Key::kMCA2DOUTEnable, true);
  if (users < 0)
    return kLog.condition("!(((int32_t)mPropertyTable[MCA2Properties::kMCA2DOUTEnable].value < 0))", VNX_ST_ERROR);
  update(mca::kOutputs, mca::kDoutEnable, users ? mca::kDoutEnable : 0);
  return VNX_ST_OK;
}

// Shares setSyncClient with the kMCA2SyncGenEnable property, but builds the request itself and so
// skips the size check.
VnxStatus VorteXWQAudioMCA2Device::requestSyncGen(bool enable, syncGenClient::Client client, AudioLog::Place place) {
  return kLog.call("_setProperty(MCA2Properties::kMCA2SyncGenEnable, &syncGen, sizeof(syncGenClient))",
                   setSyncClient({enable, client}), place);
}

VnxStatus VorteXWQAudioMCA2Device::setSyncClient(syncGenClient request) {
  // Only the low byte counts, so 0x100 means off and 0x101 means on.
  const bool enable = static_cast<std::uint8_t>(request.enable);
  switch (request.client) {
    case syncGenClient::kTransmit:
      return _enableSyncGen(enable, Key::kMCA2SyncClientTx);
    case syncGenClient::kReceive:
      return _enableSyncGen(enable, Key::kMCA2SyncClientRx);
    case syncGenClient::kFollower:
      if (!mWiring.isFollower) return kLog.condition("!(!mMCA2NOLKFollower)", VNX_ST_UNSUPPORTED, "_setProperty");
      return _enableSyncGen(enable, Key::kMCA2SyncClientNOLKFollower);
    default:
      return kLog.condition("!(true)", VNX_ST_BAD_ARGUMENT, "_setProperty");
  }
}

// The generator runs exactly while it has a client.
VnxStatus VorteXWQAudioMCA2Device::_enableSyncGen(bool enable, std::uint32_t clientKey) {
  // The clients are flags and not counts, so one release undoes any number of requests by the same
  // client. The flag is cleared before the clients are looked at, which lets the last one to leave
  // stop the generator.
  if (!enable) value(clientKey) = 0;
  const bool hasClients =
      value(Key::kMCA2SyncClientTx) || value(Key::kMCA2SyncClientRx) || value(Key::kMCA2SyncClientNOLKFollower);
  if (!enable && !hasClients) {
    write(mca::kSyncControl, mca::kStop);
    return waitUntilClear(mWiring.port, mca::kSyncControl, mca::kIsEnabled);
  }

  // For a request, hasClients doesn't include the new client yet. The first one therefore finds no
  // clients and a stopped generator, which agree, and starts it; a second finds both true and
  // starts nothing. If the two disagree, the register and the flags have drifted apart and the
  // call fails.
  const bool isRunning = read(mca::kSyncControl) & mca::kIsEnabled;
  if (isRunning != hasClients) {
    AUDIO_LOG(!enable      ? "MCA2::_enableSyncGen, off, sync gen disabled, while client request active"
              : hasClients ? "MCA2::_enableSyncGen, on, sync gen disabled, while client request active"
                           : "MCA2::_enableSyncGen, on, sync gen enabled, with no active client request");
    return VNX_ST_INTERNAL;
  }
  if (!isRunning) AUDIO_PASS(startUnit(mca::kSyncControl));
  // Set only after a successful start, so a time-out leaves the client unrecorded and it can ask
  // again.
  value(clientKey) = enable;
  return VNX_ST_OK;
}

// Serves the sync generator and the sub-modules alike, since their control registers have the same
// bits. The unit must have stopped being busy before it is enabled, and the caller goes on only
// once the port reports it as enabled.
VnxStatus VorteXWQAudioMCA2Device::startUnit(std::uint32_t control, AudioLog::Place place) {
  AUDIO_PASS(waitUntilClear(mWiring.port, control, mca::kIsBusy, place));
  write(control, mca::kEnable);
  return waitUntilSet(mWiring.port, control, mca::kIsEnabled, place);
}

// The place names the step that was waiting, so that a time-out in the log can be told from those
// of other waits.
VnxStatus VorteXWQAudioMCA2Device::waitUntilClear(MVK_device* window, std::uint32_t offset, std::uint32_t bit,
                                                  AudioLog::Place place) {
  if (poll(window, offset, bit, 0)) return VNX_ST_OK;
  AUDIO_LOG(" %s(), line %d,REG32_WAIT_WHILE_STATE_NE", place.operation, place.line);
  return VNX_ST_TIMED_OUT;
}

VnxStatus VorteXWQAudioMCA2Device::waitUntilSet(MVK_device* window, std::uint32_t offset, std::uint32_t bit,
                                                AudioLog::Place place) {
  if (poll(window, offset, bit, bit)) return VNX_ST_OK;
  AUDIO_LOG("%s(), line %d,REG32_WAIT_WHILE_STATE", place.operation, place.line);
  return VNX_ST_TIMED_OUT;
}

std::uint32_t VorteXWQAudioMCA2Device::read(std::uint32_t offset) const { return MVK_read32(mWiring.port, offset); }

void VorteXWQAudioMCA2Device::write(std::uint32_t offset, std::uint32_t word) const {
  MVK_write32(mWiring.port, offset, word);
}

// Bits outside the mask are kept and stray ones in the argument are dropped. The read and the
// write are separate accesses, so a change made to the register between them would be lost.
void VorteXWQAudioMCA2Device::update(std::uint32_t offset, std::uint32_t mask, std::uint32_t bits) const {
  write(offset, (read(offset) & ~mask) | (bits & mask));
}
