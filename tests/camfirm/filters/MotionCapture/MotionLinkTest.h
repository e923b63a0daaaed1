#pragma once

#include "camfirm/filters/MotionCapture/CMotionCaptureXWQ.h"
#include "standins/camhost/AlwaysOnProcessor.h"
#include "tests/camfirm/service/ServiceTest.h"

// The motion input with all its endpoints connected to the always-on processor.
class MotionLinkTest : public ServiceTest {
 protected:
  using Peer = camhost::AlwaysOnProcessor;

  MotionLinkTest() {
    firmware([this] {
      filter = new CMotionCaptureXWQ("MotionCaptureXWQ", nullptr, 45, 8, false);
      filter->Start();
      for (const auto endpoint : {Peer::kMotion, Peer::kControl, Peer::kFaceModule}) connect(endpoint);
    });
  }
  // The filter is deleted in the body, before the members are destroyed, so peer and its rings
  // outlive it.
  ~MotionLinkTest() override {
    firmware([this] { delete filter; });
  }

  void connect(Peer::Endpoint endpoint) {
    const Peer::Link& link = peer.links[endpoint];
    // Only the low 28 bits of the doorbell's address are passed on.
    filter->XWQRingBufferSet(link.toFirmware.address(), camhost::PeerRing::kBytes, link.fromFirmware.address(),
                             camhost::PeerRing::kBytes, Peer::kDoorbell & 0x0FFF'FFFF, 1, endpoint);
  }

  Peer peer{machine, host.chip.interrupts, host.window};
  CMotionCaptureXWQ* filter = nullptr;
};
