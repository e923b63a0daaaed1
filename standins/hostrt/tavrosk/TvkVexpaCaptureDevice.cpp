/*
 * Hands out the World's streams and groups and passes requests for control to the World, which
 * only admits or refuses them: the streams named in a request play no part. A refused list is an
 * empty optional, as distinct from a list with nothing in it.
 */
#include "standins/hostrt/tavrosk/TvkVexpaCaptureDevice.h"

#include "standins/hostrt/World.h"

using hostrt::Error;
using hostrt::Value;
using hostrt::World;

std::optional<TvkVexpaCaptureStreams> TvkVexpaCaptureDevice::streams(Error* error) const {
  if (!World::current().admit("device streams", error)) return {};
  return World::current().streams;
}

std::optional<TvkVexpaCaptureDevice::Groups> TvkVexpaCaptureDevice::synchronizedStreamsGroups(Error* error) const {
  if (!World::current().admit("device groups", error)) return {};
  return World::current().groups;
}

bool TvkVexpaCaptureDevice::requestControlOfStreams(const TvkVexpaCaptureStreams&, Error* error) {
  return World::current().admit("device requestControl", error);
}

bool TvkVexpaCaptureDevice::relinquishControlOfStreams(const TvkVexpaCaptureStreams&, Error* error) {
  return World::current().admit("device relinquishControl", error);
}

bool TvkVexpaCaptureDevice::invalidate(Error* error) { return World::current().admit("device invalidate", error); }

// This one key is worked out afresh at each read and shadows a stored value of the same name. The
// result has an entry for each running stream whose status is known, by stream name, and is an
// empty dictionary if there are none.
Value TvkVexpaCaptureDevice::read(const std::string& key) const {
  if (key != "MulticamSessionStatus") return TvkPropertyStore::read(key);
  Value::Dict session;
  for (const auto& stream : World::current().streams) {
    if (!stream->isRunning()) continue;
    const Value status = stream->status(stream->frameCount());
    if (!status.isNone()) session.emplace_back(stream->name(), status);
  }
  return Value::dict(std::move(session));
}
