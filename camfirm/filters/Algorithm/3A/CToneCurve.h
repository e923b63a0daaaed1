#pragma once

#include "camfirm/bases/CAFilterBase.h"
#include "camfirm/bases/StatMessages.h"
#include "camfirm/bases/ToneCurveRecords.h"

class CAEHdrExposureRatio;
class CToneCurveDrv;
struct sCFEStatPixelFilterSelect;

enum e3AControlPixelFilterUsage : std::uint32_t { PIXEL_FILTER_USAGE_DEFAULT = 0 };

// Returns the pixel-filter selections of the eight metering windows, followed by that of the tiles.
const sCFEStatPixelFilterSelect* GetPixelFilterSeletionConfig(std::uint64_t channel, e3AControlPixelFilterUsage usage);

// Turns each frame's RGB histograms into the global tone curve, and advises exposure on the HDR ratio. Its properties
// are those of eToneCurveProperty.
//
// At most one curve is on its way: the next one is computed only from a histogram whose context returns that curve's
// number. A frame that forces a curve ends free running, and until the next start only forced frames get one.
class CToneCurve : public CAFilterBase {
 public:
  enum eInput : std::uint32_t { INPUT_HISTOGRAM, kInputs };
  enum eOutput : std::uint32_t { OUTPUT_CURVE, OUTPUT_HDR, kOutputs };
  enum ePool : std::uint32_t { POOL_RESULT, kPools };

  CToneCurve(const char* name, CObject* parent, int priority);
  using CObject::Info;
  int Info() const override;
  int DbgLevelSet(int level) override;

  // The parameters are 8.8. They hold for the host's own frames; other frames look theirs up by the light level.
  int CurveParamSet(std::int16_t black, std::int16_t whiteWeight, std::int16_t linearityWhite,
                    std::int16_t maxAdjustment, std::int16_t linearityBlack);
  int CurveParamGet(std::int16_t* black, std::int16_t* whiteWeight, std::int16_t* linearityWhite,
                    std::int16_t* maxAdjustment, std::int16_t* linearityBlack);
  virtual int LuxAdaptationTableSet(eToneCurveParam param, const sToneCurveLuxAdapationTable* table,
                                    const sToneCurveLuxAdapationTableBias* bias);
  int HistogramOutputEnable(bool on);

  void Started() override;
  int CmdProcessor(std::int32_t code, std::uint64_t length, std::uint64_t replyCapacity, void* data) override;
  void BufferProcessor(std::uint64_t pin, std::uint64_t count, CBuffer** buffers, std::uint64_t contextLength,
                       void* context) override;

 private:
  struct Handlers;
  struct Frame;

  void LuxMinimumTrack(const Frame& frame);
  void FrameProcess(const Frame& frame, CBuffer* buffer, sToneCurveOutput& result);
  void DriverPrepare(const Frame& frame);
  void RecordedParamsTake(const Frame& frame);
  bool CurveUpdate(const Frame& frame, sToneCurveOutput& result);
  void HostReport(const Frame& frame, sToneCurveOutput& result) const;
  void HdrAdvise(const Frame& frame, sToneCurveOutput& result);

  CToneCurveDrv* driver_ = nullptr;
  CAEHdrExposureRatio* hdrRatio_ = nullptr;
  sToneCurveContext sent_ = {};  // Its `id` counts the curves.
  bool firstFrame_ = true;
  bool freeRunning_ = true;
  bool wasReinitialising_ = false;
  bool wasReprocessed_ = false;  // the last frame, a stored one of the host's
  bool histogramOutput_ = false;
  bool paramsFromCommand_ = false;
  bool manualControl_ = false;      // The parameters hold for all frames.
  std::uint16_t luxMinimum_ = 100;  // during the preflashes, for the frame of the main flash
};
