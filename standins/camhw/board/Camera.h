#pragma once

#include "standins/camhw/board/SensorChip.h"

namespace camhw {

// One camera module: a sensor behind its lens, looking at the scene.
class Camera {
 public:
  Camera(machine::Machine& machine, const Scene& scene, SensorChip::Model model)
      : sensor(machine, std::move(model)), optics_(scene) {
    sensor.onFrameStart = [this](Shot shot) {
      shot.covered = covered;
      if (completeShot) completeShot(shot);
      shot_ = shot;
      if (onFrameStart) onFrameStart();
    };
  }

  // The frame that is being read out. It is computed only if somebody receives it.
  const Frame& expose() { return optics_.expose(shot_); }

  SensorChip sensor;
  bool covered = false;                     // by a finger
  std::function<void(Shot&)> completeShot;  // The board adds the state of lens and flash.
  std::function<void()> onFrameStart;

 private:
  Optics optics_;
  Shot shot_;
};

}  // namespace camhw
