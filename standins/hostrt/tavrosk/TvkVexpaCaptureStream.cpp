/*
 * Plays one camera as a thread that calls the handlers found in the stream's own properties.
 * start() fixes the frame period and launches the thread, which sends a started event and then a
 * frame per period until stop() signals the semaphore they share. Handlers are looked up at each
 * call, so one that is replaced takes effect with the next frame.
 */
#include "standins/hostrt/tavrosk/TvkVexpaCaptureStream.h"

#include "standins/hostrt/World.h"
#include "standins/hostrt/tavrosk/TvkPixelBuffer.h"
#include "standins/hostrt/tavrosk/VexpaKeys.h"

using hostrt::Error;
using hostrt::MediaTime;
using hostrt::Time;
using hostrt::Value;
using hostrt::World;

namespace {

constexpr std::int64_t kNanosecondsPerSecond = 1'000'000'000;
constexpr double kUsualFrameRate = 30;
constexpr std::int32_t kStartedEvent = 1;

MediaTime mediaNow() { return {hostrt::now().count(), kNanosecondsPerSecond, 0, 0}; }

}  // namespace

TvkVexpaCaptureStream::TvkVexpaCaptureStream(const std::string& port) : TvkPropertyStore(port) {
  store(kVexpaCaptureStreamProperty_PortType, port);
}

bool TvkVexpaCaptureStream::start(Error* error) {
  if (!World::current().admit(name() + " start", error)) return false;
  World::current().raiseCounters();
  started_ = hostrt::now();
  // A new semaphore for each start. The thread holds its own reference, so stop() can drop the
  // member at once, and a later start can't revive the old thread.
  stop_ = std::make_shared<hostrt::Semaphore>();
  hostrt::startThread([stream = shared_from_this(), stop = stop_, start = started_, period = period()] {
    stream->sendEvent(kStartedEvent);
    // Deadlines count from the start and not from the previous frame, so a slow handler causes no
    // lasting drift. At 30 frames a second, frame 3 is due 99,999,999 ns after the start.
    for (std::int64_t frame = 1; !stop->wait(start + frame * period); ++frame) stream->sendFrame(frame);
  });
  return true;
}

bool TvkVexpaCaptureStream::stop(Error* error) {
  if (!World::current().admit(name() + " stop", error)) return false;
  // Only signals and doesn't wait for the thread, so a handler may still be running when stop()
  // returns.
  if (stop_) stop_->signal();
  stop_ = nullptr;
  return true;
}

// Whole periods since the start, worked out from the clock and not counted by the thread: 100 ms
// at 30 frames a second give 3.
std::int64_t TvkVexpaCaptureStream::frameCount() const { return (hostrt::now() - started_) / period(); }

Time TvkVexpaCaptureStream::period() const {
  // A rate of zero or less falls back to the usual one, which also avoids a division by zero. A
  // rate of 60 gives 16,666,666 ns.
  const double rate = read(kVexpaCaptureStreamProperty_MaximumFrameRate).asDouble();
  return Time(static_cast<Time::rep>(kNanosecondsPerSecond / (rate > 0 ? rate : kUsualFrameRate)));
}

Value TvkVexpaCaptureStream::handler(const char* key) const {
  return read(kVexpaCaptureStreamProperty_VideoOutputHandlers)
      .get(kVexpaCaptureStreamVideoOutputID_PrimaryScaler)
      .get(key);
}

void TvkVexpaCaptureStream::sendEvent(std::int32_t event) const {
  const auto object = handler(kVexpaCaptureStreamVideoOutputHandlerKey_EventHandler).object();
  // The cast is unchecked, so whoever stores a handler under this key must store a
  // TvkEventHandler.
  if (object) (*std::static_pointer_cast<TvkEventHandler>(object))(event, mediaNow(), 0);
}

void TvkVexpaCaptureStream::sendFrame(std::int64_t frame) const {
  const auto object = handler(kVexpaCaptureStreamVideoOutputHandlerKey_PixelBufferHandler).object();
  if (!object) return;
  const auto buffer = std::make_shared<TvkPixelBuffer>();
  // The metadata function must be assigned before the stream starts, since calling an empty
  // std::function throws. A frame without metadata is still delivered, but with no attachment.
  const Value description = metadata(frame);
  if (!description.isNone()) {
    buffer->attachments = Value::dict({{kVexpaCaptureSampleBufferAttachmentKey_MetadataDictionary, description}});
  }
  (*std::static_pointer_cast<TvkPixelBufferHandler>(object))(buffer, mediaNow());
}
