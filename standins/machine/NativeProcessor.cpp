/*
 * Switches between the fibre that calls resume() and the firmware's, which continues inside
 * pause().
 */
#include "standins/machine/NativeProcessor.h"

#include <utility>

namespace machine {

void NativeProcessor::resume() {
  outside_ = &Fibre::current();
  firmware_->enter();
}

void NativeProcessor::pause() {
  firmware_ = &Fibre::current();
  outside_->enter();
  if (std::exchange(restarted_, false)) reset_();
}

}  // namespace machine
