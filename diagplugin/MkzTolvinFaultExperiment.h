#pragma once

#include <atomic>
#include <memory>
#include <mutex>

#include "diagplugin/MkzTolvinFrameDescription.h"
#include "standins/hostrt/Clock.h"
#include "standins/hostrt/WorkQueue.h"
#include "standins/hostrt/mokrusel/MkzExperiment.h"
#include "standins/hostrt/tavrosk/TvkPixelBuffer.h"
#include "standins/hostrt/tavrosk/TvkQuarnReport.h"
#include "standins/hostrt/tavrosk/TvkVexpaCaptureDevice.h"

// Streams the face module's infrared camera until enough frames have come or the time is over, and reports the frames,
// the stream's errors and how much the image processor's event counters rose meanwhile. A frame that the projector did
// not light ends the run with an error.
//
// Owned by a shared_ptr: the camera holds it weakly. The camera's thread only passes frames on; the receiving queue
// counts them, and the processing queue checks them and ends the capture. Runs once.
class MkzTolvinFaultExperiment final : public MkzExperiment,
                                       public std::enable_shared_from_this<MkzTolvinFaultExperiment> {
 public:
  MkzTolvinFaultExperiment();
  explicit MkzTolvinFaultExperiment(hostrt::Value capturePort);

  MkzDescription experimentDescription() const override;
  bool setupWithParameters(const hostrt::Value& parameters, const hostrt::Value& host, hostrt::Error* error) override;
  std::optional<MkzExperimentResult> run(hostrt::Error* error) override;
  bool teardown(hostrt::Error* error) override;

  const hostrt::Value port;
  std::uint64_t formatIndex = 0;
  std::shared_ptr<TvkVexpaCaptureDevice> device;
  std::shared_ptr<TvkVexpaCaptureStream> stream;

 private:
  bool findStream(hostrt::Error* error);
  bool configureStream(hostrt::Error* error);
  hostrt::Value handlers();
  void capture();

  void handlePixelBuffer(const std::shared_ptr<const TvkPixelBuffer>& buffer, const hostrt::MediaTime& time);
  void handleEvent(std::int32_t event, const hostrt::MediaTime& time);
  void countFrame(const TvkPixelBuffer& buffer, const hostrt::MediaTime& time);
  void validateFrame(const MkzTolvinFrameDescription& frame);

  // The first call ends the capture; later ones do nothing.
  void stop(const std::optional<hostrt::Error>& error);

  MkzExperimentResult buildResult(const TvkQuarnReportSnapshot& counters) const;

  std::uint64_t stopCount_ = 0;  // frames to capture
  double timeout_ = 0;           // seconds

  std::atomic<std::uint64_t> frameCount_ = 0;
  std::atomic<bool> stop_ = false;
  std::mutex stopMutex_;
  std::optional<hostrt::Error> error_;  // that and the counters are written before the semaphore is signalled
  hostrt::Value errorCounters_;
  hostrt::Semaphore done_;
  hostrt::WorkQueue receivingQueue_;
  hostrt::WorkQueue processingQueue_;
};
