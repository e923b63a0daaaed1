/*
 * Gives other tasks a set of calls for working a camera channel, and gives concrete capture
 * filters the base they build on. The enums number the inputs, outputs and pools of a channel. A
 * derived filter supplies Run() and its own task, pipes and pools are attached through the Bind
 * functions, and Start() brings up the channels. After that a request travels as a command: the
 * caller passes its arguments, results come back through pointers it supplies, and the int return
 * tells how the request went. Hooks with empty bodies let a derived filter react only to what
 * concerns it.
 */
#pragma once

#include <cstdint>

#include "camfirm/bases/CaptureParams.h"
#include "camfirm/bases/FilterCommand.h"
#include "camfirm/bases/sCICConfigurationGet.h"
#include "camfirm/bases/sCICHwInfo.h"
#include "camfirm/common/misc/PixelFormats.h"
#include "camfirm/ffw64_rtxc/ffw/CMultiFilter.h"

namespace PDAF {
// The structures declared here without a body appear below only behind pointers, so an incomplete
// type is enough for this header. A caller that fills a request or reads an answer has to include
// the full definition itself. Passing one of them by value would need its include here.
struct Sensor;
}
class CImageSensor;
// An enum can be declared ahead of its enumerators only because its underlying type is given. The
// full definition must name the same std::uint32_t, or a source file that sees both declarations
// will not compile.
enum eDMACompandExpandType : std::uint32_t;
enum eImageSensorBinningType : std::uint32_t;
struct ProjectorMode;
struct sCICAgileFreqArrayTotal;
struct sCICChargePumpFreq;
struct sCICCmdDistortionData;
struct sCICCmdDistortionInfo;
struct sCICCurrCfgChargePumpTotal;
struct sCICCurrCfgMIPITotal;
struct sCICCurrentAgileFreqArray;
struct sCICCurrentChargePump;
struct sCICCurrentMipi;
struct sCICCurrentPix;
struct sCICFocusConfig;
struct sCICLpdpFreq;
struct sCICMipiFreq;
struct sCICNVStorageInfo;
struct sCICPixFreq;
struct sCICPowerSupplyInfo;
struct sCICProjectorTemp;
struct sCICSensorTemp;
struct sCImageSensorStaticDefecTableInfo;
struct sCIspCmdChSensorFPDCGet;
struct sCIspStaticDPCData;
struct sCIspTofBankCommandParams;
struct sCIspTofBankXyShiftParams;
struct sCIspTofFrameConfig;
struct sCIspTofFrameSequences;
struct sCIspTofGlobalConfig;
struct sMultiCamZoomCmdParam;
struct sProjectorUsage;
struct sSensorNoiseModel;
struct sZoomParam;

// The numbers are fixed one by one and leave 8 and 10 unused. kCICInputs follows the last entry
// and so is 12, the highest number plus one and not the count of named inputs, which is ten. An
// array of kCICInputs elements can be indexed by each input, with two elements left idle. A new
// highest input must stand directly before kCICInputs, or the bound will be wrong.
enum eCICInput : std::uint32_t {
  CIC_INPUT_AE = 0,
  CIC_INPUT_AF = 1,
  CIC_INPUT_AWB = 2,
  CIC_INPUT_REPROCESS = 3,
  CIC_INPUT_LSC = 4,
  CIC_INPUT_LTM = 5,
  CIC_INPUT_SIDE_BUFFER = 6,
  CIC_INPUT_MOTION = 7,
  CIC_INPUT_PDE = 9,
  CIC_INPUT_DEPTH_HIST = 11,
  kCICInputs,
};

// Number 11 is unused, so kCICOutputs is 14 although only thirteen outputs have names. The input
// and output numbers are separate series: LSC is 4 in both, but the depth histogram is input 11
// and output 10. A number from one enum must not be used to look up the other.
enum eCICOutput : std::uint32_t {
  CIC_OUTPUT_FRAME = 0,
  CIC_OUTPUT_STAT0 = 1,
  CIC_OUTPUT_STAT1 = 2,
  CIC_OUTPUT_NOTIFICATION = 3,
  CIC_OUTPUT_LSC = 4,
  CIC_OUTPUT_LTM = 5,
  CIC_OUTPUT_FES = 6,
  CIC_OUTPUT_FPCAFE = 7,
  CIC_OUTPUT_VISIONRES = 8,
  CIC_OUTPUT_LC = 9,
  CIC_OUTPUT_DEPTH_HIST = 10,
  CIC_OUTPUT_AFE = 12,
  CIC_OUTPUT_SINK = 13,
  kCICOutputs,
};

