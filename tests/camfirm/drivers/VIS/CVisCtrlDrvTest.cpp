/*
 * Exercises the stabilisation driver on a simulated engine: when it waits for motion, which
 * samples a frame receives, how it divides the picture and what lens correction adds to its mesh.
 * Samples enter through the motion service and frames mostly through Bench::process(). The driver
 * returns the size of its mesh in 32-bit words and leaves its internals in the debug and warp
 * sections of the host record, where the tests read them.
 */
#include "camfirm/drivers/VIS/CVisCtrlDrv.h"

#include <cmath>
#include <functional>
#include <memory>
#include <vector>

#include "camfirm/IspEngine/Tq11/CIspHWRegConfigTq11.h"
#include "camfirm/IspEngine/driver/GdcTypes.h"
#include "camfirm/IspEngine/driver/Tq11/CISPBESProcDrvTq11.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/common/AlgoMisc/AlgoMisc.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/drivers/VIS/VisHostSections.h"
#include "camfirm/service/CMotionService.h"
#include "camfirm/service/CServices.h"
#include "tests/camfirm/IspTest.h"

namespace {

constexpr std::uint64_t kMillisecond = 6000;  // ticks of the time code

// A driver for the first camera, whose frames of 1920 x 1080 fill the output.
struct Bench {
  // Members are built in the order of their declaration: the scaler takes the pointer to the image
  // block, so image has to come first, and the services outlive the driver.
  explicit Bench(CObject* parent)
      : services(new CServices("Services", nullptr)),
        image(new CIspHWRegConfigTq11("Image", parent, 0, false)),
        scaler(new CISPBESProcDrvTq11("BES", parent, image.get(), nullptr)),
        driver(new CVisCtrlDrv("VIS", parent, 0)),
        meta(new sMetaData{}),
        record(0x12000 / 4) {
    // The offsets count bytes from the start of the record: debug follows the header and warp
    // follows debug. They are filled in before host() is asked for the sections.
    auto* header = reinterpret_cast<sCIspMetaDataShared*>(record.data());
    header->sectionCount = kHostMetaSectionCount;
    header->offsets[kHostMetaVisDebug] = sizeof *header;
    header->offsets[kHostMetaVisWarp] = sizeof *header + sizeof(sCIspMetaDataSharedVisDebug);
    debug = host().Get<sCIspMetaDataSharedVisDebug>();
    warp = host().Get<sCIspMetaDataSharedVisWarp>();
    // The frame rate has eight fraction bits; exposure and readout are in microseconds, here 4 ms
    // and 8 ms.
    meta->frameRate = 30 << 8;
    meta->frameHeight = meta->inputRect.height = 1080;
    meta->readoutTime = 8000;
    meta->ae.exposureTime = 4000;
    driver->SwitchesSet(true, true);
  }

  HostMetaData host() { return {record.data(), record.size() * 4}; }

  void move(std::uint64_t timeCode, double angle = 0) const {
    const sMotionDataMeta sample{.timeCode = timeCode,
                                 .kind = sMotionDataMeta::kParsed,
                                 .attitude = {std::cos(angle / 2), std::sin(angle / 2), 0, 0},
                                 .gravity = {0, -1, 0}};
    CMotionService::instance->AddMotionData(&sample);
  }

  std::uint32_t process(std::uint64_t timestamp, const CVisCtrlDrv::Distortion* distortion = nullptr) {
    meta->timestamp = timestamp;
    return driver->Process(host(), *meta, *scaler, {1920, 1080, 1920, 1080, 1920, 1080}, {mesh, kMeshWords},
                           distortion);
  }

