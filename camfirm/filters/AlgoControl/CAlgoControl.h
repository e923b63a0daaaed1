#pragma once

#include <cstdint>
#include <span>
#include <type_traits>

#include "camfirm/bases/LensShadingParams.h"
#include "camfirm/bases/MultiPass.h"
#include "camfirm/bases/ToneCurveRecords.h"
#include "camfirm/common/misc/PixelFormats.h"
#include "camfirm/common/misc/Rectangles.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferRef.h"
#include "camfirm/ffw64_rtxc/ffw/CFSM.h"
#include "camfirm/ffw64_rtxc/ffw/CMsgQueue.h"
#include "camfirm/ffw64_rtxc/ffw/CMultiFilter.h"
#include "camfirm/filters/AlgoControl/AlgoControlCmd.h"
#include "camfirm/filters/AlgoControl/AlgoControlTypes.h"
#include "camfirm/filters/AlgoControl/PassesAndSteps.h"
#include "camfirm/filters/AlgoControl/params/StatParams.h"

enum eBESProcOutputFormat : std::uint32_t;
enum eBESProcOutputPackType : std::uint32_t;
class AlgoMisc;
class CBufferPoolStatic;
class CDistDrv;
class CImageSensor;
class CFlowBase;
class CIspEngineClientTq11;
class CLTM;
struct sAlgoControlChDescr;
struct sAlgoControlProcessedFrame;
struct sAWBMetaData;
struct sCLRProcColorRangeSetting;
struct sCIspMetaDataSharedInput;
struct sFlowAlgDataInfo;
struct sFrameExtraInfo;
struct sGdcCfg;
struct sMetaData;
struct sMsMbnrM$ConfigInfo;

namespace algoctl {
struct FaceResultContext;
struct Frame;
struct LtmGrid;
struct StatUnit;
}  // namespace algoctl

// The line buffers that accompany a frame through the engine.
struct sFrameCompanionM$ConfigInfo {
  std::uint16_t lines = 0;
};
enum eFlowBaseFrameCompanionGroupID : std::uint32_t { FRAME_COMPANION_IMAGE = 0, FRAME_COMPANION_STATISTICS = 1 };

// Algorithm control: one filter with one task for all camera channels. For every frame it writes the configuration of
// every processing block into the channel's shadow register image, fills the host metadata, and hands the job to the
// video or the still flow. It passes the statistics that come back on to the algorithms.
//
// A frame travels: ProcInputFrame, a queue, StartOfFrameInit, the channel's state machine, ChannelProcess,
// SendReqToFlow, OutputBufferToFlow. Its job ends in ProcInputStat. AlgoControlChDescr.h tells who owns what on the
// way.
//
// Any other task may call the public operations. The settings and queries among them wait until the filter's task has
// executed them, so that task must never call one. They return kFailed for a channel that does not exist.
class CAlgoControl : public CMultiFilter {
 public:
  // `queueDepth` is the capacity of each of a channel's queues. The flows' tasks must be more urgent than this one: a
  // flow has to take each job from its pipe before the commands for the next one arrive.
  CAlgoControl(const char* name, CObject* parent, int priority, std::uint64_t queueDepth, std::uint64_t channelCount);
  // Stop the channels and the filter first.
  ~CAlgoControl() override;
  using CObject::Info;
  int Info() const override;

  // Inputs are numbered group first.
  std::uint64_t PinIndexGet(std::uint64_t channel, std::uint64_t group, std::uint64_t pin) override;
  std::uint64_t PinChannelGet(std::uint64_t index) override;
  std::uint64_t PinPortGet(std::uint64_t index) override;

  // Connects a channel and creates its block drivers. The still flow may be null. Frames are refused before it.
  // Without a client it disconnects a stopped channel, and deletes the drivers.
  int DownstreamInit(std::uint64_t channel, CFlowBase* videoFlow, CFlowBase* stillFlow, CIspEngineClientTq11* client);
  // Names the filter that answers a stopped channel's tone-mapping statistics. Stills don't wait for it while it is
  // stopped. Null: unknown, so they do.
  void ToneMapperSet(std::uint64_t channel, const CLTM* filter);
  int ChannelStart(std::uint64_t channel) override;
  // Stops the channel's flows and gives back every buffer and engine request that the channel holds.
  int ChannelStop(std::uint64_t channel, int timeout) override;
  bool IsChannelStarted(std::uint64_t channel) const;

  // The filter itself: commands/FilterCommands.cpp, commands/Properties.cpp and commands/ComponentCommands.cpp.
  // The identifier is an algoctl::Property. Others are accepted, and a read of them leaves the value alone.
  int PropertyWrite(std::uint64_t channel, std::uint32_t id, std::uint32_t value);
  int PropertyRead(std::uint64_t channel, std::uint32_t id, std::uint32_t* value);
  // The component is an algoctl::PipeComponent; others are ignored.
  int ComponentEnable(std::uint64_t channel, int component, bool enable, bool now);
  int ComponentRegionSet(std::uint64_t channel, int component, const sBTRect* region, bool now);
  // Lets the next frame from the host go to the flow, and returns when its last job is done or the channel stops.
  int ReProcessingGo(std::uint64_t channel);
  int ReProcessingEnd(std::uint64_t channel);  // Frames that still wait for their go get it.

  // The settings of the blocks. An index that does not exist is refused, and `now` has no effect.

  // Raw blocks: commands/RawCommands.cpp.
  int DPCEnable(std::uint64_t channel, bool enable, bool now);
  // Copies the table, which may be null. Fails if it has more than 2,400 bytes.
  int DefectivePixelTableConfig(std::uint64_t channel, const void* table, std::uint32_t size, eImageCaptureType type,
                                std::uint32_t configuration);
  // The levels have `bits` bits, and the gain is 4.12.
  int BLCConfig(std::uint64_t channel, eColorChannel colour, std::uint16_t gain, std::uint32_t black,
                std::uint32_t secondBlack, std::uint32_t clip, std::uint32_t white, std::uint32_t bits);
  int ZeroBiasSet(std::uint64_t channel, std::uint16_t bias);
  int RNFEnable(std::uint64_t channel, bool enable, bool now);
  int RNFOptCenterSet(std::uint64_t channel, std::uint16_t x, std::uint16_t y);
  int RNFRadiusScaleSet(std::uint64_t channel, std::uint16_t scale);
  int RNFBinningModeSet(std::uint64_t channel, std::uint8_t horizontal, std::uint8_t vertical);
  int RNFKnobGainAdaptationEnable(std::uint64_t channel, bool enable);
  // Both arrays have eight entries, whatever the count.
  int RNFKnobGainAdaptationTableSet(std::uint64_t channel, std::uint16_t count, const std::uint16_t* gains,
                                    const std::uint8_t* knobs);
  int RNFKnobGainAdaptationTableGet(std::uint64_t channel, std::uint16_t* count, std::uint16_t* gains,
                                    std::uint8_t* knobs);
  // The 257 gains take effect when the channel next starts.
  int RNFRadialGainsInit(std::uint64_t channel, const std::uint16_t* gains);
  int RNFKnobSet(std::uint64_t channel, std::uint8_t knob);
  int RNFKnobGet(std::uint64_t channel, std::uint8_t* knob);
  int RNFStrengthSet(std::uint64_t channel, std::uint8_t strength, eCIspNoiseReductionUseCase useCase);
  int RNFStrengthGet(std::uint64_t channel, std::uint8_t& strength, eCIspNoiseReductionUseCase useCase);
  int HREnable(std::uint64_t channel, bool enable, eCIspTuningKnobUseCase useCase);
  int FSCLCropSet(std::uint64_t channel, const sBTRect* crop);
  int FSCLOutputSizeSet(std::uint64_t channel, std::uint16_t width, std::uint16_t height);
  int PDAFSensorSet(std::uint64_t channel, const PDAF::Sensor& sensor);
  int SBSEnable(std::uint64_t channel, bool enable);
  int DualRsclEnable(std::uint64_t channel, bool first, bool second);
  int PDCRawEnable(std::uint64_t channel, bool video, bool still);
  int FPCDataEnable(std::uint64_t channel, bool video, bool still);