// These numbers run from 0 to 10 without a gap, so here kCICPools, which is 11, is also the number
// of named pools. Inserting a pool in the middle would need every later number moved by hand, and
// a number used twice would compile without complaint.
enum eCICPool : std::uint32_t {
  CIC_POOL_RAW = 0,  // fed by the host
  CIC_POOL_LOCAL_RAW = 1,
  CIC_POOL_NON_IMAGE = 2,
  CIC_POOL_STILL_LOCAL_RAW = 3,
  CIC_POOL_META = 4,
  CIC_POOL_HOST_META = 5,
  CIC_POOL_STAT0 = 6,
  CIC_POOL_STAT1 = 7,
  CIC_POOL_THUMBNAIL = 8,
  CIC_POOL_SIDE_DATA = 9,
  CIC_POOL_FULL_RES_META = 10,
  kCICPools,
};

// The base of the capture filters, and the front end through which other tasks reach a channel's sensor, actuator,
// flash and projector. A filter serves a range of the system's channels; every operation takes the system's number.
//
// From Reset() on, each operation sends the command of its name (CaptureCommands.h) and waits for the acknowledgement.
// FilterCommand.h describes what they return and what `now` means.
class CICBase : public CMultiFilter {
 public:
  // Each channel has one pool slot more than `extraPools`. The derived filter spawns the task.
  CICBase(const char* name, CObject* parent, int priority, std::uint64_t firstChannel, std::uint64_t channels,
          std::uint32_t extraPools);

  int Start() override;  // also starts the filter's channels
  int Stop() override;
  int BindInput(std::uint64_t channel, std::uint64_t port, std::uint64_t pin, CPipe* pipe) override;
  int BindOutput(std::uint64_t channel, std::uint64_t port, std::uint64_t pin, CPipe* pipe) override;
  int BindBufferPool(std::uint64_t channel, std::uint64_t port, std::uint64_t slot, CBufferPool* pool) override;
  int ChannelStart(std::uint64_t channel) override;
  int ChannelStop(std::uint64_t channel, int timeout) override;

  // Being pure, this keeps CICBase from being instantiated. It is also a reason to leave spawning
  // to the derived filter: while the base constructor runs, the derived part does not exist yet,
  // and a task started there could reach Run() before there is a body to call.
  virtual int Run() = 0;
  // The default ignores the channel, so a filter with nothing to report needs no override. The
  // parameter name is commented out to keep the empty body from raising an unused-parameter
  // warning.
  virtual void DMAInfo(std::uint64_t /*channel*/) {}
  // Without an override the answer is null, so code that holds only a CICBase pointer must test
  // the result before using the sensor.
  virtual CImageSensor* ImageSensorGet() { return nullptr; }
  virtual void ModulePoweredSet(bool /*on*/) {}  // To be told by whoever switches the camera module.
  // Unlike Reset() below, this hook takes no channel number, and by default it does nothing. An
  // override has to work out from its own state which channels are concerned.
  virtual void ChannelReset() {}

