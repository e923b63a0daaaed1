/*
 * Runs a capture filter against simulated hardware, so that tests can steer a sensor and see what
 * the filter delivers. Equip attaches a sensor and an output DMA and starts FrameRun, a chain of
 * timed interrupts that looks at what the filter has programmed into them and into TopLevel. For
 * an armed frame it writes the sensor's frame count into the image buffer, and it raises the
 * frame's interrupts. The filter's messages reach receiver tasks, which copy the records into a
 * list of Frame and release the buffers. LoneCameraTest joins these parts for one camera.
 */
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <vector>

#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/drivers/FE/CConfigDrvTq11.h"
#include "camfirm/drivers/FE/CDMADrvTq11.h"
#include "camfirm/drivers/I2C/CSMBusController.h"
#include "camfirm/drivers/LPDP/CLPDPTq11.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPoolStatic.h"
#include "camfirm/ffw64_rtxc/ffw/CPipe.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/CPlatformISRManager.h"
#include "camfirm/filters/IC/CImageCaptureTq11.h"
#include "tests/camfirm/FrameworkTest.h"
#include "tests/camfirm/LogCapture.h"

namespace capture {

constexpr std::uint16_t kWidth = 96;
constexpr std::uint16_t kHeight = 40;
constexpr std::uint32_t kStride = 2 * kWidth;
constexpr std::uint32_t kHostMetadataBytes = 0x20000;
// This has to agree with Sensor::mode, where 2000 lines of 1000 clocks at 50 MHz also last 40 ms.
constexpr unsigned kFrameMs = 40;
constexpr unsigned kReadOutMs = 30;

// Bits of a sensor interface's status.
constexpr std::uint32_t kFrameStart = 1u << 2;
constexpr std::uint32_t kFrameEnd = 1u << 3;
constexpr std::uint32_t kImageDone = 1u << 4;

// The ISP's top level without its registers: the test raises the sources, and sees which ports are armed.
struct TopLevel : CConfigDrvTq11 {
  explicit TopLevel(machine::Clock& time) : CConfigDrvTq11("TopLevel", nullptr, kIspRegisterBase), clock(time) {}

  // Masks and unmasks are counted, so that IsQuiet finds an unmask without its mask, and a surplus
  // mask as a negative count.
  void Mask(eAispInterruptSource source) override { --unmasked[source]; }
  void Unmask(eAispInterruptSource source) override { ++unmasked[source]; }
  // The base call comes first, since the go word is read back afterwards; a go without
  // destinations leaves the source disarmed. With missNextGo set, one call returns 1 even though
  // the source may be armed, and the flag clears itself.
  std::uint32_t SourceGo(eDataSource source, eRegisterBank bank, eRegisterBank third) override {
    CConfigDrvTq11::SourceGo(source, bank, third);
    armed[source] = IspTopLevel::kGoDestinations.Get(HwRead32(kIspRegisterBase + IspTopLevel::GoWord(source))) != 0;
    return std::exchange(missNextGo, false);
  }
  void TimeCodeGet(std::uint32_t* low, std::uint32_t* high) override {
    const std::uint64_t ticks = clock.now() / (machine::Clock::kHz / IspTimestampFrequency());
    *low = static_cast<std::uint32_t>(ticks);
    *high = static_cast<std::uint32_t>(ticks >> 32);
  }
  void Raise(eAispInterruptSource source, std::uint32_t bits) {
    // An interrupt raised while its source is masked is lost, not kept for a later unmask.
    if (unmasked[source] > 0) handlers_.Call(source, bits, source);
  }
  bool IsQuiet() const {
    return std::ranges::all_of(unmasked,
                               [this](auto& entry) { return entry.second == 0 && handlers_.IsEmpty(entry.first); });
  }

  machine::Clock& clock;
  std::map<eAispInterruptSource, int> unmasked;
  std::map<eDataSource, bool> armed;
  bool missNextGo = false;
};

// Keeps the address and the enable state but moves no data itself; FrameRun does the writing. It
// doesn't test the address for null, so DMAConfig has to come before a frame that is both armed
// and enabled.
struct OutputDma : CDMADrvTq11Dst {
  explicit OutputDma(CObject* parent)
      : CDMADrvTq11Dst("Dma", parent, IspBankAddress(0) + 0x79000, IspBankAddress(1) + 0x79000) {}
  void Enable(bool on) override { enabled = on; }
  void DMAConfig(const void* to, std::uint16_t, std::uint16_t, std::uint16_t) override {
    address = static_cast<std::int32_t*>(const_cast<void*>(to));
  }

