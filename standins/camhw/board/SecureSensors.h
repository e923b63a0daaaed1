#pragma once

#include "standins/camhw/board/SensorChip.h"

// The sensors that stream only after a boot. They follow its steps, but accept any certificate, patch and key. None is
// provisioned until a test gives the first two a unique ID, or sets the last one's status bit.
namespace camhw {

SensorChip::Model imx514();
SensorChip::Model imx414(bool secondRevision);  // with a blank memory
SensorChip::Model vd56g0(std::uint32_t identification = 0x5060'0B10);

}  // namespace camhw
