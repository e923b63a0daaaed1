#pragma once

#include <cstdint>

#include "camfirm/bases/FilterCommand.h"
#include "camfirm/ffw64_rtxc/ffw/CFilter.h"

enum : std::uint32_t { CMOTIONCAPTURE_INPUT_MOTION = 0 };
enum : std::uint32_t { CMOTIONCAPTURE_POOL_FRAME = 0 };

// The channels of the link to the always-on processor.
enum eXWQEndpoint : std::uint32_t {
  CISP_CMD_XWQISP_ENDPOINT_TYPE_MOTIONDATA = 0,
  CISP_CMD_XWQISP_ENDPOINT_TYPE_CONTROL = 1,  // I2C transfers on the always-on processor's buses
  CISP_CMD_XWQISP_ENDPOINT_TYPE_TOLVIN = 2,   // the face module and the proximity radar
  CISP_CMD_XWQISP_ENDPOINT_TYPES = 3,
};

// The two rings of an endpoint, and the register and value that tell the other processor of new items.
struct sXWQRings {
  std::uint64_t readAddress;
  std::uint32_t readLength;
  std::uint64_t writeAddress;  // without it or its length, nothing is sent on this endpoint
  std::uint32_t writeLength;
  std::uint64_t notifierAddress;
  std::uint32_t notifierValue;
};

namespace MotionCmd {

using StartCapture = PlainCmd<0>;
using StopCapture = PlainCmd<1>;
using PropertyWrite = PropertyCmd<2>;
using PropertyRead = PropertyCmd<3>;
struct AccelerateSet {
  static constexpr std::int32_t kCode = 4;
  std::uint64_t time{};
  std::int32_t x{}, y{}, z{};  // 16.16
};
struct XWQRingBufferSet {
  static constexpr std::int32_t kCode = 5;
  sXWQRings rings{};
  std::uint32_t endpoint{};
};
using XWQRingBufferReset = PlainCmd<6>;
using Pause = ValueCmd<9, bool>;
using ReplayRestart = PlainCmd<10>;

}  // namespace MotionCmd

// The front end of the filter that receives motion samples. Every operation waits for the filter's task, or for a reply
// that this task reads, so none may be called from it.
class CMotionCaptureBase : public CFilter {
 public:
  CMotionCaptureBase(const char* name, CObject* parent, int priority, std::uint64_t outputs);
  ~CMotionCaptureBase() override;

  static constexpr std::uint32_t GetXwqIspInt() { return 103; }  // the interrupt of the rings

  // Samples reach the outputs while there have been more starts than stops, and there is no pause.
  int StartCapture();
  int StopCapture();
  int MotionDataPostPause();
  int MotionDataPostUnpause();
  // Recorded samples are taken in the order of their times. This lets earlier ones follow.
  int ReplayRestart();

  int PropertyWrite(std::uint32_t id, std::uint32_t value);
  int PropertyRead(std::uint32_t id, std::uint32_t* value);
  int AccelerateSet(std::uint64_t time, std::int32_t x, std::int32_t y, std::int32_t z);
  // Replaces the endpoint's rings. The filter logs and ignores an unknown endpoint, and a ring too short for its
  // header.
  int XWQRingBufferSet(std::uint64_t readAddress, std::uint32_t readLength, std::uint64_t writeAddress,
                       std::uint32_t writeLength, std::uint64_t notifierAddress, std::uint32_t notifierValue,
                       std::uint32_t endpoint);
  int XWQRingBufferReset();
  int motionDataRateSet(std::uint32_t* rate);
  int motionDataRateGet(std::uint32_t* rate);

  // Requests to the always-on processor. They return its status, which is 0 for success, or kFailed if the endpoint is
  // not set up or no reply comes in time. Only bits 0-1 and 8-9 of `options` are sent.
  virtual int SendI2CReadMsgToXWQ(std::uint32_t options, std::uint8_t bus, std::uint8_t device, std::uint16_t reg,
                                  std::uint8_t count, std::uint8_t* data);
  virtual int SendI2CWriteMsgToXWQ(std::uint32_t options, std::uint8_t bus, std::uint8_t device, std::uint16_t reg,
                                   std::uint8_t count, const std::uint8_t* data);
  virtual int TarvekReportSubscribe() { return 0; }
  virtual int TarvekReportUnsubscribe() { return 0; }
  virtual int TarvekDetectionModeSubscribe() { return 0; }
  virtual int TarvekDetectionModeUnsubscribe() { return 0; }
  virtual int SetMotionDataRate(std::uint32_t*) { return 0; }
  virtual int GetMotionDataRate(std::uint32_t*) { return 0; }

  static CMotionCaptureBase* instance;

 private:
  void TestI2CRead(std::uint32_t reg);
  void TestI2CWrite(std::uint32_t value);
};