  bool enabled = false;
  std::int32_t* address = nullptr;
};

// A sensor with one mode of 25 frames a second, which keeps what it is told.
struct Sensor : CImageSensor {
  struct Settings {
    std::uint32_t exposure;
    std::uint16_t gain;
    std::uint16_t digitalGain;
    bool operator==(const Settings&) const = default;
  };

  // The timing is copied from mode, which is initialized before this body runs. The line time is
  // in microseconds: 1000 clocks at 50 MHz are 20.
  explicit Sensor(CObject* parent) : CImageSensor("Sensor", parent, 0, nullptr, 0x10, nullptr, false) {
    configCount_ = 1;
    mainClock_ = mode.pixelClock;
    totalH_ = mode.lineLength;
    totalV_ = mode.frameLength;
    lineTime_ = 20;
  }

  std::uint32_t IDGet() const override { return 0x123; }
  int ModuleInfoGet() override { return ++moduleReads, 0; }
  void InfoGet(sCImageSensorInfo* info) const override { info->maxAnalogGain = 0x800; }
  bool IsBootRequired() const override { return bootMs != 0; }
  int Boot() override { return KS_delay(0, bootMs), booted = true, 0; }
  int InitSettingsSet(std::uint32_t) override { return 0; }
  int ConfigSet(std::uint64_t) override { return KS_delay(0, 10), configIndex_ = 0, ++configurations, 0; }
  bool KeepsConfiguration() const override { return true; }
  const sCImageSensorConfig* ConfigGet(std::uint64_t) const override { return &mode; }
  int OutputSizeSet(std::uint16_t, std::uint16_t) override { return 0; }
  int StartPositionSet(std::uint16_t, std::uint16_t) override { return 0; }
  int StreamingStart() override { return streaming_ = true, ++starts, 0; }
  int StreamingStop() override { return streaming_ = false, 0; }
  // Leaving standby sets the sensor streaming without adding to starts, which counts calls of
  // StreamingStart only.
  int Standby(bool on) override { return streaming_ = !on, 0; }
  std::uint16_t FrameRateSet(std::uint16_t value) override { return rate = value; }
  using CImageSensor::AnalogGainUpdate, CImageSensor::DigitalGainUpdate, CImageSensor::ExposureUpdate;
  using CImageSensor::ExposureWithTotalVUpdate, CImageSensor::StreamingStart, CImageSensor::TotalVSizeSet;
  int AnalogGainUpdate(std::uint16_t value) override { return Write(gain, value); }
  int DigitalGainUpdate(std::uint16_t value) override { return Write(digitalGain, value); }
  int ExposureUpdate(std::uint32_t value) override { return Write(exposure, value); }
  int ExposureWithTotalVUpdate(std::uint32_t lines, std::uint32_t value) override {
    return Write(exposure, value), Write(totalV_, lines);
  }
  int TotalVSizeSet(std::uint32_t lines) override { return Write(totalV_, lines); }
  std::uint32_t MaxIntegrationTimeGet(std::uint32_t) const override { return maxExposureUs; }
  std::uint32_t LatchPointLineCountGet(eImageSensorUpdateType) const override { return 1; }
  std::uint32_t SensorAnalogGainQuery(std::uint16_t& value) const override { return value; }

  // With a busResult other than 0 the setting keeps its old value and the caller gets the error,
  // as if the device had not taken the write.
  int Write(auto& setting, std::uint32_t value) {
    if (busResult == 0) setting = value;
    return busResult;
  }
  // The gains act on the frame that is read out next. Its exposure began one frame earlier.
  void FrameStart() {
    // If the exposure goes from 100 to 200 together with a new gain, the next entry is 100 with
    // the new gain, and only the one after it has 200.
    exposed.push_back({std::exchange(integrating, exposure), gain, digitalGain});
    // Counted after the entry is stored, so exposed[n] belongs to frame n, the same number that
    // FrameRun writes into that frame's image.
    ++frames;
  }

