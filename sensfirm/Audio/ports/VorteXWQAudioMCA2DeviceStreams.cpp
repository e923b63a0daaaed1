// How frames move through the serial port.

#include <algorithm>

#include "sensfirm/Audio/ports/MCARegisters.h"
#include "sensfirm/Audio/ports/VorteXWQAudioMCA2Device.h"
#include "sensfirm/Vnx/util/Vnx_time.h"
#include "sensfirm/kernel/MVK_register.h"

namespace {

constexpr AudioLog kLog("VorteXWQAudioMCA2Device");
using Key = MCA2Properties;

constexpr std::uint32_t kReceivedFrameBytes = 4;

VnxStatus _shimDrain(MVK_shim_channel* shim) {
  std::uint8_t chunk[256];
  for (std::size_t bytes = 1; bytes;) {
    bytes = sizeof chunk;
    if (MVK_dev_transfer(shim, MVK_XFER_DEV_TO_MEM, chunk, &bytes) != MVK_ST_OK) return kLog.refusal(VNX_ST_IO_ERROR);
  }
  return VNX_ST_OK;
}

VnxStatus flush(MVK_device* fifo, std::uint32_t bit, auto wait) {
  MVK_write32(fifo, mca::kFifoFlush, MVK_read32(fifo, mca::kFifoFlush) | bit);
  return wait(fifo, mca::kFifoFlush, bit);
}

std::uint32_t fifoLevel(MVK_device* fifo) { return MVK_read32(fifo, mca::kFifoLevel) & mca::kFifoLevelBits; }

void countErrors(const mca::SubModule& subModule, std::uint32_t events, MCAEventCounts* counts) {
  if (events & subModule.firstError) ++counts->firstErrors;
  if (events & subModule.secondError) ++counts->secondErrors;
}

}  // namespace

bool VorteXWQAudioMCA2Device::_canPowerEnable() { return acceptsPowerChangeUnlessRunning(kEnabling, kLog); }

bool VorteXWQAudioMCA2Device::_canPowerDisable() { return acceptsPowerChangeUnlessRunning(kDisabling, kLog); }

VnxStatus VorteXWQAudioMCA2Device::_powerUp(bool*) {
  if (!isPrestartWanted()) AUDIO_PASS(beginPrestart());
  value(Key::kMCA2PrestartTxPower) = 1;
  return VNX_ST_OK;
}

VnxStatus VorteXWQAudioMCA2Device::_powerDown(bool* pending) {
  *pending = hasTransmitter();
  if (!*pending) _handlePowerDisableCompletion();
  return VNX_ST_OK;
}

void VorteXWQAudioMCA2Device::_handlePowerDisableCompletion() {
  value(Key::kMCA2PrestartTxPower) = 0;
  if (!isPrestartWanted()) endPrestart();
  state() = AudioNodeStates::kReady;
}

// Nobody tells a node that was reset to complete its power-down.
void VorteXWQAudioMCA2Device::_forceReset() {
  VorteXWQAudioNode::_forceReset();
  if (isPowerDownPending()) _handlePowerDisableCompletion();
}

VnxStatus VorteXWQAudioMCA2Device::_startAudio(bool*) {
  AUDIO_TRY("_startAudioRxA()", _startAudioRx(kA));
  return kLog.call("_startAudioRxB()", _startAudioRx(kB));
}

VnxStatus VorteXWQAudioMCA2Device::_stopAudio(bool*) {
  for (const Side side : kBothSides) _stopAudioRx(side);
  return VNX_ST_OK;
}

std::uint32_t VorteXWQAudioMCA2Device::shimLevel(MVK_shim_channel* shim) {
  std::uint32_t bytes = 0;
  MVK_dev_control(shim, MVK_SHIM_GET_FIFO_LEVEL, &bytes);
  return bytes;
}

VnxStatus VorteXWQAudioMCA2Device::switchShim(MVK_shim_channel* shim, std::uint32_t enabledOffset, bool enable,
                                              AudioLog::Place place) {
  constexpr std::uint32_t kShimIsEnabled = 1;
  if (!enable) {
    AUDIO_PASS(Vnx_status_of(MVK_dev_control(shim, MVK_SHIM_CLEAR_READY_CALLBACK)));
    return waitUntilClear(shim, enabledOffset, kShimIsEnabled, place);
  }
  void (*const onReady)(void*) = [](void* source) { static_cast<RunLoopEventSource*>(source)->signal(); };
  AUDIO_PASS(Vnx_status_of(MVK_dev_control(shim, MVK_SHIM_SET_READY_CALLBACK, onReady, &mShimCompletion)));
  return waitUntilSet(shim, enabledOffset, kShimIsEnabled, place);
}

