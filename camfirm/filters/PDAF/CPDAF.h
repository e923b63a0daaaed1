#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CMultiFilter.h"
#include "camfirm/filters/PDAF/Sensor.h"

struct sCIspCmdVorteChAFFocusNow;
struct sCIspRectNormalized;

// Phase-detection focus.
// UNBUILT: the filter releases its inputs and produces nothing.
class CPDAF : public CMultiFilter {
 public:
  CPDAF(const char* name, CObject* parent, int priority, std::uint64_t channels);

  enum eInput : std::uint32_t { INPUT_PIXELS, kInputs = 3 };
  enum eOutput : std::uint32_t { OUTPUT_FOCUS, OUTPUT_SPARE, kOutputs };
  enum ePool : std::uint32_t { POOL_RESULT, kPools };

  virtual int configure(std::uint64_t channel, const PDAF::Sensor& sensor);
  int setDebug(std::uint64_t channel, std::uint32_t mask, bool set);
  void rpcSetupChanged();

  // UNBUILT: the state and the commands behind these
  bool isEnabled(std::uint64_t /*channel*/) const { return false; }
  int setVisibleRect(std::uint64_t /*channel*/, const sCIspRectNormalized&, bool /*wait*/) { return 0; }
  int setUserDefinedROI(std::uint64_t /*channel*/, const sCIspRectNormalized* /*windows*/,
                        const std::uint8_t* /*weights*/, bool /*wait*/) {
    return 0;
  }
  int focusHint(std::uint64_t /*channel*/) { return 0; }
  int control(std::uint64_t /*channel*/, std::uint64_t /*control*/, const std::uint8_t* /*data*/) { return 0; }
  int setMultiCamBehavior(std::uint32_t /*behavior*/) { return 0; }
  int focusNow(std::uint64_t /*channel*/, sCIspCmdVorteChAFFocusNow*) { return 0; }
  int PropertyWrite(std::uint64_t /*channel*/, std::uint32_t /*id*/, std::uint32_t /*value*/, int /*timeout*/) {
    return 0;
  }
  int PropertyRead(std::uint64_t /*channel*/, std::uint32_t /*id*/, std::uint32_t* /*value*/) { return 0; }
};
