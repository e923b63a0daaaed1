// Pauses of the stream, which auto-exposure asks for so that the projector can cool down.

#include <algorithm>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/IC/CImageCaptureTq6.h"
#include "camfirm/filters/IC/IcTime.h"

namespace {

constexpr char kLogSource[] = "filters/IC/CImageCaptureTq6";

constexpr std::uint32_t kMinimumUnitUs = 100;
constexpr std::uint16_t kMinimumWaitedOut = 0xffff;

// A sensor that takes its frames from another one's starts only if it is given its settings. Returns false for other
// sensors, which keep theirs.
bool FollowerStart(CImageSensor& sensor, const sAEMetaData& ae) {
  if (sensor.SyncModeGet() != SENSOR_SYNC_SLAVE) return false;
  sensor.StreamingStart(sensor.TotalVGet(), ae.exposure, ae.analogGain);
  return true;
}

// Returns the rest of the minimum in whole milliseconds; more than a tenth of one is rounded up.
std::uint32_t RemainingMs(const IcPauseState& pause, std::uint64_t now) {
  constexpr std::uint64_t kTicksPerMs = 1000 * kIcTicksPerUs;
  const std::uint64_t remaining = pause.start + pause.minimum * kMinimumUnitUs * kIcTicksPerUs - now;
  return static_cast<std::uint32_t>((remaining + kTicksPerMs * 9 / 10) / kTicksPerMs);
}

}  // namespace

// Called at each frame start. A requested pause lets the frames that are already exposed pass.
void CImageCaptureTq6::StreamPauseAdvance() {
  if (pause_.state == IcPauseState::kDue || pause_.state == IcPauseState::kPaused) return StreamPauseEnter();

  // A frame that has just begun may still be as long as the one before.
  const auto lastMs = static_cast<std::uint32_t>(IcMicroseconds(frame_.periodTicks) / 1000);
  if (!IsReplaying()) FrameTimerStart(eFrameTimer::Frame, stream_.timeoutFrames * std::max(FrameTimeoutMs(1), lastMs));
  if (pause_.state == IcPauseState::kRunning) {
    pause_.awaitsFrame = false;
    return;
  }
  pause_.state = pause_.state == IcPauseState::kRequested ? IcPauseState::kLastFrame : IcPauseState::kDue;
  if (debug_.Traces(IcDebugState::kPause))
    CLogger::Print("%s stream pause state %d @ %llu\n", Name(), pause_.state, IcNowUs());
}

// The sensor finishes its frame before it stands by, and must not be restarted before then. A request that comes within
// the first 10 ms of a frame still takes effect at that frame's end; a later one at the end of the next.
void CImageCaptureTq6::StreamPauseEnter() {
  constexpr std::uint64_t kLatchUs = 10'000;
  constexpr std::uint64_t kMarginUs = 1000;

  FrameTimerStop();
  if (HasProjector()) ProjectorDeviceControl(false, EMISSION_OFF);
  devices_.sensor->Standby(true);
  pause_.state = IcPauseState::kPaused;
  pause_.start = IspTimeCodeGet();

  const std::uint64_t elapsedUs = IcMicroseconds(pause_.start - times_.frameStart);
  const auto frameUs = Saturate<std::uint64_t>(devices_.sensor->FrameTimeGet());
  const auto minimumFor = [&](std::int64_t frames) {
    const auto remainingUs = static_cast<std::int64_t>(frames * frameUs + kMarginUs - elapsedUs);
    return Saturate<std::uint16_t>(remainingUs / kMinimumUnitUs);
  };
  if (elapsedUs < kLatchUs)
    pause_.minimum = minimumFor(1);
  else if (elapsedUs + kMarginUs < frameUs)
    pause_.minimum = minimumFor(2);
  else if (LogsErrors())
    FFW_ERROR("a big delay(%d us) occured in stream pause!\n", static_cast<int>(elapsedUs));

  if (debug_.Traces(IcDebugState::kPause))
    CLogger::Print("%s stream stopping %d @ %llu fl %d\n", Name(), pause_.state, IcMicroseconds(pause_.start),
                   pause_.minimum);
}

