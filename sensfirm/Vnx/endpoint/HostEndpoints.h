#pragma once

#include <array>

#include "sensfirm/Vnx/endpoint/HistoryStore.h"
#include "sensfirm/Vnx/endpoint/InterruptSharedMemoryEndpoint.h"
#include "sensfirm/Vnx/endpoint/MailboxSharedMemoryEndpoint.h"
#include "sensfirm/Vnx/endpoint/ReportStore.h"
#include "sensfirm/Vnx/endpoint/ServiceAdapter.h"

// An endpoint with its adapter for so many services.
template <typename Endpoint, std::size_t kServices = 1>
struct ServedEndpoint : Endpoint {
  template <typename... Arguments>
  explicit ServedEndpoint(Arguments... arguments) : Endpoint(arguments...) {
    this->adapter = &services;
  }

  std::array<ServiceBinding, kServices> bindings;
  ServiceAdapter services{this, bindings};
};

// All endpoints of the firmware. There is one such object; everybody else finds endpoints by kind and name.
class HostEndpoints {
  static constexpr std::uint32_t kPlain = HostEndpoint::kTransientMemory;
  static constexpr std::uint32_t kStoring = HostEndpoint::kStoresAndWakes;
  static constexpr std::uint32_t kLink = HostEndpoint::kTransientMemory | HostEndpoint::kStartedByService;

  template <std::size_t kServices = 1>
  struct Mailbox : ServedEndpoint<MailboxSharedMemoryEndpoint, kServices> {
    Mailbox(const char* endpointName, std::uint32_t endpointFlags, EndpointStore* endpointStore = nullptr)
        : ServedEndpoint<MailboxSharedMemoryEndpoint, kServices>(endpointName, endpointFlags) {
      this->store = endpointStore;
    }
  };
  struct WithHistory : Mailbox<> {
    WithHistory(const char* endpointName, ReportStore* reports)
        : Mailbox(endpointName, kPlain | kStoring | kHasHistory, &history), history(reports, this) {}
    HistoryStore history;
  };
  using Link = ServedEndpoint<InterruptSharedMemoryEndpoint>;

  ReportStore reports_;
  EndpointStore store_{&reports_};

  Mailbox<> gyro_{"gyro", kPlain};
  Mailbox<> compass_{"compass", kPlain};
  Mailbox<> pressure_{"pressure", kPlain};
  Mailbox<> deviceMotion_{"devmotion", kPlain};
  Mailbox<> deviceMotion6_{"devmotion6", kPlain};
  Mailbox<> deviceMotion10_{"devmotion10", kPlain};
  Mailbox<> profile_{"profile", kPlain};
  Mailbox<> proximity_{"prox", kPlain};
  Mailbox<10> misc_{"misc", kStoring, &store_};
  Mailbox<6> aggregate1_{"aggregate1", kStoring, &store_};
  Mailbox<6> aggregate2_{"aggregate2", kStoring, &store_};
  WithHistory accel_{"accel", &reports_};
  WithHistory touch_{"ttw", &reports_};
  WithHistory qvma_{"qvma", &reports_};
  WithHistory audio_{"xwq-audio", &reports_};
  Mailbox<> light_{"als", kPlain | kStoring, &store_};
  Mailbox<> voiceTrigger_{"xwq-voicetrigger", kPlain | kStoring, &store_};
  Mailbox<> log_{"log", kPlain | kStoring, &store_};
  Link motion_{HostEndpoint::kCameraFirmware, "wexol", kLink};
  Link faceModule_{HostEndpoint::kCameraFirmware, "isptolvin", kLink};
  Link cameraControl_{HostEndpoint::kCameraFirmware, "ispcontrol", kLink};
  Link systemManagement_{HostEndpoint::kSystemManagementController, "smc", HostEndpoint::kStartedByService};
};
