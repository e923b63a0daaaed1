#pragma once

#include "sensfirm/Vnx/service/VnxServiceExtension.h"

// A correction of the field that the host sets up through some of the driver's properties.
class Compensation : public VnxServiceExtension {
 public:
  void logAs(const char* source) { source_ = source; }

 protected:
  const char* source_ = "";  // The driver's file name, for log entries.
};
