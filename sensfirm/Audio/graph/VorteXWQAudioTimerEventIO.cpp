#include "sensfirm/Audio/graph/VorteXWQAudioTimerEventIO.h"

#include <algorithm>

namespace {
constexpr AudioLog kLog("VorteXWQAudioTimerEventIO");
using Key = AudioNodeProperties;
}  // namespace

VorteXWQAudioTimerEventIO::VorteXWQAudioTimerEventIO(const Setup& setup, const StreamFormat& format, Pace pace)
    : VorteXWQAudioEventIO(setup),
      mPace(pace),
      mTick([](void* self, SystickClient*) { static_cast<VorteXWQAudioTimerEventIO*>(self)->eventEntry(); }, this) {
  mStreamFormat0 = mStreamFormat1 = format;
}

VnxStatus VorteXWQAudioTimerEventIO::init(VorteXWQAudioController* provider, RunLoop* runLoop) {
  return kLog.call("super::init(inProvider, inRunLoop)", VorteXWQAudioEventIO::init(provider, runLoop));
}

// The client's first use binds it to the accelerometer, which no service can find before all have started.
VnxStatus VorteXWQAudioTimerEventIO::_startAudio(bool*) {
  constexpr std::uint64_t kMicrosecondsPerMs = 1000;
  mWarningCountdown = 0;
  mTick.setOption(/*repeat=*/true);
  mTick.setParameter(mPace.periodMs * kMicrosecondsPerMs);
  mTick.start();
  return VNX_ST_OK;
}

VnxStatus VorteXWQAudioTimerEventIO::_stopAudio(bool*) {
  mTick.stop();
  return VNX_ST_OK;
}

void VorteXWQAudioTimerEventIO::eventEntry() {
  constexpr std::uint32_t kEventsPerWarning = 100;
  if (getState() != AudioNodeStates::kRunning) {
    if (!mWarningCountdown) {
      AUDIO_LOG("EventIO::eventEntry('%c%c%c%c') Node not in running state", FOUR_CHARS(getIdentifier()));
      mWarningCountdown = kEventsPerWarning;
    }
    --mWarningCountdown;
    return;
  }

  const MVK_lock_guard guard(&mLock);
  bool isEnd = false;
  std::uint32_t cycles = 0;
  while (transfer(&isEnd) && !isEnd && ++cycles < mPace.mostCycles) {
  }
  if (!isEnd) return;
  const std::uint32_t off = 0;
  _setProperty(Key::kIORunning, &off, sizeof off);
}

// Moves one buffer, unless that would be less than an eighth full. False when nothing was moved.
bool VorteXWQAudioTimerEventIO::transfer(bool* isEnd) {
  constexpr std::uint32_t kLeastFraction = 8;
  ++value(Key::kIOCycleCount);
  std::ranges::fill(mAudioBuffer, 0);
  VorteXWQAudioNode* const source = mUpstream.at(0);
  if (!source) return false;

  const std::uint32_t capacity = mStreamFormat1.framesIn(mAudioBuffer.size());
  const std::uint32_t frames = limitToDownstream(std::min(source->getInputFramesAvailable(isEnd), capacity));
  if (frames < capacity / kLeastFraction) return false;

  FrameBlock block{mAudioBuffer, frames, {}, *isEnd};
  const auto bytes = static_cast<std::uint32_t>(frames * mStreamFormat1.frameBytes());
  source->readInputFrames(mAudioBuffer, frames, &block.when);
  value(Key::kBytesRead) += bytes;
  for (VorteXWQAudioNode* sink : mDownstream) {
    sink->writeOutputFrames(block);
    value(Key::kBytesWritten) += bytes;
  }
  return bytes != 0;
}
