#include <random>

#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPoolStatic.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferRef.h"
#include "camfirm/ffw64_rtxc/ffw/CPipe.h"
#include "camfirm/ffw64_rtxc/ffw/CTaskPool.h"
#include "camfirm/filters/MotionCapture/MotionProperties.h"
#include "camfirm/service/CMotionService.h"
#include "tests/camfirm/Printed.h"
#include "tests/camfirm/filters/MotionCapture/MotionLinkTest.h"

namespace {

using Message = camhost::PeerRing::Message;

class CMotionCaptureXWQTest : public MotionLinkTest {
 protected:
  CMotionCaptureXWQTest() {
    firmware([this] {
      const unsigned long size = sizeof(sMotionDataMeta), alignment = 8;
      filter->BindBufferPool(0, pool = new CBufferPoolStatic("MotionOut", services, 3, 1, &size, &alignment, nullptr));
      filter->BindInput(0, in = new CPipe("MotionIn", services, 3));
      filter->BindOutput(1, out = new CPipe("MotionOut1", services, 2));
      out->AttachFilter(services);
    });
  }
  ~CMotionCaptureXWQTest() override {
    firmware([this] { out->Drop(); });
  }

  // Returns what Info prints for a counter.
  std::string info(const std::string& name) {
    filter->Info(Printed::print);
    const std::string text = Printed::take();
    const std::size_t start = text.find(name + " is ") + name.size() + 4;
    return text.substr(start, text.find('\n', start) - start);
  }
  int errors() { return std::stoi(info("packetErrStat")); }

  void sendAfter(int milliseconds, const Message& message, Peer::Endpoint endpoint = Peer::kMotion) {
    KS_delay(0, milliseconds - 1);
    peer.send(endpoint, message);
    KS_delay(0, 1);
  }
  Message motion(std::uint16_t sequence) const { return Peer::packet(200, sequence, peer.motionPayload()); }

  std::optional<sMotionDataMeta> posted() {
    ffwMsg message;
    if (out->Pend(&message, 0) != 0) return {};
    const auto buffer = CBufferRef::Adopt(message.list.buffers[0]);
    return *BufferRecord<sMotionDataMeta>(buffer);
  }
  static std::uint64_t stored() {
    std::uint64_t latest = 0;
    return CMotionService::instance->GetLatestIndex(latest) ? latest + 1 : 0;
  }

