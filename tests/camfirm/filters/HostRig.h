/*
 * Lets a test play the host on channel 0: lend buffers, feed the sink and read back what it sends.
 * Loans enter through the ring of BUF_H2T and reach the pools by way of the manager; the test
 * takes buffers from a pool and passes them to the feeds bound to the sink, whose messages gather
 * on BUF_T2H until arrivals() decodes them. The sink runs from construction to destruction, so
 * loans and frames can come at any time between.
 */
#pragma once

#include <memory>

#include "camfirm/ffw64_rtxc/ffw/CBufferPoolDynamic.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPoolDynamicManagerSynch.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/CPlatformEnvironment.h"
#include "camfirm/filters/Sink/CSyncSink.h"
#include "camfirm/protocol/PoolKind.h"
#include "standins/camhost/HostCommands.h"
#include "tests/camfirm/filters/FilterRig.h"

namespace rig {

// The way from channel 0 to the host: its pools of metadata and previews, their manager, and the running sink.
class HostSide {
 public:
  static constexpr unsigned long kPlaneBytes = 4096;

  // One message to the host. A buffer's tag is its address.
  struct Arrival {
    bool delivered;
    std::vector<ffwInterProcBuffDescr> buffers;
    sFrameExtraInfo info;
  };

  HostSide(camhost::Host& host, CEnvironment& env)
      : host_(host),
        manager_("PoolMan", nullptr, 40, env.ChannelManagerGet("BUF_H2T"), env.ChannelIndexGet("BUF_H2T"),
                 env.ChannelManagerGet("BUF_T2H"), env.ChannelIndexGet("BUF_T2H"), kPoolStride, false) {
    sink.BindInput(0, 0, CSyncSink::kPinVideoFrame, &fromFlow);
    sink.BindInput(0, 0, CSyncSink::kPinFrameHistory, &fromHistory);
    sink.BindInput(0, 0, CSyncSink::kPinStillFrame, &fromStillFlow);
    sink.Start();
    sink.ChannelStart(0);
  }
  ~HostSide() { sink.Stop(); }

  void lend(ePoolKind kind, int count) {
    for (int i = 0; i < count; ++i) lendAgain(kind, host_.window.allocate(kPlaneBytes));
  }
  // The message alone is not enough: the port must be rung for the channel's group after it is in
  // the ring. lend() comes here with fresh memory, while a direct call can lend the same address
  // once more.
  void lendAgain(std::uint32_t pool, std::uint32_t address) {
    camhost::HostChannel& channel = *host_.channels.find("BUF_H2T");
    EXPECT_TRUE(channel.ring.give(camhost::RingMessage{address, address, pool}));
    host_.chip.port.ring(channel.group);
    settle(1);
  }
  static CBufferRef take(CBufferPool& pool) { return CBufferRef::Adopt(pool.Get(0)); }

  // What has reached the host since the last call.
  std::vector<Arrival> arrivals() {
    settle();
    std::vector<Arrival> all;
    // Swapping in an empty list makes each message come back once. Messages that are no delivery
    // are returned too, with delivered false.
    for (const auto& arrival : std::exchange(host_.channels.find("BUF_T2H")->arrivals, {})) {
      ffwInterProcMsg message;
      std::memcpy(&message, arrival.content.data(), sizeof message);
      const ffwInterProcMsgBuff& content = message.buffers;
      all.push_back({message.kind == ffwInterProcMsg::kDelivery,
                     {content.descriptor, content.descriptor + content.count},
                     sFrameExtraInfo::From(content.metadata)});
    }
    return all;
  }

 private:
  static constexpr unsigned long kSizes[] = {kPlaneBytes};
  static constexpr unsigned long kLines[] = {64};

  camhost::Host& host_;
  // Declared ahead of the pools and the sink because they are given its address: it is built
  // before them and destroyed after them.
  CBufferPoolDynamicManagerSynch manager_;

 public:
  CBufferPoolDynamic metaData{"Meta", nullptr, &manager_, false, POOL_META, 20,    1,
                              kSizes, kLines,  kLines,    false, true,      false, false};
  CBufferPoolDynamic previews{"Preview", nullptr, &manager_, false, POOL_PREVIEW, 20,    1,
                              kSizes,    kLines,  kLines,    false, true,         false, false};
  Feed fromFlow, fromHistory, fromStillFlow;
  CSyncSink sink{"Sink", nullptr, 45, 1, 1, CSyncSink::kPins, &manager_};
};

}  // namespace rig
