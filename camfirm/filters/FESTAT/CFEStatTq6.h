#pragma once

#include "camfirm/filters/FESTAT/CFEStat.h"

// The statistics filter's frame cycle, windows and command handlers. The constructor starts no task, so that a proxy
// can derive from this class; a running filter calls Initialization.
class CFEStatTq6 : public CFEStat {
 public:
  using CFEStat::CFEStat;

 protected:
  void Initialization();
};