  // Life cycle. StreamingModeSet and CapturePrepare return only when they have been carried out.
  int Reset(std::uint64_t channel, bool now);
  int CaptureStart(std::uint64_t channel);
  int StreamingStart(std::uint64_t channel);
  // The command for this call is kept in postedCommand_ and not in a block of the call's own.
  // There is one such block for the whole filter, not one for each channel, so calls for two
  // different channels also compete for it and must not overlap.
  int PostStreamingStart(std::uint64_t channel);
  int CaptureStop(std::uint64_t channel, int timeout);
  int StreamingModeSet(std::uint64_t channel, eStreamingMode mode, bool now);
  int StreamingModeGet(std::uint64_t channel, eStreamingMode* mode, bool now);
  int WarmStartupSet(std::uint64_t channel, bool on, bool now);
  int ISPConfigured(std::uint64_t channel, bool on);
  int RegisterBankOpModeSet(std::uint64_t channel, eBankOpMode mode);
  int SensorStreamingStandby(std::uint64_t channel, bool on);
  int WaitDeviceReady(std::uint64_t channel, eCICDevice device);
  // Of the operations from Reset() on, only this one and PropertyRead are declared virtual here,
  // which lets a derived filter handle property ids of its own. An override that handles just some
  // ids should pass the others on to the base version, or they will no longer reach it.
  virtual int PropertyWrite(std::uint64_t channel, std::uint32_t id, std::uint32_t value);
  virtual int PropertyRead(std::uint64_t channel, std::uint32_t id, std::uint32_t* value);

  // Configuration.
  int ConfigurationGet(std::uint64_t channel, std::uint32_t configuration, sCICConfigurationGet* answer,
                       eContextSwitchConfiguration context);
  int ConfigurationCurrentGet(std::uint64_t channel, std::uint32_t* answer);
  int ConfigurationSet(std::uint64_t channel, std::uint32_t configuration, bool now);
  int CaptureConfig(std::uint64_t channel, std::uint16_t width, std::uint16_t height, const sBTRect* crop,
                    std::uint16_t scaledWidth, std::uint16_t scaledHeight, bool now);
  // The maximum frame rate comes before the minimum, and four std::uint16_t arguments stand in a
  // row, so an exchanged pair compiles silently. CImageSensor's own CreateNewConfig takes the same
  // five values and refuses them with 0xFFFF'FFFF, so a new configuration depends on a sensor
  // driver that offers one.
  int CreateNewConfig(std::uint64_t channel, std::uint8_t baseConfiguration, std::uint16_t width, std::uint16_t height,
                      std::uint16_t maxFrameRate, std::uint16_t minFrameRate);
  int TestPatternConfig(std::uint64_t channel, std::uint16_t enable, std::uint16_t pattern, bool now);
  // `compressed` and `companded` are two separate properties of the pixel stream in neighbouring
  // bool parameters. Callers should check their order, since the compiler cannot tell one from the
  // other.
  int SensorInterfaceConfig(std::uint64_t channel, eFEPixelFormat format, eFEPixelPackType packing, bool compressed,
                            bool companded);
  int SetfileInfoSet(std::uint64_t channel, std::uint32_t version, std::uint32_t subVersion);
  int LSCTableSourceSet(std::uint64_t channel, std::uint8_t value);
  int SetImageOrientation(std::uint64_t channel, std::int32_t value);
  int PreviewStreamSet(std::uint64_t channel, ePreviewStreamSel stream);
  int PreviewScalerSet(std::uint64_t channel, std::uint8_t value);
  int AFStatConfig(std::uint64_t channel, bool on);
  int SBSEnable(std::uint64_t channel, bool on);
  int VisionRawResizeEnable(std::uint64_t channel, bool on);
  int InitSifrBufferConfig(std::uint64_t channel);
  int VHDREnable(std::uint64_t channel, bool on);

  // Information.
  int HwInfoGet(std::uint64_t channel, sCICHwInfo* answer, bool withSerialNumber);
  int InfoGet(std::uint64_t channel, sCICInfo* answer);
  int SensorInfoGet(std::uint64_t channel, sCICSensorInfo* answer);
  int PDAFInfoGet(std::uint64_t channel, std::int32_t configuration, PDAF::Sensor* answer);
  int DistortionInfoGet(std::uint64_t channel, sCICCmdDistortionInfo* answer);
  int DistortionDataGet(std::uint64_t channel, sCICCmdDistortionData* answer);
  int MetaDataNVMEnable(std::uint64_t channel, bool on);
  // The return value is the size itself and not a result code. Code that treats a non-zero return
  // as failure, as is usual for the int operations around it, would misread every real size.
  std::uint64_t MetaDataSizeGet(std::uint64_t channel);
  int ErrorCountGet(std::uint64_t channel, eCICErrorSource source, std::uint32_t* count);
  int PowerSupplyInfoGet(std::uint64_t channel, sCICPowerSupplyInfo* answer);