  sCImageSensorConfig mode = {.outputWidth = kWidth,
                              .outputHeight = kHeight,
                              .maxFrameRate = 25 * 256,
                              .lineLength = 1000,
                              .frameLength = 2000,
                              .pixelClock = 50'000'000,
                              .blackLevel = 64};
  int bootMs = 0;
  bool booted = false;
  bool dead = false;  // It sends no frames.
  unsigned frameMs = kFrameMs;
  int moduleReads = 0;
  int configurations = 0;
  int starts = 0;
  std::int32_t frames = 0;
  std::uint16_t rate = 0;
  std::uint16_t gain = 0;
  std::uint16_t digitalGain = 0x100;
  std::uint32_t exposure = 0;
  std::uint32_t integrating = 0;
  std::vector<Settings> exposed;  // By the count of the frame.
  int busResult = 0;
  std::uint32_t maxExposureUs = 39'000;
};

// The serial link, as far as it carries side data.
struct Link : CLPDPTq11 {
  explicit Link(CObject* parent) : CLPDPTq11("Link", parent, 0x2'2bac'0000, 0) {}
  using CLPDPTq11::SidebandDataConfigure;
  void SidebandDataConfigure(std::uint64_t, int, eImageSensorSideBandDataType, std::uint16_t id, bool on) override {
    switches.emplace_back(id, on);
  }
  eSBDataDestination SidebandDMAConfig(std::uint64_t, int, eImageSensorSideBandDataType, std::uint64_t size,
                                       const void*, std::uint32_t, std::uint32_t, std::uint32_t) override {
    bytes = size;
    return {};
  }

  std::vector<std::pair<int, bool>> switches;
  std::uint64_t bytes = 0;
};

// A capture filter whose state the test may read, and in whose task it may run code.
template <typename Base>
struct Open : Base {
  using Base::AeControl, Base::AEUpdatesPending, Base::AEUpdateTrigger, Base::AfControl, Base::flash_, Base::focus_;
  using Base::Base;
  using Base::buffers_, Base::CmdAGCSet, Base::CmdExposureGainSet, Base::CommandFind, Base::commands_, Base::devices_,
      Base::errors_, Base::frame_, Base::fsm_, Base::module_, Base::pair_;
  using Base::flashFsm_, Base::hostMeta_, Base::PDESafetyUpdate, Base::projector_, Base::ProjectorInit,
      Base::ProjectorScriptLoad;
  using Base::pause_, Base::record_, Base::handOver_, Base::sideData_, Base::stream_, Base::timers_, Base::Trigger;
  using Base::ProjectorScriptEnable, Base::ProjectorTarvekSignal, Base::StreamPauseCommand;

  // Runs the work in the filter's task: it is kept in work_, and the kDo command makes
  // CmdProcessor call it there. There is only one work_, so calls must not overlap. With a finite
  // timeout the work should not refer to the caller's locals, as it might still run after the
  // caller has gone on; Halt therefore captures nothing but this.
  int Do(std::function<void()> work, int timeout = kWaitForever) {
    work_ = std::move(work);
    sCIOObjectCmd command;
    command.code = kDo;
    command.word = this->CmdWordNext(sizeof command.code + sizeof(std::uint64_t));
    return this->Cmd(&command, timeout);
  }
  // Other codes go on to the base class, so kDo must differ from the codes that the base handles
  // itself.
  int CmdProcessor(std::int32_t code, std::uint64_t length, std::uint64_t capacity, void* data) override {
    if (code != kDo) return Base::CmdProcessor(code, length, capacity, data);
    work_();
    return 0;
  }

  void Prepare(eStreamingMode mode) {
    Do([&] {
      stream_.format.frameOrigin = mode;
      fsm_.Post(IC_EVENT_START);
    });
  }
  void Stream() {
    Do([&] {
      // While the start task still runs, streaming is only requested and the reply is left for
      // later; otherwise streaming starts at once.
      if (!stream_.startTask.IsRunning()) return this->StartStreaming();
      stream_.streamingStartRequested = true;
      this->ReplyDefer(eIcReply::StreamingStart);
    });
  }
  int Halt() {
    return Do([this] { fsm_.Post(IC_EVENT_STOP); }, 1500);
  }