VnxStatus VorteXWQAudioMCA2Device::_enableRxShim(Side side, bool enable) {
  return switchShim(mWiring.rxShims[side], mca::kShimReceiveEnabled, enable);
}

VnxStatus VorteXWQAudioMCA2Device::_flushRxFIFO(Side side) {
  return flush(mWiring.fifos[side], mca::kFlushReceive,
               [](auto... where) { return waitUntilClear(where..., "_flushRxFIFO"); });
}

// Whatever an earlier stream has left in the shim and the FIFO is thrown away first.
VnxStatus VorteXWQAudioMCA2Device::_startAudioRx(Side side) {
  MVK_shim_channel* const shim = mWiring.rxShims[side];
  if (!shim) return VNX_ST_OK;
  std::uint32_t& users = value(Key::kMCA2RxAUsers, side);
  if (!users) {
    const AudioLog::Place place(side == kA ? "_startAudioRxA" : "_startAudioRxB");
    AUDIO_PASS(kLog.call("_enableRxShim(true)", _enableRxShim(side, true), place));
    AUDIO_PASS(kLog.call("_shimDrain()", _shimDrain(shim), place));
    AUDIO_PASS(kLog.call("_enableRxShim(false)", _enableRxShim(side, false), place));
    kLog.expectCall("_flushRxFIFO()", _flushRxFIFO(side), place);
    kLog.expect(shimLevel(shim) == 0, "outBytes==0", place);
    AUDIO_PASS(kLog.call("_enableRxShim(true)", _enableRxShim(side, true), place));
    AUDIO_PASS(kLog.call(side == kA ? "_configureRxASubmodule(true)" : "_configureRxBSubmodule(true)",
                         _configureRxSubmodule(side, true), place));
  }
  ++users;
  return VNX_ST_OK;
}

void VorteXWQAudioMCA2Device::_stopAudioRx(Side side) {
  MVK_shim_channel* const shim = mWiring.rxShims[side];
  std::uint32_t& users = value(Key::kMCA2RxAUsers, side);
  if (!shim || !users || --users) return;
  const AudioLog::Place place(side == kA ? "_stopAudioRxA" : "_stopAudioRxB");
  kLog.expectCall(side == kA ? "_configureRxASubmodule(false)" : "_configureRxBSubmodule(false)",
                  _configureRxSubmodule(side, false), place);
  kLog.expectCall("_shimDrain()", _shimDrain(shim), place);
  kLog.expectCall("_enableRxShim(false)", _enableRxShim(side, false), place);
  kLog.expectCall("_flushRxFIFO()", _flushRxFIFO(side), place);
  kLog.expect(shimLevel(shim) == 0, "outBytes==0", place);
}

VnxStatus VorteXWQAudioMCA2Device::_configureRxSubmodule(Side side, bool enable) {
  const std::uint32_t control = mca::kReceivers[side].control;
  write(control, mca::kDisable);
  AUDIO_PASS(waitUntilClear(mWiring.port, control, mca::kIsEnabled));
  write(control, mca::kStop);
  if (!enable) return VNX_ST_OK;

  // A takes the first two slots of the frame; B has no settings on any board so far.
  constexpr std::uint32_t kFormat = 0x3445;
  constexpr std::uint32_t kSyncSourceShift = 16;
  constexpr std::uint32_t kBitDelay = 1;
  const std::uint32_t source = mWiring.instance + 1;
  const std::uint32_t settings[] = {source, kFormat | source << kSyncSourceShift, kBitDelay, 0xffffffff, 0xfffffffc};
  AUDIO_PASS(waitUntilClear(mWiring.port, control, mca::kIsBusy));
  for (std::uint32_t i = 0; i < std::size(settings); ++i) write(control + 4 + 4 * i, side == kA ? settings[i] : 0);
  write(control, mca::kEnable);
  return waitUntilSet(mWiring.port, control, mca::kIsEnabled);
}

