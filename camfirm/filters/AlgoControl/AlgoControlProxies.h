/*
 * Lets callers steer algorithm control by the part of the pipe they deal with, without knowing
 * which instance serves a channel. The base class holds a table of instance pairs and two ways to
 * call them: Both for changes and Primary for queries. HandleGet chooses the pair and rewrites the
 * channel to suit it. The derived classes add the settings of their part, and two of them also
 * their own numbering of components. InitHandle has to run before forwarded calls can reach an
 * instance.
 */
#pragma once

#include <cstdint>

#include "camfirm/bases/LensShadingParams.h"
#include "camfirm/common/misc/PixelFormats.h"
#include "camfirm/ffw64_rtxc/ffw/CObject.h"
#include "camfirm/filters/AlgoControl/AlgoControlTypes.h"

namespace PDAF {
struct Sensor;
}
class CAlgoControl;
// An enum declared with its underlying type is complete, so the methods can take it by value
// without the header that names its values.
enum eBESProcOutputFormat : std::uint32_t;
enum eBESProcOutputPackType : std::uint32_t;

// Decides where the channel number goes: into the choice of the table entry, or on to the
// instance.
enum eAlgoControlMapping : std::uint32_t {
  ALGOCONTROL_MAPPING_PER_CHANNEL = 0,  // each channel has its own instances, which know it as channel 0
  ALGOCONTROL_MAPPING_SHARED = 1,       // entry 0 serves all channels
};

// Stands for one part of the processing pipe, and forwards its settings to one or two instances of algorithm control.
// A proxy runs in the caller's task and owns no instance.
class CAlgoControlProcBase : public CObject {
 public:
  // With the shared mapping one handle is enough, because MapChannel then gives entry 0 for each
  // channel. Per channel, the count is the number of channels that can be served.
  CAlgoControlProcBase(const char* name, CObject* parent, std::uint64_t handleCount, eAlgoControlMapping mapping);
  ~CAlgoControlProcBase() override;

  // Gives the table entry and the channel number to use inside the instance. HandleGet does its
  // lookups through this, so an override changes the routing of Both and Primary alike.
  virtual void MapChannel(std::uint64_t channel, std::uint64_t* index, std::uint64_t* instanceChannel) const;
  // Either instance may be null. An index beyond the handle count is ignored.
  virtual void InitHandle(std::uint64_t index, CAlgoControl* primary, CAlgoControl* secondary);
  // Reaches both instances, and returns 0 if the channel has neither.
  virtual int PropertyWrite(std::uint64_t channel, std::uint32_t id, std::uint32_t value);
  // Asks the primary instance, and fails without one.
  virtual int PropertyRead(std::uint64_t channel, std::uint32_t id, std::uint32_t* value);
  // Turns the proxy's own number of a component into the pipeline's. A proxy without components gives 0, which is none.
  virtual int MapComponent(int) const { return 0; }
  // The component is the proxy's own number, which MapComponent translates first.
  // CAlgoControlBESProc does not override that method, so there each number becomes 0.
  int ComponentEnable(std::uint64_t channel, int component, bool enable, bool now);
  // The region is not read here; the same pointer goes to both instances.
  int ComponentRegionSet(std::uint64_t channel, int component, const sBTRect* region, bool now);

 protected:
  // Must stay a plain pair of pointers, because the table comes zeroed from _ffwCalloc and no
  // constructor runs on its entries.
  struct Handle {
    CAlgoControl* primary;
    CAlgoControl* secondary;
  };

  // Calls the operation of each instance that serves the channel, and returns their results ORed together.
  template <typename... Parameters, typename... Arguments>
  int Both(int (CAlgoControl::*operation)(std::uint64_t, Parameters...), std::uint64_t channel,
           const Arguments&... arguments) const {
    // Has to come before the calls, because it also changes channel to the number that the
    // instances expect. Here channel is a copy, so the caller's stays as it was. The operation's
    // parameters and the arguments are deduced separately, which allows ordinary conversions
    // between them.
    const Handle handle = HandleGet(channel);
    const int first = handle.primary ? (handle.primary->*operation)(channel, arguments...) : 0;
    // The secondary is called even if the primary failed. The OR can mix two codes, for example 1
    // and 2 into 3, so only zero or non-zero has a meaning.
    return handle.secondary ? first | (handle.secondary->*operation)(channel, arguments...) : first;
  }

