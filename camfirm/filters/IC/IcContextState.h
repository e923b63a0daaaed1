#pragma once

#include "camfirm/bases/CICBase.h"
#include "camfirm/bases/sAEMetaData.h"

// A time in another context of the sensor, with what the way back restores.
struct IcContextSequence {
  struct Exposure {
    static Exposure Of(const sAEMetaData& ae) {
      return {ae.exposure, ae.exposureTime, ae.vFrameSize, ae.analogGain, ae.sensorDigitalGain, ae.ispGain};
    }
    void CopyTo(sAEMetaData& ae) const {
      ae.exposure = exposure;
      ae.exposureTime = exposureTime;
      ae.vFrameSize = vFrameSize;
      ae.analogGain = analogGain;
      ae.sensorDigitalGain = sensorDigitalGain;
      ae.ispGain = ispGain;
    }

    std::uint32_t exposure, exposureTime, vFrameSize;
    std::uint16_t analogGain, sensorDigitalGain, ispGain;
  };

  eContextSwitchConfiguration source = CONTEXT_NORMAL;
  eContextSwitchConfiguration target = CONTEXT_NONE;
  std::uint32_t countdown = 0;           // Frames that the new mode needs to settle.
  std::uint32_t previewFrameLength = 0;  // For the way back from full resolution.
  Exposure beforeHighFps = {};
  bool captureRestore = false;    // The way back from a still takes the exposure that was recorded before it.
  std::uint8_t highFpsFocus = 0;  // 0 none, 1 switched by the host, 2 by auto-exposure.
  bool highFpsRestoresAE = false;
};

// What the host has set.
struct IcContextWishes {
  bool fullResCapture = false;  // The result that asked for a still's context is applied before a series there, too.
};

// Switches between the contexts of the sensor.
struct IcContextState : IcContextWishes, IcContextSequence {
  // These belong to the sequence, too, but a temporary of them doesn't fit on the task's stack.
  sAEMetaDataExt saved = {};    // The result that asked for the switch, and is applied with it.
  sAEMetaDataExt capture = {};  // A bracket sequence that waits for the still context, if its `bktCount` is not 0.
};
