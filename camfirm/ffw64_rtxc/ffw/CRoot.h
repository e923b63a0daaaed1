#pragma once

#include "camfirm/ffw64_rtxc/ffw/CObject.h"

// The parent of objects that have no natural one.
class CRoot : public CObject {
 public:
  static CRoot* Instance();
  ~CRoot() override;

 private:
  CRoot();
  static CRoot* instance;
};