  // Crops and zoom.
  int Zoom1xFESCropSet(std::uint64_t channel, const sBTRect* crop);
  int ZoomUpdate(std::uint64_t channel, const sZoomParam* params);
  // This call takes no channel, in contrast to the other zoom and crop operations, since it covers
  // several cameras at once. `count` is the number of elements at `entries`, and its eight bits
  // limit one call to 255 of them.
  int MultiCamZoomUpdate(std::uint8_t count, const sMultiCamZoomCmdParam* entries);
  int FSCLSizeSet(std::uint64_t channel, const sBTRect* crop, std::uint16_t width, std::uint16_t height);
  int ProcWindowSizeSet(std::uint64_t channel, eProcWindow window, const sBTRect* crop, const sRectSize* size);
  int CameraControlROISet(std::uint64_t channel, const sBTRect* region);

  // Several cameras.
  int MultiCamFOVDeltaSet(std::uint64_t channel, std::uint16_t horizontal, std::uint16_t vertical);
  int CameraCalibrationDataSet(std::uint64_t channel, const sCameraCalibrationData* calibration);
  int CameraAlignmentCalSet(std::uint64_t channel, const void* data, std::uint64_t bytes);
  // The master's parameters are passed by value, while the slaves are an array of `slaveCount`
  // elements behind a pointer. The count and the array must be kept in step by the caller, because
  // nothing in the signature ties them together.
  int MasterSlaveParamsSet(std::uint64_t channel, sCICMasterParams master, std::uint8_t slaveCount,
                           const sCIspMultiCamSlaveConfig* slaves);

  // Stills.
  int QudraFullResCaptureEnable(std::uint64_t channel, eCICQudraFullCaptureMode mode);
  int QuadraFullResCaptureConfig(std::uint64_t channel, bool on);
  int CaptureNow(std::uint64_t channel, const sCICCaptureNowOptions* options);
  int CapturePrepare(std::uint64_t channel, eCICStillCapturePrepareType type);
  int UBCaptureFramePropertySet(std::uint64_t channel, const std::uint8_t* frameTypes, const sAWBReflowParam* reflow,
                                std::uint8_t count);

  // Manual exposure. Gains and frame rates are 8.8 fixed point; a tag comes back in the frame's metadata.
  int ManualExposureTimeSet(std::uint64_t channel, std::uint32_t microseconds, bool now);
  int InitExposureTimeSet(std::uint64_t channel, std::uint32_t microseconds, bool now);
  // In 8.8 fixed point a gain of 1.0 is 256 and a gain of 1.5 is 384. Sixteen bits reach just
  // under 256.0, so a caller that computes a gain in a wider type must limit it before the call,
  // or the top bits are lost in the conversion.
  int ManualAnalogGainSet(std::uint64_t channel, std::uint16_t value, bool now);
  int ManualSensorDigitalGainSet(std::uint64_t channel, std::uint16_t value, bool now);
  int ManualDigitalGainSet(std::uint64_t channel, std::uint16_t value, bool now);
  // The rate is in 8.8 steps: 30 frames per second is 30 * 256 = 7680, and 240 is 61440. A rate of
  // 256 would need 65536 and does not fit this parameter, while the combined calls below take the
  // rate in 32 bits.
  int ManualFrameRateSet(std::uint64_t channel, std::uint16_t frameRate, eCICManualFrameRateMode mode, bool now);
  int InitFrameRateSet(std::uint64_t channel, std::uint32_t value);
  int SensorHdrRatioSet(std::uint64_t channel, std::uint16_t value);
  // Exposure, three gains and the frame rate travel in one command, where the separate setters
  // above need a command for each. The gains are ordered analog, ISP, sensor digital, which is not
  // the order of the separate setters. All three are std::uint16_t, so a mix-up goes unnoticed by
  // the compiler.
  int ManualExposureGainSet(std::uint64_t channel, std::uint32_t microseconds, std::uint16_t analogGain,
                            std::uint16_t ispGain, std::uint16_t sensorDigitalGain, std::uint32_t frameRate,
                            std::uint32_t tag, bool now);
  // Takes the arguments of ManualExposureGainSet in the same order, with the projector's mode
  // placed between the frame rate and the tag. The mode is only read through its pointer.
  int ManualExposureGainProjectorSet(std::uint64_t channel, std::uint32_t microseconds, std::uint16_t analogGain,
                                     std::uint16_t ispGain, std::uint16_t sensorDigitalGain, std::uint32_t frameRate,
                                     const ProjectorMode* projector, std::uint32_t tag, bool now);

