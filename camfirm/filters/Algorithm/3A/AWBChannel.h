#pragma once

#include <array>
#include <cstdint>

#include "camfirm/bases/BracketingParams.h"
#include "camfirm/bases/FrameMessages.h"
#include "camfirm/bases/HostMetaSections.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/drivers/Algorithm/3A/AWB/CAWBAFETq11.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferRef.h"
#include "camfirm/ffw64_rtxc/ffw/CFSM.h"
#include "camfirm/filters/Algorithm/3A/CAWBVorte.h"

namespace awb {

enum State { kStopped, kNormal, kPreflash1, kPreflash1Done, kPreflash2, kPreflash2Done, kMainFlash, kBracketing };

enum Event {
  kStart,
  kStop,
  kPreflash1Finished,
  kPreflash1Frame,
  kPreflash2Finished,
  kPreflash2Frame,
  kMainFlashFrame,
  kNormalFrame,
  kBracketingRequested,
  kBracketingOver,
};

// One camera channel of the white-balance filter.
struct Channel : ffwAllocated {
  // The latest list on an input pin.
  struct Input {
    bool arrived = false;
    std::array<CBufferRef, ffwMsg::kBuffersMaxWithContext> buffers;
  };

  Channel(CAWBVorte& filter, std::uint64_t number, const char* driverName);
  ~Channel();

  void Post(Event event) const { CFSM::instance->PostCallback(fsm, event, nullptr); }
  void BracketingRequest(const sAWBBracketingParams& params);
  void Stop();

  // These are valid while a frame is being processed.
  CBuffer* Buffer(std::uint32_t index) const { return inputs[CAWBBase::INPUT_STATISTICS].buffers[index]; }
  const sMetaData& Meta() const { return *BufferRecord<sMetaData>(Buffer(Stat3ASlot::kMetaData)); }
  HostMetaData Host() const { return HostMetaDataOf(Buffer(Stat3ASlot::kHostMetaData)); }
  sAWBMetaData& Result() const { return *BufferRecord<sAWBMetaData>(result); }
  void StatisticsBind();
  void FlashStateGive(bool flashOn);
  void FlashProject();
  awb::Rgb Light() const;  // The mean colour of the frame, divided by its exposure.

  CAWBVorte& owner;
  const std::uint64_t slot;
  CAWBAFETq11 driver;
  CFSM::Machine* fsm;

  // Settings.
  bool suspendUponAEStable = false;
  std::uint8_t preflash1Frames = 0;
  std::uint8_t preflash2Frames = 0;
  std::uint8_t session = AlgorithmCmd::SessionList::kNoSession;
  SensorConfigAWBParams sensor;

  // The frame.
  std::array<Input, CAWBBase::kInputs> inputs;
  int inputsExpected = 0;
  std::uint8_t role = 0;  // 0: its statistics do not drive white balance.
  sCIspMetaDataSharedAWB* hostSection = nullptr;
  CBufferRef result;

  // Across frames.
  std::uint32_t previousFrame = 0;
  std::uint8_t preflashCountdown = 0;
  sAWBBracketingParams bracketing;  // Its count is that of the frames still to come.
  CBufferRef normalResult;          // The last one before a flash, the host's section that went with it, and the light.
  sCIspMetaDataSharedAWB normalHostSection = {};
  awb::Rgb normalLight = {};
};

}  // namespace awb
