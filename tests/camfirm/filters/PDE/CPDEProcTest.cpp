/*
 * Runs the depth filter against a simulated depth engine and host, from the loading of its files
 * to the delivery of its maps. Bench wires pools, feeds and taps to all four channels, loads a
 * calibration and four references, and starts everything; a test then sends frames, lets the tasks
 * settle and inspects messages, engine registers and buffer counts. The fixture answers the
 * filter's remote calls in place of the host. Stories run inside a task, and Bench is torn down
 * there too, so checks placed after run() see the filter stopped.
 */
#include "camfirm/filters/PDE/CPDEProc.h"

#include <lz4.h>

#include <random>

#include "camfirm/bases/HostMetaSections.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/common/framework/CRPCClient.h"
#include "camfirm/common/misc/PixelFormats.h"
#include "camfirm/drivers/PDE/CPDEDrvTq11.h"
#include "camfirm/ffw64_rtxc/ffw/CSharedMemory.h"
#include "camfirm/filters/PDE/PDERecords.h"
#include "camfirm/filters/PDE/ReferenceFrame.h"
#include "camfirm/protocol/DataFile.h"
#include "camfirm/service/PowerControlService/CPowerControlService.h"
#include "tests/camfirm/ExtraHeap.h"
#include "tests/camfirm/IspTest.h"
#include "tests/camfirm/drivers/PDE/ModuleCalibration.h"
#include "tests/camfirm/filters/FilterRig.h"

namespace {

using Bytes = std::vector<std::uint8_t>;

constexpr std::uint16_t kOneMetre = 8000;  // in a map of distances

// Runs of every short period between random bytes.
Bytes pattern() {
  // The fixed seed makes every run use the same bytes.
  std::mt19937 random(1);
  Bytes raw;
  while (raw.size() < 50000) {
    const std::size_t period = 1 + random() % 40;
    for (std::size_t i = 0; i < period; ++i) raw.push_back(random());
    // Each byte is copied from one period back, so a run is often longer than its period. With
    // period 3 and 10 repeats, a decoder has to copy from bytes it has only just written.
    for (std::size_t i = random() % 300; i > 0; --i) raw.push_back(raw[raw.size() - period]);
  }
  return raw;
}

Bytes container(const Bytes& raw) {
  // The header takes 64 bytes, of which four words are filled: a marker, 1, the raw size and the
  // compressed size. The buffer starts at LZ4's worst case and is cut to the real size at the end.
  Bytes file(64 + LZ4_compressBound(raw.size()));
  const std::uint32_t size = LZ4_compress_default(reinterpret_cast<const char*>(raw.data()),
                                                  reinterpret_cast<char*>(&file[64]), raw.size(), file.size() - 64);
  const std::uint32_t header[] = {0x765a7249, 1, static_cast<std::uint32_t>(raw.size()), size};
  std::memcpy(file.data(), header, sizeof header);
  file.resize(64 + size);
  return file;
}

TEST(ReferenceFrameTest, DecodesWhatTheLibraryCompressedAndSurvivesDamage) {
  for (const Bytes& raw : {pattern(), Bytes(300, 7)}) {
    const Bytes file = container(raw);
    // The 64 bytes behind the output act as a guard. Nothing may write to them, not even when the
    // input is damaged.
    Bytes out(raw.size() + 64, 0xAA);
    ASSERT_EQ(DecodeLZ4(file.data(), file.size(), out.data(), raw.size()), std::ssize(raw));
    EXPECT_TRUE(std::equal(raw.begin(), raw.end(), out.begin()));
    // Room that is one byte short and a file that is one byte short are told apart by their error
    // codes.
    EXPECT_EQ(DecodeLZ4(file.data(), file.size(), out.data(), raw.size() - 1), kRefTooLarge);
    EXPECT_EQ(DecodeLZ4(file.data(), file.size() - 1, out.data(), raw.size()), kRefNotAContainer);
    for (std::size_t at = 64; at < file.size(); at += 7) {
      // In LZ4 a 255 makes a length go on into the next byte, so this damage tends to ask for huge
      // copies. Some damaged files may still decode, so the result is ignored and only the guard
      // bytes count.
      Bytes damaged = file;
      damaged[at] = 255;
      DecodeLZ4(damaged.data(), damaged.size(), out.data(), raw.size());
    }
    EXPECT_EQ(std::count(out.end() - 64, out.end(), 0xAA), 64);
  }
}

// The filter with everything around it, on all four channels.
struct Bench {
  static constexpr std::uint16_t kWidth = 480, kHeight = 360;  // Stereo needs some 300 rows.
  // The exposure and output sections can share an offset because a frame carries one or the other:
  // live frames the first, reprocessed frames the second.
  static constexpr std::uint32_t kInputAt = 1024, kSectionAt = 2048, kOutputAt = 4096, kExposureAt = 4096;

