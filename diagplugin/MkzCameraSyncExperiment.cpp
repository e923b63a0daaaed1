#include "diagplugin/MkzCameraSyncExperiment.h"

#include "diagplugin/CameraSyncSession.h"
#include "diagplugin/Utilities.h"
#include "standins/hostrt/Clock.h"

using hostrt::Error;
using hostrt::Value;

namespace {

constexpr double kShortestDuration = 2;

}  // namespace

MkzCameraSyncExperiment::MkzCameraSyncExperiment(Value ports_, Value formatIndexes_, Value frameRate_)
    : ports(std::move(ports_)), formatIndexes(std::move(formatIndexes_)), frameRate(std::move(frameRate_)) {}

MkzDescription MkzCameraSyncExperiment::experimentDescription() const {
  return {"Synchronize the cameras and collect statistics from the session.",
          {{"duration", "The stream duraiton. Anything less than 2s may not generate any data.", true}}};
}

bool MkzCameraSyncExperiment::setupWithParameters(const Value& parameters, const Value&, Error* error) {
  duration_ = parameters.get("duration").asDouble();
  if (duration_ >= kShortestDuration) return true;
  return failWith(error, MkzErrorWithFormat(MkzErrorDomain, 5, "duration must be at least 2s!"));
}

std::optional<MkzExperimentResult> MkzCameraSyncExperiment::run(Error* error) {
  CameraSyncSession session(*this);
  if (!session.open(error) || !session.synchronize(error) || !session.start(error)) return {};
  hostrt::sleep(duration_);
  if (!session.collect(error)) return {};
  session.finish();
  return session.result();
}
