#include "standins/camhw/board/Board.h"

#include "standins/camhw/board/ModuleMemory.h"
#include "standins/camhw/board/SecureSensors.h"

namespace camhw {

Board::Board(machine::Machine& machine, const InterruptLines& lines, const Scene& scene)
    : i2c{{machine, 0, lines}, {machine, 1, lines}, {machine, 2, lines}, {machine, 3, lines}},
      wide(machine, scene, imx405()),
      tele(machine, scene, familySensor(0x353)),
      teleLens(machine.clock, scene),
      front(machine, scene, imx514()),
      infrared(machine, scene, vd56g0()) {
  const struct {
    unsigned bus;
    std::uint8_t address;
    machine::I2CSlave& chip;
  } chips[] = {
      {0, PowerChip::kAddress, power},
      {3, CapacitanceChip::kAddress, capacitance},
      {3, ProjectorChip::kAddress, projector},
      {3, FlashChip::kAddresses[0], flash[0]},
      {3, FlashChip::kAddresses[1], flash[1]},
      {0, wide.sensor.model.address, wide.sensor},
      {0, FocusChip::kAddress, wideFocus},
      {1, tele.sensor.model.address, tele.sensor},
      {2, front.sensor.model.address, front.sensor},
      {2, infrared.sensor.model.address, infrared.sensor},
  };
  for (const auto& row : chips) bus(row.bus).attach(row.address, row.chip);
  wide.sensor.follower = &tele.sensor;
  front.sensor.follower = &infrared.sensor;
  infrared.completeShot = [this](Shot& shot) {
    shot.isInfrared = true;
    shot.projectorMilliamps = projector.strobe();
  };
  const auto flashLight = [this](Shot& shot) {
    shot.flashMilliamps = flash[0].milliamps(shot.strobe) + flash[1].milliamps(shot.strobe);
  };
  wide.completeShot = [=, this](Shot& shot) {
    shot.lensCode = wideFocus.code();
    shot.infinityCode = FocusChip::kInfinityCode;
    flashLight(shot);
  };
  tele.sensor.model.moduleMemory = imx353Memory().bytes;
  tele.sensor.setValue(0x0129, 1, 94);  // 30 °C
  teleLens.attachTo(bus(1));
  tele.completeShot = [=, this](Shot& shot) {
    teleLens.completeShot(shot);
    flashLight(shot);
    shot.transmission = 1 / 2.8286;
    shot.phase = {0.55, 0.0335};
  };
}

}  // namespace camhw