  explicit Bench(CPlatformEnvironment& env)
      : client("RPCDaemon", nullptr, 56, env.ChannelManagerGet("IO_T2H"), env.ChannelIndexGet("IO_T2H")) {
    power.SetPMUBaseAddress(camhw::PowerDomains::kBase);
    for (std::uint64_t channel = 0; channel < 4; ++channel) {
      filter.BindInput(channel, 0, CPDEPROC_INPUT_SYNC, &pairs[channel]);
      for (const auto pool : {CPDEPROC_POOL_NORMALIZED, CPDEPROC_POOL_DEPTH, CPDEPROC_POOL_NORMALIZED2})
        filter.BindBufferPool(channel, 0, pool, &maps);
      filter.BindBufferPool(channel, 0, CPDEPROC_POOL_META, &metas);
      filter.BindBufferPool(channel, 0, CPDEPROC_POOL_GMS_INTERNAL, &points);
      filter.BindOutput(channel, 0, CPDEPROC_OUTPUT_FRAME, &sink);
      filter.BindOutput(channel, 0, CPDEPROC_OUTPUT_IC, &capture);
      configure(channel, kWidth, kHeight);
    }
    // Channel 3 alone also takes single infrared frames and has the extra depth output that faces
    // listens to.
    filter.BindInput(3, 0, CPDEPROC_INPUT_VIDEO, &ir);
    filter.BindOutput(3, 0, CPDEPROC_OUTPUT_DEPTH, &faces);

    const sCIspCmdChTolvinCalibration module = moduleCalibration();
    filter.TolvinSetCalib(load(255, &module, sizeof module));
    // Points at the file in shared memory that was handed to the filter. Tests read corrections
    // from it and change it under the running filter.
    calibration = static_cast<sCIspCmdChTolvinCalibration*>(files.back());
    for (std::uint32_t index = 0; index < 4; ++index) {
      Bytes file = container(pattern());
      // The sparse references are for 20, 30 and 40 degrees in slots 0 to 2; the fourth file holds
      // the dense pattern.
      const sTolvinRefTrailer trailer = index < 3 ? sTolvinRefTrailer{index, PATTERN_SPARSE, 20.0 + 10 * index, 0}
                                                  : sTolvinRefTrailer{0, PATTERN_DENSE, 20, 0};
      file.insert(file.end(), reinterpret_cast<const std::uint8_t*>(&trailer),
                  reinterpret_cast<const std::uint8_t*>(&trailer + 1));
      // Each reference is loaded twice, so that replacing one is exercised as well. Both copies
      // stay in files until the end.
      for (int again = 0; again < 2; ++again) filter.TolvinSetRef(load(0x100 + index, file.data(), file.size()));
    }
    filter.Start();
    for (std::uint64_t channel = 0; channel < 4; ++channel) filter.ChannelStart(channel);
  }
  // Channels stop first, then the filter, and only then is the memory of the files freed, because
  // the filter works with it until it has stopped.
  ~Bench() {
    for (std::uint64_t channel = 0; channel < 4; ++channel) filter.ChannelStop(channel, -1);
    filter.Stop();
    for (void* file : files) CSharedMemory::Free(file);
  }