  // Lens shading: commands/ShadingCommands.cpp.
  // These two copy the record, which must be as long as its Length() says. They fail for an unusable grid.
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

  // Noise and sharpness: commands/NoiseCommands.cpp.
  int MBNREnable(std::uint64_t channel, eCIspMBNRMode mode, bool chroma, eCIspNoiseReductionUseCase useCase);
  int MBNRConfig(std::uint64_t channel, std::uint8_t luma, std::uint8_t chroma, std::uint8_t level,
                 eCIspNoiseReductionUseCase useCase);
  int MBNRConfigGet(std::uint64_t channel, eCIspNoiseReductionUseCase useCase, sIspMBNRConfigInfo* info);
  int MsMBNRM$ConfigGet(std::uint64_t channel, std::uint32_t width, std::uint32_t height, std::uint32_t levels,
                        sMsMbnrM$ConfigInfo* info);
  int TFConfig(std::uint64_t channel, std::uint16_t first, std::uint16_t second, bool flag, bool now);
  int BufConfig(std::uint64_t channel, void* reference, std::uint32_t stride, void* history,
                std::uint32_t historyStride, std::uint16_t width, std::uint16_t height, eFEPixelFormat format,
                bool now);
  int TFEnable(std::uint64_t channel, bool enable, bool now);
  // Switches the filter off, and has the video flow stop its reference buffers.
  int TemporalFilterStop(std::uint64_t channel);
  int TFTNRAverageEnable(std::uint64_t channel, std::uint32_t enable, eCTFAverageMode mode);
  int TFTNRAverageFrameCountSet(std::uint64_t channel, std::uint32_t frames);
  // The values are 16.16, and replace the sensor's tuning of the motion table.
  int CTFParamSet(std::uint64_t channel, const std::uint32_t a[5], const std::uint32_t b[5], const std::uint32_t c[3],
                  const std::uint32_t d[3]);
  int SHKnobSet(std::uint64_t channel, std::uint8_t knob, eCIspSharpnessUseCase useCase);
  int SHKnobGet(std::uint64_t channel, std::uint8_t* knob, eCIspSharpnessUseCase useCase);
  int NFKnobSet(std::uint64_t channel, std::uint8_t knob);
  int NFKnobGet(std::uint64_t channel, std::uint8_t* knob);
  int CNFKnobSet(std::uint64_t channel, std::uint8_t knob);
  int CNFKnobGet(std::uint64_t channel, std::uint8_t* knob);
  int CNFEnable(std::uint64_t channel, bool enable, bool forStills);
  int LuxAdaptationSuspend(std::uint64_t channel, eLATableID id);
  int LuxAdaptationResume(std::uint64_t channel, eLATableID id);
  // Fails for a table without points or with more than eight.
  int LuxAdaptationTableSet(std::uint64_t channel, eLATableID id, const sLATable* table, const sLATableBias* bias);
  int LuxAdaptationTableGet(std::uint64_t channel, eLATableID id, sLATable* table, sLATableBias* bias);
  int LuxAdaptationInputModeSet(std::uint64_t channel, eLuxScale scale);
  int LuxAdaptationInputModeGet(std::uint64_t channel, eLuxScale* scale);
  int LuxAdaptationOpModeSet(std::uint64_t channel, eLATableID id, eLAOpMode mode);

  // Colour and tone: commands/ColourCommands.cpp.
  // Only local tone mapping can be locked.
  int SubBlockLock(std::uint64_t channel, int component, bool lock, bool now);
  // Unless `read` is set, the entries also become part of the channel's default curve.
  int GammaMemAccess(std::uint64_t channel, std::uint16_t* table, std::uint16_t start, std::uint16_t read,
                     std::uint16_t count, bool write, bool now);
  int CSCCoefficientsSet(std::uint64_t channel, const std::int16_t* coefficients, eAlgoControlFlowType flow, bool now);
  int CSCConfigSet(std::uint64_t channel, const sCLRProcCSCSettings* settings, eAlgoControlFlowType flow, bool now);
  int ThumbnailConfigSet(std::uint64_t channel, const sCLRProcHITHThumbnailConfig* config, bool now);
  int ThumbnailDownsampleSet(std::uint64_t channel, std::uint16_t factorX, std::uint16_t factorY);
  int LocalHistConfigSet(std::uint64_t channel, eCLRProcHITHLocalHistInputSel input, std::uint16_t blockWidth,
                         std::uint16_t blockHeight);
  int HITHStatConfig(std::uint64_t channel, const sCLRProcHITHStatConfig& config);
  int HITHBufferSizeGet(std::uint64_t channel, std::uint32_t* size);
  int LTMGridConfig(std::uint64_t channel, int offsetX, int offsetY, std::uint16_t cellWidth, std::uint16_t cellHeight,
                    bool now);
  int LTMRGBToneCurveEnable(std::uint64_t channel, bool on);
  int LTMCompGainConfig(std::uint64_t channel, std::uint16_t intervalX, std::uint16_t intervalY, bool now);
  int LTMProcModeSet(std::uint64_t channel, eCIspLTMProcMode mode);
  int LTMMetaDataConfig(std::uint64_t channel, bool paddedGrid);
  int SqrtToneCurveEnable(std::uint64_t channel, bool enable);
  int LCEKnobSet(std::uint64_t channel, std::uint8_t knob, eCIspTuningKnobUseCase useCase);
  int LCEKnobGet(std::uint64_t channel, std::uint8_t* knob, eCIspTuningKnobUseCase useCase);
  int ClrProcOutputFormatSet(std::uint64_t channel, eCIspOutputFormats format, bool compressed);
  // Kind 2 is the source of the pyramid.
  int ClrProcCropSet(std::uint64_t channel, const sBTRect* crop, eAlgoControlFlowType kind);
  // The output starts with that frame, and stops at once.
  int ClrProcOutputEnable(std::uint64_t channel, bool enable, std::uint32_t frame);

