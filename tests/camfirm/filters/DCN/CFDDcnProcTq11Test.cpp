#include "camfirm/filters/DCN/CFDDcnProcTq11.h"

#include "camfirm/bases/HostMetaSections.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/filters/DCN/CDcnVUKMetaManager.h"
#include "camfirm/filters/DCN/CVukDebugUtils.h"
#include "camfirm/filters/DCN/modules/fd/FaceModel.h"
#include "camfirm/protocol/CameraChannels.h"
#include "tests/camfirm/filters/NeuralEngineTest.h"

namespace {

constexpr float kScale = 1312 / 256.0f;
using Section = sCIspMetaDataSharedFDDCN;

class CFDDcnProcTq11Test : public WithNeuralEngine<IspTest> {
 protected:
  struct Graph {
    rig::Pool records{12, sizeof(sMetaData)}, hostMetaData{12, 20000}, images{12, 448 * 256, 448};
    rig::Feed input[2];
    rig::Tap output[2];
    CFDDcnProcTq11 filter{"FDDcn", nullptr, 125, 96, 4};
  };

  void run(const std::function<void()>& test) {
    withClient([&] {
      g = std::make_unique<Graph>();
      for (const int pin : {0, 1}) {
        g->filter.BindInput(kInfraredChannel, 0, pin, &g->input[pin]);
        g->filter.BindOutput(kInfraredChannel, 0, pin, &g->output[pin]);
      }
      g->filter.Start();
      g->filter.ChannelStart(kInfraredChannel);
      g->filter.PropertyWrite(kInfraredChannel, 0x1808, 1);
      test();
      g->filter.ChannelStop(kInfraredChannel, -1);
      g->filter.Stop();
      g.reset();
    });
  }

  // Sends an image with a bright square of 60 pixels.
  void send(std::uint32_t left, std::uint32_t projectorMode = 0x1000, int pin = 0) {
    const CBufferRef record = g->records.take(), hostMeta = g->hostMetaData.take(), image = g->images.take();
    sMetaData& meta = *BufferRecord<sMetaData>(record);
    meta.projectorMode = projectorMode;
    meta.projectorActive = pin;
    const HostMetaData view = HostMetaDataOf(hostMeta);
    view.Header()->frameNumber = ++frames;
    view.Header()->sectionCount = kHostMetaSectionCount;
    view.Header()->offsets[kHostMetaAE] = 512;
    view.Header()->offsets[kHostMetaFaces] = 6000;
    view.Header()->offsets[kHostMetaAttention] = 17000;
    view.Get<sCIspMetaDataSharedAE>()->matchFace = 1;
    for (std::uint32_t row = 100; row < 160; ++row)
      std::fill_n(reinterpret_cast<std::uint16_t*>(image->address[0] + row * 448) + left, 60, 9000);
    g->input[pin].send({image, record, hostMeta, image}, {.frameNumber = frames});
  }
  std::optional<Section> result(int pin = 0) {
    rig::settle();
    const auto message = g->output[pin].next();
    if (!message) return std::nullopt;
    EXPECT_EQ(message->context().frameNumber, frames);
    return *HostMetaDataOf((*message)[VisionResizeSlot::kHostMetaData]).Get<Section>();
  }

