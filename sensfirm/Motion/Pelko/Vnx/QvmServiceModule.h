#pragma once

#include <span>

class QvmVnxService;
class RunLoop;
struct QvmCommand;

// A part of the motion library that hangs off the motion service. Modules are static, and talk to each other only
// through the events of QvmEvents.h.
class QvmServiceModule {
 public:
  QvmServiceModule() = default;
  QvmServiceModule(const QvmServiceModule&) = delete;
  QvmServiceModule& operator=(const QvmServiceModule&) = delete;

  // Called once, when all services are there. The run loop is "qvma", which runs no action until all modules have
  // started.
  virtual void start(RunLoop* runLoop, QvmVnxService* service) = 0;

  // Called on that run loop for every command of the host, after the service's own handling.
  virtual void onCommand(const QvmCommand&) {}
};

using QvmModuleList = std::span<QvmServiceModule* const>;