  // Calls the query of the primary instance. Without one it returns 0, and leaves the results as they are.
  template <typename... Parameters, typename... Arguments>
  int Primary(int (CAlgoControl::*query)(std::uint64_t, Parameters...), std::uint64_t channel,
              const Arguments&... arguments) const {
    // As in Both, the lookup first replaces channel. The secondary is not asked, since a query can
    // fill only one set of results.
    CAlgoControl* primary = HandleGet(channel).primary;
    // A caller that must tell a missing instance from an answer has to preset the results, because
    // both cases can return 0.
    return primary ? (primary->*query)(channel, arguments...) : 0;
  }

  // Also replaces the channel with the number that the instances know it by.
  Handle HandleGet(std::uint64_t& channel) const;

 private:
  // Allocated in the constructor and freed in the destructor.
  Handle* handles_;
  // Zero if the table could not be allocated, which turns each lookup into an empty handle.
  std::uint64_t handleCount_;
  eAlgoControlMapping mapping_;
};

// The raw blocks.
class CAlgoControlBayerProc : public CAlgoControlProcBase {
 public:
  using CAlgoControlProcBase::CAlgoControlProcBase;
  int MapComponent(int component) const override;
  int DPCEnable(std::uint64_t channel, bool enable, bool now);
  int DefectivePixelTableConfig(std::uint64_t channel, const void* table, std::uint32_t size, eImageCaptureType type,
                                std::uint32_t configuration);
  int BLCConfig(std::uint64_t channel, eColorChannel colour, std::uint16_t gain, std::uint32_t black,
                std::uint32_t secondBlack, std::uint32_t clip, std::uint32_t white, std::uint32_t bits);
  int RNFEnable(std::uint64_t channel, bool enable, bool now);
  int RNFOptCenterSet(std::uint64_t channel, std::uint16_t x, std::uint16_t y);
  int RNFRadiusScaleSet(std::uint64_t channel, std::uint16_t scale);
  int RNFBinningModeSet(std::uint64_t channel, std::uint8_t horizontal, std::uint8_t vertical);
  int RNFKnobGainAdaptationEnable(std::uint64_t channel, bool enable);
  int RNFKnobGainAdaptationTableSet(std::uint64_t channel, std::uint16_t count, const std::uint16_t* gains,
                                    const std::uint8_t* knobs);
  int RNFKnobGainAdaptationTableGet(std::uint64_t channel, std::uint16_t* count, std::uint16_t* gains,
                                    std::uint8_t* knobs);
  // No length goes with the gains, so the caller and the receiver have to agree on it.
  int RNFRadialGainsInit(std::uint64_t channel, const std::uint16_t* gains);
  int RNFKnobSet(std::uint64_t channel, std::uint8_t knob);
  int RNFKnobGet(std::uint64_t channel, std::uint8_t* knob);
  int FSCLCropSet(std::uint64_t channel, const sBTRect* crop);
  int FSCLOutputSizeSet(std::uint64_t channel, std::uint16_t width, std::uint16_t height);
  int PDAFSensorSet(std::uint64_t channel, const PDAF::Sensor& sensor);
  int LsParamsFullImageSet(std::uint64_t channel, const sCIspCmdVorteChLSCConfigure* params);
  int FlashLsParamsFullImageSet(std::uint64_t channel, const sCIspCmdVorteChFlashLSCConfigure* params);
  int LSParamsCroppedImageSet(std::uint64_t channel, const sLSParamsCropped* crop);
  int LensShadingModeSet(std::uint64_t channel, eLSMode mode);
  int ALSEnableSet(std::uint64_t channel, bool enable, eCIspALSMethod method);
  int ALSCOperationModeSet(std::uint64_t channel, eALSCOpMode mode);
  int ALSPolynomialTableSet(std::uint64_t channel, std::uint8_t table, std::uint8_t count, std::uint32_t value,
                            const std::int64_t* coefficients);
  int ALSTestPatternSet(std::uint64_t channel, eALSTestPattern pattern, bool now);
  int ALS2ProfileSet(std::uint64_t channel, const sCIspCmdChAls2ProfileSet* profile);
  int ALSFastmodeEnable(std::uint64_t channel, bool enable);
  int FlashLSCEnable(std::uint64_t channel, bool enable);
  int SBSEnable(std::uint64_t channel, bool enable, bool now);
};

