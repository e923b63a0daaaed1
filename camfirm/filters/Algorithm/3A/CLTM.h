#pragma once

#include "camfirm/bases/CAFilterBase.h"

enum eLTMMode : std::uint32_t {};

// Local tone mapping. It can apply the channel's tone curve too.
class CLTM : public CAFilterBase {
 public:
  using CAFilterBase::CAFilterBase;

  virtual int InitParamsSet(std::uint16_t width, std::uint16_t height, eLTMMode mode);
  virtual int ParamsReset(std::uint16_t width, std::uint16_t height);
  virtual int DeInit();  // forgets the stream that has ended
  virtual int EnableRGBToneCurve(bool on, bool now);
  virtual int StartRGBToneCurve();
  virtual int StopRGBToneCurve();
  virtual int FilterStrengthSet(std::uint16_t strength, bool now);
};
