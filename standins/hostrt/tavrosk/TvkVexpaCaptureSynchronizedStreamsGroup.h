#pragma once

#include <memory>
#include <vector>

#include "standins/hostrt/tavrosk/TvkVexpaCaptureStream.h"

using TvkVexpaCaptureStreams = std::vector<std::shared_ptr<TvkVexpaCaptureStream>>;

// Streams that can start and expose together; the first is their master.
class TvkVexpaCaptureSynchronizedStreamsGroup final : public TvkPropertyStore {
 public:
  explicit TvkVexpaCaptureSynchronizedStreamsGroup(TvkVexpaCaptureStreams members);

  TvkVexpaCaptureStreams streams() const;
  const TvkVexpaCaptureStreams& members() const { return members_; }  // without asking the world

 private:
  TvkVexpaCaptureStreams members_;
};
