#pragma once

#include "camfirm/ffw64_rtxc/ffw/CObject.h"

// Owns the services that all channels share. Each is reached through its class's `instance`, which is null while there
// is none.
class CServices : public CObject {
 public:
  CServices(const char* name, CObject* parent);
};