  // Outputs: commands/OutputCommands.cpp.
  // An output that does not exist is refused.
  int OutputSizeSet(std::uint64_t channel, std::uint16_t width, std::uint16_t height, std::uint16_t extraLines,
                    std::uint16_t fullWidth, std::uint16_t fullHeight, eBackEndOutput output);
  int OutputFormatSet(std::uint64_t channel, eBESProcOutputFormat format, eBESProcOutputPackType pack,
                      eBackEndOutput output, bool tileFlag);
  int ScalerCropSet(std::uint64_t channel, const sBTRect* crop, eBackEndOutput output);  // 3: the stabilised crop
  int ChromaSampleOffsetSet(std::uint64_t channel, std::uint8_t first, std::uint8_t second, eBackEndOutput output);
  int Zoom1xCropSet(std::uint64_t channel, const sBTRect* crop, std::uint8_t output);
  int VisAlgParamSet(std::uint64_t channel, const std::uint32_t words[4]);
  int ScalerSharpnessKnobSet(std::uint64_t channel, std::uint8_t knob);
  int ScalerSharpnessKnobGet(std::uint64_t channel, std::uint8_t* knob);
  int StripProcessingFrameCntGet(std::uint32_t* count);
  int InterleaveSet(std::uint32_t value, std::uint32_t channel);
  // Gives the size of the pyramid level that is `scale` / 1024 times smaller than the base. Fails without an output.
  int PYRVIOOutputConfig(std::uint64_t channel, sPyrVioOutputConfigInfo* level, std::uint16_t scale);
  int TileGDCEnable(std::uint64_t channel, bool video, bool still, bool stillTwoPass, bool videoTwoPass);
  int TileGDCStrengthSet(std::uint64_t channel, float video, float still);
  int MaxGDCStrengthGet(std::uint64_t channel, const sAlgoCtrlMaxGDCStrengthGetConfig& config, float& strength);
  int AuxSclCascadeEnable(std::uint64_t channel, std::uint32_t mode);
  int YUVReplayEnable(std::uint64_t channel, bool enable);
  int MaxInputTileLinesGet(std::uint64_t channel, std::uint32_t extraLines, std::uint32_t* lines);
  // The input of face detection. A map size is the width and height of the small map, then of the large one.
  int SetFDOutputSize(std::uint64_t channel, std::uint16_t width, std::uint16_t height);
  int SetFDCropRegion(std::uint64_t channel, std::uint16_t width, std::uint16_t height, const sBTRect& crop,
                      std::uint16_t param, bool halve);
  int GetFDMapSize(std::uint64_t channel, std::uint16_t mapSize[4]);
  int QueryFDMapSize(std::uint64_t channel, sRectSize input, const sBTRect& crop, sRectSize output,
                     std::uint16_t mapSize[4]);
  int BEIFPixelFormatSet(std::uint64_t channel, std::uint32_t format, std::uint32_t pack);
  int FDEnable(std::uint64_t channel, bool enable);
  int OutputStreamEnable(std::uint64_t channel, eBackEndOutput output, bool enable, std::uint32_t frame);
  int AuxSclPyrConfig(std::uint64_t channel, bool enable, bool halfStep, std::uint32_t levels);
  int BESOutputValidRectGet(std::uint64_t channel, const sAlgoCtrlBESOutputValidRectGetConfig& config, sCIspRect& rect);

  // The camera as a whole: commands/CameraCommands.cpp.
  int FDSuspend(bool suspend);
  int VisionResEnable(std::uint64_t channel, bool enable, eAlgoControlVisionResID id);
  int VisionResCropSet(std::uint64_t channel, const sBTRect* crop, eAlgoControlVisionResID id);
  int VisionResSizeSet(std::uint64_t channel, std::uint16_t width, std::uint16_t height, eAlgoControlVisionResID id);
  int PDEEnable(std::uint64_t channel, bool preview, bool still);
  int SuspendAWB(std::uint64_t channel, bool suspend);
  // Makes the channels in the mask a group of a master and its slaves; 0 dissolves it.
  int MSControlEnable(std::uint32_t channelMask);
  int SlaveCameraProcessingConfig(std::uint64_t channel, eAlgoControlSlaveCamProcMode mode);
  int CameraProcessingConfig(std::uint64_t channel, eCIspCamProcMode mode);
  int FocusPixelEnable(std::uint64_t channel, bool statistics, bool extraction, bool correction, bool crosstalk,
                       bool phaseExtraction, bool pixelOutput, bool phaseOutput);
  int RawPDPEnable(std::uint64_t channel, std::uint8_t enable);
  int KeyPointConfigSet(std::uint64_t channel, std::uint16_t stepX, std::uint16_t stepY, std::uint16_t width,
                        std::uint16_t height);
  int KeyPointConfigGet(std::uint64_t channel, std::uint16_t* stepX, std::uint16_t* stepY, std::uint16_t* width,
                        std::uint16_t* height);
  int KeyPointEnableSet(std::uint64_t channel, bool enable);
  int KeyPointEnableGet(std::uint64_t channel, bool* enable);
  int SetMetaDataRequired(std::uint64_t channel, std::uint32_t section, bool required, eCIspMetaDataUseCase useCase);
  // Returns when the flow has finished the frame with the last change of the outputs, or the channel stops.
  int WaitOutputStreamChangeReady(std::uint64_t channel);
  int ManualControlEnable(std::uint64_t channel, eControlType type, eControlMode mode);
  // Gains and matrix are 4.12, and curves have 257 entries.
  int ManualControlConfigWB(std::uint64_t channel, const std::uint16_t gains[3], bool forFlash);
  int ManualControlConfigCCM(std::uint64_t channel, const std::int16_t matrix[9]);
  int ManualControlConfigGTC(std::uint64_t channel, const std::uint16_t* curve);
  // The grid has nine rows of `pitch` bytes. A failure leaves the previous grid in place.
  int ManualControlConfigLTM(std::uint64_t channel, bool withCcm, std::uint16_t pitch, const std::uint16_t* grid);
  int ManualControlConfigLTMGTC(std::uint64_t channel, const std::uint16_t* curve);
  int BracketingTuningSet(std::uint64_t channel, const sCIspBracketingTuningInfo* tuning);
  int BracketingTuningGet(std::uint64_t channel, sCIspBracketingTuningInfo* tuning);
  int AEMasterSlaveRatioSet(std::uint64_t channel, float ratio);
  int Reset(std::uint64_t channel);
  int VIOEnable(std::uint64_t channel, bool enable);

