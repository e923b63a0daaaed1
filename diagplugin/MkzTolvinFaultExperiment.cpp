#include "diagplugin/MkzTolvinFaultExperiment.h"

#include "diagplugin/Utilities.h"
#include "standins/hostrt/tavrosk/TvkISPCapturePlugIn.h"
#include "standins/hostrt/tavrosk/VexpaKeys.h"

using hostrt::Error;
using hostrt::MediaTime;
using hostrt::Value;
using hostrt::WorkQueue;

namespace {

constexpr int kFrameRate = 30;

Value forPrimaryScaler(const Value& value) {
  return Value::dict({{kVexpaCaptureStreamVideoOutputID_PrimaryScaler, value}});
}

bool isIspEvent(const TvkQuarnChannelDescription& channel) { return channel.subgroupName == "Tq10ISP Events"; }

}  // namespace

MkzTolvinFaultExperiment::MkzTolvinFaultExperiment()
    : MkzTolvinFaultExperiment(kVexpaCapturePortType_FrontFacingInfraredCamera) {}

MkzTolvinFaultExperiment::MkzTolvinFaultExperiment(Value capturePort)
    : port(std::move(capturePort)),
      receivingQueue_("MkzTolvinFaultExperiment.primaryScalar", WorkQueue::Priority::userInteractive),
      processingQueue_("MkzTolvinFaultExperiment", WorkQueue::Priority::background) {}

MkzDescription MkzTolvinFaultExperiment::experimentDescription() const {
  return {"Stream the tolvin camera in dense interleave for the requested duration.",
          {{"frameCount", "The number of frames to capture.", true},
           {"timeout", "The max time to wait for frameCount, in seconds.", true}}};
}

bool MkzTolvinFaultExperiment::setupWithParameters(const Value& parameters, const Value&, Error* error) {
  const std::int64_t frameCount = parameters.get("frameCount").asInt();
  if (frameCount < 0) return failWith(error, MkzErrorWithFormat(MkzErrorDomain, 5, "frameCount cannot be negative!"));
  const double timeout = parameters.get("timeout").asDouble();
  if (timeout < 0) return failWith(error, MkzErrorWithFormat(MkzErrorDomain, 5, "timeout cannot be negative!"));
  stopCount_ = static_cast<std::uint64_t>(frameCount);
  timeout_ = timeout;
  return true;
}

std::optional<MkzExperimentResult> MkzTolvinFaultExperiment::run(Error* error) {
  if (!findStream(error) || !configureStream(error)) return {};

  Error cause;
  const auto channels = TvkQuarnReport::reportWithOnlySimpleChannels(&cause);
  const auto counters = channels ? std::optional(channels->reportByFilteringChannels(isIspEvent)) : std::nullopt;
  const auto baseline = counters ? counters->snapshot(&cause) : std::nullopt;
  if (!baseline) {
    failWith(error, MkzErrorWithFormat(MkzQuarnReportErrorDomain, 100, "Cannot get QuarnReport before streaming."),
             cause);
    return {};
  }
  if (!stream->start(&cause)) {
    failWith(error, captureError(204, "Failed to start streaming Corvel."), cause);
    return {};
  }
  capture();
  if (error_) {
    failWith(error, *error_);
    return {};
  }
  const auto after = counters->snapshot(&cause);
  const auto delta = after ? after->snapshotWithBaseline(*baseline, &cause) : std::nullopt;
  if (!delta) {
    failWith(error, MkzErrorWithFormat(MkzQuarnReportErrorDomain, 100, "Cannot get QuarnReport delta after streaming."),
             cause);
    return {};
  }
  return buildResult(*delta);
}

bool MkzTolvinFaultExperiment::teardown(Error* error) {
  Error cause;
  if (!device || device->invalidate(&cause)) return true;
  return failWith(error, captureError(200, "Failed to invalidate the capture device."), cause);
}

bool MkzTolvinFaultExperiment::findStream(Error* error) {
  Error cause;
  device = TvkISPCapturePlugIn::defaultPlugIn()->device(&cause);
  if (!device) return failWith(error, captureError(200, "Failed to get the capture plugin!"), cause);
  const auto streams = device->streams(&cause);
  if (!streams) return failWith(error, captureError(202, "Failed to get streams!"), cause);

  for (const auto& candidate : *streams) {
    const Value type = candidate->property(kVexpaCaptureStreamProperty_PortType, &cause);
    if (type.isNone()) failWith(error, captureError(202, "Failed to get stream port type!"), cause);
    if (type == port) {
      stream = candidate;
      return true;
    }
  }
  return failWith(error, captureError(202, "Failed to find stream!"), cause);
}

