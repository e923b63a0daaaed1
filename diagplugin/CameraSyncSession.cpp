#include "diagplugin/CameraSyncSession.h"

#include <algorithm>

#include "diagplugin/Utilities.h"
#include "standins/hostrt/tavrosk/TvkISPCapturePlugIn.h"
#include "standins/hostrt/tavrosk/VexpaKeys.h"

using hostrt::Error;
using hostrt::Value;

namespace {

Value objects(const TvkVexpaCaptureStreams& streams) {
  Value::Array items;
  for (const auto& stream : streams) items.push_back(Value::object(stream));
  return Value::array(std::move(items));
}

const Value& slaveConfiguration() {
  static const Value configuration = Value::dict({
      {kVexpaCaptureStreamSynchronizedStreamsSlaveConfigurationKey_StreamingOutputsEnabled, true},
      {kVexpaCaptureStreamSynchronizedStreamsSlaveConfigurationKey_FrameSkippingEnabled, false},
      {kVexpaCaptureStreamSynchronizedStreamsSlaveConfigurationKey_QuorlithEnabled, false},
      {kVexpaCaptureStreamSynchronizedStreamsSlaveConfigurationKey_MasterToSlaveFrameRateRatio, 1},
  });
  return configuration;
}

}  // namespace

bool CameraSyncSession::open(Error* error) {
  const auto plugIn = TvkISPCapturePlugIn::create();
  if (!plugIn) {
    MkzDiagnosticsLog().error("Failed to load capture plugin!");
    return failWith(error, captureError(200, "Failed to create capture device!"));
  }
  Error cause;
  device_ = plugIn->device(&cause);
  if (device_) return true;
  MkzDiagnosticsLog().error("Failed to create capture device! %@", {descriptionOf(cause)});
  return failWith(error, captureError(200, "Failed to create capture device!"), cause);
}

bool CameraSyncSession::synchronize(Error* error) {
  if (findGroup() && activateGroup() && configureSlaves(enableOutputs())) return true;
  return failWith(error, captureError(214, "Failed to synchronize cameras!"));
}

bool CameraSyncSession::findGroup() {
  Error cause;
  const auto groups = device_->synchronizedStreamsGroups(&cause);
  if (!groups) {
    MkzDiagnosticsLog().error("Failed to copy groups from device! %@", {descriptionOf(cause)});
    return false;
  }
  for (const auto& group : *groups) {
    group_ = group;
    streams_ = streamsOf(*group);
    if (streams_.size() == experiment_.ports.size()) return true;
  }
  MkzDiagnosticsLog().error("Failed to find appropriate group for ports %@!", {experiment_.ports});
  return false;
}

TvkVexpaCaptureStreams CameraSyncSession::streamsOf(const TvkVexpaCaptureSynchronizedStreamsGroup& group) const {
  const TvkVexpaCaptureStreams streams = group.streams();
  TvkVexpaCaptureStreams chosen;
  if (streams.size() < experiment_.ports.size()) return chosen;
  for (const Value& port : experiment_.ports.items()) {
    const auto stream = std::find_if(streams.begin(), streams.end(), [&](const auto& candidate) {
      return candidate->property(kVexpaCaptureStreamProperty_PortType, nullptr) == port;
    });
    if (stream != streams.end()) chosen.push_back(*stream);
  }
  return chosen;
}

bool CameraSyncSession::activateGroup() {
  Error cause;
  if (!device_->requestControlOfStreams(streams_, &cause)) {
    MkzDiagnosticsLog().error("Failed to request control streams %@! %@", {experiment_.ports, descriptionOf(cause)});
    return false;
  }
  if (!group_->setProperty(kVexpaCaptureSynchronizedStreamsGroupProperty_ActiveStreams, objects(streams_), &cause)) {
    MkzDiagnosticsLog().error("Failed to set the active streams %@!", {descriptionOf(cause)});
    return false;
  }
  const Value master = group_->property(kVexpaCaptureSynchronizedStreamsGroupProperty_SynchronizationMaster, nullptr);
  if (!(master == Value::object(streams_[0]))) {
    MkzDiagnosticsLog().error("The sync master port must be provided first!");
    return false;
  }
  const Value active = Value::dict({{kVexpaCaptureDeviceMultiCamConfigurationKey_ActiveSynchronizedStreamsGroups,
                                     Value::array({Value::object(group_)})}});
  if (device_->setProperty(kVexpaCaptureDeviceProperty_MultiCamConfiguration, active, &cause)) return true;
  MkzDiagnosticsLog().error("Failed to set the multicam config! %@", {descriptionOf(cause)});
  return false;
}