  // Statistics. The operations mirror those of CFEStat, for one of a channel's two instances, and `now` has no effect.
  // A command with an instance or an index that does not exist is ignored. The windows:
  // commands/StatWindowCommands.cpp.
  int AEPixelThresholdSet(std::uint64_t channel, std::uint8_t instance, std::uint32_t low, std::uint32_t high,
                          bool now);
  int AEWindowSet(std::uint64_t channel, std::uint8_t instance, int index, const sBTRect* window, bool now);
  int AEWindowGet(std::uint64_t channel, std::uint8_t instance, int index, sBTRect* window);
  int AEWindowEnable(std::uint64_t channel, std::uint8_t instance, int index, bool enable, bool now);
  int AFPixelThresholdSet(std::uint64_t channel, std::uint8_t instance, std::uint32_t low, std::uint32_t high,
                          bool now);
  int AFWindowSet(std::uint64_t channel, std::uint8_t instance, int index, const sBTRect* window, bool now);
  int AFWindowGet(std::uint64_t channel, std::uint8_t instance, int index, sBTRect* window);
  int AFWindowEnable(std::uint64_t channel, std::uint8_t instance, int index, bool enable, bool now);
  int AFWindowsSet(std::uint64_t channel, std::uint8_t instance, const sCFEStatAFWindowsSet* windows, bool now);
  int AWBWindowSet(std::uint64_t channel, std::uint8_t instance, int index, const sBTRect* window, bool now);
  int AWBWindowGet(std::uint64_t channel, std::uint8_t instance, int index, sBTRect* window);
  int AWBWindowEnable(std::uint64_t channel, std::uint8_t instance, int index, bool enable, bool now);
  int AF4FDWindowSet(std::uint64_t channel, std::uint8_t instance, std::uint16_t index, std::uint16_t value, bool now);
  int AF4FDEnableSet(std::uint64_t channel, std::uint8_t instance, bool enable, bool now);
  int AF4FDSourceSet(std::uint64_t channel, std::uint8_t instance, bool enable, std::uint64_t sourceChannel, bool now);
  int AF4FDSourceGet(std::uint64_t channel, std::uint8_t instance, std::uint64_t* sourceChannel, bool now);
  int AFFloatingWindowSet(std::uint64_t channel, std::uint8_t instance, std::uint16_t windowMask, bool now);
  int AFWindow4BracketCaptureSet(std::uint64_t channel, std::uint8_t instance, int index, const sBTRect* window,
                                 bool now);
  int AFWindow4BracketCaptureConfigured(std::uint64_t channel, std::uint8_t instance, bool now);

  // The components and their regions: commands/StatRegionCommands.cpp.
  int StatComponentRegionSet(std::uint64_t channel, std::uint8_t instance, eCFEStatComponent component,
                             const sBTRect* region, bool now);
  int StatComponentRegionGet(std::uint64_t channel, std::uint8_t instance, eCFEStatComponent component,
                             sBTRect* region);
  int StatComponentEnable(std::uint64_t channel, std::uint8_t instance, eCFEStatComponent component, bool enable,
                          bool now);
  int StatTileIntervalSet(std::uint64_t channel, std::uint8_t instance, std::uint16_t width, std::uint16_t height,
                          bool now);
  int StatTileSetup(std::uint64_t channel, std::uint8_t instance, std::uint16_t tileWidth, std::uint16_t tileHeight,
                    const sBTRect* region);
  int StatAFTileSetup(std::uint64_t channel, std::uint8_t instance, const sBTRect* region);
  int StatInputSizeConfig(std::uint64_t channel, std::uint8_t instance, std::uint32_t width, std::uint32_t height);
  int StatPixelOutputConfig(std::uint64_t channel, std::uint8_t instance, eFEStatsPixelOutputDest destination,
                            eFEStatsPixelOutputSrc source);
  int StatCropScaleWindowSet(std::uint64_t channel, std::uint8_t instance, std::uint16_t width, std::uint16_t height,
                             const sBTRect* window, bool now);
  int StatZoomUpdate(std::uint64_t channel, std::uint8_t instance, std::uint16_t width, std::uint16_t height,
                     const sBTRect* cropScale, std::uint16_t tileWidth, std::uint16_t tileHeight, const sBTRect* tiles,
                     const sBTRect* afTiles, const sBTRect* histogram, const sBTRect* thumbnail,
                     std::uint16_t thumbnailStepX, std::uint16_t thumbnailStepY);
  int FPNSSizeSet(std::uint64_t channel, std::uint8_t instance, const sBTRect* region, const sCFEStatFPNSSize* size,
                  bool now);
  int RawAvgModeEnable(std::uint64_t channel, std::uint8_t instance, bool enable);

  // The processing within the block: commands/StatCommands.cpp.
  int StatEnable(std::uint64_t channel, std::uint8_t instance, bool enable);
  int StatDPRConfig(std::uint64_t channel, std::uint8_t instance, eFEStatsChannel colour, std::uint8_t threshold,
                    std::uint16_t value, bool now);
  int AWBAEPixelFilterSel(std::uint64_t channel, std::uint8_t instance, std::uint32_t window,
                          const sCFEStatPixelFilterSelect* select, bool now);
  int StatTilePixelFilterSel(std::uint64_t channel, std::uint8_t instance, const sCFEStatPixelFilterSelect* select,
                             bool now);
  int StatConfigGet(std::uint64_t channel, std::uint8_t instance, sCFEStatConfig* config);
  int StatLSCConfig(std::uint64_t channel, std::uint8_t instance, const sCLSCConfig* config, bool now);
  int PixelFilterConfig(std::uint64_t channel, std::uint8_t instance, const sCFEStatPixelFilterConfig* config);
  int StatBLCConfig(std::uint64_t channel, std::uint8_t instance, eColorChannel colour, std::uint16_t gain,
                    std::uint32_t black, std::uint32_t secondBlack, std::uint32_t lowClip, std::uint32_t highClip,
                    std::uint32_t white, std::uint32_t bitDepth);
  int StatIBLCConfig(std::uint64_t channel, std::uint8_t instance, eColorChannel colour, std::uint16_t gain,
                     std::uint32_t offset, std::uint32_t secondOffset, std::uint32_t lowClip, std::uint32_t highClip);
  int StatAFIBLCConfig(std::uint64_t channel, std::uint8_t instance, eColorChannel colour, std::uint16_t gain,
                       std::uint32_t offset, std::uint32_t secondOffset, std::uint32_t lowClip, std::uint32_t highClip);
  int StatCSCConfigSet(std::uint64_t channel, std::uint8_t instance, const sFEStatCSCConfig* config);
  int StatCSCConfigGet(std::uint64_t channel, std::uint8_t instance, sFEStatCSCConfig* config);
  int StatCSC2ConfigSet(std::uint64_t channel, std::uint8_t instance, const sFEStatCSC2Config* config);
  int StatCSC2ConfigGet(std::uint64_t channel, std::uint8_t instance, sFEStatCSC2Config* config);
  int StatColorHistConfigSet(std::uint64_t channel, std::uint8_t instance, const sFEStatColorHistConfig* config);
  int StatColorHistConfigGet(std::uint64_t channel, std::uint8_t instance, sFEStatColorHistConfig* config);
  int StatCSCGammaSet(std::uint64_t channel, std::uint8_t instance, const std::uint16_t* table, std::uint16_t count);
  int StatHist0ConfigSet(std::uint64_t channel, std::uint8_t instance, const sCFEStatHist0Config* config);
  int StatHist0ConfigGet(std::uint64_t channel, std::uint8_t instance, sCFEStatHist0Config* config);
  int StatHist1ConfigSet(std::uint64_t channel, std::uint8_t instance, const sCFEStatHist1Config* config);
  int StatHist1ConfigGet(std::uint64_t channel, std::uint8_t instance, sCFEStatHist1Config* config);
  int StatColorHistCapture(std::uint64_t channel, std::uint8_t instance, std::uint32_t* histogram);
  int AF2DFilterCoefSet(std::uint64_t channel, std::uint8_t instance, eFEAF2DFitlerColorSpace space,
                        std::uint16_t filter, const std::int16_t* coefficients);
  int AF2DFilterCoefGet(std::uint64_t channel, std::uint8_t instance, eFEAF2DFitlerColorSpace space,
                        std::uint16_t filter, std::int16_t* coefficients);
  int AFHorzFiltCoefSet(std::uint64_t channel, std::uint8_t instance, const std::int16_t* coefficients);
  int AFHorzFiltEnableSet(std::uint64_t channel, std::uint8_t instance, bool filter0, bool filter1, bool filter2,
                          bool filter3);
  int AFHorzFiltSumModeSet(std::uint64_t channel, std::uint8_t instance, std::uint16_t window, bool filter0,
                           bool filter1, bool filter2, bool filter3);
  int AFHorzFiltThdSet(std::uint64_t channel, std::uint8_t instance, std::uint16_t filter0, std::uint16_t filter1,
                       std::uint16_t filter2, std::uint16_t filter3);
  int AFSumEnableSet(std::uint64_t channel, std::uint8_t instance, bool enable);
  int AFSum2EnableSet(std::uint64_t channel, std::uint8_t instance, bool enable);
  int AFCountValidPixEnableSet(std::uint64_t channel, std::uint8_t instance, bool enable);
  int AFCamYOutputFunctionSet(std::uint64_t channel, std::uint8_t instance, std::uint8_t function0,
                              std::uint8_t function1, std::uint8_t function2, std::uint8_t function3);
  int AFBayerYOutputFunctionSet(std::uint64_t channel, std::uint8_t instance, std::uint8_t function0,
                                std::uint8_t function1, std::uint8_t function2, std::uint8_t function3,
                                std::uint8_t function4, std::uint8_t function5);
  int AFBayerYSumModeSet(std::uint64_t channel, std::uint8_t instance, std::uint16_t windowMask, std::uint8_t mode,
                         std::uint8_t value);
  int AFCamYSumModeSet(std::uint64_t channel, std::uint8_t instance, std::uint16_t windowMask, std::uint8_t mode,
                       std::uint8_t value);
  int StatThumbnailConfigSet(std::uint64_t channel, std::uint8_t instance, const sCFEStatThumbnailConfig* config,
                             bool now);
  int StatThumbnailDownsampleSet(std::uint64_t channel, std::uint8_t instance, std::uint16_t stepX, std::uint16_t stepY,
                                 bool now);
  int StatLocalhistConfigSet(std::uint64_t channel, std::uint8_t instance, const sCFEStatLocalhistConfig* config,
                             bool now);
  int FPNSConfigSet(std::uint64_t channel, std::uint8_t instance, const sCFEStatFPNSConfig* config, bool now);
  int StatLocalHistMetaDataEnable(std::uint64_t channel, std::uint8_t instance, bool enable);
  int StatSlinMemSet(std::uint64_t channel, std::uint8_t instance, const std::uint32_t* table, std::uint16_t count,
                     std::uint16_t start);
  int OutputStatsConfig(std::uint64_t channel, std::uint8_t instance, const sCFEStatsOutConfig* config, bool now);
  int StatDecimationConfig(std::uint64_t channel, std::uint8_t instance, std::uint8_t shiftX, std::uint8_t shiftY);
  int StatDecimationClipPreserveSet(std::uint64_t channel, std::uint8_t instance, bool enable);
  int StatPDPInfoSet(std::uint64_t channel, std::uint8_t instance, const PDAF::Sensor& sensor);