 private:
  static constexpr std::int32_t kDo = 1000;
  std::function<void()> work_;
};

// What a receiver has seen of one message.
struct Frame {
  sMetaData record;
  sFrameExtraInfo info;
  bool hasImage;
  // It is -1 if the message had no image. For a frame that was written, it is also the index of
  // its settings in Sensor::exposed.
  std::int32_t image;  // The sensor's count of the frame that was written into the buffer.
  bool hasHostMetadata;
  sCIspMetaDataSharedInput hostInput = {};
  sCIspMetaDataSharedAE hostAE = {};
  sCIspMetaDataSharedProjector hostProjector = {};
};

class CaptureTest : public FrameworkTest {
 protected:
  // The consumer of one output. Its slots are those of ICOutSlot, whose first three the statistics share.
  struct Receiver {
    CPipe pipe{"Pipe", nullptr, 2};
    std::vector<Frame> frames;
    bool answers = true;
    // When set, references to the buffers are held in kept, so they don't return to their pools.
    bool keeps = false;
    std::vector<CBufferRef> kept;
  };

  // The pools and receivers of one camera.
  struct Surroundings {
    static std::unique_ptr<CBufferPool> Pool(std::uint64_t count, unsigned long size, unsigned long stride = 0) {
      const unsigned long alignment = 64;
      return std::make_unique<CBufferPoolStatic>("Pool", nullptr, count, 1, &size, &alignment, &stride);
    }
    // These counts repeat those of the pools below and have to change with them.
    bool PoolsAreFull() const {
      return raw->BufferInPoolGet() == 3 && records->BufferInPoolGet() == 6 && hostMetadata->BufferInPoolGet() == 4 &&
             statistics->BufferInPoolGet() == 4;
    }

    std::unique_ptr<CBufferPool> raw = Pool(3, kStride* kHeight, kStride);
    std::unique_ptr<CBufferPool> records = Pool(6, sizeof(sMetaData));
    std::unique_ptr<CBufferPool> hostMetadata = Pool(4, kHostMetadataBytes);
    std::unique_ptr<CBufferPool> statistics = Pool(4, 64);
    Receiver output;
    Receiver statisticsOutput;
  };

  ~CaptureTest() override {
    for (const long task : receivers_) KS_terminate(task);
  }

  // Gives the camera a sensor, which sends a frame in every period in which it streams.
  template <typename Model = Sensor>
  Model* Equip(CImageCaptureTq6& camera, std::uint32_t port) {
    // The new parts get the camera as their parent and are not deleted here. The frame timer runs
    // from now on, but sends nothing until the sensor streams.
    auto* sensor = new Model(&camera);
    auto* dma = new OutputDma(&camera);
    camera.AttachDevice(DEVICE_BUS, CSystemConfigurator::instance->DummyInstanceGet());
    camera.AttachDevice(DEVICE_SENSOR, sensor);
    camera.AttachDevice(DEVICE_DMA_OUT, dma);
    FrameRun(sensor, dma, port);
    return sensor;
  }

  // Pools and pipes are bound by address, so the surroundings have to outlive the camera's use of
  // them.
  void Connect(CImageCaptureTq6& camera, std::uint64_t channel, Surroundings& with) {
    camera.BindBufferPool(channel, 0, CIC_POOL_RAW, with.raw.get());
    camera.BindBufferPool(channel, 0, CIC_POOL_META, with.records.get());
    camera.BindBufferPool(channel, 0, CIC_POOL_HOST_META, with.hostMetadata.get());
    camera.BindBufferPool(channel, 0, CIC_POOL_STAT0, with.statistics.get());
    camera.BindOutput(channel, 0, CIC_OUTPUT_FRAME, Serve(with.output));
    camera.BindOutput(channel, 0, CIC_OUTPUT_STAT0, Serve(with.statisticsOutput));
  }

  static void Frames(int count) { KS_delay(0, count * kFrameMs); }

  LogCapture log;
  CFSM machines{"FSM", nullptr};
  CPlatformISRManager interrupts{"Interrupts", nullptr};
  TopLevel top{machine.clock};
  CSystemConfigurator configurator{"Configurator", nullptr};
  bool clockRuns = true;  // Cleared before the sensors are deleted.

 private:
  CPipe* Serve(Receiver& receiver) {
    receiver.pipe.AttachFilter(&top);
    receivers_.push_back(spawn(70, [&receiver] {
      for (ffwMsg message; receiver.pipe.Pend(&message, kWaitForever) == 0;) Receive(receiver, message);
    }));
    return &receiver.pipe;
  }

