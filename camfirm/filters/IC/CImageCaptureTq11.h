#pragma once

#include <cstdint>

#include "camfirm/drivers/FE/CConfigDrv.h"
#include "camfirm/drivers/FE/CSensorInterface.h"
#include "camfirm/filters/IC/CImageCaptureTq6.h"

class CBufferPoolProxy;

// The capture filter on the front end of generation 11: its interrupts, and the DMA destinations of a frame.
//
// A frame that is written to memory ends exactly once. Arming records which DMA completions the frame must produce, the
// interrupt handlers collect them, and the frame is done when the source is done and the two sets match. A frame with
// side data is ended by its side-band packet instead, whose extra bit keeps the sets from matching.
class CImageCaptureTq11 : public CImageCaptureTq6 {
 public:
  // With `run` the task is started and the filter set up at once.
  CImageCaptureTq11(const char* name, CObject* parent, int priority, std::uint64_t channel, bool run);
  ~CImageCaptureTq11() override;

  using CObject::Info;
  int Info() const override;
  int SignalProcessor(SemaphoreId semaphore) override;

 protected:
  static constexpr int kPorts = 4;
  static constexpr unsigned long kNoSize[1] = {};  // For the one plane of a view, whose size is set when it is linked.

  CImageCaptureTq11(const char* name, CObject* parent, int priority, std::uint64_t channel, std::uint64_t port,
                    bool run);

  // The front end's drivers and the arming of a frame: CImageCaptureTq11.cpp.
  void InstallDevices() override;
  void DmaInputInstall();
  bool SensorInterfaceGo(int port) override;
  int SensorInterfaceUnArm() override;
  bool CheckDestinations(std::uint32_t tries) override;
  bool CheckBusySource() override;
  std::uint32_t InputSourceGet(int kind) override;
  void RawImageProcessIOSetup(CBuffer* raw, sMetaData* frame, const HostMetaData& hostMetadata) override;
  void RawImageProcessSizeSetup(const sCImageSensorConfig* mode, const sCIspMetaDataSharedInput& input) override;
  void RawInputTrigger() override;
  void RawProcessingDone() override;

  // Interrupts: CImageCaptureTq11Interrupts.cpp.
  void InterruptsRegister() override;
  void InterruptsControl(bool mask, int port) override;
  void InterruptsUnregister() override;
  static int AxiErrorISR(void* filter, std::uint32_t status, eAispInterruptSource source);
  static int SideBandISR(void* filter, std::uint32_t status, eAispInterruptSource source);
  static int SideBandInISR(void* filter, std::uint32_t status, eAispInterruptSource source);
  static int SensorInterfaceISR(void* filter, std::uint32_t status, eAispInterruptSource source);
  static int SrcDoneISR(void* filter, std::uint32_t status, eAispInterruptSource source);
  static void MIPIInterruptCallback(void* filter, std::uint32_t line, std::uint32_t status);
  static int RtosStrobeISR(void* filter);

  // Buffers: CImageCaptureTq11Buffers.cpp.
  std::uint32_t RawBufferRequest(bool alternate) override;
  std::uint32_t NonImageBufferRequest(bool sideData);  // Returns 0 if a buffer was needed and there was none, else 1.
  std::uint32_t RawHeightGet(std::uint32_t height) override;
  bool IsSifrFrameDisableInDMA() override;
  void InitSifrBuffer() override;
  void GetThumbOutputDMA() override;
  void SifCompressedSizeProcess(CBuffer* hostMetadata) override;
  void SifBinParamGet(std::uint32_t* xShift, std::uint32_t* yShift) override;
  void SetOutputSize(const sCImageSensorConfig* mode, std::uint16_t width, std::uint16_t height) override;
  void VisionResizeSetup() override;
  void CaptureDataStop(bool quick) override;
  // Describes the phase pixels inside `window` (null: all) to the sensor interface, once for each exposure that is
  // stacked in the frame. Returns the number of phase pixels in one exposure.
  virtual std::uint64_t PDMGetParams(CSensorInterface::PDMParams* params, std::uint64_t exposures,
                                     const sBTRect* window);

 private:
  // Bits of the sets of completions.
  static constexpr std::uint32_t kImageDone = 1u << 0;
  static constexpr std::uint32_t kNonImageDone = 1u << 1;
  static constexpr std::uint32_t kThumbnailDone = 1u << 7;
  static constexpr std::uint32_t kSideDataBufferDone = 1u << 8;  // Never collected.

  struct SideBandPort {
    int inputHandle = 0;
    int outputHandle = 0;
    std::uint32_t inputErrorStatus = 0;
    std::uint32_t outputStatus = 0;
    std::uint64_t inputErrorTime = 0;
  };

  struct SideBandState {
    SideBandPort ports[kPorts];
    std::uint64_t sdpWord = 0;  // The data of the last packet; its low half is 0 if the frame had none.
    std::uint32_t packetStatus = 0;
    std::uint64_t packetTime = 0;
    bool packetLate = false;  // The last packet came after its frame had ended.
    std::uint64_t frameStartTime = 0;
  };

  // 0: not registered.
  struct InterruptHandles {
    int axiError = 0;
    int sourceDone = 0;
    int interfacePrimary = 0;
    int interfaceSecondary = 0;
    int strobe = 0;
    bool depthProjectorRouted = false;
  };

  void InterruptSignal(eIcTrigger trigger) const { KS_ISRsignal(Trigger(trigger)); }
  void InterruptFrameStart();
  void InterruptCollect(std::uint32_t completion);
  void InterruptFrameDone();
  void StrobeInterruptsRegister();
  bool HasStrobeInterrupt() const;
  void FrameStartServe();
  void OnStrobeInterrupt();
  void OnDepthProjectorInterrupt();
  void OnSideBandPacket();
  void TofPacketServe(bool hasData);
  void OnSideBandError();
  bool IsTofSoftwareSynced() const;

  CBufferRef RawBufferTake(bool alternate);
  void RawOutputProgram();
  void SideDataArm();
  void ThumbnailOrSplitPdArm();
  void ThumbnailProgram();
  void ThumbnailDisable();
  void SplitPdViewLink();
  bool IsSifrFrameAbsent() const;
  bool IsSifrFrameRequested() const;

  // The task writes these before it arms a frame; the interrupt handlers afterwards.
  std::uint32_t intCollectDMA = 0;
  std::uint32_t intCollectedDMA = 0;
  bool intCollectPending = false;  // The source was done before the last completion.
  std::uint32_t intCollectDMASideBand = 0;
  std::uint32_t intCollectedDMASideBand = 0;

  InterruptHandles handles_;
  SideBandState sideBand_;
  std::uint64_t interfaceEventTime_ = 0;
  std::uint64_t sourceDoneTime_ = 0;
  CBufferPoolProxy* rawProxy_ = nullptr;
};