  // The distortion driver in use. The image flow sets it when it sets a channel up.
  CDistDrv* distDrv = nullptr;
  // The wide camera's, whose module says how the lens bends the picture. The image flow sets it before each start of a
  // channel, and it holds only for that start, since the host can replace a sensor.
  CImageSensor* wideSensor = nullptr;

 protected:
  using Code = eAlgoControlCmd;
  using Channel = sAlgoControlChDescr;
  using Frame = algoctl::Frame;
  using sEntry = CMsgQueue::sEntry;
  using Buffers = std::span<CBuffer*>;
  using Bytes = std::span<const std::uint8_t>;

  // ---- Commands: CAlgoControlCmd.cpp.

  // Has the filter's task run `handler(Channel&)`, and waits for it. The handler returns nothing or the status. Since
  // the caller waits, the handler may use the caller's arguments and write its results in place.
  template <typename Handler>
  int Execute(eAlgoControlCmd code, std::uint64_t channel, Handler handler) {
    return Submit(code, channel, &handler, [](void* context, Channel& ch) -> int {
      Handler& run = *static_cast<Handler*>(context);
      if constexpr (std::is_void_v<decltype(run(ch))>)
        return run(ch), 0;
      else
        return run(ch);
    });
  }
  // Likewise with `handler()`, for commands that concern the whole filter.
  template <typename Handler>
  int Execute(eAlgoControlCmd code, Handler handler) {
    return Execute(code, 0, [&](Channel&) { return handler(); });
  }
  // A handler calls ReplyDefer to keep its caller waiting until ReplyRelease, or until the channel stops. If neither
  // comes in time, the caller gets kFailed, and takes back what it asked for.
  void ReplyDefer(eAlgoControlCmd code, Channel& ch);
  void ReplyRelease(eAlgoControlCmd code, const Channel& ch);
  int CmdProcessor(std::int32_t code, std::uint64_t length, std::uint64_t replyCapacity, void* data) override;
  void CmdDownstreamInit(Channel& ch, CFlowBase* videoFlow, CFlowBase* stillFlow, CIspEngineClientTq11* client);

  // ---- The filter and its channels: CAlgoControl.cpp.
  void ChannelStarted(std::uint64_t channel) override;
  void ChannelStopped(std::uint64_t channel) override;
  std::span<Channel> Channels() const;
  Channel* ChannelAt(std::uint64_t channel) const;  // null if there is no such channel
  CPipe* OutputOf(const Channel& ch, eCAlgoControlOutputPin pin) const;
  CBufferPool* PoolOf(const Channel& ch, eCAlgoControlPool slot) const;
  // Does not wait. Returns false if the pin is unbound or its pipe is full.
  bool ListPost(const Channel& ch, eCAlgoControlOutputPin pin, std::initializer_list<CBuffer*> buffers,
                Bytes context = {});

  // ---- Resets: ParamReset.cpp.
  virtual void ParamReset(Channel& ch);
  // Keeps what the host has configured, and clears what belongs to one run of the stream.
  virtual void StreamStopParamReset(Channel& ch);
  virtual void ResetDMAEnableState(Channel& ch, eAlgoControlFlowType type);
  static void StatsParamReset(Channel& ch);
  static void ResetDecimationSetting(Channel& ch, std::uint8_t instance);

  // ---- The channel's set-up: ChannelSetup.cpp.
  virtual void CreateHWDriver(Channel& ch) = 0;
  virtual void ProcessingPipeInit(Channel& ch) = 0;
  virtual void ChannelInit(Channel& ch) = 0;
  virtual void EnableComponent(Channel& ch, int component, bool on) = 0;
  virtual void SetComponentRegion(Channel& ch, int component, const sBTRect* region) = 0;
  virtual void GetComponentRegion(Channel& ch, int component, sBTRect* region) = 0;

