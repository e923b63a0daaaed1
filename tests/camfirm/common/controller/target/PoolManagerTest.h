/*
 * Boots the framework and keeps a pool manager on it for the length of a test, wired to the
 * environment's two buffer channels.
 */
#pragma once

#include "camfirm/ffw64_rtxc/ffw/CBufferPoolDynamicManagerSynch.h"
#include "camfirm/ffw64_rtxc/ffw/CRoot.h"
#include "camfirm/protocol/PoolKind.h"
#include "tests/camfirm/BootedTest.h"

// The booted framework with a manager for the pools of four camera channels.
class PoolManagerTest : public BootedTest {
 protected:
  PoolManagerTest() {
    boot();
    firmware([this] {
      pools = new CBufferPoolDynamicManagerSynch(
          "PoolMan", nullptr, 40, environment->ChannelManagerGet("BUF_H2T"), environment->ChannelIndexGet("BUF_H2T"),
          environment->ChannelManagerGet("BUF_T2H"), environment->ChannelIndexGet("BUF_T2H"), 4 * kPoolStride, false);
    });
  }
  ~PoolManagerTest() override {
    firmware([this] {
      // The manager goes first, while the root still exists.
      delete pools;
      delete CRoot::Instance();
    });
  }

  CBufferPoolDynamicManagerSynch* pools = nullptr;
};
