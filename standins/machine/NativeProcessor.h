#pragma once

#include "standins/machine/Fibre.h"
#include "standins/machine/Machine.h"

namespace machine {

// Runs a firmware linked into this process, from its entry function, on a fibre of its own.
class NativeProcessor : public Processor {
 public:
  explicit NativeProcessor(void (*entry)()) : entry_(entry), boot_(&start, this), firmware_(&boot_) {}

  void resume() override;
  void pause() override;

 private:
  static void start(void* self) { static_cast<NativeProcessor*>(self)->entry_(); }

  void (*entry_)();
  Fibre boot_;
  Fibre* firmware_;           // the firmware's fibre that ran last
  Fibre* outside_ = nullptr;  // where resume() was called
};

}  // namespace machine
