#pragma once

#include "camfirm/common/controller/target/CDualStreamControllerBase.h"

// The controller of this ISP, "ISP". It is powered on when it is constructed.
class CDualStreamController final : public CDualStreamControllerBase {
 public:
  CDualStreamController(const char* name, CObject* parent, int priority, const HostChannels& host, bool sharedCached,
                        bool fillEmptyDescriptors, std::uint64_t channels, bool fixedClock);
  ~CDualStreamController() override;
  const char* CmdStringGet(std::uint32_t code) override;
  CDSControllerBase* ControllerCreate(const char* name, int priority, CBufferPoolDynamicManager* poolManager,
                                      bool sharedCached, std::uint64_t channels) override;
  void ControllerDelete(CDSControllerBase* controller) override;
};
