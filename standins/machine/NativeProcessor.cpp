#include "standins/machine/NativeProcessor.h"

namespace machine {

void NativeProcessor::resume() {
  outside_ = &Fibre::current();
  firmware_->enter();
}

void NativeProcessor::pause() {
  firmware_ = &Fibre::current();
  outside_->enter();
}

}  // namespace machine