std::uint32_t VorteXWQAudioMCA2Device::_getInputFramesAvailable(bool* isEnd) {
  *isEnd = !mWiring.rxShims[kA];
  return *isEnd ? 0 : shimLevel(mWiring.rxShims[kA]) / kReceivedFrameBytes;
}

VnxStatus VorteXWQAudioMCA2Device::_readInputFrames(std::span<std::uint8_t> buffer, std::uint32_t frames,
                                                    FrameTime* when) {
  if (!mWiring.rxShims[kA]) return VNX_ST_OK;
  const std::size_t wanted = std::size_t{frames} * kReceivedFrameBytes;
  std::size_t bytes = std::min(wanted, buffer.size());
  AUDIO_TRY("MVK_dev_transfer(mRxAShimInst, MVK_XFER_DEV_TO_MEM, inBuffer, &bytesRead)",
            MVK_dev_transfer(mWiring.rxShims[kA], MVK_XFER_DEV_TO_MEM, buffer.data(), &bytes));
  value(AudioNodeProperties::kBytesRead) += bytes;
  ++value(AudioNodeProperties::kIOCycleCount);
  *when = _updateFrameCounter(bytes / kReceivedFrameBytes);
  return bytes < wanted ? kLog.condition("!(true)", VNX_ST_UNDERRUN) : VNX_ST_OK;
}

bool VorteXWQAudioMCA2Device::isPrestartWanted() {
  return value(Key::kMCA2PrestartTxPower) || value(Key::kMCA2PrestartTxExternal);
}

VnxStatus VorteXWQAudioMCA2Device::beginPrestart() {
  AUDIO_TRY("_prestartMCATxA(true)", _prestartMCATx(kA, true));
  AUDIO_TRY("_prestartMCATxB(true)", _prestartMCATx(kB, true));
  return requestSyncGen(true, syncGenClient::kTransmit);
}

VnxStatus VorteXWQAudioMCA2Device::endPrestart() {
  AUDIO_PASS(requestSyncGen(false, syncGenClient::kTransmit));
  AUDIO_TRY("_prestartMCATxA(false)", _prestartMCATx(kA, false));
  return kLog.call("_prestartMCATxB(false)", _prestartMCATx(kB, false));
}

VnxStatus VorteXWQAudioMCA2Device::_prestartMCATx(Side side, bool on) {
  MVK_shim_channel* const shim = mWiring.txShims[side];
  if (!shim) return VNX_ST_OK;
  std::uint32_t& isPrestarted = value(Key::kMCA2TxAEnable, side);
  const std::uint32_t dataBit = 1u << (kSides * mWiring.instance + side);
  if (!on) {
    isPrestarted = 0;
    update(mca::kDataEnables, dataBit, 0);
    return _enableTx(side, false);
  }

  if (!isPrestarted) {
    if (const std::uint32_t stale = mTx[side].threshold - shimLevel(shim)) {
      AUDIO_LOG(side == kA ? "MCA2::_prestartMCATxA Shim bytes on start = %d"
                           : "MCA2::_prestartMCATxB Shim bytes on start = %d",
                stale);
      AUDIO_PASS(_resetTxShim(side));
    }
    AUDIO_PASS(_flushTxFIFO(side));
    if (const std::uint32_t level = fifoLevel(mWiring.fifos[side]))
      AUDIO_LOG(side == kA ? "MCA2::_prestartMCATxA Tx Fifo level = %d on start"
                           : "MCA2::_prestartMCATxB Tx Fifo level = %d on start",
                level);
    update(mca::kDataEnables, dataBit, dataBit);
    AUDIO_PASS(_enableTx(side, true));
  }
  isPrestarted = 1;
  return VNX_ST_OK;
}

VnxStatus VorteXWQAudioMCA2Device::_resetTxShim(Side side) {
  constexpr std::uint32_t kRuns = 1;
  MVK_shim_channel* const shim = mWiring.txShims[side];
  MVK_write32(shim, mca::kShimTransmitRun, 0);
  AUDIO_PASS(waitUntilClear(shim, mca::kShimTransmitRun, kRuns));
  MVK_write32(shim, mca::kShimTransmitRun, kRuns);
  return waitUntilSet(shim, mca::kShimTransmitRun, kRuns);
}

VnxStatus VorteXWQAudioMCA2Device::_flushTxFIFO(Side side) {
  return flush(mWiring.fifos[side], mca::kFlushTransmit,
               [](auto... where) { return waitUntilClear(where..., "_flushTxFIFO"); });
}