  // Black level.
  int SensorBLCUpdateSuspend(std::uint64_t channel);
  int SensorBLCUpdateResume(std::uint64_t channel);
  int DynamicBLCEnable(std::uint64_t channel, bool on);
  int DynamicBLCConfig(std::uint64_t channel, bool sameLevel, std::uint8_t historyLength);
  int SensorBLCReadEnable(std::uint64_t channel, bool on);
  int StatsUseSlinForBLC(std::uint64_t channel, bool on);
  int SensorBlackLevelUpdate(std::uint64_t channel, std::uint16_t value);

  // The sensor.
  int SensorCustomSettingsSet(std::uint64_t channel, std::uint16_t count, const std::uint16_t* registers,
                              const std::uint8_t* values);
  int SensorTemperatureGet(std::uint64_t channel, sCICSensorTemp* answer);
  int SensorDefectTableGet(std::uint64_t channel, std::uint32_t configuration, sCImageSensorStaticDefecTableInfo* info,
                           std::uint32_t* count, sCIspStaticDPCData* defects, bool binned);
  int SensorChareterizationSet(std::uint64_t channel, std::uint8_t sensorMode, const sSensorNoiseModel* model);
  int ISOChareterizationSet(std::uint64_t channel, std::uint8_t sensorMode, std::uint32_t isoBase,
                            std::uint32_t secondIso);
  int ISOBaseGet(std::uint64_t channel, std::uint32_t configuration, std::uint32_t* isoBase);
  int SensorPerModuleLSCInfoGet(std::uint64_t channel, std::uint8_t* columns, std::uint8_t* rows, std::uint16_t* bytes);
  int SensorPerModuleLSCGet(std::uint64_t channel, std::uint8_t* valid, std::uint8_t* table, float* xPositions,
                            float* yPositions);
  int SensorInstall(std::uint64_t channel, std::uint32_t value);
  // One call serves both directions, chosen by `get`, which is why `key` and `keyBytes` are not
  // const even when the caller means to hand a key over. The length of `check` is passed by value,
  // and that of the key through a pointer.
  int SensorPublicKey(std::uint64_t channel, bool get, std::uint8_t* key, std::uint32_t* keyBytes, std::uint64_t nonce,
                      std::uint8_t* check, std::uint32_t checkBytes);
  int SensorFPDCGet(std::uint64_t channel, sCIspCmdChSensorFPDCGet* answer);
  int SensorBinningModeSet(std::uint64_t channel, eImageSensorBinningType mode);
  int SensorBinningModeSupportGet(std::uint64_t channel, std::uint32_t configuration, std::uint32_t* modes);
  // The sequence is named by a 32-bit address and a length instead of a pointer, so data placed at
  // or above 4 GiB cannot be described by this call.
  int SensorSecureBootSequenceSet(std::uint64_t channel, std::uint32_t address, std::uint32_t bytes);
  int SensorEnableSideband(std::uint64_t channel, std::uint8_t enable, std::uint8_t now);
  int SensorPowerOffCmd(std::uint64_t channel);
  int SensorPowerOnCmd(std::uint64_t channel);
  int SensorValidateConfig(std::uint64_t channel, std::uint32_t* result);