  std::unique_ptr<CServices> services;
  std::unique_ptr<CIspHWRegConfigTq11> image;
  std::unique_ptr<CISPBESProcDrvTq11> scaler;
  std::unique_ptr<CVisCtrlDrv> driver;
  std::unique_ptr<sMetaData> meta;
  std::vector<std::uint32_t> record;
  static constexpr std::uint32_t kMeshWords = 432;
  std::int32_t mesh[kMeshWords] = {};
  sCIspMetaDataSharedVisDebug* debug;
  sCIspMetaDataSharedVisWarp* warp;
};

class CVisCtrlDrvTest : public EngineTest {
 protected:
  void withBench(const std::function<void(Bench&)>& body) {
    createEngine();
    inTask([&] {
      AlgoMisc::CreateInstance();
      // The temporary bench is destroyed at the end of this statement, before the AlgoMisc
      // instance is deleted. That instance's pointer is cleared as well, so it does not dangle.
      body(*std::make_unique<Bench>(board));
      delete std::exchange(AlgoMisc::mpInstance, nullptr);
    });
  }
};

TEST_F(CVisCtrlDrvTest, AFastFrameWaitsForItsLastRows) {
  withBench([](Bench& bench) {
    struct Case {
      std::uint16_t framesPerSecond;
      std::int64_t newest;  // milliseconds after the frame's start; the last row needs 8.6
      double wait;
    };
    // At 30 frames per second the driver goes ahead without the last rows. At 120, a sample 5 ms
    // into the frame costs a wait of about 6 ms, while one from 40 ms before it is too old to wait
    // for.
    for (const Case& c : {Case{30, 5, 0}, {120, 9, 0}, {120, 5, 6}, {120, 0, 10}, {120, -40, 0}}) {
      const std::uint64_t now = IspTimeCodeGet();
      bench.meta->frameRate = c.framesPerSecond << 8;
      // A negative newest wraps in unsigned arithmetic, yet the sum is right: -40 gives now -
      // 240000 ticks.
      bench.move(now + c.newest * kMillisecond);
      bench.process(now);
      EXPECT_NEAR((IspTimeCodeGet() - now) / double{kMillisecond}, c.wait, 1.1) << c.framesPerSecond << " " << c.newest;
    }
  });
}

TEST_F(CVisCtrlDrvTest, EachFrameGetsTheNewSamples) {
  withBench([](Bench& bench) {
    constexpr std::uint64_t kStart = 10'000'000, kInterval = 5 * kMillisecond;
    std::uint64_t time = kStart;
    const auto moveUntil = [&](std::uint64_t end) {
      for (; time < end; time += kInterval) bench.move(time, 0.001 * (time / kInterval % 4));
    };
    // The first frame starts 10 ms early: 4 ms of exposure, and 6.
    const std::uint64_t frame = kStart + 100 * kInterval;
    moveUntil(frame + 4 * kInterval);
    EXPECT_GT(bench.process(frame), 0u);
    // Four samples lie 0, 5, 10 and 15 ms after the frame's start, and three before it.
    EXPECT_EQ(bench.debug->frameIn.motionCount, 4u + 3);
    EXPECT_EQ(bench.warp->count, 34u);
    EXPECT_NEAR(bench.warp->matrices[0][0], 1 / 1.1, 1e-5);

    moveUntil(frame + 10 * kInterval);
    bench.process(frame + 6 * kInterval);
    // Just the six samples added since the last frame, at intervals 4 to 9, are passed on.
    EXPECT_EQ(bench.debug->frameIn.motionCount, 6u);
    EXPECT_TRUE(bench.debug->gvsCore.motion.found);

    // The history begins anew.
    CMotionService::instance->Reset();
    moveUntil(frame + 16 * kInterval);
    bench.process(frame + 12 * kInterval);
    EXPECT_EQ(bench.debug->frameIn.motionCount, 6u);

    // While stabilisation is off, only the newest samples are kept.
    bench.driver->SwitchesSet(false, false);
    // These frames add 50 * 6 = 300 samples, of which 127 remain once the switch is on again.
    for (int frames = 0; frames < 50; ++frames) {
      moveUntil(time + 6 * kInterval);
      EXPECT_EQ(bench.process(time), 0u);
    }
    // With the second switch off the samples still reach the core, but no mesh is made.
    bench.driver->SwitchesSet(true, false);
    EXPECT_EQ(bench.process(time), 0u);
    EXPECT_EQ(bench.debug->frameIn.motionCount, 127u);
    EXPECT_EQ(bench.debug->flags, 1u);
  });
}

TEST_F(CVisCtrlDrvTest, TheBandsReachTheLastRow) {
  withBench([](Bench& bench) {
    // 47 bands of 32 rows end exactly at 1504, so the two larger heights need taller bands: 3024
    // rows take at least 65 in each.
    for (const std::uint16_t height : {1080, 1504, 1536, 3024}) {
      bench.driver->Process(bench.host(), *bench.meta, *bench.scaler, {1920, height, 1920, height, 1920, height},
                            {bench.mesh, Bench::kMeshWords}, nullptr);
      const _sGVSStorageCore& core = bench.debug->gvsCore;
      EXPECT_LE(core.bandCount, 47) << height;
      EXPECT_GE(core.bandCount * core.transform.bandRows, height);
    }
  });
}

TEST_F(CVisCtrlDrvTest, TheSameMeshCorrectsTheLens) {
  withBench([](Bench& bench) {
    GDCHeader header;
    GDCTable table;
    sGdcMetaInfo geometry;
    geometry.validW = 1770;  // of which the picture's proportions leave 1760
    geometry.validH = 1000;
    const CVisCtrlDrv::Distortion distortion = {&header, &table, &geometry};
    const std::uint64_t start = 100 * kMillisecond;
    bench.move(start);
    const std::uint32_t plain = bench.process(start);
    const std::uint32_t corrected = bench.process(start + 33 * kMillisecond, &distortion);
    EXPECT_EQ(corrected - plain, (sizeof table + 12) / 4);
    // The largest 16:9 area in whole steps of 16 x 9 is 1760 x 990, centred at (1920 - 1760) / 2 =
    // 80 and (1080 - 990) / 2 = 45.
    const _sGvsRect& valid = bench.debug->gvsCore.transform.validInput;
    EXPECT_EQ(std::tuple(+valid.x, +valid.y, +valid.width, +valid.height), std::tuple(80, 45, 1760, 990));
  });
}

}  // namespace