// The noise and colour blocks.
class CAlgoControlNoiClrProc : public CAlgoControlProcBase {
 public:
  using CAlgoControlProcBase::CAlgoControlProcBase;
  int MapComponent(int component) const override;
  int SubBlockLock(std::uint64_t channel, int component, bool lock, bool now);
  int TFConfig(std::uint64_t channel, std::uint16_t first, std::uint16_t second, bool flag, bool now);
  int BufConfig(std::uint64_t channel, void* reference, std::uint32_t stride, void* history,
                std::uint32_t historyStride, std::uint16_t width, std::uint16_t height, eFEPixelFormat format,
                bool now);
  int TFEnable(std::uint64_t channel, bool enable, bool now);
  int TFTNRAverageEnable(std::uint64_t channel, std::uint32_t enable, eCTFAverageMode mode);
  int TFTNRAverageFrameCountSet(std::uint64_t channel, std::uint32_t frames);
  int NFKnobSet(std::uint64_t channel, std::uint8_t knob);
  int NFKnobGet(std::uint64_t channel, std::uint8_t* knob);
  int CNFKnobSet(std::uint64_t channel, std::uint8_t knob);
  int CNFKnobGet(std::uint64_t channel, std::uint8_t* knob);
  int CNFEnable(std::uint64_t channel, bool enable, bool forStills);
  int LuxAdaptationSuspend(std::uint64_t channel, eLATableID id);
  int LuxAdaptationResume(std::uint64_t channel, eLATableID id);
  int LuxAdaptationTableSet(std::uint64_t channel, eLATableID id, const sLATable* table, const sLATableBias* bias);
  int LuxAdaptationTableGet(std::uint64_t channel, eLATableID id, sLATable* table, sLATableBias* bias);
  int LuxAdaptationInputModeSet(std::uint64_t channel, eLuxScale scale);
  int LuxAdaptationInputModeGet(std::uint64_t channel, eLuxScale* scale);
  int LuxAdaptationOpModeSet(std::uint64_t channel, eLATableID id, eLAOpMode mode);
  int GammaMemAccess(std::uint64_t channel, std::uint16_t* table, std::uint16_t start, std::uint16_t read,
                     std::uint16_t count, bool write, bool now);
  // The offsets and limits that go with the coefficients are set separately, by CSCConfigSet, for
  // the same flow.
  int CSCCoefficientsSet(std::uint64_t channel, const std::int16_t* coefficients, eAlgoControlFlowType flow, bool now);
  int CSCConfigSet(std::uint64_t channel, const sCLRProcCSCSettings* settings, eAlgoControlFlowType flow, bool now);
  int ThumbnailConfigSet(std::uint64_t channel, const sCLRProcHITHThumbnailConfig* config, bool now);
  int LTMGridConfig(std::uint64_t channel, int offsetX, int offsetY, std::uint16_t cellWidth, std::uint16_t cellHeight,
                    bool now);
  int LTMCompGainConfig(std::uint64_t channel, std::uint16_t intervalX, std::uint16_t intervalY, bool now);
  int HITHBufferSizeGet(std::uint64_t channel, std::uint32_t* size);
};

// The back-end scalers.
class CAlgoControlBESProc : public CAlgoControlProcBase {
 public:
  using CAlgoControlProcBase::CAlgoControlProcBase;
  int OutputSizeSet(std::uint64_t channel, std::uint16_t width, std::uint16_t height, std::uint16_t extraLines,
                    std::uint16_t fullWidth, std::uint16_t fullHeight, eBackEndOutput output);
  int OutputFormatSet(std::uint64_t channel, eBESProcOutputFormat format, eBESProcOutputPackType packing,
                      eBackEndOutput output, bool tiled);
  int ScalerCropSet(std::uint64_t channel, const sBTRect* crop, eBackEndOutput output);
  int ChromaSampleOffsetSet(std::uint64_t channel, std::uint8_t first, std::uint8_t second, eBackEndOutput output);
  int OutputStreamEnable(std::uint64_t channel, eBackEndOutput output, bool enable, std::uint32_t frame);
  // The output is a plain byte here, not an eBackEndOutput as in the methods above, so the
  // compiler does not check what kind of number is passed.
  int Zoom1xCropSet(std::uint64_t channel, const sBTRect* crop, std::uint8_t output);
  int ScalerSharpnessKnobSet(std::uint64_t channel, std::uint8_t knob);
  int ScalerSharpnessKnobGet(std::uint64_t channel, std::uint8_t* knob);
  // Takes the value first and the channel last, unlike the other methods. Both are 32 bits wide,
  // so the compiler also accepts them swapped.
  int InterleaveSet(std::uint32_t value, std::uint32_t channel);
};
