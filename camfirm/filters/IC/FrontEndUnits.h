#pragma once

#include <cstdint>

#include "camfirm/drivers/FE/IspTypes.h"

class CDMADrv;
class CMipiCsi2;
class CObject;
class CSensorInterface;

// These create the drivers of the front end's units, and return null for a unit that does not exist. `bank` is the
// register bank from which the channel runs; it becomes the driver's first.
CSensorInterface* SensorInterfaceCreate(CObject& parent, std::uint32_t unit, eRegisterBank bank);
CDMADrv* DmaInputCreate(CObject& parent, std::uint32_t unit, eRegisterBank bank);
CMipiCsi2* MipiReceiverCreate(CObject& parent, std::uint32_t unit);
