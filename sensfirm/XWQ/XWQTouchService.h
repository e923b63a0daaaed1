#pragma once

#include "sensfirm/Vnx/service/VnxService.h"
#include "sensfirm/XWQ/XWQMotionSource.h"
#include "sensfirm/XWQ/XWQProximitySource.h"
#include "sensfirm/XWQ/XWQTouchTransport.h"

// The service "ttw": gestures from the touch controller become reports for the host, and the touch controller learns
// what the device is doing.
class XWQTouchService : public VnxService, XWQTouchTransport::Handler {
 public:
  VnxStatus init(RunLoop* runLoop) override;
  void ready(RunLoop* runLoop) override;
  VnxStatus setProperty(std::uint32_t key, const void* data, std::uint32_t length, void* extra) override;
  VnxStatus getDescriptor(void* out, std::uint32_t capacity, std::uint32_t* length) override;
  VnxStatus sendData(std::uint32_t key, const void* data, std::uint32_t length, void* extra,
                     const VnxSendCompletion* completion) override;

 private:
  void touchEvent(XWQTouchTransport::Event event, std::int16_t x, std::int16_t y) override;
  template <typename Ask>
  VnxStatus offer(Ask ask) const;  // to the sources, until one takes it
  void countTap(std::int16_t x, std::int16_t y);
  void reportGesture(std::uint8_t report, std::int16_t x, std::int16_t y);
  void reportPress();
  void post(std::uint32_t flags, const void* report, std::uint32_t length);
  void sendProximity(std::uint8_t state);
  void sendMotion(std::uint8_t state);

  XWQTouchTransport transport_;
  XWQProximitySource proximity_;
  XWQMotionSource motion_;
  XWQTouchDataSource* const sources_[2] = {&proximity_, &motion_};
  bool secondGestureEnabled_ = false;
  bool option_ = false;
  XWQCounters sent_{"00XWQTCH", "Sent Message", "XWQTouchService", 10};
  XWQCounters received_{"10XWQTCH", "Received Message", "XWQTouchService", 10};
};