VnxStatus VorteXWQAudioMCA2Device::_enableTx(Side side, bool enable) {
  const AudioLog::Place place(side == kA ? "_enableTxA" : "_enableTxB");
  const std::uint32_t control = mca::kTransmitters[side].control;
  if (enable) return startUnit(control, place);
  write(control, mca::kStop);
  return waitUntilClear(mWiring.port, control, mca::kIsEnabled, place);
}

VnxStatus VorteXWQAudioMCA2Device::_enableTxShim(Side side, bool enable) {
  return switchShim(mWiring.txShims[side], mca::kShimTransmitEnabled, enable);
}

std::uint32_t VorteXWQAudioMCA2Device::_getOutputFramesAvailable() {
  return mWiring.txShims[kA] ? shimLevel(mWiring.txShims[kA]) / (kSampleBytes * mTx[kA].channels) : 0;
}

VnxStatus VorteXWQAudioMCA2Device::_writeOutputFrames(const FrameBlock& block) {
  if (!mWiring.txShims[kA]) return VNX_ST_OK;
  const std::span<const std::uint8_t> bytes = block.bytes(kSampleBytes * mTx[kA].channels);
  if (!bytes.empty()) AUDIO_PASS(transmit(bytes));
  if (block.isEnd && !mTx[kA].isDraining) {
    mTx[kA].isDraining = true;
    mTxIOTimeout.start();
  }
  return VNX_ST_OK;
}

VnxStatus VorteXWQAudioMCA2Device::transmit(std::span<const std::uint8_t> bytes) {
  MVK_shim_channel* const shim = mWiring.txShims[kA];
  const auto size = static_cast<std::uint32_t>(bytes.size());
  if (const std::uint32_t room = shimLevel(shim); room < size)
    AUDIO_LOG("MCA2::_writeOutputFrames,Req = %d bytes, Avail = %d bytes", size, room);

  std::size_t written = size;
  AUDIO_PASS(kLog.call("MVK_dev_transfer(mTxAShimInst, MVK_XFER_MEM_TO_DEV, (uint8_t*)inBuffer, &bytesWritten)",
                       MVK_dev_transfer(shim, MVK_XFER_MEM_TO_DEV, const_cast<std::uint8_t*>(bytes.data()), &written),
                       "_writeOutputFrames"));
  value(AudioNodeProperties::kBytesWritten) += written;
  ++value(AudioNodeProperties::kIOCycleCount);
  if (written < size)
    AUDIO_LOG("MCA2::_writeOutputFrames, Write Req = %d bytes, Actual = %d bytes", size, static_cast<int>(written));
  AUDIO_PASS(startTransmitters());
  if (written < size) ++value(Key::kMCA2ShortWrites);
  return VNX_ST_OK;
}

// The interrupts are enabled one frame after the shim, when the FIFO no longer runs empty.
VnxStatus VorteXWQAudioMCA2Device::startTransmitters() {
  constexpr std::uint32_t kFrameMicroseconds = 1'000'000 / kSampleRate + 1;
  std::uint32_t interrupts = 0;
  for (const Side side : kBothSides) {
    if (!mWiring.txShims[side] || mTx[side].isStarted) continue;
    AUDIO_PASS(_startAudioTx(side));
    interrupts |= mca::kTransmitters[side].interrupts();
  }
  if (!interrupts) return VNX_ST_OK;

  Vnx_sleep_us(kFrameMicroseconds);
  update(mca::kInterruptEnable, interrupts, interrupts);
  write(mca::kInterruptStatus, interrupts);
  for (const Side side : kBothSides) mTx[side].isStarted = mWiring.txShims[side];
  return VNX_ST_OK;
}

VnxStatus VorteXWQAudioMCA2Device::_startAudioTx(Side side) {
  const std::uint32_t level = fifoLevel(mWiring.fifos[side]);
  if (!level) return _enableTxShim(side, true);
  AUDIO_LOG(side == kA ? "MCA2::_startAudioTxA, Fifo not empty, level = %d"
                       : "MCA2::_startAudioTxB, Fifo not empty, level = %d",
            level);
  return VNX_ST_INTERNAL;
}

