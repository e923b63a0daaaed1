#pragma once

#include <cstdint>
#include <span>

#include "camfirm/common/misc/BoardDesign.h"
#include "camfirm/drivers/FE/IspTypes.h"
#include "camfirm/filters/LensController/CLensController.h"
#include "camfirm/filters/LensController/DynamicVoltage.h"

class CISPTimer;

// Paces the lens drivers with a hardware timer and the sensors' frame signals, and hands them the frames' buffers. It
// also keeps the rear actuators' supply as low as their currents allow.
class CLensControllerTq10 : public CLensController {
 public:
  using CLensController::CLensController;
  ~CLensControllerTq10() override;

  int NVMDataExchange() override;
  int TearDown() override;  // The filter can be set up again afterwards.

 protected:
  struct Board {
    eBoard design;
    const sDynamicVoltageConfig* config;  // null: the supply is fixed
  };

  void Initialization();  // starts the task; the constructor of the final class calls it
  virtual std::span<const Board> Boards() const;
  virtual std::uint32_t FirstSyncSource() const { return 55; }

 private:
  struct Sync {
    int interruptHandle = 0;
    std::uint32_t rvsyncCount = 0;
    std::uint64_t rvsyncTime = 0, fvsyncTime = 0;
  };

  void CommonInit();
  void ChannelStarted(Channel channel) override;
  void ChannelStopped(Channel channel) override;
  int SignalProcessor(SemaphoreId semaphore) override;
  void BufferProcessor(std::uint64_t pin, std::uint64_t count, CBuffer** buffers, std::uint64_t contextLength,
                       void* context) override;
  void DataProcessor(std::uint64_t pin, std::uint64_t length, void* data) override;
  void ChannelSignalServe(Channel channel, CLensCtrlDrv& driver, SemaphoreId semaphore);
  void AfSignalServe(Channel channel, CLensCtrlAfDrv& driver, SemaphoreId semaphore);
  void FrameProcess(Channel channel, std::span<CBuffer* const> buffers);
  void DynamicVoltageStep();
  void LensCtrlStart(std::uint32_t rateHz);
  void LensCtrlStop();
  static void LensCtrlTimerISRCallBack(std::uint64_t periods, void* filter);
  static int SyncISR(void* filter, std::uint32_t bits, eAispInterruptSource source);

  CISPTimer* ispTimer_ = nullptr;
  SemaphoreId timerSemaphore_ = 0;
  std::uint32_t timerRateHz_ = 0;
  std::uint64_t timerTicks_ = 0;
  std::uint64_t timerLog_[128] = {};  // the time codes of the first interrupts
  std::uint32_t timerLogCount_ = 0;
  Sync syncs_[kChannels];
  sDynamicVoltageConfig dvConfig_;
  std::uint32_t dvLastCode_ = 0;
};