  // The sensor's link. The operations that select a frequency or a level fail if the sensor refuses it.
  int SensorCurrentMipiFreqGet(std::uint64_t channel, sCICCurrentMipi* answer);
  // Takes an index and so describes one entry of the sensor's list, while SensorCurrentMipiFreqGet
  // has no index and concerns the current selection. The charge-pump and pixel-clock calls below
  // are paired in the same way.
  int SensorMipiFrequencyGet(std::uint64_t channel, sCICMipiFreq* answer, std::uint32_t index);
  int SensorMipiFreqSet(std::uint64_t channel, const sCICCmdSensorCurrentMipiFreqSet* request);
  int SensorCurrentMipiFrequencyTotalGet(std::uint64_t channel, sCICCurrCfgMIPITotal* answer);
  int SensorCurrentChargePumpFreqGet(std::uint64_t channel, sCICCurrentChargePump* answer);
  int SensorChargePumpFrequencyGet(std::uint64_t channel, sCICChargePumpFreq* answer, std::uint32_t index);
  int SensorChargePumpFreqSet(std::uint64_t channel, const sCICCmdSensorCurrentChargePumpFreqSet* request);
  int SensorCurrentChargePumpFrequencyTotalGet(std::uint64_t channel, sCICCurrCfgChargePumpTotal* answer);
  int SensorCurrentAgileFreqArrayGet(std::uint64_t channel, sCICCurrentAgileFreqArray* answer);
  int SensorCurrentAgileFreqArraySet(std::uint64_t channel, const sCIspCmdChCameraAgileFreqArraySet* request);
  int SensorAgileFreqArrayTotalGet(std::uint64_t channel, sCICAgileFreqArrayTotal* answer);
  int SensorCurrentPixFreqGet(std::uint64_t channel, sCICCurrentPix* answer);
  int SensorPixFrequencyGet(std::uint64_t channel, sCICPixFreq* answer, std::uint32_t index);
  int SensorPixFreqSet(std::uint64_t channel, const sCICCmdSensorCurrentPixFreqSet* request);
  int SensorLpdpFrequencyGet(std::uint64_t channel, sCICLpdpFreq* answer, std::uint32_t index);
  int SensorHsOutputLevelSet(std::uint64_t channel, std::uint16_t level);

  // The module's devices and memories.
  int DeviceNVMGet(std::uint64_t channel, eCICDevice device, std::uint8_t* buffer, std::uint32_t offset,
                   std::uint32_t* bytes);
  int DeviceNVMReload(std::uint64_t channel, eCICDevice device, std::uint64_t offset, std::uint64_t bytes);
  int DeviceReset(std::uint64_t channel, eCICDevice device);
  int PowerSupplyValidateConfig(std::uint64_t channel, std::uint32_t* result);
  int DevAccessAllowed(std::uint64_t channel, std::uint32_t busAddress, bool* allowed);

  // These four concern the whole device. They carry no channel and use the parameter block of CFilterCmd.
  int StatusLEDBrightnessManSet(std::uint16_t value);
  int StatusLEDBrightnessManGet(std::uint16_t* answer);
  int StatusLEDDebugSet(std::uint8_t selector, std::uint16_t first, std::uint16_t second);
  int NVStorageInfoGet(sCICNVStorageInfo* answer);

  // Focus and stabilisation.
  int FocusPositionSet(std::uint64_t channel, std::uint32_t moveSeq, std::uint16_t position, bool now);
  int FocusStepSizeSet(std::uint64_t channel, std::uint16_t value, bool now);
  // The lower limit comes first, as in the native variants below. Both are plain std::uint16_t
  // values, so nothing but the order of the arguments keeps them apart.
  int FocusLimitsSet(std::uint64_t channel, std::uint16_t lower, std::uint16_t upper, bool now);
  int FocusConfigGet(std::uint64_t channel, sCICFocusConfig* answer);
  int FocusSoftLandingConfigSet(std::uint64_t channel, const sCICFocusSoftLandingConfig* config);
  int FocusSoftLandingConfigGet(std::uint64_t channel, sCICFocusSoftLandingConfig* answer);
  int HighFPSAFConfig(std::uint64_t channel, bool on);
  int HighFPSAFRestoreAEEnable(std::uint64_t channel, bool on);
  int FocusDACLimitingEnable(std::uint64_t channel, bool on, bool now);
  int FocusEnable(std::uint64_t channel, bool on, std::uint16_t parkPosition, std::uint32_t* notSupported, bool now);
  int FocusGravityZOverride(std::uint64_t channel, bool on, std::int16_t gravityZ, bool now);
  int NativeFocusLimitsSet(std::uint64_t channel, std::uint16_t lower, std::uint16_t upper, bool now);
  // Three separate outputs are used instead of a structure: the two limits and a bit count.
  // Although it only reads, this call also has a `now` argument, which FocusConfigGet does not.
  int NativeFocusLimitsGet(std::uint64_t channel, std::uint16_t* lower, std::uint16_t* upper, std::uint16_t* bits,
                           bool now);
  int OisStatusGet(std::uint64_t channel, sCICOisStatus* answer);
  int CameraOisVideoExtendedStroke(std::uint64_t channel, bool on);

