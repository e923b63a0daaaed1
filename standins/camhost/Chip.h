#pragma once

#include "standins/camhost/HostPort.h"
#include "standins/camhost/IspTimerModel.h"
#include "standins/camhw/board/Board.h"
#include "standins/camhw/isp/DepthEngine.h"
#include "standins/camhw/isp/Isp.h"
#include "standins/camhw/isp/IspTimers.h"
#include "standins/camhw/isp/PowerDomains.h"
#include "standins/camhw/isp/SensorInterface.h"
#include "standins/camhw/scene/Scene.h"

namespace camhost {

// What surrounds the camera processor, as far as it does more than keep a value.
struct Chip {
  explicit Chip(machine::Machine& machine);

  void interrupt(unsigned number);  // with the cause that the firmware looks for

  camhw::Scene scene;
  InterruptController interrupts;
  HostPort port;
  camhw::Isp isp;
  camhw::DepthEngine depthEngine;
  IspTimerModel ispTimer;
  camhw::IspTimers timers;  // lies over the start of the host port
  camhw::PowerDomains powerDomains;
  camhw::Board board;
  camhw::SensorInterface wideInterface, teleInterface, frontInterface, infraredInterface;
  camhw::RawReplay replay;
};

}  // namespace camhost
