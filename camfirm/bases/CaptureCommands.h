/*
 * Gives each command of the capture filter a type that joins its number to its parameter block, so
 * that sender and handler agree on both at compile time. Commands with no data or a single value
 * are aliases of the templates, and those with several values are structs with their own kCode.
 * Answers come back in two ways: in fields marked as replies, or through pointers into the
 * sender's memory, which must stay valid until the command has been handled. The groups follow the
 * subject and not the number, so a free number has to be sought through the whole list. Default
 * initialisers zero the blocks, which makes zero the meaning of a field that the sender leaves
 * out.
 */
#pragma once

#include "camfirm/bases/BracketingParams.h"
#include "camfirm/bases/CICBase.h"
#include "camfirm/bases/FilterCommand.h"
#include "camfirm/bases/ProjectorMode.h"
#include "camfirm/common/misc/sSensorNoiseModel.h"

// A declaration is enough, since the two commands that use this record carry only pointers to it.
struct sCICApsFieldCalibration;

// The commands of the capture filter. Unless a comment says otherwise they use the parameter block of CChannelCmd.
namespace ICCmd {

// Life cycle.
using Trigger = PlainCmd<0>;
using Reset = PlainCmd<1>;
using CaptureSet = PlainCmd<5>;
using CaptureStart = PlainCmd<7>;
using StreamingStart = PlainCmd<8>;
using PostStreamingStart = PlainCmd<195>;  // sent without waiting
using CaptureStop = PlainCmd<9>;
using StreamingModeSet = ValueCmd<16, eStreamingMode>;
using StreamingModeGet = ValueCmd<17, eStreamingMode*>;
using WarmStartupSet = ValueCmd<30, bool>;
using RawReprocessGo = PlainCmd<43>;
using ISPConfigured = ValueCmd<44, bool>;
using RegisterBankOpModeSet = ValueCmd<91, eBankOpMode>;
using SensorStreamingStandby = ValueCmd<212, bool>;
using WaitDeviceReady = ValueCmd<213, eCICDevice>;
using PropertyWrite = PropertyCmd<89>;
using PropertyRead = PropertyCmd<90>;

// Configuration.
struct ConfigurationGet {
  static constexpr std::int32_t kCode = 2;
  std::uint32_t configuration{};
  // The record belongs to the sender; the block holds just its address.
  sCICConfigurationGet* answer{};
  eContextSwitchConfiguration context{};
};
using ConfigurationCurrentGet = ValueCmd<3, std::uint32_t*>;
using ConfigurationSet = ValueCmd<4, std::uint32_t>;  // configuration
struct CaptureConfig {
  static constexpr std::int32_t kCode = 6;
  std::uint16_t width{};
  std::uint16_t height{};
  sBTRect crop{};  // empty if the caller gave none
  std::uint16_t scaledWidth{};
  std::uint16_t scaledHeight{};
};
// The maximum rate stands before the minimum, the reverse of the lower-then-upper order of the
// focus limits. Both have the same type, so a positional initialiser with the two swapped would
// still compile.
struct CreateNewConfig {
  static constexpr std::int32_t kCode = 155;
  std::uint8_t baseConfiguration{};
  std::uint16_t width{};
  std::uint16_t height{};
  std::uint16_t maxFrameRate{};
  std::uint16_t minFrameRate{};
  // The initial 0 already reads as success, so a handler has to store something else on each path
  // that fails. The same holds for the other results in this list where non-zero is a failure.
  std::uint32_t result{};  // reply: non-zero is a failure
};
struct TestPatternConfig {
  static constexpr std::int32_t kCode = 25;
  std::uint16_t enable{};
  std::uint16_t pattern{};
};
struct SensorInterfaceConfig {
  static constexpr std::int32_t kCode = 42;
  eFEPixelFormat format{};
  eFEPixelPackType packing{};
  // The value depends on the pixel depth as well as on companding, so it has to change together
  // with the format: companded 10-bit pixels need 1, companded pixels of another depth need 2.
  std::uint32_t compandMode{};  // 0 none, 1 of 10-bit pixels, 2 of any others
  bool compressed{};
};
struct SetfileInfoSet {
  static constexpr std::int32_t kCode = 45;
  std::uint32_t version{};
  std::uint32_t subVersion{};
};
using LSCTableSourceSet = ValueCmd<62, std::uint8_t>;
using SetImageOrientation = ValueCmd<133, std::int32_t>;
using PreviewStreamSet = ValueCmd<152, ePreviewStreamSel>;
using PreviewScalerSet = ValueCmd<197, std::uint8_t>;
using AFStatConfig = ValueCmd<167, bool>;
using SBSEnable = ValueCmd<186, bool>;
using VisionRawResizeEnable = ValueCmd<190, bool>;
using InitSifrBufferConfig = PlainCmd<201>;
using VHDREnable = ValueCmd<210, bool>;

// Information.
struct HwInfoGet {
  static constexpr std::int32_t kCode = 26;
  sCICHwInfo* answer{};
  // The serial number has to be asked for, as the default leaves it out.
  bool withSerialNumber{};
};
using InfoGet = ValueCmd<27, sCICInfo*>;
using SensorInfoGet = ValueCmd<199, sCICSensorInfo*>;
// A negative configuration means the current one.
struct PDAFInfoGet {
  static constexpr std::int32_t kCode = 135;
  // The default is 0, which names configuration 0. A sender that wants the current one has to
  // store a negative number such as -1; this is why the field is signed, unlike the configuration
  // of the other queries.
  std::int32_t configuration{};
  PDAF::Sensor* answer{};
};
using DistortionInfoGet = ValueCmd<178, sCICCmdDistortionInfo*>;
using DistortionDataGet = ValueCmd<183, sCICCmdDistortionData*>;
using MetaDataNVMEnable = ValueCmd<86, bool>;
using MetaDataSizeGet = ValueCmd<87, std::uint64_t>;  // bytes; reply
struct ErrorCountGet {
  static constexpr std::int32_t kCode = 68;
  eCICErrorSource source{};
  std::uint32_t* count{};
};
using PowerSupplyInfoGet = ValueCmd<185, sCICPowerSupplyInfo*>;

// Crops and zoom.
using Zoom1xFESCropSet = ValueCmd<94, sBTRect>;
using ZoomUpdate = ValueCmd<95, const sZoomParam*>;
// The entries stay in the sender's array and only their address travels, so the array must hold at
// least `count` records for as long as the command is being handled.
struct MultiCamZoomUpdate {
  static constexpr std::int32_t kCode = 96;
  std::uint8_t count{};
  const sMultiCamZoomCmdParam* entries{};
};
// The crop and the size are held by value here, so the sender may let go of its own copies once
// the block is filled.
struct FSCLSizeSet {
  static constexpr std::int32_t kCode = 97;
  sBTRect crop{};
  std::uint16_t width{};
  std::uint16_t height{};
};
// Either pointer may be null.
struct ProcWindowSizeSet {
  static constexpr std::int32_t kCode = 98;
  eProcWindow window{};
  // A pointer can tell a crop that was not given from one that is empty, which a rectangle held by
  // value could not do.
  const sBTRect* crop{};
  const sRectSize* size{};
};
using CameraControlROISet = ValueCmd<200, sBTRect>;

// Several cameras.
struct MultiCamFOVDeltaSet {
  static constexpr std::int32_t kCode = 196;
  std::uint16_t horizontal{};
  std::uint16_t vertical{};
};
using CameraCalibrationDataSet = ValueCmd<198, sCameraCalibrationData>;
// The data is untyped, so its length in bytes is all that the block says about its layout.
struct CameraAlignmentCalSet {
  static constexpr std::int32_t kCode = 134;
  const void* data{};
  std::uint64_t bytes{};
};
struct MasterSlaveParamsSet {
  static constexpr std::int32_t kCode = 214;
  sCICMasterParams master{};
  // At most 4, the size of the array below. Entries past the count keep their zeros and should not
  // be read as cameras.
  std::uint8_t slaveCount{};
  sCIspMultiCamSlaveConfig slaves[4]{};
};

// Stills.
using QudraFullResCaptureEnable = ValueCmd<153, eCICQudraFullCaptureMode>;
using QuadraFullResCaptureConfig = ValueCmd<164, bool>;
using CaptureNow = ValueCmd<154, sCICCaptureNowOptions>;
using CapturePrepare = ValueCmd<166, eCICStillCapturePrepareType>;
// The two arrays run in parallel: entry i of each describes the same frame of the bracket. The
// count covers both and must not exceed kBracketFramesMax. As the arrays are copied into the
// block, it needs no memory of the sender.
struct UBCaptureFramePropertySet {
  static constexpr std::int32_t kCode = 202;
  std::uint8_t frameTypes[kBracketFramesMax]{};
  sAWBReflowParam reflow[kBracketFramesMax]{};  // zero if the caller gave none
  std::uint8_t count{};
};

// Manual exposure. Gains and frame rates are 8.8 fixed point; a tag comes back in the frame's metadata.
using ManualExposureTimeSet = ValueCmd<18, std::uint32_t>;  // microseconds
using InitExposureTimeSet = ValueCmd<20, std::uint32_t>;    // microseconds
using ManualAnalogGainSet = ValueCmd<21, std::uint16_t>;
using ManualSensorDigitalGainSet = ValueCmd<22, std::uint16_t>;
using ManualDigitalGainSet = ValueCmd<23, std::uint16_t>;
struct ManualFrameRateSet {
  static constexpr std::int32_t kCode = 24;
  // In 8.8 a rate of 30 frames per second is 30 * 256 = 7680, and 16 bits end just below 256
  // frames per second.
  std::uint16_t frameRate{};
  eCICManualFrameRateMode mode{};
};
using InitFrameRateSet = ValueCmd<88, std::uint32_t>;
using SensorHdrRatioSet = ValueCmd<83, std::uint16_t>;
// Sets in one command what the single commands above set one by one, so that exposure, gains and
// frame rate can change together. The ISP gain stands between the two gains of the sensor; as all
// three have the same type, a wrong order would compile. A gain of 2 is 512.
struct ManualExposureGainSet {
  static constexpr std::int32_t kCode = 92;
  std::uint32_t microseconds{};
  std::uint16_t analogGain{};
  std::uint16_t ispGain{};
  std::uint16_t sensorDigitalGain{};
  // Wider than in ManualFrameRateSet, so that high rates fit: 480 frames per second is 122,880 in
  // 8.8, which 16 bits cannot hold.
  std::uint32_t frameRate{};
  std::uint32_t tag{};
};
// This runs at a frame boundary, after its sender has gone on, so it carries a copy of the projector's mode.
struct ManualExposureGainProjectorSet {
  static constexpr std::int32_t kCode = 93;
  std::uint32_t microseconds{};
  std::uint16_t analogGain{};
  std::uint16_t ispGain{};
  std::uint16_t sensorDigitalGain{};
  std::uint32_t frameRate{};
  // The mode stands before the tag, so a positional initialiser written for ManualExposureGainSet
  // does not fit this command: its last value would land here.
  ProjectorMode projector{};
  std::uint32_t tag{};
};

// Black level.
using SensorBLCUpdateSuspend = PlainCmd<70>;
using SensorBLCUpdateResume = PlainCmd<71>;
using DynamicBLCEnable = ValueCmd<72, bool>;
struct DynamicBLCConfig {
  static constexpr std::int32_t kCode = 73;
  bool sameLevel{};
  std::uint8_t historyLength{};
};
using SensorBLCReadEnable = ValueCmd<74, bool>;
using StatsUseSlinForBLC = ValueCmd<163, bool>;
using SensorBlackLevelUpdate = ValueCmd<182, std::uint16_t>;

// The sensor.
struct SensorCustomSettingsSet {
  static constexpr std::int32_t kCode = 40;
  std::uint16_t count{};
  const std::uint16_t* registers{};
  const std::uint8_t* values{};
};
using SensorTemperatureGet = ValueCmd<41, sCICSensorTemp*>;
struct SensorDefectTableGet {
  static constexpr std::int32_t kCode = 46;
  std::uint32_t configuration{};
  sCImageSensorStaticDefecTableInfo* info{};
  // The number of defects comes back here. It is not a capacity: the block has none, so the sender
  // must provide a buffer that is large enough for the configuration it asks about.
  std::uint32_t count{};  // reply
  sCIspStaticDPCData* defects{};
  bool binned{};
};
struct SensorChareterizationSet {
  static constexpr std::int32_t kCode = 59;
  std::uint8_t sensorMode{};
  sSensorNoiseModel model{};
};
struct ISOChareterizationSet {
  static constexpr std::int32_t kCode = 60;
  std::uint8_t sensorMode{};
  std::uint32_t isoBase{};
  std::uint32_t secondIso{};
};
struct ISOBaseGet {
  static constexpr std::int32_t kCode = 61;
  std::uint32_t configuration{};
  // The answer is in the block itself, so the sender reads it there after the command and passes
  // no pointer.
  std::uint32_t isoBase{};  // reply
};
struct SensorPerModuleLSCInfoGet {
  static constexpr std::int32_t kCode = 63;
  std::uint8_t* columns{};
  std::uint8_t* rows{};
  std::uint16_t* bytes{};
};
// The block has no sizes for its buffers. SensorPerModuleLSCInfoGet reports the columns, rows and
// bytes, so it has to be sent first and the buffers sized from its answer.
struct SensorPerModuleLSCGet {
  static constexpr std::int32_t kCode = 64;
  std::uint8_t* valid{};
  std::uint8_t* table{};
  float* xPositions{};
  float* yPositions{};
};
struct SensorInstall {
  static constexpr std::int32_t kCode = 75;
  std::uint32_t sensorId{};
  std::uint32_t result{};  // reply: non-zero is a failure
};
struct SensorPublicKey {
  static constexpr std::int32_t kCode = 76;
  bool get{};
  std::uint8_t* key{};
  // The length of the key is passed by pointer, so that a handler can return it, whereas the
  // length of the check data below is a plain input.
  std::uint32_t* keyBytes{};
  std::uint64_t nonce{};
  std::uint8_t* check{};
  std::uint32_t checkBytes{};
};
using SensorFPDCGet = ValueCmd<77, sCIspCmdChSensorFPDCGet*>;
using SensorBinningModeSet = ValueCmd<84, eImageSensorBinningType>;
struct SensorBinningModeSupportGet {
  static constexpr std::int32_t kCode = 85;
  std::uint32_t configuration{};
  std::uint32_t* modes{};
};
// The sequence is named by a 32-bit address and not by a pointer, so it must lie below 4 GiB.
// ProjectorScriptSet has the same form.
struct SensorSecureBootSequenceSet {
  static constexpr std::int32_t kCode = 123;
  std::uint32_t address{};
  std::uint32_t bytes{};
};
using SensorEnableSideband = ValueCmd<137, std::uint8_t>;
using SensorPowerOffCmd = PlainCmd<160>;
using SensorPowerOnCmd = PlainCmd<161>;
using SensorValidateConfig = ValueCmd<188, std::uint32_t>;  // result; reply

// The sensor's link.
using SensorCurrentMipiFreqGet = ValueCmd<47, sCICCurrentMipi*>;
struct SensorMipiFrequencyGet {
  static constexpr std::int32_t kCode = 48;
  sCICMipiFreq* answer{};
  std::uint32_t index{};
};
// The frequency is chosen by its index and not by its value. SensorMipiFrequencyGet reads the
// entry for an index, so a sender can look for the one it wants before it sends this. The charge
// pump's commands work in the same way.
struct SensorMipiFreqSet {
  static constexpr std::int32_t kCode = 49;
  std::uint32_t index{};
  std::uint32_t result{};  // reply: non-zero is a failure
};
using SensorCurrentMipiFrequencyTotalGet = ValueCmd<50, sCICCurrCfgMIPITotal*>;
using SensorCurrentChargePumpFreqGet = ValueCmd<51, sCICCurrentChargePump*>;
struct SensorChargePumpFrequencyGet {
  static constexpr std::int32_t kCode = 52;
  sCICChargePumpFreq* answer{};
  std::uint32_t index{};
};
struct SensorChargePumpFreqSet {
  static constexpr std::int32_t kCode = 53;
  std::uint32_t index{};
  std::uint32_t result{};  // reply: non-zero is a failure
};
using SensorCurrentChargePumpFrequencyTotalGet = ValueCmd<54, sCICCurrCfgChargePumpTotal*>;
using SensorCurrentAgileFreqArrayGet = ValueCmd<55, sCICCurrentAgileFreqArray*>;
// Here the index selects an array and `values` supplies its contents. The count is in 32-bit words
// and not in bytes: 5 values take 20 bytes.
struct SensorCurrentAgileFreqArraySet {
  static constexpr std::int32_t kCode = 56;
  std::uint32_t index{};
  std::uint32_t count{};
  const std::uint32_t* values{};
  std::uint32_t result{};  // reply: non-zero is a failure
};
using SensorAgileFreqArrayTotalGet = ValueCmd<57, sCICAgileFreqArrayTotal*>;
using SensorCurrentPixFreqGet = ValueCmd<65, sCICCurrentPix*>;
// The setter that goes with this, SensorPixFreqSet, has no result, so its block cannot tell the
// sender that an index was refused.
struct SensorPixFrequencyGet {
  static constexpr std::int32_t kCode = 66;
  sCICPixFreq* answer{};
  std::uint32_t index{};
};
using SensorPixFreqSet = ValueCmd<67, std::uint32_t>;  // index
// This link has no command in the list to set its frequency, only this one to read it.
struct SensorLpdpFrequencyGet {
  static constexpr std::int32_t kCode = 211;
  sCICLpdpFreq* answer{};
  std::uint32_t index{};
};
struct SensorHsOutputLevelSet {
  static constexpr std::int32_t kCode = 184;
  std::uint16_t level{};
  std::uint32_t result{};  // reply: non-zero is a failure
};

// The module's devices and memories.
struct DeviceNVMGet {
  static constexpr std::int32_t kCode = 28;
  eCICDevice device{};
  std::uint8_t* buffer{};
  std::uint64_t offset{};
  // Both input and reply, so a sender that repeats the command has to set it again. If 256 bytes
  // are wanted from offset 64 of a memory of 256 bytes, only 192 can be read.
  std::uint64_t bytes{};  // wanted; the reply tells how many were read
};
struct DeviceNVMReload {
  static constexpr std::int32_t kCode = 29;
  eCICDevice device{};
  std::uint64_t offset{};
  std::uint64_t bytes{};
};
using DeviceReset = ValueCmd<69, eCICDevice>;
using PowerSupplyValidateConfig = ValueCmd<189, std::uint32_t>;  // result; reply
struct DevAccessAllowed {
  static constexpr std::int32_t kCode = 191;
  std::uint32_t busAddress{};
  // Starts as false, so a query that nobody answers reads as a refusal.
  bool allowed{};  // reply
};

// These four concern the whole device. They carry no channel and use the parameter block of CFilterCmd.
using StatusLEDBrightnessManSet = ValueCmd<156, std::uint16_t>;
using StatusLEDBrightnessManGet = ValueCmd<157, std::uint16_t*>;
struct StatusLEDDebugSet {
  static constexpr std::int32_t kCode = 158;
  std::uint8_t selector{};
  std::uint16_t first{};
  std::uint16_t second{};
};
using NVStorageInfoGet = ValueCmd<159, sCICNVStorageInfo*>;

// Focus and stabilisation.
struct FocusPositionSet {
  static constexpr std::int32_t kCode = 10;
  std::uint32_t moveSeq{};
  std::uint16_t position{};
};
using FocusStepSizeSet = ValueCmd<11, std::uint16_t>;
struct FocusLimitsSet {
  static constexpr std::int32_t kCode = 12;
  std::uint16_t lower{};
  std::uint16_t upper{};
};
using FocusConfigGet = ValueCmd<13, sCICFocusConfig*>;
using FocusSoftLandingConfigSet = ValueCmd<14, sCICFocusSoftLandingConfig>;
using FocusSoftLandingConfigGet = ValueCmd<15, sCICFocusSoftLandingConfig*>;
using HighFPSAFConfig = ValueCmd<81, bool>;
using HighFPSAFRestoreAEEnable = ValueCmd<82, bool>;
using FocusDACLimitingEnable = ValueCmd<136, bool>;
struct FocusEnable {
  static constexpr std::int32_t kCode = 162;
  bool on{};
  std::uint16_t parkPosition{};
  // The sense is inverted: the initial 0 means that the focus can be switched, and a handler has
  // to store non-zero if it cannot.
  std::uint32_t notSupported{};  // reply
};
struct FocusGravityZOverride {
  static constexpr std::int32_t kCode = 165;
  bool on{};
  std::int16_t gravityZ{};
  // Inverted as well: false, the initial value, means that the override was taken.
  bool refused{};  // reply
};
// The same shape as FocusLimitsSet under another number. Both would accept the other's values
// without an error, so the sender has to pick the type that matches its scale.
struct NativeFocusLimitsSet {
  static constexpr std::int32_t kCode = 169;
  std::uint16_t lower{};
  std::uint16_t upper{};
};
struct NativeFocusLimitsGet {
  static constexpr std::int32_t kCode = 170;
  std::uint16_t* lower{};
  std::uint16_t* upper{};
  std::uint16_t* bits{};
};
using OisStatusGet = ValueCmd<105, sCICOisStatus>;  // reply
using CameraOisVideoExtendedStroke = ValueCmd<168, bool>;

// Flash and torch.
struct DoFlash {
  static constexpr std::int32_t kCode = 36;
  sCICFlashParam params{};
  std::int32_t result{};  // reply: non-zero is a failure
};
using FlashCancel = PlainCmd<215>;
using FlashRunsGet = ValueCmd<216, bool>;  // reply
using LampsFreeGet = ValueCmd<217, bool>;  // reply
struct LEDTorchSet {
  static constexpr std::int32_t kCode = 33;
  std::uint32_t level{};
  // A sender that gets non-zero has to treat the lamp as lit, even if it asked for level 0.
  std::int32_t result{};  // reply: non-zero if the light may still be on
};
struct LEDTorchManualSet {
  static constexpr std::int32_t kCode = 78;
  std::uint16_t level{};
  std::int32_t result{};  // reply, as for LEDTorchSet
};
struct LEDTorchColorModeSet {
  static constexpr std::int32_t kCode = 79;
  std::uint8_t mode{};
  std::uint16_t value{};
  // The refusal lasts only as long as the flash, so the same command can succeed later.
  std::int32_t result{};  // reply: non-zero while a flash needs the LEDs as they are
};
struct LEDTorchCurrentsGet {
  static constexpr std::int32_t kCode = 80;
  std::uint16_t first{};   // reply
  std::uint16_t second{};  // reply
};
struct LEDIndicatorSet {
  static constexpr std::int32_t kCode = 34;
  std::uint8_t red{};
  std::uint8_t green{};
  std::uint8_t blue{};
  std::int32_t result{};  // reply, as for LEDTorchColorModeSet
};
// Shares its result with LEDTorchSet: 0 is the only answer after which the light may be taken as
// off.
struct LEDTurnOff {
  static constexpr std::int32_t kCode = 35;
  std::int32_t result{};  // reply, as for LEDTorchSet
};
using StrobeNTCStatusGet = ValueCmd<37, std::uint8_t>;  // reply
using StrobeNTCStatusGetEnable = ValueCmd<38, bool>;
struct LEDParmsSet {
  static constexpr std::int32_t kCode = 39;
  std::uint16_t ledType{};
  std::uint16_t option{};
};
struct LEDFlashlightSelectSet {
  static constexpr std::int32_t kCode = 172;
  std::uint32_t levels{};
  std::int32_t result{};  // reply, as for LEDTorchColorModeSet
};
// The pair has the form that CStrobeDriver takes for its limits, where `percent` is a flag and not
// a number. With 1, a value of 0x0080 is half of the maximum; with 0, a value of 0x6400 is 100 mA.
struct LEDPreFlashCurrentSet {
  static constexpr std::int32_t kCode = 173;
  std::uint16_t percent{};
  std::uint16_t value{};
  std::int32_t result{};  // reply, as for LEDTorchColorModeSet
};
// For a share, the default in CStrobeDriver has a lower bound of 17 in 8.8 and keeps the earlier
// limit if the value is below it.
struct LEDMainFlashCurrentSet {
  static constexpr std::int32_t kCode = 174;
  std::uint16_t percent{};
  std::uint16_t value{};
  std::int32_t result{};  // reply, as for LEDTorchColorModeSet
};
struct LEDTorchCurrentSet {
  static constexpr std::int32_t kCode = 175;
  std::uint16_t percent{};
  std::uint16_t value{};
  std::int32_t result{};  // reply, as for LEDTorchColorModeSet
};
// The number skips 176, which belongs to the override below, so the codes of the limits are not
// consecutive.
struct LEDFlashlightCurrentSet {
  static constexpr std::int32_t kCode = 177;
  std::uint16_t percent{};
  std::uint16_t value{};
  std::int32_t result{};  // reply, as for LEDTorchColorModeSet
};
// Two words like those of the function of this name in CStrobeDriver, which takes the pre-flash
// first and then the main flash. There each word packs two currents into its halves, and 0 ends
// the override.
struct LEDTotalStrobeOverrideSet {
  static constexpr std::int32_t kCode = 176;
  std::uint32_t first{};
  std::uint32_t second{};
  std::int32_t result{};  // reply, as for LEDTorchColorModeSet
};
struct LEDColorConfigParamsSet {
  static constexpr std::int32_t kCode = 179;
  std::uint16_t minCCT{};
  std::uint16_t maxCCT{};
  // Counts entries and not bytes. As the table is untyped, sender and handler must agree on the
  // layout of an entry; LEDLumaConfigParamsSet follows the same rule.
  std::uint16_t entries{};
  const void* table{};
  std::int32_t result{};  // reply, as for LEDTorchColorModeSet
};
struct LEDLumaConfigParamsSet {
  static constexpr std::int32_t kCode = 180;
  std::uint16_t maxLuma{};
  std::uint16_t entries{};
  const void* table{};
  std::int32_t result{};  // reply, as for LEDTorchColorModeSet
};
struct LEDPerModuleCalibDataSet {
  static constexpr std::int32_t kCode = 181;
  const void* data{};
  // In bytes, unlike the counts of the two tables above. CStrobeDriver takes the size of this data
  // in 32 bits, so a larger one would not survive the call.
  std::uint64_t bytes{};
};

// The projector.
struct ProjectorScriptSet {
  static constexpr std::int32_t kCode = 122;
  std::uint32_t address{};
  std::uint32_t bytes{};
};
using ProjectorWDTSet = ValueCmd<138, std::uint32_t>;  // milliseconds
using ProjectorForceOff = PlainCmd<139>;
using ProjectorAllowOn = PlainCmd<140>;
struct ProjectorLUTSet {
  static constexpr std::int32_t kCode = 141;
  // Held by value, so the sender's mode may change once the block is filled.
  ProjectorMode mode{};
  std::uint32_t parameter{};
};
// Each list has 64 entries.
struct ProjectorSequenceSet {
  static constexpr std::int32_t kCode = 142;
  // The block has no count, so a shorter sequence still needs two full arrays of 128 bytes each.
  const std::uint16_t* indices{};
  const std::uint16_t* parameters{};
};
using ProjectorCalCurrentSet = ValueCmd<143, const std::uint32_t*>;  // currents
struct ProjectorSerialNumSet {
  static constexpr std::int32_t kCode = 144;
  std::uint32_t kind{};
  const void* serial{};
  std::uint32_t bytes{};
};
using ProjectorTemperatureGet = ValueCmd<145, sCICProjectorTemp*>;
// The answers go to six separate places and the block gives no length for them, so each must have
// the room that the handler expects.
struct ProjectorSpecGet {
  static constexpr std::int32_t kCode = 146;
  std::uint16_t* id{};
  std::uint16_t* version{};
  std::uint32_t* calibratedCurrents{};
  std::uint32_t* maxCurrents{};
  std::uint32_t* periods{};
  std::uint16_t* flags{};
};
// A general request whose `kind` and `subKind` decide what the argument and the results mean. A
// new kind needs no new command, but the compiler cannot check its values.
struct ProjectorRequest {
  static constexpr std::int32_t kCode = 147;
  std::uint32_t kind{};
  std::uint32_t subKind{};
  std::uint32_t* firstResult{};
  std::uint32_t* secondResult{};
  std::uint32_t* thirdResult{};
  std::uint64_t argument{};
};
struct ZemraParamsSet {
  static constexpr std::int32_t kCode = 148;
  const std::uint8_t* params{};
  std::uint32_t bytes{};
};
using ProjectorUsageGet = ValueCmd<149, sProjectorUsage*>;
struct ProjectorChangeOTPPage {
  static constexpr std::int32_t kCode = 150;
  std::uint32_t page{};
  std::uint32_t result{};  // reply: non-zero is a failure
};
struct ProjectorEnableTestMode {
  static constexpr std::int32_t kCode = 151;
  bool on{};
  std::uint32_t result{};  // reply: non-zero is a failure
};
// Unlike the commands that validate the sensor and the power supply, this one has an input besides
// its reply.
struct ProjectorValidateConfig {
  static constexpr std::int32_t kCode = 187;
  std::int32_t selector{};
  std::uint32_t result{};  // reply
};

// Replay of raw frames.
struct Replay {
  static constexpr std::int32_t kCode = 192;
  const char* baseName{};
  std::uint64_t frameCount{};
  bool loop{};
  eReplayInputOption source{};
  const char* metadataName{};
  CBuffer* rawBuffer{};
  CBuffer* metadataBuffer{};
  // The flag must outlive more than the handling of the request: where the sender waits for the
  // replay, it can be set as late as the replay's end.
  bool* failed{};  // The request is refused, or the replay that its sender waits for fails.
};
struct ReplayPixelFormatGet {
  static constexpr std::int32_t kCode = 193;
  eFEPixelFormat* format{};
  eFEPixelPackType* packing{};
  bool* companded{};
  eDMACompandExpandType* compandType{};
};
using ReplaySifDMAEn = ValueCmd<194, bool>;

// Time of flight.
struct TofPreloadFrameSet {
  static constexpr std::int32_t kCode = 203;
  const sCIspTofBankCommandParams* bank{};
  const sCIspTofFrameConfig* frame{};
};
struct TofFrameSet {
  static constexpr std::int32_t kCode = 204;
  const sCIspTofBankCommandParams* bank{};
  const sCIspTofFrameConfig* frame{};
  std::uint32_t id{};
};
// Joins the inputs of two operations of CTOFSensor: the shift, spots, id and flags match
// TofBankXyShiftSet, and the global record matches TofGlobalConfigSet. All four records stay with
// the sender.
struct TofOffsetFrameSet {
  static constexpr std::int32_t kCode = 205;
  const sCIspTofBankCommandParams* bank{};
  const sCIspTofBankXyShiftParams* shift{};
  const std::uint8_t* spots{};
  const sCIspTofGlobalConfig* global{};
  std::uint32_t id{};
  std::uint32_t flags{};
};
using TofFrameSequenceSet = ValueCmd<206, const sCIspTofFrameSequences*>;
struct TofComplianceModeSet {
  static constexpr std::int32_t kCode = 207;
  std::uint32_t mode{};
  bool oneShot{};
};
// Five fields of one type in a row, with the bank last, although the other commands put it first.
// The compiler will not notice a swapped pair.
struct TofBuiltinSequenceSet {
  static constexpr std::int32_t kCode = 209;
  std::uint32_t id{};
  std::uint32_t intensity{};
  std::uint32_t paramA{};
  std::uint32_t paramB{};
  std::uint32_t bank{};
};

// Commands without a front-end operation.
struct BusTransfer {
  std::uint8_t busAddress;
  std::uint8_t registerAddress[7];
  std::uint64_t registerBytes;
  std::uint8_t data[8];
  std::uint64_t dataBytes;
  std::uint32_t result;  // reply: non-zero is a failure
};
struct FocusStatus {
  std::uint32_t focusStatus;
  std::uint32_t actuatorStatus;
  std::uint32_t positionStatus[3];
  std::uint32_t secondActuatorStatus;
  // The low 8 bits are the fraction: 76,928 is 300.5, and -128 is -0.5.
  std::int32_t position;  // 24.8
  std::int32_t oisX;
  std::int32_t oisY;
  std::uint32_t further[2];
};
using AfUpdateRecordAvailableGet = ValueCmd<19, bool>;  // reply
using BusRegisterRead = ValueCmd<31, BusTransfer>;
using BusRegisterWrite = ValueCmd<32, BusTransfer>;
struct ApsSearchLimitsSet {
  static constexpr std::int32_t kCode = 58;
  std::uint32_t lower{};
  std::uint32_t upper{};
};
using OisTemperatureGet = ValueCmd<100, std::uint16_t>;       // reply
using OisTemperatureGetAlias = ValueCmd<104, std::uint16_t>;  // reply
// Both values are signed, so a target can lie on either side of zero.
struct OisActuatorSet {
  static constexpr std::int32_t kCode = 101;
  std::int16_t x{};
  std::int16_t y{};
};
using OisParamSet = PlainCmd<102>;
using WexolBoostModeSet = ValueCmd<107, std::uint32_t>;
using WexolBoostModeGet = ValueCmd<108, std::uint32_t>;  // reply
struct OisDriverValuesGet {
  static constexpr std::int32_t kCode = 109;
  std::uint32_t values[4]{};  // reply
};
using FocusPositionStatusGet = ValueCmd<110, FocusStatus>;       // reply
using FocusPositionStatusGetAlias = ValueCmd<111, FocusStatus>;  // reply
using ApsTargetSet = ValueCmd<112, std::uint32_t>;
struct ApsStatusGet {
  static constexpr std::int32_t kCode = 113;
  // The second value is stored before the first, so this reply should be read by name and not by
  // position.
  std::uint32_t second{};  // reply
  std::uint32_t first{};   // reply
};
struct ApsBetaValuesSet {
  static constexpr std::int32_t kCode = 116;
  std::int16_t first{};
  std::int16_t second{};
};
using ApsActuatorSet = PlainCmd<119>;
using AFTestScriptSet = PlainCmd<121>;
// Each value is a signed byte, which limits it to -128 to 127.
struct FocusPwmSet {
  static constexpr std::int32_t kCode = 124;
  std::int8_t first{};
  std::int8_t second{};
};
using ApsFlagSet = ValueCmd<125, std::uint8_t>;
using ApsFlagGet = ValueCmd<126, std::uint8_t>;  // reply
using ApsFieldCalibrationGet = ValueCmd<127, sCICApsFieldCalibration*>;
using ApsFieldCalibrationSet = ValueCmd<128, const sCICApsFieldCalibration*>;
using ApsEndStopClampSet = ValueCmd<129, std::uint32_t>;
using ApsEndStopClampGet = ValueCmd<130, std::uint32_t>;  // reply
using ApsBiasSet = ValueCmd<131, std::uint8_t>;
using OisBiasSet = ValueCmd<132, std::uint8_t>;

}  // namespace ICCmd
