#pragma once

#include "standins/machine/Fibre.h"
#include "standins/machine/Machine.h"

namespace machine {

// Runs a firmware linked into this process, from its entry function, on a fibre of its own. When power comes back after
// it was off, `reset` is called where the firmware stood, and must leave that for good.
class NativeProcessor : public Processor {
 public:
  explicit NativeProcessor(void (*entry)(), void (*reset)() = nullptr)
      : entry_(entry), reset_(reset), boot_(&start, this), firmware_(&boot_) {}

  void resume() override;
  void pause() override;
  void restart() override { restarted_ = true; }

 private:
  static void start(void* self) { static_cast<NativeProcessor*>(self)->entry_(); }

  void (*entry_)();
  void (*reset_)();
  bool restarted_ = false;
  Fibre boot_;
  Fibre* firmware_;           // the firmware's fibre that ran last
  Fibre* outside_ = nullptr;  // where resume() was called
};

}  // namespace machine
