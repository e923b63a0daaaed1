/*
 * Wipes the whole sequence before binding it; buffers it still points to are forgotten, not freed,
 * so stop it first.
 */
#include "sensfirm/Vnx/bus/QuarnSMBSequence.h"

void QuarnSMBSequence::init(std::uint16_t slaveAddress, std::uint16_t sequenceNumber, MVK_device* pins,
                            std::uint16_t pin, QuarnSMBDevice* device, std::uint32_t pinMode) {
  *this = {};
  owner = device;
  busAddress = slaveAddress;
  number = sequenceNumber;
  triggerDevice = pins;
  triggerPin = pin;
  triggerMode = pinMode;
}