  void configure(std::uint64_t channel, std::uint16_t width, std::uint16_t height) {
    // The line length stays that of the pool's buffers, whatever size a test asks for.
    const sPDEOutputConfig config = {CPDEPROC_POOL_DEPTH, width, height, 2 * kWidth, 0};
    filter.OutputConfig(channel, &config);
  }
  // Copies the data into shared memory, which Bench owns from then on, and describes it in a load
  // command. The command lives in lastLoad, so the returned pointer is good only until the next
  // call.
  const sCIspCmdChDataFileLoad* load(std::uint32_t type, const void* data, std::uint32_t size) {
    files.push_back(
        std::memcpy(CSharedMemory::Malloc(size, 0, nullptr, nullptr, CACHE_MODE_LEGACY, "", 0), data, size));
    return &(lastLoad = {{}, type, static_cast<std::uint32_t>(reinterpret_cast<std::uintptr_t>(files.back())), size});
  }
  // Sends one frame with its metadata. The defaults describe a stable live frame with the sparse
  // pattern, and change runs after them, so it can override each one. Passing a buffer in
  // reprocessed makes it a stored frame with a request for half the height. The local references
  // end with the call, so pool counts afterwards show what the filter still holds.
  void send(
      rig::Feed& feed, std::uint32_t number, const std::function<void(sMetaData&)>& change = [](sMetaData&) {},
      CBuffer* reprocessed = nullptr) {
    // Odd and even frame numbers take their images from different pools, so consecutive frames
    // differ in line length.
    const CBufferRef image = images[number % 2].take(), record = records.take(), host = records.take();
    sMetaData& meta = *BufferRecord<sMetaData>(record);
    meta.frameNumber = meta.syncTag = number;
    meta.rawPixelInfo.pixelFormat = FE_RAW14;
    meta.rawPixelInfo.packing = FE_UNPACKED;
    meta.projectorMode = PATTERN_SPARSE;
    meta.ae.strobe.value2 = ~0u;
    meta.pdeSourceRect.width = 1280;
    change(meta);
    sCIspMetaDataShared& header = *HostMetaDataOf(host).Header();
    header.frameNumber = number;
    header.sectionCount = kHostMetaSectionCount;
    header.offsets[kHostMetaDepthFace] = kSectionAt;
    header.offsets[kHostMetaInput] = kInputAt;
    if (!reprocessed) {
      header.offsets[kHostMetaAE] = kExposureAt;
      HostMetaDataOf(host).Get<sCIspMetaDataSharedAE>()->isStable = 1;
      return feed.send({image, record, host});
    }
    header.offsets[kHostMetaOutput] = kOutputAt;
    HostMetaDataOf(host).Get<sCIspMetaDataSharedInput>()->inputMode = sCIspMetaDataSharedInput::kInputMemory;
    auto& request = *HostMetaDataOf(host).Get<sCIspMetaDataSharedOutput>();
    request.reprocessKind = 9;
    request.width = kWidth;
    request.height = kHeight / 2;
    feed.send({image, record, host, reprocessed});
  }
  // Gives the filter's tasks time to finish and then takes the next message, or nothing if none
  // came. An empty result is therefore how a test sees that a frame was held back or refused.
  std::optional<rig::Message> result() {
    rig::settle(40);
    return sink.next();
  }
  template <typename Record>
  Record toCapture(std::size_t offset) {
    ffwMsg message = {};
    EXPECT_EQ(capture.Pend(&message, 0), 0);
    Record record;
    std::memcpy(static_cast<void*>(&record), reinterpret_cast<std::uint8_t*>(&message) + offset, sizeof record);
    return record;
  }

