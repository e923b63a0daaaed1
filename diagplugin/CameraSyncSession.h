#pragma once

#include <memory>
#include <vector>

#include "diagplugin/MkzCameraSyncExperiment.h"
#include "standins/hostrt/tavrosk/TvkVexpaCaptureDevice.h"

// The cameras during one run of the experiment, which calls these operations in their order. `start` and `collect` hand
// the cameras back when they fail; a failed `synchronize` leaves that to the end of the device.
class CameraSyncSession {
 public:
  explicit CameraSyncSession(const MkzCameraSyncExperiment& experiment) : experiment_(experiment) {}

  bool open(hostrt::Error* error);
  bool synchronize(hostrt::Error* error);
  bool start(hostrt::Error* error);
  bool collect(hostrt::Error* error);
  void finish();
  MkzExperimentResult result() const;

 private:
  struct Statistics {
    hostrt::Value offset;
    hostrt::Value frames;
    hostrt::Value errorCounters;
  };

  hostrt::Value port(std::size_t index) const { return experiment_.ports.at(index); }

  bool findGroup();
  TvkVexpaCaptureStreams streamsOf(const TvkVexpaCaptureSynchronizedStreamsGroup& group) const;
  bool activateGroup();
  hostrt::Value enableOutputs();
  bool configureSlaves(const hostrt::Value& configurations);

  bool configureStream(std::size_t index, hostrt::Error* error);
  bool startStream(std::size_t index, hostrt::Error* error);
  std::optional<Statistics> readStatistics(std::size_t index, const hostrt::Value& session, hostrt::Error* error) const;
  bool requireFrames(std::size_t index, Statistics& statistics, hostrt::Error* error) const;
  void log(std::size_t index, const Statistics& statistics) const;
  void abandon();  // stops and hands back whatever was started

  const MkzCameraSyncExperiment& experiment_;
  std::shared_ptr<TvkVexpaCaptureDevice> device_;
  std::shared_ptr<TvkVexpaCaptureSynchronizedStreamsGroup> group_;
  TvkVexpaCaptureStreams streams_;      // in the order of the ports
  std::vector<Statistics> statistics_;  // likewise
};
