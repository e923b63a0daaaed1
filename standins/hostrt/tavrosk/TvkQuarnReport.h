#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "standins/hostrt/Error.h"
#include "standins/hostrt/Value.h"

struct TvkQuarnChannelDescription {
  std::string groupName;
  std::string subgroupName;
  std::string name;
};

struct TvkQuarnSample {
  TvkQuarnChannelDescription channelDescription;
  hostrt::Value count;  // none if the channel gave no number
};

struct TvkQuarnReportSnapshot {
  std::vector<TvkQuarnSample> samples;

  // How much each channel has risen since an earlier snapshot of the same report.
  std::optional<TvkQuarnReportSnapshot> snapshotWithBaseline(const TvkQuarnReportSnapshot& baseline,
                                                             hostrt::Error* error) const;
};

// A choice of the counters that the system's parts publish.
class TvkQuarnReport {
 public:
  static std::optional<TvkQuarnReport> reportWithOnlySimpleChannels(hostrt::Error* error);

  TvkQuarnReport reportByFilteringChannels(const std::function<bool(const TvkQuarnChannelDescription&)>& keep) const;
  std::optional<TvkQuarnReportSnapshot> snapshot(hostrt::Error* error) const;

 private:
  std::vector<TvkQuarnChannelDescription> channels_;
};
