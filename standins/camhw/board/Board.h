#pragma once

#include "standins/camhw/board/Camera.h"
#include "standins/camhw/board/CapacitanceChip.h"
#include "standins/camhw/board/FlashChip.h"
#include "standins/camhw/board/FocusChip.h"
#include "standins/camhw/board/PowerChip.h"
#include "standins/camhw/board/ProjectorChip.h"
#include "standins/camhw/board/StabiliserChip.h"
#include "standins/camhw/board/Supplies.h"
#include "standins/camhw/isp/I2CController.h"

namespace camhw {

// The board of platform 194: the ISP's four I2C buses and the chips on them.
//
// A new chip derives from WideRegisters or machine::I2CRegisters, becomes a member here, and gets a row in Board.cpp,
// which also says what feeds it.
struct Board {
  Board(machine::Machine& machine, const InterruptLines& lines, const Scene& scene);

  // Gives the flash an LM3567 in place of its two LM3566.
  void fitFourOutputFlash();

  // Gives the wide camera's lens another driver chip, and names it in the module's memory.
  void fitLensDriver(std::uint32_t number);

  Camera& camera(unsigned channel) {
    Camera* const cameras[] = {&wide, &tele, &front, &infrared};
    return *cameras[channel];
  }
  machine::I2CBus& bus(unsigned index) { return i2c[index].bus; }
  unsigned transfersToDarkChips() const {
    unsigned sum = 0;
    for (const I2CController& controller : i2c) sum += controller.bus.transfersToDarkChips();
    return sum;
  }

  I2CController i2c[I2CController::kCount];
  PowerChip power;
  Supplies supplies;
  CapacitanceChip capacitance;
  ProjectorChip projector;
  FlashChip flash[2];
  FourOutputFlashChip fourOutputFlash;  // on no bus at first
  Camera wide;                          // on channel 0
  FocusChip wideFocus;
  Camera tele;  // on channel 1
  StabiliserChip teleLens;
  Camera front;     // on channel 2
  Camera infrared;  // on channel 3
};

}  // namespace camhw
