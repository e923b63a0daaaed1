#include "camfirm/filters/MotionCapture/CMotionCaptureBase.h"

#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/MotionCapture/MotionProperties.h"

namespace {

constexpr std::uint64_t kInputs = 1;
constexpr std::uint64_t kPools = 1;

// The test transfers go to the projector module's temperature sensor.
constexpr std::uint8_t kTestDevice = 51;
constexpr std::uint16_t kTestWriteRegister = 136;
constexpr int kTestDbgLevel = 50;

}  // namespace

constinit CMotionCaptureBase* CMotionCaptureBase::instance = nullptr;

CMotionCaptureBase::CMotionCaptureBase(const char* name, CObject* parent, int priority, std::uint64_t outputs)
    : CFilter(name, parent, priority, kInputs, outputs, kPools) {
  instance = this;
}

CMotionCaptureBase::~CMotionCaptureBase() { instance = nullptr; }

int CMotionCaptureBase::StartCapture() { return CFilterCmd::Send(*this, MotionCmd::StartCapture{}); }
int CMotionCaptureBase::StopCapture() { return CFilterCmd::Send(*this, MotionCmd::StopCapture{}); }
int CMotionCaptureBase::MotionDataPostPause() { return CFilterCmd::Send(*this, MotionCmd::Pause{true}); }
int CMotionCaptureBase::MotionDataPostUnpause() { return CFilterCmd::Send(*this, MotionCmd::Pause{false}); }
int CMotionCaptureBase::ReplayRestart() { return CFilterCmd::Send(*this, MotionCmd::ReplayRestart{}); }
int CMotionCaptureBase::XWQRingBufferReset() { return CFilterCmd::Send(*this, MotionCmd::XWQRingBufferReset{}); }

int CMotionCaptureBase::AccelerateSet(std::uint64_t time, std::int32_t x, std::int32_t y, std::int32_t z) {
  return CFilterCmd::Send(*this, MotionCmd::AccelerateSet{time, x, y, z});
}

int CMotionCaptureBase::XWQRingBufferSet(std::uint64_t readAddress, std::uint32_t readLength,
                                         std::uint64_t writeAddress, std::uint32_t writeLength,
                                         std::uint64_t notifierAddress, std::uint32_t notifierValue,
                                         std::uint32_t endpoint) {
  const sXWQRings rings{readAddress, readLength, writeAddress, writeLength, notifierAddress, notifierValue};
  return CFilterCmd::Send(*this, MotionCmd::XWQRingBufferSet{rings, endpoint});
}

// Requests run in the caller's task, because the filter's own has to read their replies.
int CMotionCaptureBase::motionDataRateSet(std::uint32_t* rate) {
  const int result = SetMotionDataRate(rate);
  CLogger::Print("Send MotionData Rate to XWQ. ReturnCode: %d, Send Value: %u\n", result, *rate);
  return result;
}

int CMotionCaptureBase::motionDataRateGet(std::uint32_t* rate) {
  const int result = GetMotionDataRate(rate);
  CLogger::Print("Get MotionData Rate from XWQ. ReturnCode: %d, Get Value: %u\n", result, *rate);
  return result;
}

void CMotionCaptureBase::TestI2CRead(std::uint32_t reg) {
  std::uint8_t data = 0;
  const int result = SendI2CReadMsgToXWQ(0, 0, kTestDevice, static_cast<std::uint16_t>(reg), sizeof data, &data);
  CLogger::Print("SendI2CReadMsgToXWQ() return = %d, readData = %d\n", result, data);
}

void CMotionCaptureBase::TestI2CWrite(std::uint32_t value) {
  const auto data = static_cast<std::uint8_t>(value);
  const int result = SendI2CWriteMsgToXWQ(0, 0, kTestDevice, kTestWriteRegister, sizeof data, &data);
  CLogger::Print("SendI2CWriteMsgToXWQ() return = %d, writeData = %d\n", result, data);
}

int CMotionCaptureBase::PropertyWrite(std::uint32_t id, std::uint32_t value) {
  switch (id) {
    case MC_PROPERTY_I2C_READ:
      TestI2CRead(value);
      return 0;
    case MC_PROPERTY_I2C_WRITE:
      TestI2CWrite(value);
      return 0;
    case MC_PROPERTY_I2C_READ_WRITE: {
      const int level = DbgLevelSet(kTestDbgLevel);
      TestI2CRead(value);
      TestI2CWrite(value);
      DbgLevelSet(level);
      return 0;
    }
    case MC_PROPERTY_TARVEK_REPORT:
      if (value == 1)
        CLogger::Print("XWQ sub. tarvek report. ret %x\n", TarvekReportSubscribe());
      else
        CLogger::Print("XWQ unsub. tarvek report. ret %x\n", TarvekReportUnsubscribe());
      return 0;
    case MC_PROPERTY_TARVEK_DETECTION_MODE:
      if (value == 1)
        CLogger::Print("XWQ sub. tarvek detection mode. ret %x\n", TarvekDetectionModeSubscribe());
      else
        CLogger::Print("XWQ unsub. tarvek detection mode. ret %x\n", TarvekDetectionModeUnsubscribe());
      return 0;
    case MC_PROPERTY_RATE_SET: {
      const int result = SetMotionDataRate(&value);
      CLogger::Print("SetMotionDataRate() return = %d, writeData = %d\n", result, value);
      return 0;
    }
    case MC_PROPERTY_RATE_GET: {
      std::uint32_t rate = 0;
      const int result = GetMotionDataRate(&rate);
      CLogger::Print("GetMotionDataRate() return = %d, readData = %d\n", result, rate);
      return 0;
    }
    default:
      return CFilterCmd::Send(*this, MotionCmd::PropertyWrite{id, value});
  }
}

int CMotionCaptureBase::PropertyRead(std::uint32_t id, std::uint32_t* value) {
  MotionCmd::PropertyRead command{id, *value};
  const int result = CFilterCmd::Ask(*this, &command);
  *value = command.value;
  return result;
}

int CMotionCaptureBase::SendI2CReadMsgToXWQ(std::uint32_t, std::uint8_t, std::uint8_t, std::uint16_t, std::uint8_t,
                                            std::uint8_t*) {
  return 0;
}

int CMotionCaptureBase::SendI2CWriteMsgToXWQ(std::uint32_t, std::uint8_t, std::uint8_t, std::uint16_t, std::uint8_t,
                                             const std::uint8_t*) {
  return 0;
}