// Answers the configurations of the slaves by their ports. A stream that refuses still takes part, without one.
Value CameraSyncSession::enableOutputs() {
  Value::Dict configurations;
  for (std::size_t i = 0; i < streams_.size(); ++i) {
    Error cause;
    if (!streams_[i]->setProperty(kVexpaCaptureStreamProperty_MultipleOutputSupportEnabled, true, &cause)) {
      MkzDiagnosticsLog().error("Failed to configure %@ for multiple output support! %@",
                                {port(i), descriptionOf(cause)});
    } else if (i > 0) {
      configurations.emplace_back(port(i).text(), slaveConfiguration());
    }
  }
  return Value::dict(std::move(configurations));
}

bool CameraSyncSession::configureSlaves(const Value& configurations) {
  constexpr const char* kByPortType =
      kVexpaCaptureSynchronizedStreamsGroupMasterConfigurationKey_SlaveConfigurationByPortType;
  constexpr const char* kOnStream = kVexpaCaptureStreamProperty_SynchronizedStreamsSlaveConfiguration;

  const Value supported =
      group_->property(kVexpaCaptureSynchronizedStreamsGroupProperty_MasterConfigurationSupportedKeys, nullptr);
  Error cause;
  bool configured = true;
  if (std::count(supported.items().begin(), supported.items().end(), Value(kByPortType))) {
    MkzDiagnosticsLog().standard("Device supports %@", {kByPortType});
    configured = group_->setProperty(kVexpaCaptureSynchronizedStreamsGroupProperty_MasterConfiguration,
                                     Value::dict({{kByPortType, configurations}}), &cause);
  } else {
    MkzDiagnosticsLog().standard("Device does not support %@, using %@ instead.", {kByPortType, kOnStream});
    for (std::size_t i = 0; i < streams_.size() && configured; ++i) {
      const Value configuration = configurations.get(port(i).text());
      if (!configuration.isNone()) configured = streams_[i]->setProperty(kOnStream, configuration, &cause);
    }
  }
  if (!configured) MkzDiagnosticsLog().error("Failed to set the slave config! %@", {descriptionOf(cause)});
  return configured;
}

bool CameraSyncSession::start(Error* error) {
  for (std::size_t i = 0; i < streams_.size(); ++i) {
    if (configureStream(i, error)) continue;
    device_->relinquishControlOfStreams(streams_, nullptr);
    return false;
  }
  for (std::size_t i = 0; i < streams_.size(); ++i) {
    if (startStream(i, error)) continue;
    abandon();
    return false;
  }
  return true;
}

bool CameraSyncSession::configureStream(std::size_t index, Error* error) {
  const Value formatIndex = experiment_.formatIndexes.at(index);
  const struct {
    const char* key;
    Value value;
    const char* logLine;
    Error failure;
  } settings[] = {
      {kVexpaCaptureStreamProperty_FormatIndex, formatIndex, "Failed to set the format index to %@ on %@! %@",
       captureError(209, "Failed to set format index to %@", {formatIndex})},
      {kVexpaCaptureStreamProperty_MinimumFrameRate, experiment_.frameRate,
       "Failed to set the min frame rate to %@ on %@! %@", captureError(207, "Failed to set min frame rate.")},
      {kVexpaCaptureStreamProperty_MaximumFrameRate, experiment_.frameRate,
       "Failed to set the max frame rate to %@ on %@! %@", captureError(207, "Failed to set max frame rate.")},
  };
  for (const auto& setting : settings) {
    Error cause;
    if (streams_[index]->setProperty(setting.key, setting.value, &cause)) continue;
    MkzDiagnosticsLog().error(setting.logLine, {setting.value, port(index), descriptionOf(cause)});
    return failWith(error, setting.failure, cause);
  }
  return true;
}

bool CameraSyncSession::startStream(std::size_t index, Error* error) {
  constexpr const char* kText = "Failed to start steam at %@ port! %@";
  Error cause;
  if (streams_[index]->start(&cause)) return true;
  MkzDiagnosticsLog().error(kText, {port(index), descriptionOf(cause)});
  return failWith(error, captureError(204, kText, {port(index), descriptionOf(cause)}), cause);
}

