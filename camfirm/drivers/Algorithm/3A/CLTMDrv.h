#pragma once

#include "camfirm/drivers/Algorithm/3A/LTMRecords.h"
#include "camfirm/ffw64_rtxc/ffw/CObject.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"

class CLTMCoreLTM51;
struct sLensShadingMeta;
struct sMetaData;

// The host's settings of local tone mapping and the current faces. A generation's subclass creates the core and feeds
// it.
class CLTMDrv : public CObject {
 public:
  using CObject::CObject;
  using CObject::Info;
  int Info() const override;

  virtual void InitParamsSet(std::uint16_t width, std::uint16_t height, eLTMMode mode);
  virtual int ResetParams(std::uint16_t width, std::uint16_t height);
  virtual void DeInit();
  virtual void Reset();
  virtual int Process(const sMetaData&, const sLTMStatistics&, const sLensShadingMeta*, sLTMMetaDataBuffer&) {
    return kFailed;
  }
  virtual int setFOVCoordinates(const float[4][2]) { return kFailed; }

  void SetMode(eLTMMode mode);
  int Configure(const sLTMConfigureParams* params);
  void SetIIRStrength(std::uint16_t strength);
  std::uint16_t GetIIRStrength() const { return settings_.strength; }
  void SetRGBToneCurveState(eRGBToneCurveState state) { settings_.rgbToneCurveState = state; }
  void SetFaceData(const sCIspFDProcDescr* descriptor, const sCIspFDProcFaceDescr* faces);

  // Both ignore identifiers that they do not know.
  void PropertyWrite(std::uint32_t id, std::uint32_t value);
  void PropertyRead(std::uint32_t id, std::uint32_t* value) const;

 protected:
  // Any other mode keeps the last strength.
  enum eStrengthMode : std::uint32_t { kAutomatic = 0, kManual = 2 };

  struct Settings {
    std::uint16_t strength = 192;
    std::uint16_t savedStrength = 192;  // while frozen
    bool frozen = false;                // at full strength, until the host thaws it or sets another strength
    std::uint16_t manualStrength = 0;
    std::uint16_t appliedStrength = 0;
    std::uint32_t strengthMode = kAutomatic;
    bool settle = false;  // asks for a quick, neutral result
    std::uint32_t hostWord = 9;
    bool genRGBToneCurve = false;
    eRGBToneCurveState rgbToneCurveState = RGB_TONE_CURVE_STOPPED;
    bool hlg = false;
    bool updateSuspended = false;
    std::uint32_t nShotCount = 0;
  };

  CLTMCoreLTM51* core_ = nullptr;  // a child
  Settings settings_;
  fdLTMMetaData faces_ = {};
};
