#include "camfirm/filters/Keypoint/CKeypointTq11.h"

#include "camfirm/bases/HostMetaSections.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPoolStatic.h"
#include "camfirm/ffw64_rtxc/ffw/CPipe.h"
#include "camfirm/service/CProcWindowService.h"
#include "camfirm/service/CROIService.h"
#include "tests/camfirm/service/ServiceTest.h"

namespace {

TEST(KeypointControlTest, ThresholdsAndShiftsFollowTheCounts) {
  const struct {
    std::uint32_t clipped, magnitude;
    std::uint8_t response, keyOut;
    std::uint16_t count, threshold;
    std::tuple<int, int, int> next;  // threshold, response shift, output shift
  } cases[] = {
      {0, 300, 9, 5, 199, 100, {0, 9, 5}},       {0, 300, 9, 5, 200, 700, {700, 9, 5}},
      {0, 300, 9, 5, 501, 65500, {65535, 9, 5}}, {3, 511, 9, 5, 500, 700, {1400, 10, 5}},
      {3, 511, 15, 5, 501, 700, {800, 15, 6}},   {0, 99, 9, 5, 0, 700, {250, 8, 5}},
      {0, 99, 9, 0, 300, 700, {700, 9, 0}},      {0, 451, 9, 7, 300, 700, {700, 9, 7}},
      {0, 199, 9, 7, 300, 700, {700, 9, 6}},
  };
  for (const auto& c : cases) {
    sVisionKeypointOutput frame{};
    frame.clipCount = c.clipped;
    frame.responseShift = c.response;
    frame.keyOutShift = c.keyOut;
    frame.blockCounts[24] = c.count;
    frame.thresholds[24] = c.threshold;
    const auto next =
        keypoint::NextThresholds({.adaptiveThresholds = true, .adaptKeyOutShift = true}, frame, c.magnitude, false);
    EXPECT_EQ(std::tuple(next.thresholds[24], next.responseShift, next.keyOutShift), c.next) << &c - cases;
    EXPECT_EQ(next.previousThresholds[24], c.threshold);
  }
}

class CKeypointTq11Test : public ServiceTest {
 protected:
  static constexpr std::uint64_t kChannel = 2;
  struct Host {
    sCIspMetaDataShared header;
    sCIspMetaDataSharedKeyPoints section;
  };

  CKeypointTq11Test() {
    firmware([this] {
      const unsigned long sizes[] = {sizeof(sKeypointThresholds), sizeof(Host)}, alignment = 8;
      pool = new CBufferPoolStatic("keyPool", services, 3, 1, &sizes[0], &alignment, nullptr);
      inputs = new CBufferPoolStatic("inputs", services, 3, 1, &sizes[1], &alignment, nullptr);
      filter = new CKeypointTq11("Key", nullptr, 50, 96, 4);
      filter->BindInput(kChannel, 0, CKEYPOINT_INPUT, in = new CPipe("Algo2KEY", services, 3));
      filter->BindOutput(kChannel, 0, CKEYPOINT_OUTPUT, out = new CPipe("Key2Algo", services, 1));
      filter->BindBufferPool(kChannel, 0, CKEYPOINT_POOL, pool);
      out->AttachFilter(services);
      filter->Start();
      filter->ChannelStart(kChannel);
    });
  }
  ~CKeypointTq11Test() override {
    firmware([this] {
      delete filter;
      out->Drop();
      EXPECT_EQ(pool->BufferInPoolGet() + inputs->BufferInPoolGet(), 6u);
    });
  }

  // Sends `output` and `keys` as one frame, and keeps its host metadata.
  void send() {
    const CBufferRef buffers[] = {CBufferRef::Adopt(inputs->Get(0)), CBufferRef::Adopt(inputs->Get(0)),
                                  CBufferRef::Adopt(inputs->Get(0))};
    auto& frame = *BufferRecord<sMetaData>(buffers[0]) = {};
    frame.chIndex = kChannel;
    frame.timestamp = IspTimeCodeGet();
    Host& shared = *BufferRecord<Host>(buffers[1]);
    std::memset(static_cast<void*>(&shared.section), 0xff, sizeof shared.section);
    shared.header.sectionCount = kHostMetaSectionCount;
    shared.header.offsets[kHostMetaKeyPoints] = sizeof shared.header;
    *BufferRecord<sVisionKeypointOutput>(buffers[2]) = output;
    std::ranges::copy(keys, BufferRecord<std::uint32_t>(buffers[2]) + (sizeof output + 8) / 4);

    ffwMsg message{};
    message.WordSet(MsgWord(ffwMsg::kBufferListLength, 0, eMsgClass::BufferList));
    message.list.count = KeypointSlot::kCount;
    for (int i = 0; i < 3; ++i) message.list.buffers[KeypointSlot::kMetaData + i] = buffers[i];
    ASSERT_EQ(in->Post(&message, 0), 0);
    host = shared.section;
  }