  // Flash and torch. While a flash sequence runs, with the same LEDs, DoFlash and all that changes their light fail,
  // but LEDTurnOff doesn't. FlashCancel ends a sequence whose measurements won't come; the LEDs go on cooling down.
  int DoFlash(std::uint64_t channel, const sCICFlashParam* params);
  int FlashCancel(std::uint64_t channel);
  int FlashRunsGet(std::uint64_t channel, bool* runs);
  int LampsFreeGet(std::uint64_t channel, bool* free);  // Whether no flash of any camera uses this one's LEDs.
  int LEDTorchSet(std::uint64_t channel, std::uint32_t level);
  int LEDTorchManualSet(std::uint64_t channel, std::uint16_t level);
  int LEDTorchColorModeSet(std::uint64_t channel, std::uint8_t mode, std::uint16_t value);
  int LEDTorchCurrentsGet(std::uint64_t channel, std::uint16_t* first, std::uint16_t* second);
  int LEDIndicatorSet(std::uint64_t channel, std::uint8_t red, std::uint8_t green, std::uint8_t blue);
  int LEDTurnOff(std::uint64_t channel);
  int StrobeNTCStatusGet(std::uint64_t channel, std::uint8_t* answer);
  int StrobeNTCStatusGetEnable(std::uint64_t channel, bool on);
  int LEDParmsSet(std::uint64_t channel, std::uint16_t ledType, std::uint16_t option);
  int LEDFlashlightSelectSet(std::uint64_t channel, std::uint32_t value);
  // This setter and the three after it share one argument order, the percentage first and the
  // other value second. Both have the same type, so exchanging them compiles and would send the
  // wrong setting.
  int LEDPreFlashCurrentSet(std::uint64_t channel, std::uint16_t percent, std::uint16_t value);
  int LEDMainFlashCurrentSet(std::uint64_t channel, std::uint16_t percent, std::uint16_t value);
  int LEDTorchCurrentSet(std::uint64_t channel, std::uint16_t percent, std::uint16_t value);
  int LEDFlashlightCurrentSet(std::uint64_t channel, std::uint16_t percent, std::uint16_t value);
  int LEDTotalStrobeOverrideSet(std::uint64_t channel, std::uint32_t first, std::uint32_t second);
  // The table arrives as an untyped pointer, and `entries` counts its rows, not its bytes. The
  // compiler cannot check the row layout, so the caller and the code that reads the table have to
  // agree on it. The luma call below works the same way.
  int LEDColorConfigParamsSet(std::uint64_t channel, std::uint16_t minCCT, std::uint16_t maxCCT, std::uint16_t entries,
                              const void* table);
  int LEDLumaConfigParamsSet(std::uint64_t channel, std::uint16_t maxLuma, std::uint16_t entries, const void* table);
  int LEDPerModuleCalibDataSet(std::uint64_t channel, const void* data, std::uint64_t bytes);

