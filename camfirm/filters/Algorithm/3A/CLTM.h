#pragma once

#include "camfirm/bases/CAFilterBase.h"
#include "camfirm/drivers/Algorithm/3A/LTMRecords.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferRef.h"
#include "camfirm/service/RoiRecords.h"

class CLTMDrv;
struct sLensShadingMeta;
struct sMetaData;

// Local tone mapping: turns each frame's thumbnail and histograms into the tables of the hardware's block. It can
// supply the channel's tone curve too. A generation's subclass installs the driver and spawns the task.
//
// The properties are those of eLTMProperty. While frames arrive, a write of LTM_PROPERTY_SETTLE is acknowledged only
// when the next result has been sent.
class CLTM : public CAFilterBase {
 public:
  enum eInput : std::uint32_t { INPUT_STATISTICS, INPUT_ALGOCONTROL, kInputs };
  enum eOutput : std::uint32_t { OUTPUT_RESULT, kOutputs };
  enum ePool : std::uint32_t { POOL_RESULT, kPools };

  using CAFilterBase::CAFilterBase;
  using CIOObject::IsStopped;
  using CObject::Info;
  int Info() const override;
  int DbgLevelSet(int level) override;

  virtual int InitParamsSet(std::uint16_t width, std::uint16_t height, eLTMMode mode);
  virtual int ParamsReset(std::uint16_t width, std::uint16_t height);
  virtual int ModeSet(eLTMMode mode);
  virtual int ParamsConfigure(const sLTMConfigureParams* params);
  virtual int DeInit();                                             // forgets the stream that has ended
  virtual int FilterStrengthSet(std::uint32_t strength, bool now);  // Does not wait for the filter.
  virtual int FilterStrengthGet(std::uint32_t* strength);
  virtual int MSControlEnable(bool on);
  virtual int EnableRGBToneCurve(bool on);
  virtual int StartRGBToneCurve();
  virtual int StopRGBToneCurve();
  virtual int EnableHLGGammaCurve(bool on);
  virtual int ltmUpdateStart();
  virtual int ltmUpdateStop();
  virtual int ltmUpdateSuspend();
  virtual int ltmUpdateResume();
  virtual int ltmNShotUpdate(std::uint16_t count);

  void Started() override;
  void Stopped() override;
  int CmdProcessor(std::int32_t code, std::uint64_t length, std::uint64_t replyCapacity, void* data) override;
  void BufferProcessor(std::uint64_t pin, std::uint64_t count, CBuffer** buffers, std::uint64_t contextLength,
                       void* context) override;

 protected:
  virtual void ProcessFDInput(const sMetaData* meta);  // Hands the newest faces to the driver.
  virtual int ResetInternalState();

  // Computes a result from `histograms_` and the thumbnail, and passes it to ResultPost unless updates are suspended.
  // Returns kFailed if no buffer is free.
  int FrameProcess(const sMetaData& meta, std::span<const std::uint16_t> thumbnail, std::uint32_t samplesPerPixel,
                   const sLensShadingMeta* shading, bool still);
  virtual void ResultPost(CBuffer* result, bool still);

  CLTMDrv* driver_ = nullptr;
  ltm::Histograms histograms_ = {};

 private:
  struct Handlers;

  void FrontEndStatisticsProcess(std::span<const CBufferRef> inputs);
  void SettleAcknowledge();

  CLTMDrv* alternativeDrivers_[2] = {};
  bool streaming_ = false;  // A result has been computed since the start.
  bool acknowledgePending_ = false;
  bool rgbToneCurveEnabled_ = false;
  sCIspFDProcFaceDescr faces_[fdLTMMetaData::kFacesMax] = {};
  _sROIInfoNode faceNode_;
  sCIOObjectCmd strengthCmd_;
};
