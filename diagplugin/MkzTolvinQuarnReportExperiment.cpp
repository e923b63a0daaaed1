#include "diagplugin/MkzTolvinQuarnReportExperiment.h"

#include "diagplugin/Utilities.h"
#include "standins/hostrt/tavrosk/TvkQuarnReport.h"

using hostrt::Error;
using hostrt::Value;

namespace {

bool isIspEvent(const TvkQuarnChannelDescription& channel) {
  return channel.groupName.find("Tq10ISP") != std::string::npos &&
         channel.subgroupName.find("Tq10ISP Events") != std::string::npos;
}

Error reportError(const char* format, std::initializer_list<Value> values = {}) {
  return MkzErrorWithFormat(MkzQuarnReportErrorDomain, 100, format, values);
}

}  // namespace

MkzDescription MkzTolvinQuarnReportExperiment::experimentDescription() const {
  return {"Check for any Tolvin Quarn  Reports.", {}};
}

std::optional<MkzExperimentResult> MkzTolvinQuarnReportExperiment::run(Error* error) {
  Error cause;
  const auto report = TvkQuarnReport::reportWithOnlySimpleChannels(&cause);
  if (!report) {
    failWith(error, reportError("Could not get simple channels."), cause);
    return {};
  }
  const auto snapshot = report->reportByFilteringChannels(isIspEvent).snapshot(&cause);
  if (!snapshot) {
    failWith(error, reportError("Could not sample the report."), cause);
    return {};
  }
  MkzExperimentResult result;
  for (const TvkQuarnSample& sample : snapshot->samples) {
    const std::string& name = sample.channelDescription.name;
    if (sample.count.isNone()) {
      failWith(error, reportError("Could not get the count of %@.", {name}));
      return {};
    }
    result.measurements[name] = {sample.count.asDouble(), MkzDimensionlessUnit::events};
  }
  return result;
}