  // ---- Intake: Intake.cpp and FrameIntake.cpp.
  void BufferProcessor(std::uint64_t pin, std::uint64_t count, CBuffer** buffers, std::uint64_t contextLength,
                       void* context) override;
  void DataProcessor(std::uint64_t pin, std::uint64_t length, void* data) override;
  int SignalProcessor(SemaphoreId semaphore) override;
  virtual bool OkToGeneratePyramid(const Channel& ch, const sMetaData& meta) const;
  // Starts the oldest waiting frame of that kind if the channel is ready and the frame is admitted.
  bool FrameStart(Channel& ch, bool still);

  // ---- Start of frame: StartOfFrame.cpp, TuningParamsUpdate.cpp and FrameHelpers.cpp.
  // Returns true if the frame is to be processed now. It is asked again for the same frame until then.
  bool StartOfFrameInit(Channel& ch, sMetaData& meta, bool still);
  void TuningParamsUpdate(Channel& ch, sMetaData& meta);
  static void GenerateLuxAdaptiveParams(Channel& ch, const sMetaData& meta);
  static void MapColorRange(eCIspVOutputColorRangeModes mode, sCLRProcColorRangeSetting* setting);
  static std::uint32_t GetOuputScaler(eBackEndOutput output) { return output == OUTPUT_SCL1; }
  // Returns by how many halvings (0 to 3) the rectangle comes closest to the target size of the key-point image.
  virtual std::uint32_t GetKeySubsampleFactor(const sBTRect& rect, const Channel& ch) const;
  virtual void ISPPowerControl();
  virtual void FODDataProcess(Channel& ch, Bytes data);
  // Lays out the line buffers of multi-scale noise reduction. Returns the bytes in a line of the full-size plane.
  virtual std::uint32_t ComputeMsMbnrM$Config(std::uint32_t width, std::uint32_t height, bool extraFilter,
                                              bool firstMargin, bool secondMargin, sMsMbnrM$ConfigInfo* info,
                                              std::uint32_t levels) const;
  virtual void ComputerFrameCmpnM$Config(std::uint32_t size, sFrameCompanionM$ConfigInfo& info,
                                         eFlowBaseFrameCompanionGroupID group, std::uint32_t shift) const;
  // Orders two packed defect entries by row, then by column.
  static int CompareAddr2(const void* a, const void* b);

  // ---- The state machine and the engine's requests: ChannelFSM.cpp.
  // Sets the request in mpInfo, which stays null if none is free.
  virtual void GetResource(Channel& ch) = 0;
  // A request that the channel does not have is ignored.
  virtual void ReturnIspClientReq(Channel& ch, std::uint32_t index) = 0;

  // ---- Passes and steps: MultiPass.cpp and MultiStep.cpp.
  virtual void SetMultiPassDataDependency();
  void MultiPassInfoInit(Channel& ch, eMultiPassMode mode, std::uint32_t frame, bool startAtPassZero,
                         bool awbReflowRequest, std::uint32_t altFrame);
  static void MultiStepInfoInit(Channel& ch, eMultiStepMode mode, std::uint32_t frame, bool keepFirstStep);
  void MultiPassUpdateData(Channel& ch, eCAlgoControlInputPin pin, CBuffer* data);
  virtual void ChannelMultiPassProcessInit(const Frame& frame);
  virtual void ChannelMultiPassProcess(const Frame& frame);
  virtual void ChannelMultiStepProcess(const Frame&) {}

  // ---- The order of a frame's work: ChannelProcess.cpp, MiscSetup.cpp, ImageSizeSetup.cpp, Destinations.cpp.
  virtual void ChannelProcessInit(const Frame& frame);
  virtual void ChannelProcess(const Frame& frame) = 0;
  virtual void MiscSetup(const Frame& frame);
  virtual void ImageSizeSetup(const Frame& frame);
  virtual void MainProcessingDestSetup(const Frame& frame) = 0;
  virtual void UpdateProcWindow(const Frame&) {}

  // ---- The block setups, in the order of the pipe: setup/. Each writes its block through the channel's drivers.
  virtual void FEStatSetup(const Frame& frame) = 0;
  virtual void FPNRSetup(const Frame& frame) = 0;
  virtual void RsclCropMergeSetup(const Frame& frame) = 0;
  virtual void BLCSetup(const Frame& frame) = 0;
  virtual void PDPSetup(const Frame& frame) = 0;
  virtual void PDCSetup(const Frame& frame) = 0;
  virtual void FHSSetup(const Frame& frame) = 0;
  virtual void RNFSetup(const Frame& frame) = 0;
  virtual void RVFSetup(const Frame& frame) = 0;
  virtual void HRDSetup(const Frame& frame) = 0;
  virtual void LSCSetup(const Frame& frame) = 0;
  virtual void WBGSetup(const Frame& frame) = 0;
  virtual void HRSetup(const Frame& frame) = 0;
  virtual void HueMapSetup(const Frame&) {}
  virtual void DemosaicSetup(const Frame& frame) = 0;
  virtual void CCFSetup(const Frame& frame) = 0;
  virtual void FSCLSetup(const Frame& frame) = 0;
  virtual void MBNRSetup(const Frame&) {}
  virtual void CTFSetup(const Frame& frame) = 0;
  virtual void NFSetup(const Frame& frame) = 0;
  virtual void CCMSetup(const Frame& frame) = 0;
  virtual void LTMSetup(const Frame& frame) = 0;
  virtual void GOCSetup(const Frame& frame) = 0;
  virtual void LCESetup(const Frame&) {}
  virtual void ToneCurveSetup(const Frame& frame) = 0;
  virtual void YSHSetup(const Frame& frame) = 0;
  virtual void ColorRangeSetup(const Frame& frame) = 0;
  virtual void SBMSetup(const Frame& frame) = 0;
  virtual void VisionSetup(const Frame& frame) = 0;
  virtual void BESSetup(const Frame& frame) = 0;
  virtual void FDSetup(const Frame& frame) = 0;

  // Raw blocks: setup/RawNoiseSetup.cpp.
  virtual void ComputeRNFRadialGain(Channel& ch) = 0;
  virtual void AdjustAWBForHR(Channel&, sMetaData&) {}

  // The temporal filter: setup/MotionTables.cpp. A table has 65 entries for each of five bands. MakeMotiontable returns
  // the scale that it has used.
  virtual float MakeMotiontable(std::span<std::uint16_t> table, const Frame& frame, float scale, const float sigma[5]);
  // Weighs the accumulated picture of `frames` frames against one more.
  static void MakeAverageMotiontable(std::uint16_t* table, std::uint32_t count, std::uint32_t frames);
  // Face detection: setup/FaceDetectionSetup.cpp. The channel must have its drivers.
  static void FaceInputSet(const Channel& ch, algoctl::Size16 size, const sBTRect& crop);
  static void FaceOutputSet(Channel& ch, std::uint16_t width, std::uint16_t height);
  // The back-end scaler: setup/BESSetup.cpp.
  // Returns false, and leaves `config` alone, without a description of the lens.
  virtual bool GetGDCConfig(const Channel&, sGdcCfg*) { return false; }
  virtual bool AuxPyramidSizeCheck(const Channel&, const sMetaData&) { return false; }

