#pragma once

#include <cstdint>
#include <functional>
#include <memory>

#include "standins/hostrt/MediaTime.h"
#include "standins/hostrt/Value.h"

// A frame's memory, given back to the capture stack with the last reference.
struct TvkPixelBuffer {
  hostrt::Value attachments;
};

// A stream takes these as objects in its property VideoOutputHandlers and calls them from its own thread.
using TvkPixelBufferHandler =
    std::function<void(const std::shared_ptr<const TvkPixelBuffer>& buffer, const hostrt::MediaTime& time)>;
using TvkEventHandler = std::function<void(std::int32_t event, const hostrt::MediaTime& time, std::int64_t info)>;
