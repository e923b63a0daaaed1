/*
 * Hands out capture plug-ins and devices; create and device ask the current world first and give
 * null if it refuses.
 */
#include "standins/hostrt/tavrosk/TvkISPCapturePlugIn.h"

#include "standins/hostrt/World.h"

using hostrt::World;

std::shared_ptr<TvkISPCapturePlugIn> TvkISPCapturePlugIn::create() {
  return World::current().admit("capture create", nullptr) ? std::make_shared<TvkISPCapturePlugIn>() : nullptr;
}

std::shared_ptr<TvkISPCapturePlugIn> TvkISPCapturePlugIn::defaultPlugIn() {
  // One shared object for the whole process, made without asking the world.
  static const auto plugIn = std::make_shared<TvkISPCapturePlugIn>();
  return plugIn;
}

std::shared_ptr<TvkVexpaCaptureDevice> TvkISPCapturePlugIn::device(hostrt::Error* error) const {
  return World::current().admit("capture device", error) ? std::make_shared<TvkVexpaCaptureDevice>() : nullptr;
}
