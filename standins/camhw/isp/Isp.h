/*
 * Joins the models of the ISP's blocks into one object and wires them together as it is built. The
 * two register banks and the top-level block are handed to the models that work with them, and the
 * engine passes raw pictures on to the vision pipes through a callback.
 */
#pragma once

#include "standins/camhw/isp/CvPipe.h"
#include "standins/camhw/isp/Engine.h"
#include "standins/camhw/isp/KeyDetector.h"
#include "standins/camhw/isp/LinkReceiver.h"
#include "standins/camhw/isp/RegisterDma.h"
#include "standins/camhw/isp/StatisticsUnit.h"
#include "standins/camhw/isp/TableMemory.h"
#include "standins/camhw/isp/TopLevel.h"
#include "standins/camhw/isp/VisionPipe.h"

namespace camhw {

// The ISP's registers and what moves them. Each model attaches itself to the bus, the top-level block over bank 0.
struct Isp {
  Isp(machine::Machine& machine, const InterruptLines& lines)
      : banks{{machine, 0}, {machine, 1}},
        top(machine, lines),
        registerDma{{machine, 0, banks, lines}, {machine, 1, banks, lines}},
        link(machine),
        csi{{machine, 0, lines}, {machine, 1, lines}},
        statistics{{machine, top, 0}, {machine, top, 1}},
        engine(machine, top, banks, statistics),
        visionPipes(machine, top, banks),
        cvPipes(machine, top, banks),
        keyDetector(machine, top, banks, engine) {
    // Captures `this`, so the object has to stay where it was built.
    engine.onRaw = [this](const TopLevel::Go& go, const RawGrid& grid) { visionPipes.takeStored(go, grid); };
  }

  // Members are built in the order of declaration, so the banks and `top` must stay above the
  // models that are given them, and `engine` above `keyDetector`.
  TableMemory banks[kIspBanks];
  TopLevel top;
  RegisterDma registerDma[2];
  LinkReceiver link;
  CsiReceiver csi[2];
  StatisticsUnit statistics[2];
  Engine engine;
  VisionPipes visionPipes;
  CvPipes cvPipes;
  KeyDetector keyDetector;
};

}  // namespace camhw
