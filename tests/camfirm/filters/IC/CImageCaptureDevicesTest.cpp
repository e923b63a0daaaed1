/*
 * Checks how the camera finds and uses its attached devices: the probing order, calibration
 * sections read over a bus, replacement of the sensor, and the description of phase pixels. The
 * fixture joins a camera to an ordinary sensor and keeps a memory image that a test fills and
 * attaches before Run(), after which the sections found can be read from Devices().
 */
#include "camfirm/bases/PDAF/SensorDescr.h"
#include "camfirm/drivers/I2C/CSMBusControllerDummy.h"
#include "camfirm/drivers/NVMParser/CNVStorageKinds.h"
#include "tests/camfirm/drivers/NVMParser/SealedSection.h"
#include "tests/camfirm/filters/IC/CaptureTest.h"

namespace capture {
namespace {

struct Camera : Open<CImageCaptureTq11> {
  Camera() : Open("IC", nullptr, 60, 0, false) {}
  using CImageCaptureTq11::InstallFakeSensor, CImageCaptureTq11::PDMGetParams;
};

// A bus with a module's EEPROM.
struct MemoryBus : CSMBusControllerDummy {
  MemoryBus() : CSMBusControllerDummy("Bus", nullptr) {}
  int Read(std::uint16_t, const std::uint8_t* at, std::size_t, std::uint8_t* to, std::size_t length,
           std::uint32_t) override {
    // The address arrives as two bytes, high byte first: 0x04, 0x00 is offset 1024. An address
    // beyond the image makes at() throw.
    std::copy_n(&memory.at(at[0] << 8 | at[1]), length, to);
    return BUS_OK;
  }
  void Put(std::size_t offset, const std::vector<std::uint8_t>& bytes) { std::ranges::copy(bytes, &memory[offset]); }

  // Filled with 0xff, so whatever a test does not write looks like blank memory.
  std::vector<std::uint8_t> memory = std::vector<std::uint8_t>(0x4000, 0xff);
};

class CaptureDevicesTest : public CaptureTest {
 protected:
  ~CaptureDevicesTest() override { clockRuns = false; }

