#include "camfirm/filters/Algorithm/3A/CAEVorteIR.h"

#include <deque>

#include "camfirm/bases/sMetaData.h"
#include "camfirm/protocol/CameraChannels.h"
#include "tests/camfirm/IspTest.h"
#include "tests/camfirm/filters/FilterRig.h"

namespace {

using IRFilterTest = IspTest;
using Types = std::vector<std::uint32_t>;

constexpr std::uint64_t kChannel = kInfraredChannel;
constexpr std::uint32_t kStreamingOff = 0x3000'0000, kStreamingOn = 0x3000'0001;

// The filter with a capture that applies each result to the next frames.
struct Bench {
  Bench() {
    filter.BindInput(kChannel, 0, CAEBase::INPUT_STATISTICS, &input);
    filter.BindOutput(kChannel, 0, CAEBase::OUTPUT_CAPTURE, &output);
    filter.BindBufferPool(kChannel, 0, CAEBase::POOL_RESULT, &results);
    filter.Start();
    filter.ChannelStart(kChannel);
    meta.statMS = meta.flash.aePhase = 1;
    meta.ae.exposure = 100'000;
    meta.ae.analogGain = meta.ae.ispGain = meta.ae.sensorDigitalGain = meta.ae.evMinusGain = kUnityGain;
  }
  ~Bench() { filter.Stop(); }

  void take() {
    for (ffwMsg message; output.Pend(&message, 0) == 0;) {
      if (message.kind == eMsgClass::Data) {
        std::memcpy(&words.emplace_back(), message.data, sizeof words[0]);
        continue;
      }
      const CBufferRef buffer = CBufferRef::Adopt(message.list.buffers[0]);
      const sAEMetaDataIR& result = *BufferRecord<sAEMetaDataIR>(buffer);
      sAEMetaData next = meta.ae;
      next.sequenceNumber = result.sequenceNumber;
      next.strobe = result.strobe;
      next.bktValid = result.bktValid;
      for (int i = 0; i < result.bktCount; ++i, ++next.sequenceNumber) {
        next.strobe = result.bktStrobe[i];
        next.bktMode = result.bktPrimary[i].bktMode;
        next.bktLast = result.bktPrimary[i].bktLast;
        queued.push_back(next);
        next.strobe = {};
      }
      next.bktValid = next.bktLast = 0;
      if (result.updateFlags != 0) queued.push_back(next);
    }
  }

  // Returns the frames' illuminators.
  Types frames(int count) {
    Types types;
    for (; count > 0; --count, ++meta.frameNumber) {
      if (!queued.empty()) {
        meta.ae = queued.front();
        queued.pop_front();
      }
      types.push_back(meta.ae.strobe.type);
      std::vector<CBuffer*> buffers(Stat3ASlot::kMetaData + 1);
      buffers[Stat3ASlot::kMetaData] = metaBuffer;
      input.send(buffers);
      take();
    }
    return types;
  }

  void request(eAEBracketingMode mode) {
    sAEBracketingParams params;
    params.settings = {.mode = mode, .count = 2};
    filter.BracketingParamsSet(kChannel, &params, kApplyNow);
  }

  rig::Pool inputs{1, sizeof(sMetaData)}, results{2, sizeof(sAEMetaDataIR)};
  rig::Feed input;
  rig::Tap output{32};
  CAEVorteIR filter{"AEIR", nullptr, 48, kChannel, AE_USECASE_FRONT_IR};
  CBufferRef metaBuffer = inputs.take();
  sMetaData& meta = *BufferRecord<sMetaData>(metaBuffer);
  std::deque<sAEMetaData> queued;
  Types words;  // The first one of each data message.
};

TEST_F(IRFilterTest, TheIlluminatorsPausesGrow) {
  inTask([] {
    Bench bench;
    bench.filter.VUKStart(kChannel, VUK::kAuthentication, 0, 0, 0);
    EXPECT_EQ(bench.frames(1), Types{0});
    for (const int pauseMs : {100, 100, 100, 100, 250}) {
      for (int i = 0; i < 6 && bench.filter.VUKState() != VUK::kStateMatchBackedOff; ++i) bench.frames(1);
      EXPECT_EQ(std::ranges::count(bench.words, kStreamingOff), 1);
      bench.words.clear();
      rig::settle(pauseMs - 10);
      EXPECT_EQ(bench.filter.VUKState(), VUK::kStateMatchBackedOff);
      rig::settle(20);
      bench.take();
      EXPECT_EQ(bench.words, Types{kStreamingOn});
    }
    bench.filter.VUKStop(kChannel);
    EXPECT_EQ(bench.filter.VUKState(), VUK::kStateNonVUK);
  });
}

TEST_F(IRFilterTest, GoesOnWithoutAnUpdateThatCaptureHasLost) {
  inTask([] {
    Bench bench;
    bench.filter.VUKStart(kChannel, VUK::kAuthentication, 0, 0, 0);
    bench.frames(1);
    ASSERT_EQ(bench.queued.size(), 1u);
    bench.queued.clear();
    EXPECT_EQ(std::ranges::count(bench.frames(50), STROBE_FLOOD), 0);
    EXPECT_NE(std::ranges::count(bench.frames(20), STROBE_FLOOD), 0);
  });
}

TEST_F(IRFilterTest, AuthenticatesWithACalibrationAPairAndASecret) {
  inTask([] {
    Bench bench;
    const auto litAmong = [](Types types) {
      std::erase(types, 0);
      return types;
    };
    bench.filter.VUKStart(kChannel, VUK::kAuthentication, 0, 1, 0);
    EXPECT_EQ(bench.filter.VUKStart(kChannel, VUK::kAuthentication, 0, 0, 0), 0);
    EXPECT_EQ(bench.filter.VUKStart(kChannel, VUK::kEnrollment, 0, 0, 0), kFailed);
    EXPECT_EQ(bench.frames(2), (Types{0, 3}));
    EXPECT_EQ(bench.filter.VUKState(), VUK::kStateMatchLit);

    bench.request(kBracketVukProbePairs);
    bench.request(kBracketVukProbePairs);
    const Types captured = litAmong(bench.frames(10));
    ASSERT_GE(captured.size(), 4u);
    EXPECT_EQ(Types(captured.end() - 3, captured.end()), (Types{5, 3, 5}));
    EXPECT_EQ(bench.filter.VUKState(), VUK::kStateMatchDone);

    bench.request(kBracketVukSecret);
    EXPECT_EQ(litAmong(bench.frames(10)), (Types{3, 5}));
    EXPECT_EQ(bench.filter.VUKState(), VUK::kStateNonVUK);
  });
}

}  // namespace
