#pragma once

#include <span>

#include "sensfirm/Vnx/service/VnxServiceRow.h"

// Takes the services through their start-up, each step for all of them. One that fails a step is dropped and hears
// nothing more.
class ServicePhases {
 public:
  explicit ServicePhases(RunLoop* runLoop) : runLoop_(runLoop) {}

  void start(std::span<VnxServiceRow> table);  // and registers those that are left
  void attachEndpoints();                      // returns when the host has opened them
  void finish();                               // services look each other up, then the host hears of them

 private:
  void init(VnxServiceRow& row);
  void probe(VnxServiceRow& row);
  void startBest(std::span<VnxServiceRow> table);
  void attach(HostEndpoint* endpoint);

  RunLoop* runLoop_;
  std::uint32_t nextId_ = 0x10000000;
};
