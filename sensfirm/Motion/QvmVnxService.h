#pragma once

#include <cstdint>

#include "sensfirm/Motion/QvmVnxSensorFusionOIS.h"
#include "sensfirm/Vnx/service/VnxService.h"
#include "sensfirm/Vnx/util/Chain.h"
#include "sensfirm/kernel/MVK_lock.h"

// The service "qvma": what other services tell the motion library, handed on to whom it concerns there.
// UNBUILT: the motion library itself, which this service starts and configures
class QvmVnxService : public VnxService {
 public:
  enum Property : std::uint32_t { kStabilisationClient = 212, kStabilisationInterval = 213, kCharger = 214 };

  struct ChargerListener {
    void (*notify)(void* context, const void* data, std::uint32_t length);  // with the service's lock held
    void* context;
    ChargerListener* next;
  };
  void add(ChargerListener* listener);

  void ready(RunLoop* runLoop) override;
  VnxStatus getProperty(std::uint32_t key, void* out, std::uint32_t* length, void* extra) override;
  VnxStatus setProperty(std::uint32_t key, const void* data, std::uint32_t length, void* extra) override;
  VnxStatus sendData(std::uint32_t key, const void* data, std::uint32_t length, void* extra,
                     const VnxSendCompletion* completion) override;

 private:
  VnxStatus setStabilisation(std::uint32_t key, const void* data, std::uint32_t length);

  MVK_lock lock_;
  Chain<ChargerListener> chargerListeners_;
  QvmVnxSensorFusionOIS fusion_;
  bool hasStabilisationClient_ = false;
  std::uint32_t stabilisationInterval_ = 5000;  // microseconds
  bool isReady_ = false;
};
