#pragma once

#include <initializer_list>
#include <optional>
#include <vector>

#include "camfirm/IspEngine/IspDmaMap.h"
#include "standins/camhw/board/Camera.h"
#include "standins/camhw/isp/Engine.h"
#include "standins/camhw/isp/IspTimers.h"
#include "standins/camhw/isp/RawBuffer.h"
#include "standins/camhw/isp/TopLevel.h"

namespace camhw {

// Receives one camera's frames. Every frame raises its start and end; one for which the interface was armed before it
// began is also written to the raw buffer and handed to the other destinations of the go word.
class SensorInterface {
 public:
  SensorInterface(machine::Machine& machine, TopLevel& top, IspTimers& timers, unsigned port, Camera& camera);

  void deliver(const TopLevel::Go& go, const Frame& frame);

  std::function<void(const TopLevel::Go&, const Frame&)> onFrame;  // before the source is done

 private:
  void start();
  void end();
  bool store(const TopLevel::Go& go, const Frame& frame);
  void storeCompressedSecond(const TopLevel::Go& go, const RawBuffer& first, std::uint32_t address);

  machine::Machine& machine_;
  TopLevel& top_;
  IspTimers& timers_;
  const unsigned port_;
  Camera& camera_;
  std::optional<TopLevel::Go> armed_;
  std::optional<TopLevel::Go> receiving_;
};

// Feeds stored frames to the sensor interface that a raw input's go word names. Without one the engine reads them.
class RawReplay {
 public:
  RawReplay(machine::Machine& machine, TopLevel& top, Engine& engine,
            std::initializer_list<SensorInterface*> interfaces);

 private:
  void run(const TopLevel::Go& go, _eISPHWTq11DMAId dma);

  machine::Machine& machine_;
  TopLevel& top_;
  Engine& engine_;
  const std::vector<SensorInterface*> interfaces_;
};

}  // namespace camhw