bool MkzTolvinFaultExperiment::configureStream(Error* error) {
  Error cause;
  if (!device->requestControlOfStreams({stream}, &cause)) {
    return failWith(error, captureError(203, "Failed to request the Corvel stream!"), cause);
  }
  const Value structuredLight = Value::dict({
      {kVexpaCaptureStreamInfraredLightSourceConfigurationKey_Mode, 2},
      {kVexpaCaptureStreamInfraredLightSourceConfigurationKey_StructuredLightCurrent, 0},
      {kVexpaCaptureStreamInfraredLightSourceConfigurationKey_StructuredLightPattern, 1},
  });
  const Value rawAttached = Value::dict({{kVexpaCaptureStreamVideoOutputConfigurationKey_AttachRaw, true}});
  const struct {
    const char* key;
    Value value;
    Error failure;
  } settings[] = {
      {kVexpaCaptureStreamProperty_InfraredLightSourceConfiguration, structuredLight,
       captureError(212, "Failed to configure structured light!")},
      {kVexpaCaptureStreamProperty_MultipleOutputSupportEnabled, true,
       captureError(208, "Failed to enable multiple outputs.")},
      {kVexpaCaptureStreamProperty_FormatIndex, formatIndex,
       captureError(209, "Failed to set format index %@.", {formatIndex})},
      {kVexpaCaptureStreamProperty_MinimumFrameRate, kFrameRate, captureError(207, "Failed to set min frame rate.")},
      {kVexpaCaptureStreamProperty_MaximumFrameRate, kFrameRate, captureError(207, "Failed to set max frame rate.")},
      {kVexpaCaptureStreamProperty_VideoOutputConfigurations, forPrimaryScaler(rawAttached),
       captureError(208, "Failed to configure primary scalar.")},
      {kVexpaCaptureStreamProperty_VideoOutputsEnabled, forPrimaryScaler(true),
       captureError(208, "Failed to enable primary scalar.")},
      {kVexpaCaptureStreamProperty_AEEnabled, false, captureError(211, "Failed to diable AE.")},
      {kVexpaCaptureStreamProperty_VideoOutputHandlers, forPrimaryScaler(handlers()),
       captureError(208, "Failed to set callback handlers.")},
  };
  for (const auto& setting : settings) {
    if (!stream->setProperty(setting.key, setting.value, &cause)) return failWith(error, setting.failure, cause);
  }
  return true;
}

Value MkzTolvinFaultExperiment::handlers() {
  const TvkPixelBufferHandler onPixelBuffer = [weak = weak_from_this()](const auto& buffer, const MediaTime& time) {
    if (const auto experiment = weak.lock()) experiment->handlePixelBuffer(buffer, time);
  };
  const TvkEventHandler onEvent = [weak = weak_from_this()](std::int32_t event, const MediaTime& time, std::int64_t) {
    if (const auto experiment = weak.lock()) experiment->handleEvent(event, time);
  };
  return Value::dict({
      {kVexpaCaptureStreamVideoOutputHandlerKey_PixelBufferHandler,
       Value::object(std::make_shared<TvkPixelBufferHandler>(onPixelBuffer))},
      {kVexpaCaptureStreamVideoOutputHandlerKey_EventHandler,
       Value::object(std::make_shared<TvkEventHandler>(onEvent))},
  });
}

void MkzTolvinFaultExperiment::capture() {
  processingQueue_.post(
      [experiment = shared_from_this()] {
        MkzDiagnosticsLog().error("Timeout has been reached.");
        experiment->stop({});
      },
      timeout_);
  done_.wait();
}

void MkzTolvinFaultExperiment::handlePixelBuffer(const std::shared_ptr<const TvkPixelBuffer>& buffer,
                                                 const MediaTime& time) {
  receivingQueue_.post([experiment = shared_from_this(), buffer, time] { experiment->countFrame(*buffer, time); });
}