  // The grid of a camera pair: setup/LTMGridAlignment.cpp.
  virtual void ComputeSlavePreviewLTMSizeGridInfo(const Channel& master, Channel& slave, const sMetaData& meta);
  virtual void ComputeSlaveStillLTMSizeGridInfo(const Channel& master, Channel& slave, const sMetaData& meta,
                                                sBTRect& rect, algoctl::LtmGrid& grid) = 0;
  virtual void AdjustMasterStillLTMSizeAndGrid(Channel&, const sMetaData&, sBTRect&) {}
  virtual void AdjustSlavePreviewLTMSizeAndGrid(Channel&, const sMetaData&) {}

  // ---- Host metadata: hostmeta/.
  virtual void UpdateHostMetaData(const Frame& frame);
  // This generation has nothing to copy.
  virtual void CopySidebandToHostMetadata(const CBuffer& /* sideBand */, std::uint8_t* /* section */) {}
  virtual void FillSlaveMetaData(CBuffer* masterHostMeta, const Frame& slave);

  // ---- Statistics: stats/.
  // `buffers` is the flow's message, whose first buffer holds the references of the job's statistics.
  virtual void ChannelStatProcess(Channel& ch, Buffers buffers, sEntry& record, const sFlowAlgDataInfo& job) = 0;
  virtual void ChannelStatStillProcess(Channel& ch, Buffers buffers, sEntry& record, const sFlowAlgDataInfo& job) = 0;
  virtual void StatsBuffFree(Buffers buffers) = 0;  // releases those references, but not the message's own
  virtual void CompressedSizeProcess(Channel&, sEntry&) {}
  virtual void FillHITHInfo(const Channel& ch, sAlgoControlProcessedFrame& processed);
  virtual void StatHdrBufferFill(Channel& ch, std::uint8_t instance);
  static void StatHdrTileOffsetUpdate(Channel& ch, std::uint8_t instance);
  static void GetHITHStatSize(Channel& ch, std::uint32_t* thumbnail, std::uint32_t* localHist,
                              std::uint32_t* globalHist);
  virtual void UpdateMiscStatDMASize(Channel& ch, std::uint8_t instance);

  // Executes a statistics command. The handler takes the instance's record, its driver or the whole StatUnit. The last
  // two kinds do not run while the channel has no drivers. commands/StatCommand.h has the definition.
  using StatUnit = algoctl::StatUnit;
  template <typename Handler>
  int StatExecute(eAlgoControlCmd code, std::uint64_t channel, std::uint8_t instance, Handler handler);
  void ComponentRegionApply(const StatUnit& unit, eCFEStatComponent component, const sBTRect& rect);

  // stats/StatWindows.cpp. Windows are given at full resolution, and their indices must exist.
  static void ConfigAWBWindow(const StatUnit& unit, std::uint16_t window, const sBTRect& rect);
  static void ConfigAFWindow(const StatUnit& unit, std::uint16_t window, const sBTRect& rect);
  virtual void UpdateAFWindow(const StatUnit& unit, std::uint16_t window, const sBTRect& rect);
  static void ConfigAF4Floating(const StatUnit& unit, const sBTRect& rect);
  static void ConfigAFWindow4BracketCapture(const StatUnit& unit, const sMetaData& meta);
  static void RestoreAFStatWindows(const StatUnit& unit);

  // The dense AF grid, in statistics pixels. DenseGridUpdate lays it over `region`, down to the bottom of the central
  // half or to `bottomMin`, with that half as the only region of interest. DenseRoiSet adds a second one.
  enum DenseRoi : std::uint32_t { kRoiCentre, kRoiFace, kRoiWindows };
  void DenseGridUpdate(const StatUnit& unit, const sBTRegion& region, std::uint32_t bottomMin = 0);
  void DenseRoiSet(const StatUnit& unit, DenseRoi roi, const sBTRegion& region);
  void DenseGridFollowWindow(const StatUnit& unit, std::uint16_t window);
  virtual void ConfigDenseAFTile(const StatUnit&, const sBTRegion&, std::uint32_t) {}
  virtual void MapAFRoi2DenseAFTileGrid(const StatUnit&, std::uint32_t, const sBTRegion&, std::uint32_t,
                                        std::uint32_t) {}

  // stats/FaceWindows.cpp. The first of each pair finds the frame's window, and the second programs it.
  static void UpdateAFFD(const StatUnit& unit, const sMetaData& meta);
  void ConfigAFWindow4FD(const StatUnit& unit, sMetaData& meta);
  void ProcessAWBFDInput(algoctl::StatInstance& stat, const sMetaData& meta) const;
  static void ConfigAWBWindow4FD(const StatUnit& unit);

  // ---- Face results: FaceResults.cpp. The caller releases the result.
  void FDResultProcess(Channel& ch, CBuffer* result, Bytes side);
  // Translates the master's faces and registers them as the slave's regions of interest. Returns true if it has also
  // written them into `slaveResult`, which may be null.
  static bool GenerateSlaveFDResult(const Channel& master, Channel& slave, const CBuffer& result, CBuffer* slaveResult,
                                    algoctl::FaceResultContext& context);

  // ---- To the flows: FlowOutput.cpp and request/.
  virtual void SendReqToFlow(const Frame& frame) = 0;
  virtual void SendReqToStillFlow(const Frame& frame) = 0;
  // Sends the job's buffers and keeps its record, which may be null, in the sent queue.
  void OutputBufferToFlow(Channel& ch, sEntry* record);
  virtual void SendFrameBufferToFlow(Channel& ch, sEntry& record);
  virtual void SendFrameBufferToStillFlow(Channel& ch, sEntry& record);
  // Releases the buffers of an entry or record, which may be null, and returns it to its pool.
  void BuffRefFree(sEntry* entry);
  // Gives up the jobs that went to the video flow, which must have stopped.
  void FlushSentQueue(Channel& ch);

  // The state that the channels of a camera group share.
  struct Group {
    static constexpr std::uint8_t kNoChannel = 0xFF;

    bool msControlEnabled = false;
    bool syncMasterSeen = false;
    std::uint32_t msChannelMask = 0;
    std::uint32_t stillPairMask = 0;      // the channels that take part in the current still
    std::uint32_t stillDoneMask = 0;      // those of them that are done
    std::uint32_t syncMasterChannel = 0;  // delivers the preview
    std::uint32_t syncStatChannel = 0;    // drives the control loops
    std::uint8_t slaveCount = 0;
    algoctl::PerFlow<std::uint8_t> lastChannel = {kNoChannel, kNoChannel};  // whose frame was last admitted
    algoctl::PerFlow<bool> pdeActive = {};
  };
  // The master's host metadata, while the slaves add their records to it.
  struct HandOver {
    CBufferRef msHeldBuffer;
    std::uint32_t servedMask = 0;
    std::uint32_t served = 0;
  };
  struct FingerOcclusion {
    std::uint16_t fodScore = 0;
    float fodProbability = 0;
    std::uint8_t fodFlag = 0;
  };
  // The bits of traceMask_, and the indices of topicLogLevel_.
  enum Topic { kStillCap, kMultiPass, kCmd, kIo, kGdc, kDepth, kAwbReflow, kNegStats, kTopics, kHdrScore = kTopics };

  const std::uint64_t queueDepth_;
  CPool* msgPool_ = nullptr;  // the entries and records of all queues
  CBufferPoolStatic* ltmAuxPool_ = nullptr;
  CBufferPoolStatic* statHeaderPool_ = nullptr;
  CBufferPoolStatic* warperM3Pool_ = nullptr;
  AlgoMisc* algoMisc_ = nullptr;
  SemaphoreId lock_ = 0;
  SemaphoreId flowAckSemaphore_ = 0;  // if there is one, the filter waits on it until the flow has taken each frame

