/*
 * Puts the board's chips on four I2C buses, tells the supplies which load feeds which address, and
 * links the cameras to the lens, flash and projector chips. When a sensor starts a frame, its
 * Camera calls the completeShot set here, which copies the present state of those chips into the
 * Shot. The callbacks and the followers point into the Board itself, so it must stay where it was
 * built.
 */
#include "standins/camhw/board/Board.h"

#include <algorithm>

#include "standins/camhw/board/ModuleMemory.h"
#include "standins/camhw/board/SecureSensors.h"

namespace camhw {
namespace {

constexpr unsigned kFlashBus = 3;

SensorChip::Model teleSensor() {
  SensorChip::Model model = familySensor(0x353);
  model.moduleMemory = imx353Memory().bytes;
  model.presets.push_back({{0x0129, 1}, 94});  // 30 °C
  return model;
}

}  // namespace

Board::Board(machine::Machine& machine, const InterruptLines& lines, const Scene& scene)
    : i2c{{machine, 0, lines}, {machine, 1, lines}, {machine, 2, lines}, {machine, 3, lines}},
      supplies(machine, power),
      wide(machine, scene, imx405()),
      tele(machine, scene, teleSensor()),
      teleLens(machine.clock, scene),
      front(machine, scene, imx514()),
      infrared(machine, scene, vd56g0()) {
  bus(0).attach(PowerChip::kAddress, power);
  const struct {
    Supplies::Load load;
    unsigned bus;
    std::uint8_t address;
    machine::I2CSlave& chip;
  } chips[] = {
      {Supplies::kWide, 0, wide.sensor.model.address, wide.sensor},
      {Supplies::kWide, 0, wideFocus.kind().address, wideFocus},
      {Supplies::kTele, 1, tele.sensor.model.address, tele.sensor},
      {Supplies::kFront, 2, front.sensor.model.address, front.sensor},
      {Supplies::kInfrared, 2, infrared.sensor.model.address, infrared.sensor},
      {Supplies::kProjector, 3, CapacitanceChip::kAddress, capacitance},
      {Supplies::kProjector, 3, ProjectorChip::kAddress, projector},
      {Supplies::kFlash, kFlashBus, FlashChip::kAddresses[0], flash[0]},
      {Supplies::kFlash, kFlashBus, FlashChip::kAddresses[1], flash[1]},
  };
  for (const auto& row : chips) {
    bus(row.bus).attach(row.address, row.chip);
    // A load is tied to a bus and an address, not to a chip object. That is why the two fit
    // methods below feed again after they attach a chip at another address.
    supplies.feed(row.load, bus(row.bus), row.address);
  }
  teleLens.attachTo(bus(1));
  for (const std::uint8_t address : {StabiliserChip::kAddress, StabiliserChip::kStreamAddress})
    supplies.feed(Supplies::kTele, bus(1), address);
  wide.sensor.follower = &tele.sensor;
  front.sensor.follower = &infrared.sensor;
  infrared.completeShot = [this](Shot& shot) {
    shot.isInfrared = true;
    shot.projectorMilliamps = projector.strobe();
  };
  // The pulse for one camera lights what the other one sees at the time.
  const auto flashLight = [this](Shot& shot, const SensorChip& other) {
    // A pulse of 10 ms in an exposure of 40 ms gives a share of 0.25; one longer than the exposure
    // is held at 1. The larger of this and the shot's own share wins.
    if (const double pulse = other.flashPulse(); pulse > 0)
      shot.strobe = std::max(shot.strobe, std::min(pulse / shot.exposureSeconds, 1.0));
    // The sum starts from zero and takes in the four-output chip even while it is on no bus: its
    // outputs are off after power-up, so it adds nothing.
    shot.flash = {};
    for (const FlashChip& chip : flash) shot.flash += chip.light(shot.strobe);
    shot.flash += fourOutputFlash.light(shot.strobe);
  };
  // The copy capture keeps flashLight alive in the callback after the constructor has returned.
  wide.completeShot = [=, this](Shot& shot) {
    shot.lensCode = wideFocus.code();
    shot.infinityCode = FocusChip::kInfinityCode;
    flashLight(shot, tele.sensor);
  };
  tele.completeShot = [=, this](Shot& shot) {
    teleLens.completeShot(shot);
    flashLight(shot, wide.sensor);
    shot.transmission = 1 / 2.8286;
    shot.phase = {0.55, 0.0335};
  };
}

void Board::fitFourOutputFlash() {
  for (const std::uint8_t address : FlashChip::kAddresses) bus(kFlashBus).detach(address);
  bus(kFlashBus).attach(fourOutputFlash.kAddress, fourOutputFlash);
  supplies.feed(Supplies::kFlash, bus(kFlashBus), fourOutputFlash.kAddress);
}

void Board::fitLensDriver(std::uint32_t number) {
  const FocusChip::Kind& kind = FocusChip::kindOf(number);
  // The old address must go before become(), which changes what kind() returns. An unknown number
  // has already thrown in kindOf() by now, with the board unchanged.
  bus(0).detach(wideFocus.kind().address);
  wideFocus.become(kind);
  bus(0).attach(kind.address, wideFocus);
  supplies.feed(Supplies::kWide, bus(0), kind.address);
  constexpr std::size_t kActuatorByte = 53;  // of the module's memory, with the code in its upper three bits
  // Code 5 becomes 0xA0; the lower five bits of the byte are cleared.
  wide.sensor.model.moduleMemory.at(kActuatorByte) = static_cast<std::uint8_t>(kind.moduleCode << 5);
}

}  // namespace camhw