bool CameraSyncSession::collect(Error* error) {
  Error cause;
  const Value session = device_->property("MulticamSessionStatus", &cause);
  if (session.isNone()) {
    abandon();
    MkzDiagnosticsLog().error("Failed to copy session status! %@", {descriptionOf(cause)});
    return failWith(error, captureError(215, "Failed to copy sesison status!"), cause);
  }
  bool complete = true;
  for (std::size_t i = 0; i < streams_.size(); ++i) {
    auto statistics = readStatistics(i, session, error);
    if (!statistics) {
      complete = false;
      break;
    }
    if (!requireFrames(i, *statistics, error)) complete = false;  // the others are still examined
    log(i, *statistics);
    statistics_.push_back(std::move(*statistics));
  }
  if (!complete) abandon();
  return complete;
}

std::optional<CameraSyncSession::Statistics> CameraSyncSession::readStatistics(std::size_t index, const Value& session,
                                                                               Error* error) const {
  const Value status = session.get(port(index).text());
  const Value offset = status.get("Offset"), frames = status.get("FrameCount");
  if (offset.isNone() || frames.isNone()) {
    MkzDiagnosticsLog().error("No status available for port %@", {port(index)});
    failWith(error, captureError(215, "Status for port %@ not available!", {port(index)}));
    return {};
  }
  Error cause;
  const Value counters = streams_[index]->property(kVexpaCaptureStreamProperty_ErrorCounters, &cause);
  if (counters.isNone()) {
    MkzDiagnosticsLog().error("Failed to get error counters of steam at %@ port! %@",
                              {port(index), descriptionOf(cause)});
    failWith(error, captureError(210, "No error counters for port %@!", {port(index)}), cause);
    return {};
  }
  return Statistics{offset, frames, counters};
}

bool CameraSyncSession::requireFrames(std::size_t index, Statistics& statistics, Error* error) const {
  if (statistics.frames.asInt() >= 0) return true;
  statistics.frames = 0;
  MkzDiagnosticsLog().error("%@ did not record any frames!", {port(index)});
  return failWith(error, captureError(215, "%@ did not record any frames!", {port(index)}));
}

void CameraSyncSession::log(std::size_t index, const Statistics& statistics) const {
  MkzDiagnosticsLog().standard("%@%@\n  Offset: %@\n  Frames: %@\n  Total: %@\n  ErrorCounters: %@\n",
                               {port(index), index == 0 ? " <-- sync master" : "", statistics.offset, statistics.frames,
                                statistics.offset.asUInt() + statistics.frames.asUInt(), statistics.errorCounters});
}

void CameraSyncSession::finish() {
  Error cause;
  for (auto stream = streams_.rbegin(); stream != streams_.rend(); ++stream) {
    if (!(*stream)->stop(&cause)) MkzDiagnosticsLog().error("Failed to stop steam! %@", {descriptionOf(cause)});
  }
  if (!device_->relinquishControlOfStreams(streams_, &cause)) {
    MkzDiagnosticsLog().error("Failed to relinquish steam! %@", {descriptionOf(cause)});
  }
}

void CameraSyncSession::abandon() {
  for (auto stream = streams_.rbegin(); stream != streams_.rend(); ++stream) (*stream)->stop(nullptr);
  device_->relinquishControlOfStreams(streams_, nullptr);
}

MkzExperimentResult CameraSyncSession::result() const {
  MkzExperimentResult result;
  Value::Dict errorCounters;
  for (std::size_t i = 0; i < statistics_.size(); ++i) {
    const std::string camera = MkzCameraNameForPortType(port(i)).text();
    result.measurements[camera + ".FrameOffset"] = {statistics_[i].offset.asDouble(), MkzDimensionlessUnit::frames};
    result.measurements[camera + ".Frames"] = {statistics_[i].frames.asDouble(), MkzDimensionlessUnit::frames};
    errorCounters.emplace_back(camera, statistics_[i].errorCounters);
  }
  result.auxiliaryData = {{kVexpaCaptureStreamProperty_ErrorCounters, Value::dict(std::move(errorCounters))}};
  return result;
}