  static void Receive(Receiver& receiver, ffwMsg& message) {
    CBuffer** slots = message.list.buffers;
    const auto info = sFrameExtraInfo::From(message.list.context);
    const auto* image = BufferRecord<std::int32_t>(slots[ICOutSlot::kImage]);
    // A message without a record adds no Frame, but its buffers are still released and its sender
    // can still be answered.
    if (const auto* record = BufferRecord<sMetaData>(slots[ICOutSlot::kMetaData])) {
      receiver.frames.push_back(
          {*record, info, image != nullptr, image ? *image : -1, slots[ICOutSlot::kHostMetaData] != nullptr});
      const HostMetaData host(BufferRecord<std::uint8_t>(slots[ICOutSlot::kHostMetaData]), kHostMetadataBytes);
      if (const auto* input = host.Get<sCIspMetaDataSharedInput>()) receiver.frames.back().hostInput = *input;
      if (const auto* ae = host.Get<sCIspMetaDataSharedAE>()) receiver.frames.back().hostAE = *ae;
      if (const auto* light = host.Get<sCIspMetaDataSharedProjector>()) receiver.frames.back().hostProjector = *light;
    }
    // Shares are taken before the release below gives up the message's own references.
    for (CBuffer* buffer : message.Buffers())
      if (receiver.keeps) receiver.kept.push_back(CBufferRef::Share(buffer));
    BuffersRelease({slots, message.list.count});
    if (receiver.answers && info.programmed) KS_signal(info.programmed);
  }

  // As in the hardware, the go and the DMA's address are taken at the start of the frame.
  void FrameRun(Sensor* sensor, OutputDma* dma, std::uint32_t port) {
    interruptAfter(sensor->frameMs, [=, this] {
      // The callbacks hold bare pointers, so they must not touch the sensor once clockRuns is
      // cleared. Returning here also ends the chain.
      if (!clockRuns) return;
      // The next frame is scheduled before the checks below, so the rhythm goes on while the
      // sensor is stopped or dead, and a later start joins it.
      FrameRun(sensor, dma, port);
      if (!sensor->IsStreaming() || sensor->dead) return;
      // A go serves one frame: the exchange clears it even if the DMA is off, and the next image
      // needs another SourceGo.
      const bool written = std::exchange(top.armed[SensorInterfaceSource(port)], false) && dma->enabled;
      if (written) *dma->address = sensor->frames;
      sensor->FrameStart();
      top.Raise(SensorInterfaceInterrupt(port), kFrameStart);
      // The read-out ends before the next frame starts, even if frames are short: with a frameMs
      // of 20 it lasts 19 ms.
      interruptAfter(std::min(kReadOutMs, sensor->frameMs - 1), [=, this] {
        // Streaming is not tested again, so a frame that had begun still ends after a stop,
        // whereas a sensor that died meanwhile sends no end.
        if (!clockRuns || sensor->dead) return;
        top.Raise(SensorInterfaceInterrupt(port), kFrameEnd);
        if (written) top.Raise(SensorInterfaceDmaInterrupt(port), kImageDone);
        top.Raise(eAispInterruptSource::SourceDone, SourceDoneBit(SensorInterfaceSource(port)));
      });
    });
  }

  std::vector<long> receivers_;
};

// Channel 0 with a task of its own.
class LoneCameraTest : public CaptureTest {
 protected:
  // Equip has already run by now, as the initializer of the member sensor, so the devices are
  // attached before the camera's task runs. Pools and outputs are bound before Start.
  LoneCameraTest() {
    camera.Run();
    Connect(camera, 0, around);
    camera.Start();
  }
  // This body runs before the members are destroyed, so the timer callbacks are stopped while the
  // camera and its sensor still exist.
  ~LoneCameraTest() override { clockRuns = false; }

  void Start(eStreamingMode mode) {
    camera.Prepare(mode);
    camera.Stream();
  }

  void ExpectCleanStop() {
    EXPECT_EQ(camera.Halt(), 0);
    EXPECT_EQ(camera.fsm_.Get(), IC_STATE_IDLE);
    EXPECT_FALSE(sensor.IsStreaming());
    EXPECT_TRUE(top.IsQuiet());
    // Gives the receiver tasks time to release the last buffers before the pools are counted. A
    // receiver that keeps buffers fails this check.
    KS_delay(0, 1);
    EXPECT_TRUE(around.PoolsAreFull());
  }

  // Declared before the camera and so destroyed after it, which keeps the pools alive for as long
  // as the camera may hold their buffers.
  Surroundings around;
  std::vector<Frame>& frames = around.output.frames;
  Open<CImageCaptureTq11> camera{"IC", nullptr, 60, 0, false};
  Sensor& sensor = *Equip(camera, 0);
};

}  // namespace capture
