/*
 * Declares the property store that stands for the cameras as a whole and gives access to their
 * streams and groups.
 */
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "standins/hostrt/tavrosk/TvkVexpaCaptureSynchronizedStreamsGroup.h"

// All cameras together.
class TvkVexpaCaptureDevice final : public TvkPropertyStore {
 public:
  using Groups = std::vector<std::shared_ptr<TvkVexpaCaptureSynchronizedStreamsGroup>>;

  TvkVexpaCaptureDevice() : TvkPropertyStore("device") {}

  // An empty optional means that the World refused; a list without elements is a valid answer.
  std::optional<TvkVexpaCaptureStreams> streams(hostrt::Error* error) const;
  std::optional<Groups> synchronizedStreamsGroups(hostrt::Error* error) const;

  bool requestControlOfStreams(const TvkVexpaCaptureStreams& streams, hostrt::Error* error);
  bool relinquishControlOfStreams(const TvkVexpaCaptureStreams& streams, hostrt::Error* error);
  bool invalidate(hostrt::Error* error);

  // Overridden because the session status comes from the running streams and not from stored
  // properties.
  hostrt::Value read(const std::string& key) const override;
};