  CRPCClient client;
  CPowerControlServiceTq11 power{"Power", nullptr};
  rig::Pool images[2] = {{3, 2560 * 1312, 2560}, {3, 2240 * 1312, 2240}};  // The camera's pools differ in their lines.
  rig::Pool records{18, sizeof(sMetaData)}, maps{12, 2 * kWidth*kHeight, 2 * kWidth}, points{1, 64064}, metas{2, 4096};
  rig::Feed ir, pairs[4];
  rig::Tap sink, capture, faces;
  // Declared after the pools, feeds and taps, so it is destroyed before the things it is bound to.
  CPDEProc filter{"PDE", nullptr, 57, 0};
  std::vector<void*> files;
  sCIspCmdChDataFileLoad lastLoad;
  sCIspCmdChTolvinCalibration* calibration;
};

// The reference points into the message's metadata buffer, so the message must be kept for as long
// as it is used.
const sCIspMetaDataSharedPDE& sectionOf(const rig::Message& result) {
  return *HostMetaDataOf(result[0]).Get<sCIspMetaDataSharedPDE>();
}
// The last sample tells whether a map was filled to its very end.
std::uint16_t lastSample(const CBuffer* map) {
  return reinterpret_cast<std::uint16_t*>(map->address[0])[map->size[0] / 2 - 1];
}

struct CPDEProcTest : IspTest {
  CPDEProcTest() {
    // Plays the host's side of the correction call. It reports the call itself as done, puts the
    // status chosen by the test into the exchange, and writes 0.5 into the calibration it was
    // given, which lets tests see whether a correction arrived. gmcStatus has to be set before the
    // frame that triggers the call.
    host.channels.serve = [this](std::uint32_t address) {
      sBackChannelRpc& rpc = host.window.at<sBackChannelRecord>(address)->rpc;
      ASSERT_EQ(rpc.identifier, 13u);
      rpc.result = 0;
      auto& exchange = *host.window.at<sGMCExchange>(rpc.buffers[2].address);
      gmcKind = exchange.kind;
      exchange.result.status = gmcStatus;
      host.window.at<sCIspCmdChTolvinCalibration>(rpc.buffers[1].address)->refToCamTranslation[1] = 0.5;
      ++gmcRuns;
    };
  }
  void run(const std::function<void(Bench&)>& story) {
    // Bench is created on the heap inside the task and lives until the story returns, so its
    // destructor runs in the task too.
    inTask([&] { story(*std::make_unique<Bench>(*environment)); });
  }