void MkzTolvinFaultExperiment::handleEvent(std::int32_t event, const MediaTime& time) {
  receivingQueue_.post([event, time] {
    MkzDiagnosticsLog().debug("Processing event %d at %lf.", {event, time.seconds()});
  });
}

void MkzTolvinFaultExperiment::countFrame(const TvkPixelBuffer& buffer, const MediaTime& time) {
  if (stop_) {
    MkzDiagnosticsLog().standard("Received frame that won't be counted at time: %@", {time.seconds()});
    return;
  }
  const std::uint64_t number = ++frameCount_;
  MkzDiagnosticsLog().debug("Received frame %@.", {number});

  const Value metadata = buffer.attachments.get(kVexpaCaptureSampleBufferAttachmentKey_MetadataDictionary);
  if (metadata.isNone()) return stop(captureError(206, "Frame metadata is missing!"));
  if (metadata.kind() != hostrt::Kind::dict) return stop(captureError(206, "Frame metadata is not a dictionary!"));
  const auto frame = MkzTolvinFrameDescription::descriptionWithMonotonicCount(number, time, metadata);
  if (!frame) return stop(captureError(206, "Could not create a frame description of frame %lu!", {number}));
  processingQueue_.post([experiment = shared_from_this(), frame = *frame] { experiment->validateFrame(frame); });
}

void MkzTolvinFaultExperiment::validateFrame(const MkzTolvinFrameDescription& frame) {
  const std::uint64_t number = frame.monotonicCount;
  MkzDiagnosticsLog().debug("Processing frame %lu.", {number});
  if (frame.isIlluminated()) {
    if (number < stopCount_) return;
    MkzDiagnosticsLog().debug("Frame %@ is the last frame.", {number});
    return stop({});
  }
  MkzDiagnosticsLog().debug("%@\n%@", {MkzTolvinFrameDescription::csvHeader(), frame.csvRepresentation()});
  MkzDiagnosticsLog().error("Frame %@ failed projection validation.", {number});
  stop(frame.safetyDisabledProjection()
           ? captureError(213, "Frame %@ is not illuminated for safety reason!", {number})
           : captureError(206, "Frame %@ is not illuminated for unknown reason!", {number}));
}

void MkzTolvinFaultExperiment::stop(const std::optional<Error>& error) {
  const std::lock_guard lock(stopMutex_);
  if (stop_) return;
  stop_ = true;
  const Value counters = stream->property(kVexpaCaptureStreamProperty_ErrorCounters, nullptr);
  const bool stopped = stream->stop(nullptr);
  if (error) {
    MkzDiagnosticsLog().debug(
        "We are stopping because there was an error. If stopping the stream fails, it will be ignored.");
    error_ = error;
  } else if (!stopped) {
    MkzDiagnosticsLog().debug("There was an error stopping the stream.");
    error_ = captureError(205, "Failed to stop stream!");
  } else if (counters.isNone()) {
    error_ = captureError(210, "Failed to get error counters from Corvel.");
  } else {
    errorCounters_ = counters;
  }
  done_.signal();
}

MkzExperimentResult MkzTolvinFaultExperiment::buildResult(const TvkQuarnReportSnapshot& counters) const {
  constexpr std::pair<const char*, const char*> kErrorCounters[] = {
      {"I2C", kVexpaCaptureStreamPropertyValue_I2CErrorCount},
      {"MIPI", kVexpaCaptureStreamPropertyValue_MIPIErrorCount},
      {"LPDP", "LPDPErrorCount"},
      {"UART", "UARTErrorCount"},
      {"SIF", "SIFErrorCount"},
      {"Projector", "ProjectorErrorCount"},
  };
  MkzExperimentResult result;
  result.measurements["FrameCount"] = {static_cast<double>(frameCount_), MkzDimensionlessUnit::frames};
  for (const auto& [name, key] : kErrorCounters) {
    result.measurements[name] = {errorCounters_.get(key).asDouble(), MkzDimensionlessUnit::errors};
  }
  for (const TvkQuarnSample& sample : counters.samples) {
    if (sample.count.isNone()) continue;  // unknown is not 0, which would pass the analysis
    result.measurements[sample.channelDescription.name] = {sample.count.asDouble(), MkzDimensionlessUnit::events};
  }
  return result;
}
