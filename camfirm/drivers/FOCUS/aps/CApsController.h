#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/rtxc/ffwHeap.h"

// The controllers that hold a focus actuator with an absolute position sensor (APS) at its target. They run once every
// control period; positions and commands are in the lens driver's units.

inline constexpr float kApsPeriod = 0.001f;  // seconds

// Only the low four bits count.
enum APSControlArchTypes : std::uint32_t {
  APS_ARCH_FEEDBACK = 0,
  APS_ARCH_OBSERVER = 1,      // feedback with the disturbance observer
  APS_ARCH_FEED_FORWARD = 2,  // feedback with feed-forward through the inverse plant
  APS_ARCH_FEED_FORWARD_OBSERVER = 3,
  APS_ARCH_FEED_FORWARD_ONLY = 4,
  APS_ARCH_PASS_THROUGH = 5,  // The reference itself is the feed-forward.
};

// The set-up of the position loop that the driver chip closes by itself.
struct sInnerLoopParams {
  struct Notch {
    std::uint8_t enable = 0;
    float coefficients[4] = {1, 0, 0, 0};
  };
  std::uint32_t enable = 0;
  float gain = 0;
  float a1 = 0;  // The loop's denominator is 1 + a1 z^-1.
  Notch notches[2];
};
static_assert(sizeof(sInnerLoopParams) == 52);

// The plant of the open loop (IDOL): a resonance, and two lead terms for the creep of its damping gel.
struct idolModel_t {
  float F0 = 0;  // Hz
  float damping = 0;
  float gainRatio = 1;
  float k1 = 0, a1 = 0, k2 = 0, a2 = 0;  // gain and pole of each lead term
  float temperature = 0;                 // the argument of the useTemperature that made it
};

// What the controllers need of a module's calibration.
struct CNVMAPSControllerParam {
  struct ViscoElastic {
    float tau1 = 0, tau2 = 0;  // seconds
    float rho1 = 0, rho2 = 0;
    float temperature = 0;  // °C
  };
  ViscoElastic low;
  float F0 = 0, Q = 0, saddleQ = 0;
  ViscoElastic high;
  float highF0 = 0, highQ = 0;
  float P1 = 0, P2 = 0;  // the lens positions of the low and the high measurement, µm
  std::uint8_t idolEnable = 0, hasHighModel = 0;
};

class CApsController : public ffwAllocated {
 public:
  // One control step, which returns the drive command.
  virtual float run(float reference, float measured) = 0;
  virtual const char* getDescription() const = 0;
  virtual void reset() = 0;  // clears the dynamic state
  virtual void init(float /*position*/) {}
  virtual void setF0(float /*hertz*/) {}
  virtual void setGravity(float /*g*/) {}
  virtual void setGravitySag(float /*micrometres*/) {}
  virtual ~CApsController() = default;
  virtual void getInnerLoopParam(sInnerLoopParams* parameters) const {
    if (parameters) parameters->enable = 0;
  }
  virtual void setNVMParameters(const CNVMAPSControllerParam*) {}
  virtual float getILGain(float /*temperature*/) const { return 0; }
  virtual void setControlArch(APSControlArchTypes) {}
  virtual void setPlantModel(const idolModel_t*) {}
  virtual void updatePlantModel(const idolModel_t*) {}
  // A step that also gives the feed-forward part of the drive. A controller without one leaves it untouched.
  virtual float run(float reference, float measured, float* /*feedForward*/) { return run(reference, measured); }
  virtual bool isFFWDEnabled() const { return false; }
  virtual void setZTarget(float /*micrometres*/) {}
};
