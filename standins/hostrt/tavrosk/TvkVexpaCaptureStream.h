#pragma once

#include <functional>
#include <memory>

#include "standins/hostrt/Clock.h"
#include "standins/hostrt/tavrosk/TvkPropertyStore.h"

// The frames of one camera.
class TvkVexpaCaptureStream final : public TvkPropertyStore,
                                    public std::enable_shared_from_this<TvkVexpaCaptureStream> {
 public:
  explicit TvkVexpaCaptureStream(const std::string& port);

  bool start(hostrt::Error* error);
  bool stop(hostrt::Error* error);

  bool isRunning() const { return stop_ != nullptr; }
  std::int64_t frameCount() const;  // since the start

  // How the world describes the camera: a frame's metadata, by its number from 1, and what the device reports of the
  // stream after that many frames.
  std::function<hostrt::Value(std::int64_t frame)> metadata;
  std::function<hostrt::Value(std::int64_t frameCount)> status;

 private:
  hostrt::Time period() const;
  hostrt::Value handler(const char* key) const;
  void sendEvent(std::int32_t event) const;
  void sendFrame(std::int64_t frame) const;

  hostrt::Time started_{0};
  std::shared_ptr<hostrt::Semaphore> stop_;  // ends the thread; null while there is none
};