  std::unique_ptr<Graph> g;
  std::uint32_t frames = 0;
};

TEST_F(CFDDcnProcTq11Test, FindsAFaceAndFollowsIt) {
  run([&] {
    for (const std::uint32_t left : {40, 52}) {
      send(left);
      const Section section = result().value();
      EXPECT_EQ(std::tuple(section.version, section.state, section.acceptedCount, section.frameFlags),
                std::tuple(16, 1, 1, 1u));
      EXPECT_NEAR(section.faces[0].box.x, left * kScale, 0.2);
      EXPECT_NEAR(section.faces[0].box.y, 100 * kScale, 0.2);
      EXPECT_NEAR(section.faces[0].box.width, 60 * kScale, 0.2);
      EXPECT_NEAR(section.faces[0].distance, 320, 0.5);
      EXPECT_EQ(section.faces[0].newTrack != 0, left == 40);
    }
    send(10);
    rig::settle();
    const rig::Message frame = g->output[0].next().value();
    CDcnVUKMetaManager manager(nullptr);
    manager.initialize(frame[VisionResizeSlot::kMetaData], frame[VisionResizeSlot::kHostMetaData]);
    sCIspFwDetectorFace face;
    std::uint32_t index;
    EXPECT_TRUE(manager.getOneFace(face, index));
    EXPECT_NEAR(face.box.x, 10 * kScale, 0.2);
  });
  EXPECT_EQ(requests(OZUL_LOAD_PROGRAM), 1u);
}

TEST_F(CFDDcnProcTq11Test, OnlyIRFramesReachTheNetwork) {
  run([&] {
    send(40, 0x2000, 1);
    const Section section = result(1).value();
    EXPECT_EQ(std::tuple(section.state, section.faceCount, section.frameFlags), std::tuple(3, 0u, 2u));
    send(40, 0x2000, 0);
    EXPECT_FALSE(result());
  });
  EXPECT_EQ(requests(OZUL_CALL_PROCEDURE), 0u);
}

TEST_F(CFDDcnProcTq11Test, LosesNoBufferToASilentCoprocessorAndRecoversWithTheLink) {
  run([&] {
    engine.silent = true;
    for (int i = 0; i < 9; ++i) send(40);
    EXPECT_EQ(g->images.inUse(), 8u);
    g->filter.ChannelStop(kInfraredChannel, -1);
    EXPECT_EQ(g->images.inUse(), 0u);

    g->filter.ChannelStart(kInfraredChannel);
    send(40);
    EXPECT_EQ(g->images.inUse(), 0u);  // The answers may still come.
    rig::settle(3000);
    send(40);
    EXPECT_EQ(result().value().faceCount, 0u);  // It tries whether an answer comes, but doesn't wait for it.
    engine.silent = false;
    rig::settle(3000);
    send(40);
    EXPECT_EQ(result().value().faceCount, 0u);
    rig::settle(20);
    for (int i = 0; i < 9; ++i) {
      send(40);
      EXPECT_EQ(result().value().faceCount, 1u);
    }

    engine.silent = true;
    client->IpcEndpointUnset(0);
    linkUp();
    g->filter.PropertyWrite(kInfraredChannel, 0x1808, 1);  // It is answered although nothing can be loaded.
    engine.silent = false;
    send(40);
    rig::settle(250);  // The last unanswered request must time out first.
    EXPECT_EQ(result().value().faceCount, 1u);
  });
}

TEST_F(CFDDcnProcTq11Test, TheLinkGoesDownInMidFrame) {
  run([&] {
    send(40);
    client->IpcEndpointUnset(0);
    EXPECT_EQ(g->images.inUse(), 0u);
    send(40);
    rig::settle(400);
    EXPECT_EQ(g->images.inUse(), 0u);
  });
}

TEST_F(CFDDcnProcTq11Test, TheFakeBoxReplacesTheFace) {
  run([&] {
    g->filter.PropertyWrite(kInfraredChannel, 0x1807, 0x30308080);
    send(40);
    const sFwDetectorBox box = result().value().faces[0].box;
    EXPECT_EQ(std::tuple(box.x, box.y, box.width, box.height), std::tuple(207, 246, 552, 656));
  });
}

TEST_F(CFDDcnProcTq11Test, TheSelfTestTellsARightOutputFromAWrongOne) {
  withClient([&] {
    const auto test = std::make_unique<CVukNetworkTest>();
    EXPECT_EQ(test->verifyNet(this, {0, FaceModel::kTestInput, FaceModel::kTestOutput}), 0);
    EXPECT_NE(test->verifyNet(this, {0, FaceModel::kTestInput, FaceModel::kTestInput}), 0);
  });
  EXPECT_EQ(requests(OZUL_GET_DESCRIPTION), 1u);
}

}  // namespace
