#pragma once

#include "camfirm/filters/VisionProc/CVisionResize.h"

class CVisionResizeTq11 : public CVisionResize {
 public:
  // UNBUILT: the drivers and the frame cycle.
  CVisionResizeTq11(const char* name, CObject* parent, int priority, std::uint64_t count, std::uint64_t channel,
                    bool /*withIROutput*/)
      : CVisionResize(name, parent, priority, count, channel) {
    Spawn(4096, 0, nullptr, true);
    Setup();
  }
};