  // The projector.
  int ProjectorScriptSet(std::uint64_t channel, std::uint32_t address, std::uint32_t bytes);
  int ProjectorWDTSet(std::uint64_t channel, std::uint32_t milliseconds);
  int ProjectorForceOff(std::uint64_t channel);
  int ProjectorAllowOn(std::uint64_t channel);
  int ProjectorLUTSet(std::uint64_t channel, const ProjectorMode* mode, std::uint32_t parameter);
  // Neither array comes with a length. The caller and the receiver must agree on the number of
  // elements beforehand, and an array that is too short would be read past its end. The same holds
  // for the currents in ProjectorCalCurrentSet.
  int ProjectorSequenceSet(std::uint64_t channel, const std::uint16_t* indices, const std::uint16_t* parameters);
  int ProjectorCalCurrentSet(std::uint64_t channel, const std::uint32_t* currents);
  int ProjectorSerialNumSet(std::uint64_t channel, std::uint32_t kind, const void* serial, std::uint32_t bytes);
  int ProjectorTemperatureGet(std::uint64_t channel, sCICProjectorTemp* answer);
  // The results come back through six separate pointers with no capacity beside them, so the
  // caller has to know how many elements each one must be able to hold.
  int ProjectorSpecGet(std::uint64_t channel, std::uint16_t* id, std::uint16_t* version,
                       std::uint32_t* calibratedCurrents, std::uint32_t* maxCurrents, std::uint32_t* periods,
                       std::uint16_t* flags);
  int ProjectorRequest(std::uint64_t channel, std::uint32_t kind, std::uint32_t subKind, std::uint32_t* firstResult,
                       std::uint32_t* secondResult, std::uint32_t* thirdResult, std::uint64_t argument);
  int ZemraParamsSet(std::uint64_t channel, const std::uint8_t* params, std::uint32_t bytes);
  int ProjectorUsageGet(std::uint64_t channel, sProjectorUsage* answer);
  int ProjectorChangeOTPPage(std::uint64_t channel, std::uint32_t page);
  int ProjectorEnableTestMode(std::uint64_t channel, bool on);
  int ProjectorValidateConfig(std::uint64_t channel, std::int32_t selector, std::uint32_t* result);

  // Replay of raw frames.
  int Replay(std::uint64_t channel, const char* baseName, std::uint64_t frameCount, bool loop,
             eReplayInputOption source, const char* metadataName, CBuffer* rawBuffer, CBuffer* metadataBuffer);
  int ReplayPixelFormatGet(std::uint64_t channel, eFEPixelFormat* format, eFEPixelPackType* packing, bool* companded,
                           eDMACompandExpandType* compandType);
  int ReplaySifDMAEn(std::uint64_t channel, bool on);

  // Time of flight.
  int TofPreloadFrameSet(std::uint64_t channel, const sCIspTofBankCommandParams* bank,
                         const sCIspTofFrameConfig* frame);
  int TofFrameSet(std::uint64_t channel, const sCIspTofBankCommandParams* bank, const sCIspTofFrameConfig* frame,
                  std::uint32_t id);
  // `spots` has no length beside it, so its size must be known to both sides. `id` and `flags` are
  // adjacent 32-bit numbers at the end of a long list and are easily exchanged.
  int TofOffsetFrameSet(std::uint64_t channel, const sCIspTofBankCommandParams* bank,
                        const sCIspTofBankXyShiftParams* shift, const std::uint8_t* spots,
                        const sCIspTofGlobalConfig* global, std::uint32_t id, std::uint32_t flags);
  int TofFrameSequenceSet(std::uint64_t channel, const sCIspTofFrameSequences* sequences);
  int TofComplianceModeSet(std::uint64_t channel, std::uint32_t mode, bool oneShot);
  int TofBuiltinSequenceSet(std::uint64_t channel, std::uint32_t id, std::uint32_t intensity, std::uint32_t paramA,
                            std::uint32_t paramB, std::uint32_t bank);

 protected:
  // The number of pool slots of a channel is this plus one: with 2 here, BindBufferPool has slots
  // 0 to 2 to fill. It is const because the slots are laid out for the life of the filter.
  const std::uint32_t extraPools_;
  bool flag_ = false;
  // The first system number of the range this filter serves. With 4 here and three channels, the
  // filter answers for numbers 4 to 6, and number 4 is its own channel 0.
  const std::uint64_t firstChannel_;

 private:
  sCIOObjectCmd postedCommand_;  // of PostStreamingStart, which only one task at a time may call
};