void VorteXWQAudioMCA2Device::_stopAudioTx(Side side) {
  const std::uint32_t interrupts = mca::kTransmitters[side].interrupts();
  const VnxStatus status =
      kLog.call(side == kA ? "_enableTxShim(mTxAShimInst, false)" : "_enableTxShim(mTxBShimInst, false)",
                _enableTxShim(side, false), side == kA ? "_stopAudioTxA" : "_stopAudioTxB");
  if (status == VNX_ST_OK) update(mca::kInterruptEnable, interrupts, 0);
  mTx[side].isStarted = false;
  mTx[side].isDraining = false;
  mTx[side].padAttempts = 0;
  write(mca::kInterruptStatus, interrupts);
}

VnxStatus VorteXWQAudioMCA2Device::_padTxData(Side side, std::uint32_t bytesToPad) {
  std::uint8_t silence = 0;
  std::size_t padded = bytesToPad;
  AUDIO_TRY("MVK_dev_transfer(shim, MVK_XFER_FILL, &fill, &padBytes)",
            MVK_dev_transfer(mWiring.txShims[side], MVK_XFER_FILL, &silence, &padded));
  return padded == bytesToPad ? VNX_ST_OK : kLog.condition("bytesToPad == padBytes", VNX_ST_MISMATCH);
}

void VorteXWQAudioMCA2Device::serveInterrupt() {
  const bool hasDrained = locked([&] {
    const bool wasDraining = isDraining();
    const std::uint32_t events = read(mca::kInterruptStatus);
    for (const Side side : kBothSides) {
      const mca::SubModule& receiver = mca::kReceivers[side];
      countErrors(receiver, events, &mRxStatus[side]);
      if (events & receiver.dataEvent) ++mRxStatus[side].dataEvents;
      if (events & receiver.interrupts()) write(mca::kInterruptStatus, receiver.interrupts());
    }
    for (const Side side : kBothSides) serveTransmitter(side, events);
    if (!wasDraining || isDraining()) return false;
    mTxIOTimeout.stop();
    return true;
  });
  if (hasDrained) reportIOCompletion(VNX_ST_OK);
  MVK_interrupt_enable(mWiring.interrupt);
}

void VorteXWQAudioMCA2Device::serveTransmitter(Side side, std::uint32_t events) {
  const mca::SubModule& transmitter = mca::kTransmitters[side];
  if (!(events & transmitter.interrupts())) return;
  countErrors(transmitter, events, &mTxStatus[side].events);
  write(mca::kInterruptStatus, transmitter.interrupts());
  if (!(events & transmitter.dataEvent)) return;
  if (mTx[side].isDraining)
    serveDraining(side);
  else
    ++mTxStatus[side].events.dataEvents;
}

// The shim hands over whole bursts only, so the last few bytes leave it only when silence has filled their burst.
void VorteXWQAudioMCA2Device::serveDraining(Side side) {
  constexpr std::uint32_t kMostPadAttempts = 2;
  Transmitter& tx = mTx[side];
  MCATxCounts& counts = mTxStatus[side];
  const std::uint32_t left = tx.threshold - shimLevel(mWiring.txShims[side]);
  if (!left) return _stopAudioTx(side);
  if (left >= tx.padGranularity) {
    ++counts.events.dataEvents;
    ++counts.farFromEnd;
    return;
  }
  if (tx.padAttempts++ < kMostPadAttempts && _padTxData(side, tx.padGranularity - left) == VNX_ST_OK) return;
  ++counts.padFailures;
  _stopAudioTx(side);
}

void VorteXWQAudioMCA2Device::endOverdueDraining() {
  locked([&] {
    mTxIOTimeout.stop();
    for (const Side side : kBothSides) {
      if (!mTx[side].isDraining) continue;
      ++mTxStatus[side].timeouts;
      _stopAudioTx(side);
      // What was not sent would come before the next sound.
      _resetTxShim(side);
      _flushTxFIFO(side);
    }
  });
  reportIOCompletion(VNX_ST_TIMED_OUT);
}

// Without the node's lock: the chain takes that of the node upstream, which locks this one in turn.
void VorteXWQAudioMCA2Device::reportIOCompletion(VnxStatus status) {
  if (VorteXWQAudioChain* chain = getChainControl())
    chain->handleCompletionEvent(CompletionEvent::kIO, status);
  else
    AUDIO_LOG("MCA2: cannot find chain control\n");
}