  camhw::DepthEngine& engine = host.chip.depthEngine;
  double gmcStatus = 0;
  int gmcRuns = 0;
  sGMCExchange::Kind gmcKind = {};
};

TEST_F(CPDEProcTest, StructuredLightDeliversDepthFromTheNearestReferenceAndGuardsTheProjector) {
  run([&](Bench& b) {
    std::uint32_t frame = 0;
    // The references are for 20, 30 and 40 degrees. 24.9 is nearer to 20, the midpoint 25.0 goes
    // to the warmer one, and temperatures beyond either end take the outermost.
    for (const auto& [temperature, index] : {std::pair{24.9f, 0}, {25.0f, 1}, {80.0f, 2}, {-5.0f, 0}}) {
      b.send(b.ir, ++frame, [t = temperature](sMetaData& meta) { meta.projectorTemperature = t; });
      const auto result = b.result();
      ASSERT_TRUE(result);
      EXPECT_EQ(sectionOf(*result).referenceType, 0x100u + index);
      EXPECT_EQ(sectionOf(*result).width, 444);
      EXPECT_EQ(lastSample((*result)[5]), kOneMetre);
      EXPECT_EQ(b.faces.next()->context().width, Bench::kWidth);
    }
    EXPECT_EQ(b.calibration->refToCamTranslation[1], 0.5);
    EXPECT_EQ(b.toCapture<sPDEProjectorSafety>(16).word, 1u);
    engine.pixelsWithDepth = 10000;
    b.send(b.ir, 9);
    EXPECT_EQ(sectionOf(*b.result()).projectorSafe, 0);
    // The verdict against the projector adds bit 16 to the word, which goes from 1 to 0x10001.
    EXPECT_EQ(b.toCapture<sPDEProjectorSafety>(16).word, 0x10001u);
  });
  EXPECT_FALSE(host.chip.powerDomains.isOn(6));
}

TEST_F(CPDEProcTest, TheEngineReadsNothingOutsideItsBuffersWhenFilesAreDamaged) {
  constexpr std::uint64_t kReferenceAddress = 0x1e078;
  run([&](Bench& b) {
    b.send(b.ir, 1);
    ASSERT_TRUE(b.result());
    const std::uint64_t reference = engine.read(kReferenceAddress, 4);

    Bytes file = container(pattern());
    // The damage begins behind the 64 bytes of header, so the file still looks like a container
    // and fails only when it is decoded.
    std::fill_n(&file[64], 40, 255);
    const sTolvinRefTrailer trailer = {0, PATTERN_SPARSE, 20, 0};
    file.insert(file.end(), reinterpret_cast<const std::uint8_t*>(&trailer),
                reinterpret_cast<const std::uint8_t*>(&trailer + 1));
    b.filter.TolvinSetRef(b.load(0x100, file.data(), file.size()));
    b.filter.PropertyWrite(3, 0x400e, 0);
    b.send(b.ir, 2);
    EXPECT_TRUE(b.result());
    // The frame is still delivered, and the engine is pointed at the same reference address as
    // before.
    EXPECT_EQ(engine.read(kReferenceAddress, 4), reference);

    // The images have 1312 lines, so 2000 would reach past their end. The frame is refused before
    // the engine starts, which is why only two passes are counted.
    b.calibration->irHeight = 2000;
    b.filter.PropertyWrite(3, 0x400e, 0);
    b.send(b.ir, 3);
    EXPECT_FALSE(b.result());
  });
  EXPECT_EQ(engine.passes, 2u);
}

TEST_F(CPDEProcTest, AScanRunsTheSameFrameWithEveryRotationAndThenRestoresTheCalibration) {
  gmcStatus = -3;
  run([&](Bench& b) {
    b.filter.PropertyWrite(3, 0x4010, 57005);
    b.send(b.ir, 1, [](sMetaData& meta) { meta.ae.strobe.value2 = 1, meta.ae.bktMode = 13; });
    rig::settle(1000);
    // One frame is enough for all 16 runs. After them the rotation is back at 0 and the held
    // frame's records have been returned.
    EXPECT_EQ(gmcRuns, 16);
    EXPECT_EQ(b.calibration->refToCamRotation[1], 0);
    EXPECT_EQ(b.records.inUse(), 0u);
    b.send(b.ir, 2);
    EXPECT_EQ(sectionOf(*b.result()).gmcControllerStatus, -3);
  });
}

TEST_F(CPDEProcTest, OutsideASequenceAScanReadsItsFirstFrameAgain) {
  constexpr std::uint64_t kPackCode = 0x74;
  constexpr std::uint32_t kTiled = 13;
  gmcStatus = -3;
  run([&](Bench& b) {
    b.filter.PropertyWrite(3, 0x4010, 57005);
    struct {
      std::uint32_t pattern;
      bool isTiled;
    } constexpr kFrames[] = {{PATTERN_SPARSE, false}, {PATTERN_SPARSE, true}, {PATTERN_DENSE, false}};
    // The second sparse frame makes the engine read the tiled copy kept from the first. A change
    // of pattern ends that, and the dense frame is read from its own image.
    for (const auto& [pattern, isTiled] : kFrames) {
      b.send(b.ir, 1, [p = pattern](sMetaData& meta) { meta.projectorMode = p; });
      EXPECT_TRUE(b.result());
      EXPECT_EQ((engine.read(kPackCode, 4) & 15) == kTiled, isTiled);
    }
    b.filter.PropertyWrite(3, 0x400f, 0);
    // Element 4 is on the diagonal of the rotation, so 1 is its value when nothing is turned.
    EXPECT_EQ(b.calibration->refToCamRotation[4], 1) << "a scan that ends undoes its rotation";
    b.send(b.ir, 2);
    EXPECT_TRUE(b.result());
    EXPECT_NE(engine.read(kPackCode, 4) & 15, kTiled);
  });
  EXPECT_EQ(gmcRuns, 3);
}

TEST_F(CPDEProcTest, TheHostCorrectsTheColourCameraToo) {
  run([&](Bench& b) {
    b.filter.PropertyWrite(3, 0x4016, 0);
    for (const std::uint32_t frame : {1, 2}) {
      b.send(b.pairs[3], frame);
      b.send(b.pairs[2], frame);
      rig::settle(100);
      const auto result = b.result();
      ASSERT_TRUE(result);
      // The first frame asks for the correction and still shows state 0; the second shows state 1.
      // There is no further request, so a single run is counted.
      EXPECT_EQ(sectionOf(*result).colourGmc.state, frame - 1);
    }
    EXPECT_EQ(b.calibration->refToCamTranslation[1], 0.5);
  });
  EXPECT_EQ(gmcRuns, 1);
  EXPECT_EQ(gmcKind, sGMCExchange::kColour);
}

TEST_F(CPDEProcTest, AProbingFrameIsCheckedForItsPattern) {
  run([&](Bench& b) {
    b.filter.PropertyWrite(3, 0x4011, 0);
    b.send(b.ir, 1, [](sMetaData& meta) { meta.projectorProbeMode = 1; });
    const auto result = b.result();
    ASSERT_TRUE(result);
    EXPECT_EQ(sectionOf(*result).regsType, PDE_REGS_SPARSE_PROBING);
    EXPECT_EQ(sectionOf(*result).probingRan, 1);
    EXPECT_EQ(sectionOf(*result).probingResult, -1) << "no database of spots";
  });
}

TEST_F(CPDEProcTest, TheRearPairMeetsByFrameNumberAndCorrectsTheWideCamera) {
  // The points are spread over a map of 320 by 240, with x in the low bits and y from bit 16. All
  // of them carry the same two upper fields, so they agree with each other.
  for (std::uint64_t i = 0; i < 3000; ++i)
    engine.points.push_back(i * 37 % 320 | i * 53 % 240 << 16 | 1808ull << 28 | 48ull << 42);
  const auto lead = [](sMetaData& meta) { meta.prevMS = 1; };
  run([&](Bench& b) {
    b.send(b.pairs[0], 100);
    b.send(b.pairs[1], 101, lead);
    // Neither 100 nor 99 matches the wide camera's 101, so nothing may be delivered until the tele
    // camera's own 101 arrives.
    b.send(b.pairs[0], 99);
    EXPECT_FALSE(b.result());
    b.send(b.pairs[0], 101);
    const auto result = b.result();
    ASSERT_TRUE(result);
    EXPECT_EQ(HostMetaDataOf((*result)[0]).Header()->frameNumber, 101u);
    EXPECT_EQ(lastSample((*result)[4]), engine.sample);
    EXPECT_DOUBLE_EQ(b.toCapture<sPDEGMSFit>(136).ppy, 0.6 * 2);

    // The next correction waits for a frame with this one.
    for (const std::uint16_t correction : {0, 1}) {
      for (const int camera : {1, 0})
        b.send(b.pairs[camera], 102 + correction, [&](sMetaData& meta) {
          meta.prevMS = camera == 1;
          meta.lensCal.correctionId = correction;
        });
      ASSERT_TRUE(b.result());
    }
    // Frame 102 still carries correction 0 and adds nothing; frame 103 carries correction 1 and is
    // fitted. The second fit adds to the first: 1.2 + 1.2 = 2.4, with the counter at 2.
    const auto second = b.toCapture<sPDEGMSFit>(136);
    EXPECT_DOUBLE_EQ(second.ppy, 2 * 0.6 * 2);
    EXPECT_EQ(second.counter, 2);

    // Frames 104 and 106 and the wide camera's 106 take all three buffers of the even pool, so
    // none may still be held from before.
    for (const std::uint32_t frame : {104, 105, 106}) b.send(b.pairs[0], frame);
    b.send(b.pairs[1], 106, lead);
    EXPECT_TRUE(b.result()) << "the queue is searched for the partner";
    b.send(b.pairs[1], 107);
    rig::settle(40);
    EXPECT_EQ(b.images[1].inUse(), 0u) << "the wide camera leads, whose frame won't complete it";
    b.filter.ChannelStop(1, -1);
    b.send(b.pairs[0], 108);
    rig::settle(40);
    EXPECT_EQ(b.images[0].inUse(), 0u) << "the tele camera is stopped";
  });
  // The passes belong to the four pairs that met: 101, 102, 103 and 106.
  EXPECT_EQ(engine.passes, 4u);
}

TEST_F(CPDEProcTest, OutOfBoundDepthComesWithMetadataOfItsOwn) {
  run([&](Bench& b) {
    b.filter.EnableOutOfBoundDepth(1, true);
    b.send(b.pairs[1], 7, [](sMetaData& meta) { meta.prevMS = 1; });
    EXPECT_EQ(b.records.inUse(), 1u) << "the host's metadata has gone on with the frame";
    b.send(b.pairs[0], 7);
    const auto result = b.result();
    ASSERT_TRUE(result);
    // One buffer of the filter's own metadata pool is in use, because the host's buffer left
    // before the pair was complete. The frame number has to be carried over into it.
    EXPECT_EQ(b.metas.inUse(), 1u);
    EXPECT_EQ(HostMetaDataOf((*result)[0]).Header()->frameNumber, 7u);
    EXPECT_EQ(sectionOf(*result).predOffsetX, -56);
  });
}

TEST_F(CPDEProcTest, TheRearPairsRawMapsAreFilteredInASecondPass) {
  run([&](Bench& b) {
    // This pool belongs to the story and is gone before the filter, so it has to be unbound at the
    // end. The inner block gives the result's buffers back first.
    rig::Pool raw{4, 640 * 240, 640};
    for (const std::uint64_t channel : {0, 1}) {
      for (const auto pool : {CPDEPROC_POOL_DX, CPDEPROC_POOL_DY}) b.filter.BindBufferPool(channel, 0, pool, &raw);
      const sPDEOutputConfig config = {CPDEPROC_POOL_DX, 320, 240, 640, sPDEOutputConfig::kGmsMode};
      b.filter.OutputConfig(channel, &config);
    }
    b.send(b.pairs[0], 1);
    b.send(b.pairs[1], 1);
    {
      const auto result = b.result();
      ASSERT_TRUE(result);
      EXPECT_EQ(lastSample((*result)[1]), engine.sample);
      EXPECT_EQ(lastSample((*result)[2]), engine.sample);
    }
    for (const std::uint64_t channel : {0, 1})
      for (const auto pool : {CPDEPROC_POOL_DX, CPDEPROC_POOL_DY}) b.filter.BindBufferPool(channel, 0, pool, nullptr);
  });
  EXPECT_EQ(engine.passes, 2u);
}

TEST_F(CPDEProcTest, AStoredFrameIsReprocessedAtItsOwnSize) {
  run([&](Bench& b) {
    const CBufferRef depth = b.maps.take();
    b.send(
        b.ir, 1, [](sMetaData&) {}, depth);
    rig::settle(40);
    const auto result = b.faces.next();
    ASSERT_TRUE(result);
    EXPECT_EQ((*result)[3], depth.Get());
    EXPECT_EQ(result->context().height, Bench::kHeight / 2);
    EXPECT_EQ(reinterpret_cast<std::uint16_t*>(depth->address[0])[0], kOneMetre);
    // The request covers the upper half only: the first sample is written and the last is still 0.
    // The next frame shows that this size doesn't stick to the live output.
    EXPECT_EQ(lastSample(depth), 0);
    b.send(b.ir, 2);
    EXPECT_EQ(lastSample((*b.result())[5]), kOneMetre) << "live frames keep theirs";
  });
}

TEST_F(CPDEProcTest, FrontStereoTakesThreePassesAndDeliversOnce) {
  run([&](Bench& b) {
    // Frame 4 has no partner and must not be paired with the other camera's 5.
    b.send(b.pairs[2], 4);
    b.send(b.pairs[3], 5);
    b.send(b.pairs[2], 5);
    rig::settle(100);
    const auto result = b.result();
    ASSERT_TRUE(result);
    EXPECT_EQ(sectionOf(*result).frontStereo, 1u);
    EXPECT_EQ(lastSample((*result)[6]), engine.sample);
    EXPECT_FALSE(b.result());
  });
  EXPECT_EQ(engine.passes, 3u);
}

TEST_F(CPDEProcTest, AnOversizedOutputIsNotWrittenAndAHungEngineLosesNoBuffer) {
  run([&](Bench& b) {
    // One line more than the buffers hold. The frame is still delivered, but the low two bits of
    // the register at 0x1a000 stay clear and the map isn't written.
    b.configure(3, Bench::kWidth, Bench::kHeight + 1);
    b.send(b.ir, 1);
    EXPECT_TRUE(b.result());
    EXPECT_EQ(engine.read(0x1a000, 4) & 3, 0u);
    // From here on the engine never finishes a pass. The filter has to give up waiting and still
    // shut down, which the log line after the run confirms.
    engine.hangs = true;
    for (std::uint32_t frame = 2; frame < 6; ++frame) b.send(b.ir, frame);
    rig::settle(40);
  });
  EXPECT_TRUE(logged("PDEPowerDown, wait completed, total delay 500"));
}

}  // namespace
