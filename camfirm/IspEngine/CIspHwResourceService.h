#pragma once

#include "camfirm/ffw64_rtxc/ffw/CFilter.h"
#include "camfirm/ffw64_rtxc/ffw/CPooledObjects.h"

// Shares the ISP's sections and sources among the users of the engine. It exists while the engine does.
class CIspHwResourceService : public CFilter {
 public:
  CIspHwResourceService(const char* name, CObject* parent, int priority) : CFilter(name, parent, priority, 1, 0, 0) {
    instance = this;
  }
  ~CIspHwResourceService() override { instance = nullptr; }

  inline static constinit CIspHwResourceService* instance = nullptr;

 protected:
  CPooledLock lock_;
};
