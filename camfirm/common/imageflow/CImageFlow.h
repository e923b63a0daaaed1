#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"

class CAEVorte;
class CAFVorte;
class CAWBVorte;
class CBufferPool;
class CBufferPoolDynamic;
class CICBase;
class CLSC;
class CLTM;
class CPipe;
class CToneCurve;

enum eCImageFlowInput : std::uint32_t {
  FLOW_INPUT_REPROCESS = 0,
  FLOW_INPUT_OFFLINE_FD = 1,
  FLOW_INPUT_GENERAL_PROCESS = 3,
  FLOW_INPUT_USER_AGENT = 4,
  FLOW_INPUT_OFFLINE_FD_DCN = 5
};

enum eLocalRawPool : std::uint32_t { RAW_POOL_SHARED = 0, RAW_POOL_OWN = 1 };

// The graph of filters, pipes and pools through which each channel's frames travel. Binding null unbinds. Nothing is
// behind it yet: requests succeed without effect.
class CImageFlow : public CObject {
 public:
  CImageFlow(const char* name, CObject* parent, std::uint64_t channels);
  ~CImageFlow() override;

  // What serves a channel. Exposure, focus and white balance serve several.
  CICBase* ICGet(std::uint64_t channel) const { return filters_[channel].capture; }
  CAEVorte* AEGet(std::uint64_t) const { return ae_; }
  CAFVorte* AFGet(std::uint64_t) const { return af_; }
  CAWBVorte* AWBGet(std::uint64_t) const { return awb_; }
  CLSC* LSCGet(std::uint64_t channel) const { return filters_[channel].lsc; }
  CLTM* LTMGet(std::uint64_t channel) const { return filters_[channel].ltm; }
  CToneCurve* ToneCurveGet(std::uint64_t channel) const { return filters_[channel].toneCurve; }

  virtual int Setup();
  virtual int SetupAE();
  virtual int SetupAWB();
  virtual int TearDown(std::uint32_t channelMask);
  virtual int SetupHardware(std::uint64_t channel);
  virtual int GetSensorInfo(std::uint64_t channel);  // asks the sensor again
  virtual bool SensorAvailableGet(std::uint64_t channel);

  virtual int Bind(std::uint64_t channel);
  virtual int Unbind(std::uint64_t channel);
  virtual int BindSink(std::uint64_t channel);
  virtual int UnbindSink(std::uint64_t channel);
  virtual int BindDynamicBufferPool(std::uint64_t channel, std::uint32_t kind, CBufferPoolDynamic* pool);
  virtual int BindInput(std::uint64_t channel, eCImageFlowInput input, CPipe* pipe);
  virtual int BindNotificationChannel(std::uint64_t channel, CPipe* pipe);

  // Face detection. The mode has a bit for each input, see sDSCFaceDetection.
  virtual std::uint32_t FDBufferOutputSize();
  virtual int FDEnable(std::uint64_t channel, std::uint32_t mode);
  virtual int FDDisable(std::uint64_t channel, std::uint32_t mode);
  virtual int FDStart(std::uint64_t channel, std::uint32_t mode);
  virtual int FDStop(std::uint64_t channel, std::uint32_t mode);

  virtual std::uint32_t GetDepthMetaDataBufferSize(std::uint64_t channel);
  virtual void LocalRawPoolSelect(std::uint64_t channel, eLocalRawPool pool);
  virtual int ImageCaptureLocalRawOutEnable(std::uint64_t channel, std::uint32_t stride, std::uint32_t width,
                                            std::uint32_t lines, std::uint32_t count, bool compressed, bool still);
  virtual void ThumbnailBufCountSet(std::uint64_t channel, std::uint32_t count);
  virtual int AllocateBufForSifr(std::uint64_t channel, std::uint32_t width, std::uint32_t height);
  virtual int AllocateBufForSplitPD(std::uint64_t channel, std::uint32_t bytes, std::uint32_t count);  // not supported
  virtual int RequestClrBeTileBuffers(std::uint64_t channel, std::uint32_t width, std::uint32_t height,
                                      std::uint32_t offset, std::uint32_t format);
  virtual void MotionCaputreInputInfoGet(CBufferPool** pool, CPipe** pipe);
  virtual bool PDAFAvailableGet(std::uint64_t channel);

 private:
  struct Filters {
    CICBase* capture;
    CLSC* lsc;
    CLTM* ltm;
    CToneCurve* toneCurve;
  };
  Filters* filters_;  // by channel
  CAEVorte* ae_;
  CAFVorte* af_;
  CAWBVorte* awb_;
};