void CImageCaptureTq6::StreamPauseCommand(bool resume) {
  if (!stream_.streaming) return;
  if (!resume) {
    if (timers_.framePurpose == eFrameTimer::PauseEnd) FrameTimerStop();  // It goes on.
    if (pause_.state != IcPauseState::kRunning) return;
    pause_.state = IcPauseState::kRequested;
    if (debug_.Traces(IcDebugState::kPause)) CLogger::Print("%s AE pause stream @ %llu\n", Name(), IcNowUs());
    return;
  }

  if (pause_.state == IcPauseState::kPaused) {
    // Waiting here would hold up the camera from whose frames the sensor takes its own.
    if (const std::uint64_t now = IspTimeCodeGet();
        devices_.sensor->SyncModeGet() == SENSOR_SYNC_SLAVE && IsPauseTooShort(now))
      return FrameTimerStart(eFrameTimer::PauseEnd, std::max(RemainingMs(pause_, now), 1u));
    if (HasProjector()) ProjectorDeviceControl(true, EMISSION_ARM);
    const std::uint64_t now = IspTimeCodeGet();
    if (IsPauseTooShort(now)) {
      CLogger::Print("%s stream pause too short @ %llu - %llu, min %d uS\n", Name(), IcMicroseconds(now),
                     IcMicroseconds(pause_.start), pause_.minimum * kMinimumUnitUs);
      StreamPauseWaitOut(now);
    }
    if (!FollowerStart(*devices_.sensor, FrameRecord().ae)) {
      if (sideData_.HasImage())
        StartDeviceStreaming(0, 0, 0);
      else
        devices_.sensor->Standby(false);
    }
    UpdateCoolDownState();
    if (debug_.Traces(IcDebugState::kPause) || pause_.minimum == kMinimumWaitedOut)
      CLogger::Print("%s AE stream restarted %d @ %llu\n", Name(), pause_.state, IcNowUs());
    pause_.start = 0;
    pause_.minimum = 0;
    pause_.awaitsFrame = true;
  }
  pause_.state = IcPauseState::kRunning;
}

// A stop needs frames to end, so it wakes a paused sensor first.
void CImageCaptureTq6::StreamPauseEndForStop() {
  if (pause_.state == IcPauseState::kPaused) {
    const std::uint64_t now = IspTimeCodeGet();
    CLogger::Print("sensor in pause state, restarting %llu\n", IcMicroseconds(now));
    if (IsPauseTooShort(now)) {
      CLogger::Print("%s %s: stream pause too short @ %llu - %llu, min %d uS\n", Name(), "FSMStopping",
                     IcMicroseconds(now), IcMicroseconds(pause_.start), pause_.minimum * kMinimumUnitUs);
      StreamPauseWaitOut(now);
    }
    if (!FollowerStart(*devices_.sensor, FrameRecord().ae)) devices_.sensor->StreamingStart();
    UpdateCoolDownState();
  }
  pause_.state = IcPauseState::kRunning;
}

bool CImageCaptureTq6::IsPauseTooShort(std::uint64_t now) const {
  return now - pause_.start < pause_.minimum * kMinimumUnitUs * kIcTicksPerUs;
}

void CImageCaptureTq6::StreamPauseWaitOut(std::uint64_t now) {
  ISP_delay(0, RemainingMs(pause_, now));
  pause_.minimum = kMinimumWaitedOut;
}

void CImageCaptureTq6::UpdateCoolDownState() {
  constexpr std::uint64_t kBinEnds[] = {100'000 * kIcTicksPerUs, 250'000 * kIcTicksPerUs, 400'000 * kIcTicksPerUs};
  if (pause_.start == 0) return;
  ++pause_.histogram[std::ranges::lower_bound(kBinEnds, IspTimeCodeGet() - pause_.start) - kBinEnds];
}