  Group group_;
  HandOver handOver_;
  sToneCurveOutput pairToneCurveRecord_ = {};  // what the master of a pair leaves for its slaves
  std::array<std::uint32_t, 4> visAlgParam_ = {};
  std::uint32_t stripProcessingFrameCount_ = 0;
  FingerOcclusion fod_;
  algoctl::PerFlow<bool> syncOutputRequest_ = {};
  algoctl::PerFlow<bool> syncOutputApplied_ = {};
  bool fdSuspended_ = false;
  std::uint32_t flowMode_ = 3;
  std::uint32_t stillFramesInFlight_ = 0;
  bool stillForReprocessType_ = false;  // frames that the host hands back count as stills
  std::uint32_t traceMask_ = 0;
  std::array<std::uint8_t, kTopics> topicLogLevel_ = {};

 private:
  using Thunk = int (*)(void* handler, Channel& ch);
  int Submit(eAlgoControlCmd code, std::uint64_t channel, void* handler, Thunk thunk);
  static bool FrameAwait(Channel& ch);  // false: no frame has answered the command in time

  // CAlgoControl.cpp and CAlgoControlInfo.cpp.
  void ChannelCreate(Channel& ch, std::uint64_t channel);
  void ChannelDelete(Channel& ch);
  CBufferPoolStatic* PoolCreate(const char* suffix, std::uint64_t count, unsigned long size, unsigned long alignment);
  void ChannelInfo(const Channel& ch) const;
  void Wake() const;  // has SignalProcessor look for work

  // Intake.cpp and FrameIntake.cpp.
  void FrameGroupReceive(Channel& ch, std::uint64_t input, Buffers buffers, Bytes side);
  int ProcInputFrame(Buffers buffers, Bytes side);
  void ProcInputStat(Channel& ch, eAlgoControlFlowType from, Buffers buffers, Bytes side);
  void JobFinish(Channel& ch, eAlgoControlFlowType from, Buffers buffers, sEntry& record, const sFlowAlgDataInfo& job);
  void LtmDataReceive(Channel& ch, CBuffer* data);
  void AwbRecordReceive(Channel& ch, CBuffer* data);
  void ToneCurveReceive(Channel& ch, CBuffer* curve, Bytes side);
  void HighlightRecoveryDecide(Channel& ch, sMetaData& meta, Buffers buffers, bool still);
  void SequencePlan(Channel& ch, sMetaData& meta, bool still);
  eMultiStepMode StepModeChoose(Channel& ch, sMetaData& meta, bool still);
  Channel& NextFrameStart(Channel& ch);
  bool WorkStart(Channel& ch);
  bool PassResume(Channel& ch);
  static bool HasPassData(const Channel& ch);

  // StartOfFrame.cpp.
  bool IsAdmitted(const Channel& ch, const sMetaData& meta, bool still);
  bool HasTurnInGroup(const Channel& ch, const sMetaData& meta, bool still) const;
  bool IsPrecededByStill(const sMetaData& meta) const;
  void SlaveModesTake(const sMetaData& meta);
  void StaleStillFlush();
  void FrameFlagsSet(Channel& ch, const sMetaData& meta, bool still);
  void SavedWhiteBalanceApply(Channel& ch, sMetaData& meta);
  void MasterWhiteBalanceApply(Channel& ch, sMetaData& meta);
  void GroupWindowExchange(Channel& ch, sMetaData& meta);
  bool SequenceOpen(Channel& ch, const sMetaData& meta);
  void BracketTuningApply(Channel& ch, sMetaData& meta);  // TuningParamsUpdate.cpp
  void TopicLevelsSet(bool stillInWork, bool sequenceInWork);

  // commands/.
  void CmdPropertyWrite(Channel& ch, std::uint32_t id, std::uint32_t value);
  void StepGo(Channel& ch, std::uint32_t steps);
  void CmdMSControlEnable(std::uint32_t channelMask);
  static void ReferenceBuffersStop(Channel& ch);  // those of the temporal filter
  bool GdcConfigRefresh(Channel& ch);

  // hostmeta/HostMetaData.cpp.
  void InputReport(const Frame& frame, sCIspMetaDataSharedInput& input) const;
  std::int32_t LtmFrameCountUpdate(const Frame& frame) const;

  // MultiPass.cpp.
  void ReflowMerge(Channel& ch, const sAWBMetaData& record);

  // ChannelFSM.cpp.
  static const sCFSMElem channelFSMDefinition[];
  static int FSMChStart(void* descriptor);
  static int FSMChGetResource(void* descriptor);
  static int FSMChStartOfPass(void* descriptor);
  static int FSMChStartOfStep(void* descriptor);
  static int FSMChProcess(void* descriptor, int reentries);
  static int FSMChOutput(void* descriptor);
  static int FSMChStop(void* descriptor);
  void FrameFinish(const Frame& frame);
  void NextJobStart(Channel& ch, bool frameDone);
  void FramesDiscard(Channel& ch);

  // ChannelProcess.cpp, MiscSetup.cpp and ImageSizeSetup.cpp.
  void RoleUpdate(const Frame& frame);
  void DepthActivityUpdate(const Frame& frame);
  void GroupHostMetaDataWrite(const Frame& frame);
  void HostMetaDataHandOver(const Frame& frame);
  void SlaveModeDecide(const Frame& frame);
  void IdleSlavesStop(const Frame& frame);
  void PreviewLtmSetup(const Frame& frame);
  void StillLtmSetup(const Frame& frame);
  Channel* MasterOf(const Channel& ch) const;  // null if no master has been seen, or the channel is the master

  // FlowOutput.cpp.
  sEntry* RecordBuild(const Frame& frame, bool frameDone);
  bool MeasuresWithPartner(const Channel& ch, eAlgoControlFlowType path) const;
  bool ArePreviewsPaired(const Channel& ch, bool isRearPair) const;
  void PairingUpdate();
  void OutputInOrder(const Frame& frame, sEntry* record);
  void HeldOutputSend(eAlgoControlFlowType path);
  void OwnHeldOutputSend(const Channel& ch);
  void HeldStillsRelease();
  void FramePost(Channel& ch, eAlgoControlFlowType type, sEntry& record, Buffers buffers, const sFrameExtraInfo& extra);
  void StillCountOut(sAlgoControlProcessedFrame& processed);
  void StillCountOut();
  void RecordFree(sEntry* record);
  void JobAbandon(sEntry* record);
  void StatisticsDrain(Channel& ch, eCAlgoControlInputPin pin);

  Channel* channels_ = nullptr;
  std::uint64_t channelCount_ = 0;
  SemaphoreId triggerSem_ = 0;
  algoctl::PerFlow<CFifo*> orderFifo_ = {};       // the order in which the frames of a pair are to leave
  algoctl::PerFlow<CMsgQueue*> heldOutput_ = {};  // records that wait for their turn
  std::array<std::array<std::uint32_t, algoctl::kPassesMax>, kMultiPassModes> dataDependency_ = {};  // by mode and pass
};