  std::optional<sKeypointThresholds> receive() {
    ffwMsg message;
    if (out->Pend(&message, 0) != 0) return {};
    const auto buffer = CBufferRef::Adopt(message.list.buffers[0]);
    return *BufferRecord<sKeypointThresholds>(buffer);
  }

  CKeypointTq11* filter = nullptr;
  CPipe *in = nullptr, *out = nullptr;
  CBufferPool *pool = nullptr, *inputs = nullptr;
  sVisionKeypointOutput output = [] {
    sVisionKeypointOutput first{};
    first.keyCount = 2;
    first.keyOutOffset = 8;
    first.blockCounts[3] = 2;
    first.responseShift = 3;
    return first;
  }();
  std::uint32_t keys[2] = {20u << 23 | 1 << 22 | 7 << 11 | 5, 300u << 23 | 40 << 11 | 60};
  sCIspMetaDataSharedKeyPoints host;
};

TEST_F(CKeypointTq11Test, AnswersOnlyFramesThatUsedItsLatestSettings) {
  firmware([this] {
    send();
    EXPECT_EQ(std::tuple(host.keyCount, host.blockCounts[3], host.keys[4095].magnitude), std::tuple(2u, 2, 0));
    EXPECT_EQ(std::tuple(host.keys[0].x, host.keys[0].y, host.keys[0].magnitude), std::tuple(5, 7, -20));
    send();
    EXPECT_EQ(host.keyCount, ~0u);

    output.sequence = 1;
    send();  // the answer finds the pipe full, and is not waited for
    auto next = receive();
    EXPECT_EQ(std::tuple(next->sequence, next->thresholds[0], next->responseShift), std::tuple(1u, 400, 3));
    filter->PropertyWrite(kChannel, ISP_PROPERTY_KEYPOINT_FIXED_THRESHOLD, 77);
    filter->PropertyWrite(kChannel, ISP_PROPERTY_KEYPOINT_RESET_THRESH, 0);
    filter->PropertyWrite(kChannel, ISP_PROPERTY_KEYPOINT_KEY_OUT_SHIFT, 2);
    filter->PropertyWrite(kChannel, ISP_PROPERTY_KEYPOINT_DUMP, 1);
    send();
    ASSERT_TRUE(next = receive());
    EXPECT_EQ(std::tuple(next->sequence, next->thresholds[0], next->responseShift, next->keyOutShift),
              std::tuple(2u, 77, 9, 2));

    filter->Stop();
    filter->Start();
    std::uint32_t value = 0;
    filter->PropertyRead(kChannel, ISP_PROPERTY_KEYPOINT_FIXED_THRESHOLD, &value);
    EXPECT_EQ(value, 1000u);
  });
  script("run 10ms\n");
  EXPECT_TRUE(logged("mag zero count 0 out of 2"));
}

TEST_F(CKeypointTq11Test, IgnoresListsOutsideTheFormat) {
  firmware([this] {
    for (const auto& [count, offset] : {std::pair{4097u, 0u}, {1, 16452}, {1, 2}, {1, ~3u}}) {
      output.keyCount = count;
      output.keyOutOffset = offset;
      send();
      EXPECT_FALSE(receive());
    }
  });
}

TEST_F(CKeypointTq11Test, ShowsKeyPointsInThePreview) {
  firmware([this] {
    sProcWindowRect crops;
    sProcWindowSize sizes;
    std::ranges::fill(crops.crop, sBTRect{0, 0, 128, 128});
    std::ranges::fill(sizes.size, sRectSize{128, 128});
    CProcWindowService::instance->ProcWindowSet(kChannel, 0, &crops, &sizes, false, ~0u, ~0u, VISION_PIPE_DEFAULT,
                                                PDE_PIPELINE_DEFAULT, {.setVision = true, .setDepth = true});
    filter->PropertyWrite(kChannel, ISP_PROPERTY_KEYPOINT_DISPLAY, 1);
    send();

    std::vector<std::uint8_t> luma(128 * 128);
    CBuffer image(nullptr, false);
    const void* address = luma.data();
    const unsigned long size = luma.size(), stride = 128;
    image.Assign(0, 1, &address, &size, &stride);
    CROIService::instance->DisplayAll(kChannel, &image, 128, 128, 0, 0, 0, 0);
    EXPECT_EQ(std::tuple(luma[32 * 128 + 51], luma[32 * 128 + 52], luma[50 * 128 + 70]), std::tuple(0, 240, 240));
  });
}

}  // namespace
