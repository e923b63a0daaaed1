#include "sensfirm/Vnx/board/TargetConfig.h"

#include "sensfirm/Vnx/bus/I2CController.h"

TargetConfig::TargetConfig(const Settings& settings, const Buses& buses) : settings_(settings), buses_(buses) {}

std::uint8_t TargetConfig::routeValueA() const {
  Route route;
  return routing(kRadar, &route) == VNX_ST_OK ? route.streaming : kUnset;
}

std::uint8_t TargetConfig::routeValueB() const {
  Route route;
  return routing(kRadar, &route) == VNX_ST_OK ? route.command : kUnset;
}

void TargetConfig::startBuses(std::uint32_t flags) {
  for (const Bus& bus : buses_)
    if (bus.controller) bus.controller->init(flags);
}

SCMController* TargetConfig::sequencerController(const MVK_device* sequencer) {
  for (I2CSCMController* controller : {&first_, &second_})
    if (controller->sequencer() == sequencer) return controller;
  return nullptr;
}
