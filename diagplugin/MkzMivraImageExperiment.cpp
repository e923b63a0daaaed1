#include "diagplugin/MkzMivraImageExperiment.h"

#include "diagplugin/Utilities.h"
#include "standins/hostrt/Pexoran.h"

using hostrt::Error;
using hostrt::RunLoop;
using hostrt::Value;

namespace {

Error imageError(std::int64_t code, const char* format, std::initializer_list<Value> values = {}) {
  return MkzErrorWithFormat(MkzMivraImageExperimentErrorDomain, code, format, values);
}

// The module sleeps while the display is off.
bool displayIsPowered(Error* error) {
  std::uint32_t display = 0;
  if (!PexoranGetMainDisplay(&display)) {
    return failWith(error, imageError(2, "Could not get the main display to determine device power state."));
  }
  const std::uint32_t service = PexoranGetServiceObject(display);
  if (service == 0) {
    return failWith(error, imageError(2, "Could not get the frame buffer to determine device power state."));
  }
  const Value panel = registryProperty(service, "PXRN Debug Info").get("PXRN power info").get("PXRN power info panel");
  if (panel.isNone()) return failWith(error, imageError(2, "Could not find the display power state."));
  return panel.asDouble() != 0 || failWith(error, imageError(2, "The display is not powered."));
}

}  // namespace

MkzDescription MkzMivraImageExperiment::experimentDescription() const {
  return {"Stream Mivra in active mode and capture frames.",
          {{"images", "The number of frames to capture.", true}, {"timeout", "The timeout in seconds.", true}}};
}

bool MkzMivraImageExperiment::setupWithParameters(const Value& parameters, const Value&, Error* error) {
  if (!displayIsPowered(error)) return false;
  runLoop_ = RunLoop::current();
  if (!runLoop_) {
    return failWith(error, imageError(1, "Mivra is a HID device that requires a current run loop."));
  }
  imagesToCapture_ = parameters.get("images").asUInt();
  timeoutInSeconds_ = parameters.get("timeout").asUInt();
  return true;
}

std::optional<MkzExperimentResult> MkzMivraImageExperiment::run(Error* error) {
  stream_ = std::make_shared<MkzMivraImageStream>();
  stream_->setDelegate(weak_from_this());
  if (!stream_->openWithRunLoop(runLoop_, error)) return {};

  if (collect() == RunLoop::Outcome::timedOut) {
    failWith(error, imageError(6, "Timed out after %lu seconds.", {timeoutInSeconds_}));
    return {};
  }
  if (asyncError_) {
    failWith(error, *asyncError_);
    return {};
  }
  return buildResult();
}

RunLoop::Outcome MkzMivraImageExperiment::collect() {
  const int observer = runLoop_->addExitObserver([weak = weak_from_this()] {
    const auto experiment = weak.lock();
    if (!experiment) return;
    experiment->stream_->setDelegate({});
    experiment->stream_->close();
  });
  const RunLoop::Outcome outcome = runLoop_->run(static_cast<double>(timeoutInSeconds_));
  runLoop_->removeExitObserver(observer);
  return outcome;
}

void MkzMivraImageExperiment::handleImage(const MkzMivraQuorselImage& image) {
  images_.push_back(image);
  if (images_.size() >= imagesToCapture_) runLoop_->stop();
}

void MkzMivraImageExperiment::streamDidError(const Error& error) {
  asyncError_ = error;
  runLoop_->stop();
}

MkzExperimentResult MkzMivraImageExperiment::buildResult() const {
  Value::Array images;
  for (const MkzMivraQuorselImage& image : images_) {
    images.push_back(Value::dict({{"frameID", image.frameID},
                                  {"dScanI", image.dScanI},
                                  {"dScanQ", image.dScanQ},
                                  {"tmonDataInC", image.tmonDataInC},
                                  {"timestampInMilliseconds", image.timestampInMilliseconds}}));
  }
  return {{}, {{"images", Value::array(std::move(images))}}};
}
