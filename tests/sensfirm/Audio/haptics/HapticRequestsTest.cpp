// What the services that ask for clicks hear back.

#include "sensfirm/Audio/graph/VorteXWQAudioController.h"
#include "sensfirm/Audio/haptics/VorteXWQAudioButtonHaptics.h"
#include "sensfirm/Audio/haptics/VorteXWQCS42L75DSPButtonOutput.h"
#include "sensfirm/Audio/platform/PlatformHapticController.h"
#include "tests/sensfirm/Vnx/BusTest.h"

namespace {

using Outcomes = std::vector<std::pair<int, VnxStatus>>;  // by the request's tag

// Stands at the end of the path, and powers up later when it is told to.
struct Sink final : VorteXWQAudioNode {
  Sink(VorteXWQAudioPropertyTable& table, VorteXWQAudioChain* chain)
      : VorteXWQAudioNode(MVK_tag("mca1"), 0, table, kAttachable, chain, {.downstream = 0, .upstream = 1}) {}

  VnxStatus _powerUp(bool* pending) override {
    *pending = isSlow;
    return VNX_ST_OK;
  }

  bool isSlow = false;
};

struct GenericManager final : VorteXWQHapticsManager {
  using VorteXWQHapticsManager::VorteXWQHapticsManager;
};

struct NoGraph final : AudioGraph {
  const char* name() const override { return ""; }
  Parts complete() override { return {}; }
  VnxStatus SignalDolvra(std::uint8_t) override { return VNX_ST_OK; }
};

class HapticRequests : public BusTest {
 protected:
  template <typename Request>
  Request request(int tag, std::uint32_t client = kClientTypeXWQ) {
    Request made = {};
    made.tag = tag;
    made.client = client;
    made.context = &outcomes_;
    made.cb = [](VnxStatus status, void* outcomes, const Request* done) {
      static_cast<Outcomes*>(outcomes)->emplace_back(done->tag, status);
    };
    return made;
  }

  VnxStatus powerUp(VorteXWQHapticsManager& manager, int tag, std::uint32_t client = kClientTypeXWQ) {
    auto preWarm = request<HapticsPreWarmRequest>(tag, client);
    preWarm.enable = 1;
    return manager.PreWarmEnable(&preWarm);
  }

  VnxStatus play(VorteXWQHapticsManager& manager, int tag) {
    const auto playing = request<HapticsPlayRequest>(tag);
    return manager.PlayAsset(&playing);
  }

  void bringUp(std::initializer_list<VorteXWQAudioNode*> path, RunLoop& runLoop) {
    for (VorteXWQAudioNode* node : path) {
      nodes_.AddNode(node);
      ASSERT_EQ(node->init(&controller_, &runLoop), VNX_ST_OK);
      ASSERT_EQ(node->start(), VNX_ST_OK);
      ASSERT_EQ(node->ready(&runLoop), VNX_ST_OK);
    }
  }

  NoGraph graph_;
  VorteXWQAudioController controller_{graph_};
  SizedPropertyTable<48> tables_[4];
  VorteXWQAudioChain::NodeSet nodes_;
  Outcomes outcomes_;
};

TEST_F(HapticRequests, TheButtonOutputCompletesEachExactlyOnce) {
  runWithRunLoop([&](RunLoop& main) {
    std::uint8_t buffer[64];
    PlatformHapticController chain(tables_[0], nodes_);
    VorteXWQAudioButtonHaptics assets(tables_[1], &chain);
    VorteXWQCS42L75DSPButtonOutput output(tables_[2], &chain, buffer, &assets);
    Sink sink(tables_[3], &chain);
    assets.feed(&output);
    output.feed(&sink);
    chain.setButtonOutputNode(&output);
    bringUp({&assets, &output, &sink}, main);

    EXPECT_EQ(powerUp(chain, 1, kClientTypeAP), VNX_ST_OK);
    EXPECT_EQ(play(chain, 2), VNX_ST_BUSY);
    const HapticsEngineRequest engine{0, kClientTypeXWQ, 1, {}};
    chain.EnableHaptics(&engine);
    host().audio.codecDelayMicroseconds = 50'000;
    EXPECT_EQ(powerUp(chain, 3), VNX_ST_OK);
    EXPECT_EQ(powerUp(chain, 4), VNX_ST_OK);
    serve(main, 100'000);
    EXPECT_EQ(sink.getState(), AudioNodeStates::kReady);

    host().audio.codecDelayMicroseconds = 1000;
    EXPECT_EQ(powerUp(chain, 5), VNX_ST_OK);
    serve(main, 2000);
    EXPECT_EQ(play(chain, 6), VNX_ST_OK);
    EXPECT_EQ(play(chain, 7), VNX_ST_BUSY);
    chain.handleCompletionEvent(CompletionEvent::kIO, VNX_ST_OK);

    const HapticsEngineRequest noEngine{0, kClientTypeXWQ, 0, {}};
    chain.EnableHaptics(&noEngine);
    EXPECT_EQ(play(chain, 8), VNX_ST_NOT_READY);
    chain.EnableHaptics(&engine);
    serve(main, 2000);
    EXPECT_EQ(play(chain, 9), VNX_ST_OK);
    chain.handleCompletionEvent(CompletionEvent::kIO, VNX_ST_TIMED_OUT);
    EXPECT_EQ(outcomes_, (Outcomes{{1, VNX_ST_OK},
                                   {2, VNX_ST_BUSY},
                                   {3, VNX_ST_ABORTED},
                                   {4, VNX_ST_TIMED_OUT},
                                   {5, VNX_ST_OK},
                                   {7, VNX_ST_BUSY},
                                   {6, VNX_ST_OK},
                                   {8, VNX_ST_ABORTED},
                                   {9, VNX_ST_TIMED_OUT}}));
  });
}

TEST_F(HapticRequests, TheGenericManagerWaitsForItsLastNodeAndResetsAllAfterAFailure) {
  runWithRunLoop([&](RunLoop& main) {
    GenericManager chain(MVK_tag("hptc"), tables_[0], nodes_);
    VorteXWQAudioButtonHaptics assets(tables_[1], &chain);
    Sink sink(tables_[2], &chain);
    bringUp({&assets, &sink}, main);

    sink.isSlow = true;
    EXPECT_EQ(powerUp(chain, 1), VNX_ST_OK);
    chain.handleCompletionEvent(CompletionEvent::kPowerEnable, VNX_ST_OK);
    EXPECT_TRUE(outcomes_.empty());
    sink.isSlow = false;
    chain.handleCompletionEvent(CompletionEvent::kPowerEnable, VNX_ST_OK);
    EXPECT_EQ(outcomes_, (Outcomes{{1, VNX_ST_OK}}));

    EXPECT_EQ(play(chain, 2), VNX_ST_INTERNAL);  // there is no node that pumps
    EXPECT_EQ(assets.getState(), AudioNodeStates::kReady);
    EXPECT_EQ(sink.getState(), AudioNodeStates::kReady);
  });
}

}  // namespace
