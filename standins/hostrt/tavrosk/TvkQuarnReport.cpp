/*
 * Lists the World's counters, narrows the list with a predicate, reads the counts of the channels
 * left and subtracts one reading from another. Listing, reading and subtracting each ask the World
 * first and return an empty optional if it refuses, while filtering asks nothing.
 */
#include "standins/hostrt/tavrosk/TvkQuarnReport.h"

#include <algorithm>
#include <iterator>

#include "standins/hostrt/World.h"

using hostrt::Error;
using hostrt::Value;
using hostrt::World;

std::optional<TvkQuarnReportSnapshot> TvkQuarnReportSnapshot::snapshotWithBaseline(
    const TvkQuarnReportSnapshot& baseline, Error* error) const {
  if (!World::current().admit("counters difference", error)) return {};
  TvkQuarnReportSnapshot difference = *this;
  for (TvkQuarnSample& sample : difference.samples) {
    // Channels are matched by name alone, not by group. With 7 now and 5 in the baseline the
    // sample becomes 2; a channel that the baseline lacks keeps its 7, and one without a number
    // stays without.
    const auto before =
        std::find_if(baseline.samples.begin(), baseline.samples.end(), [&](const TvkQuarnSample& candidate) {
          return candidate.channelDescription.name == sample.channelDescription.name;
        });
    if (before == baseline.samples.end() || sample.count.isNone()) continue;
    sample.count = sample.count.asUInt() - before->count.asUInt();
  }
  return difference;
}

std::optional<TvkQuarnReport> TvkQuarnReport::reportWithOnlySimpleChannels(Error* error) {
  if (!World::current().admit("counters list", error)) return {};
  TvkQuarnReport report;
  for (const World::Counter& counter : World::current().counters) report.channels_.push_back(counter.description);
  return report;
}

TvkQuarnReport TvkQuarnReport::reportByFilteringChannels(
    const std::function<bool(const TvkQuarnChannelDescription&)>& keep) const {
  TvkQuarnReport filtered;
  std::copy_if(channels_.begin(), channels_.end(), std::back_inserter(filtered.channels_), keep);
  return filtered;
}

std::optional<TvkQuarnReportSnapshot> TvkQuarnReport::snapshot(Error* error) const {
  if (!World::current().admit("counters snapshot", error)) return {};
  TvkQuarnReportSnapshot snapshot;
  for (const TvkQuarnChannelDescription& channel : channels_) {
    // Looked up by name at each snapshot. A counter that is gone still gets a sample, with no
    // value, so the samples keep the number and order of the channels.
    const World::Counter* counter = World::current().counter(channel.name);
    snapshot.samples.push_back({channel, counter ? counter->count : Value()});
  }
  return snapshot;
}