  CBufferPool* pool = nullptr;
  CPipe *in = nullptr, *out = nullptr;
};

TEST_F(CMotionCaptureXWQTest, SamplesReachTheServiceAlwaysAndTheOutputsWhileStarted) {
  firmware([this] {
    peer.attitude = {0.1f, 0.2f, 0.3f, 0.4f};
    peer.gravity = {1, 2, 3};
    peer.streamMotion(5000);
    KS_delay(0, 52);
    EXPECT_EQ(stored(), 10u);
    _sQuaternion attitude;
    ASSERT_EQ(CMotionService::instance->GetQuaternionByTs(0, &attitude, false), 0);
    EXPECT_EQ(std::tuple(attitude.w, attitude.x, attitude.y, attitude.z), std::tuple(0.4f, 0.1f, 0.2f, 0.3f));
    EXPECT_FALSE(posted());

    filter->StartCapture();
    KS_delay(0, 20);
    const auto first = posted(), second = posted();
    EXPECT_EQ(second->sampleTime - first->sampleTime, 5000u);
    EXPECT_NEAR(second->timeCode - first->timeCode, 5 * kTicksPerMillisecond, 100);
    EXPECT_EQ(std::tuple(second->gravity.z, second->errors), std::tuple(3, 0u));
    EXPECT_EQ(info("failedSendReport"), "0 2 0");

    filter->MotionDataPostPause();
    KS_delay(0, 20);
    EXPECT_FALSE(posted());
    filter->MotionDataPostUnpause();
    filter->PropertyWrite(MC_PROPERTY_OUTPUT_KIND, 0);
    KS_delay(0, 5);
    auto raw = posted();
    EXPECT_EQ(std::tuple(raw->kind, raw->RawPayload()[1], raw->predictedAttitude.w), std::tuple(0u, 94, 0));
  });
}

TEST_F(CMotionCaptureXWQTest, PayloadVersionDecidesWhichFieldsCount) {
  firmware([this] {
    filter->StartCapture();
    Message payload = peer.motionPayload();
    const float values[] = {1, 2, 3, 4, 5, 6, 7};
    std::memcpy(&payload[66], values, sizeof values);
    payload[0] = 9, payload[54] = 8, payload[57] = 1;
    for (const std::uint8_t version : {81, 82, 94}) {
      payload[1] = version;
      sendAfter(5, Peer::packet(200, 0, payload));
      const auto sample = posted();
      EXPECT_EQ(sample->status[1], 9);
      EXPECT_EQ(std::tuple(sample->acceleration.z, sample->bias, sample->flag, sample->accelerationFlag),
                version >= 82 ? std::tuple(3, 4, 8, 1u) : std::tuple(0, 0, 0, 0u));
      EXPECT_EQ(sample->rotation.x, version >= 94 ? 5 : 0);
    }
  });
}

TEST_F(CMotionCaptureXWQTest, EachIrregularityCostsOneError) {
  firmware([this] {
    const struct {
      const char* what;
      int milliseconds;
      Message message;
      int errors;
    } steps[] = {{"first", 5, motion(65535), 0},   {"wrapped", 5, motion(0), 0},
                 {"gap", 5, motion(2), 1},         {"early", 1, motion(3), 1},
                 {"late", 11, motion(4), 1},       {"unknown", 1, Peer::packet(77, 0, {}), 1},
                 {"no header", 1, Message(12), 1}, {"cut short", 1, Peer::packet(200, 5, Message(60, 94)), 1},
                 {"too long", 1, Message(300), 1}, {"regular again", 1, motion(5), 0}};
    for (const auto& step : steps) {
      const int before = errors();
      sendAfter(step.milliseconds, step.message);
      EXPECT_EQ(errors() - before, step.errors) << step.what;
    }
    EXPECT_EQ(stored(), 6u);
    EXPECT_EQ(info("frameSkipped"), "1");
    filter->StartCapture();
  });
  script("run 10s\n");
  firmware([this] {
    EXPECT_EQ(errors(), 3);  // silence
    filter->XWQRingBufferReset();
    KS_delay(0, 4000);
    EXPECT_EQ(errors(), 3);
    std::uint32_t rate = 0;
    EXPECT_EQ(filter->motionDataRateGet(&rate), kFailed);
  });
}

TEST_F(CMotionCaptureXWQTest, OlderFormatIsCheckedByItsCrc) {
  firmware([this] {
    peer.links[Peer::kMotion].toFirmware.header().version = 6 << 16;
    const auto packet = [](std::uint8_t sequence, std::uint16_t crc) {
      Message message(104);
      message[3] = 200, message[7] = sequence, message[102] = crc & 0xff, message[103] = crc >> 8;
      return message;
    };
    sendAfter(5, packet(255, 0x965B));
    sendAfter(5, packet(0, 0x6E36));
    EXPECT_EQ(std::tuple(stored(), errors()), std::tuple(2u, 0));
    sendAfter(5, packet(1, 0x6E36));
    EXPECT_EQ(std::tuple(stored(), errors()), std::tuple(2u, 1));
  });
}

TEST_F(CMotionCaptureXWQTest, RandomPacketsAndRingsDoNoHarm) {
  firmware([this] {
    filter->PropertyWrite(MC_PROPERTY_LOG_FLAGS, 0xA);
    filter->XWQRingBufferSet(0, 0, 0, 0, 0, 0, 0);
    filter->XWQRingBufferSet(peer.links[0].toFirmware.address(), 4096, 0, 0, 0, 0, 3);
    peer.links[Peer::kControl].toFirmware.header().length = ~0u;
    connect(Peer::kControl);
    std::minstd_rand random;
    for (int i = 0; i < 300; ++i) {
      Message message(40 + random() % 230);
      std::ranges::generate(message, std::ref(random));
      message[22] = std::array{0, 132, 138, 160, 161, 162, 163, 200, 234}[random() % 9], message[23] = 0;
      if (i % 20 == 0) peer.links[i % 3].toFirmware.header().readOffset = random();
      sendAfter(1, message, Peer::Endpoint(i % 3));
    }
    const std::uint64_t before = stored();
    sendAfter(5, motion(0));
    EXPECT_EQ(stored(), before + 1);
    EXPECT_EQ(filter->TarvekReportSubscribe(), 0);
  });
}

TEST_F(CMotionCaptureXWQTest, RequestsGetTheirOwnReplies) {
  firmware([this] {
    std::uint32_t rate = 5000;
    EXPECT_EQ(filter->motionDataRateSet(&rate), 0);
    rate = 0;
    EXPECT_EQ(filter->motionDataRateGet(&rate), 0);
    EXPECT_EQ(rate, 5000u);
    const Message& get = peer.links[Peer::kMotion].received.back();
    EXPECT_EQ(std::tuple(get.size(), get[0], get[16], get[21], get[22], get[24], get[37], get[44]),
              std::tuple(52u, 2, 8, 0x10, 10, 1, 1, 213));

    std::uint8_t data[3] = {7, 8, 9};
    EXPECT_EQ(filter->SendI2CWriteMsgToXWQ(0x0706, 4, 0x33, 0x40, 3, data), 0);
    const Message& write = peer.links[Peer::kControl].received.back();
    EXPECT_EQ(write.size(), 181u);
    EXPECT_EQ(Message(&write[44], &write[56]), (Message{2, 3, 0, 0, 4, 0x33, 0x40, 0, 3, 7, 8, 9}));
    EXPECT_EQ(filter->SendI2CReadMsgToXWQ(0, 0, 0x34, 0, 1, data), static_cast<int>(0xE00002C0));

    // The first reply comes too late, in the middle of the second request.
    peer.replyMicroseconds = 6000;
    EXPECT_EQ(filter->SendI2CReadMsgToXWQ(0, 0, 0x33, 0x41, 1, data), kFailed);
    peer.replyMicroseconds = 3500;
    EXPECT_EQ(filter->SendI2CReadMsgToXWQ(0, 0, 0x33, 0x42, 1, data), 0);
    EXPECT_EQ(data[0], 9);

    peer.answers = false;
    machine.clock.after(machine::Clock::kHz / 1000, [this] {
      peer.send(Peer::kControl, Peer::packet(0xA0, 4, {0, 0, 0, 0, 1, 2, 3}));
    });
    EXPECT_EQ(filter->SendI2CReadMsgToXWQ(0, 0, 0x33, 0, 1, data), 0);
    EXPECT_EQ(std::tuple(data[0], data[1]), std::tuple(1, 8));  // no more than was asked for

    peer.answers = true;
    peer.replyStatus = 1;
    EXPECT_EQ(filter->motionDataRateGet(&rate), kFailed);
  });
}

TEST_F(CMotionCaptureXWQTest, ARequestEndsWithTheLink) {
  firmware([this] {
    peer.answers = false;
    const auto close = [] {
      KS_delay(0, 5);
      static_cast<CMotionCaptureXWQ*>(KS_inqtask_arg(0))->XWQRingBufferReset();
      CTaskPool::instance->Terminate(0);
    };
    CTaskPool::instance->Spawn("Closer", 30, 4096, close, filter, false);
    const std::size_t start = IspMicrosecondsGet();
    EXPECT_EQ(filter->SendI2CWriteMsgToXWQ(0, 0, 0x33, 0, 0, nullptr), kFailed);
    EXPECT_LT(IspMicrosecondsGet() - start, 10'000u);
  });
}

TEST_F(CMotionCaptureXWQTest, RadarStatesReachTheServiceAndSignalsTheRadar) {
  firmware([this] {
    peer.detectionMode = 3;
    EXPECT_EQ(filter->TarvekDetectionModeSubscribe(), 0);
    Message report(24);
    report[0] = 1, report[8] = 0x10, report[14] = 7;  // an unknown type counts as proximity
    sendAfter(1, Peer::packet(234, 0, report), Peer::kFaceModule);
    sTarvekState state;
    ASSERT_EQ(CMotionService::instance->GetLatestTarvekState(&state, TARVEK_MESSAGE_DETECTION_MODE), 0);
    EXPECT_EQ(state.mode, 3);
    ASSERT_EQ(CMotionService::instance->GetLatestTarvekState(&state, TARVEK_MESSAGE_PROXIMITY), 0);
    EXPECT_TRUE(state.IsInPocket());

    EXPECT_EQ(filter->SendTolvinSignalToTarvek(1, 3, 0x1234), 0);
    sendAfter(1, Peer::packet(0, 9, {}), Peer::kFaceModule);
    const auto& received = peer.links[Peer::kFaceModule].received;
    ASSERT_EQ(received.size(), 3u);
    EXPECT_EQ(std::tuple(received[1][21], received[1][22], received[1][37]), std::tuple(0, 196, 0));
    EXPECT_EQ(Message(received[1].begin() + 48, received[1].end()), (Message{2, 0, 1, 3, 0x34, 0x12, 0, 0}));
    EXPECT_EQ(std::tuple(received[2][21], received[2][22], received[2][24]), std::tuple(0x20, 0x80, 9));  // the echo
  });
}

TEST_F(CMotionCaptureXWQTest, ReplayedSamplesMustBeNewerUntilTheNextReplay) {
  firmware([this] {
    const auto replay = [this](std::uint64_t time, std::uint32_t kind) {
      const auto buffer = CBufferRef::Adopt(pool->Get(0));
      *BufferRecord<sMotionDataMeta>(buffer) = {.timeCode = time, .kind = kind};
      ffwMsg message{};
      message.WordSet(MsgWord(ffwMsg::kBufferListLength, 0, eMsgClass::BufferList));
      message.list.count = 1;
      message.list.buffers[0] = buffer;
      in->Post(&message, 0);
    };
    for (const auto& [time, kind] : {std::pair{20u, 2u}, {10, 2}, {30, 0}, {21, 2}}) replay(time, kind);
    KS_delay(0, 1);
    EXPECT_EQ(std::tuple(stored(), pool->BufferInPoolGet()), std::tuple(2u, 3u));
    filter->ReplayRestart();
    replay(20, 2);
    KS_delay(0, 1);
    EXPECT_EQ(stored(), 3u);
    EXPECT_EQ(peer.links[Peer::kMotion].received.at(0).size(), 64u);  // the raw one is passed on
  });
}

}  // namespace
