#pragma once

#include "camfirm/filters/ozul/COzulClient.h"
#include "standins/camhost/NeuralEngine.h"
#include "tests/camfirm/IspTest.h"
#include "tests/camfirm/filters/FilterRig.h"

// The neural engine and its client, added to a fixture that boots the framework.
template <typename Booted>
class WithNeuralEngine : public Booted {
 protected:
  // Runs the test in a task, with the link up.
  void withClient(const std::function<void()>& test) {
    this->inTask([&] {
      client = new COzulClient("OzulClient", nullptr, 50);
      linkUp();
      test();
      delete client;
    });
  }
  void linkUp() {
    using Link = camhost::Coprocessor;
    EXPECT_EQ(client->IpcEndpointSet(0, engine.link.toFirmware(), Link::kRingBytes, engine.link.fromFirmware(),
                                     Link::kRingBytes, Link::kDoorbell, Link::kDoorbellValue, Link::kInterrupt,
                                     Link::kAcknowledge, Link::kAcknowledgeValue),
              0);
  }
  std::size_t requests(eOzulCommand command) const {
    return std::ranges::count(engine.requests, command, &sOzulMessage::command);
  }

  camhost::NeuralEngine engine{this->machine, this->host.chip.interrupts, this->host.window};
  COzulClient* client = nullptr;
};