  MemoryBus bus;
  Camera camera;
  Sensor* sensor = Equip(camera, 0);
};

TEST(ProbeCyclicTest, BeginsWithTheRowThatAnsweredLastAndTriesEachOnce) {
  const int rows[] = {10, 11, 12, 13};
  const struct {
    std::uint64_t start;
    int answers;
    std::vector<int> tried;
    // The expected result is an index, not a row's value. From index 2 the search for 10 wraps
    // past the end and gives 0. When none answers the start comes back, and a start past the end
    // tries nothing.
    std::uint64_t row;
  } cases[] = {{2, 12, {12}, 2}, {2, 10, {12, 13, 10}, 0}, {2, 0, {12, 13, 10, 11}, 2}, {4, 10, {}, 4}};
  for (const auto& c : cases) {
    std::vector<int> tried;
    EXPECT_EQ(ProbeCyclic<int>(rows, c.start, [&](int row) { return tried.push_back(row), row == c.answers; }), c.row);
    EXPECT_EQ(tried, c.tried);
  }
}

TEST_F(CaptureDevicesTest, EachSectionComesFromTheFirstPageInWhichItIsIntact) {
  for (std::uint8_t page = 0; page < 2; ++page) {
    bus.Put(1024 * page, Sealed<std::uint8_t>({4, page}, 30));
    bus.Put(1024 * page + 31, Sealed<std::uint8_t>({1, page, 0x12}, 18));
    bus.Put(1024 * page + 49, Sealed<std::uint32_t>({page}, 477));
    bus.Put(1024 * page + 654, Sealed<std::uint32_t>({0x11, 7, page}, 369));
  }
  // Damages the third byte of the second section in page 0, so only that section must come from
  // page 1. Its bytes there are 1, 1, 0x12, and the last two, low byte first, make 0x1201; the
  // neighbouring sections stay with page 0.
  bus.memory[33] ^= 0x03;
  bus.memory[526 + 124] = 0x5a;
  camera.AttachDevice(DEVICE_BUS, &bus);
  camera.Run();

  const IcDevices& devices = camera.Devices();
  ASSERT_NE(devices.nvSerialNumber, nullptr);
  EXPECT_EQ(devices.nvSerialNumber->GetCurrentBank(), 0u);
  EXPECT_EQ(devices.nvColorCal->GetRgA(), 0x1201);
  EXPECT_EQ(devices.nvLscCal->GetCurrentBank(), 0u);
  EXPECT_EQ(devices.nvDpc->GetCount(), 7);
  std::uint8_t window[4];
  // The area holds 128 bytes, from 526 up to the next section at 654. Four bytes from 126 would
  // cross its end, while four from 124 just fit.
  EXPECT_FALSE(devices.nvDispAlsCal->Read(126, window, 4));
  EXPECT_TRUE(devices.nvDispAlsCal->Read(124, window, 4));
  EXPECT_EQ(window[0], 0x5a);
}

TEST_F(CaptureDevicesTest, ABlankMemoryHasNoSections) {
  camera.AttachDevice(DEVICE_BUS, &bus);
  camera.Run();
  EXPECT_NE(camera.Devices().nvStorage, nullptr);
  EXPECT_EQ(camera.Devices().nvSerialNumber, nullptr);
}

TEST_F(CaptureDevicesTest, TheSensorIsReplacedOnlyWhileNothingIsCaptured) {
  camera.Run();
  camera.Start();
  camera.Prepare(STREAMING_DMA);
  // The camera is prepared at this point, so the request must change nothing. After Halt() an id
  // of 0 still leaves the sensor alone, and only the nonzero id brings in the placeholder.
  camera.Do([&] { camera.InstallFakeSensor(0xbeef); });
  EXPECT_EQ(camera.Devices().sensor, sensor);
  camera.Halt();
  camera.Do([&] { camera.InstallFakeSensor(0); });
  EXPECT_EQ(camera.Devices().sensor, sensor);
  camera.Do([&] { camera.InstallFakeSensor(0xbeef); });
  EXPECT_EQ(camera.Devices().sensor, camera.Devices().placeholderSensor);
}

TEST_F(CaptureDevicesTest, PhasePixelsAreDescribedForEachExposureAsFarAsThereAreEntries) {
  struct PhaseSensor : Sensor {
    using Sensor::Sensor;
    int PDAFInfoGet(std::uint32_t, PDAF::Sensor* out) const override {
      out->descr = &descr;
      out->x = out->y = 0;
      out->width = 640;
      out->height = 480;
      out->binX = out->binY = 1;
      return 0;
    }
    PDAF::SensorDescr descr;
  };
  auto* phase = new PhaseSensor(&camera);
  phase->descr.focusLayout.count = 9;
  for (int i = 0; i < 9; ++i) phase->descr.focusLayout.entries[i] = {i % 4, {8 + i, 6, 40, 15, 16, 32}};
  camera.AttachDevice(DEVICE_SENSOR, phase);

  CSensorInterface::PDMParams params;
  const sBTRect window = {32, 64, 320, 160};
  EXPECT_EQ(camera.PDMGetParams(&params, 2, &window), 9u * 20 * 5);
  EXPECT_EQ(params.entries[2], 32u << 16 | 16 << 4 | 2 << 1 | 1);
  EXPECT_EQ(params.positions[2], 6u << 16 | 10);
  EXPECT_EQ(params.sizes[2], 5u << 16 | 20);
  // Nine entries belong to each exposure, so index 15 is entry 6 of the second. Its x is 8 + 6 =
  // 14, and its y is 6 plus the 160 by which the second exposure is moved down, 166.
  EXPECT_EQ(params.positions[15], 166u << 16 | 14);
}

}  // namespace
}  // namespace capture
