// Face detection, on the stream and on the host's own images.

#include <algorithm>
#include <array>

#include "camfirm/bases/CICBase.h"
#include "camfirm/bases/CaptureParams.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/common/controller/target/CDSControllerBase.h"
#include "camfirm/common/controller/target/PropertyRoutes.h"
#include "camfirm/common/controller/target/commands/HostBuffers.h"
#include "camfirm/common/imageflow/CImageFlowTq11.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/common/misc/Records.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPoolDynamicDummy.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPoolStatic.h"
#include "camfirm/filters/DIDuv/kelbo1/DIDuvProperties.h"
#include "camfirm/protocol/HostCommands.h"

namespace {

constexpr std::uint32_t kPerMille = 1000;
constexpr std::uint32_t kBothDetectors = sDSCFaceDetection::ONLINE | sDSCFaceDetection::VISION_RAW;
constexpr std::uint32_t kInputScl1 = 1;

struct sCIspCmdChFDConfigSet {
  sCIspControllerCmdHdrCh header;
  std::uint32_t faces;
  std::uint8_t attributes[3];
  std::uint8_t options[2];
};
constexpr std::uint16_t kConfigSetLength = 21, kConfigGetLength = 28;
static_assert(offsetof(sCIspCmdChFDConfigSet, options) == 19);

struct sCIspCmdChFDOffline {
  static constexpr std::uint32_t kTwoPlanes = 0, kOnePlane = 1;

  sCIspControllerCmdHdrCh header;
  std::uint32_t request;
  std::uint32_t layout;
  std::uint32_t reserved20;
  sHostImagePair image;
  std::uint32_t reserved56[2];
  sHostBlock output;
};
static_assert(offsetof(sCIspCmdChFDOffline, image) == 24 && sizeof(sCIspCmdChFDOffline) == 80);

bool IsValid(const sCIspRectNormalized& window) {
  return window.width != 0 && window.height != 0 && window.x + window.width <= int{kPerMille} &&
         window.y + window.height <= int{kPerMille};
}

CBufferRef OfflineMetaDataMake(CBufferPool* pool, bool onePlane) {
  CBufferRef buffer = CBufferRef::Adopt(pool ? pool->Get(0) : nullptr);
  if (auto* meta = BufferRecord<sMetaData>(buffer)) {
    buffer->PayloadSet(sizeof *meta);
    RecordClear(*meta);
    meta->frameNumber = 1;
    meta->rawPixelInfo.firstPixel = onePlane ? STREAMING_HOST_RAW : STREAMING_HOST_YUV;
    meta->rawPixelInfo.frameOrigin = sRawPixelInfo::kOriginMemory;
  }
  return buffer;
}

}  // namespace

struct CDSControllerBase::FaceDetectionHandlers {
  using Controller = CDSControllerBase;

  static int Start(Controller& c, CmdContext& command) { return c.FDStart(command.info); }
  static int Stop(Controller& c, CmdContext& command) { return c.FDStop(command.info); }

  static int ConfigGet(Controller& c, CmdContext& command) {
    c.FDConfigGet(command.info, command);
    return 0;
  }

  static int ConfigSet(Controller& c, CmdContext& command) {
    const auto record = command.Read<sCIspCmdChFDConfigSet>();
    const std::uint64_t channel = command.info.channel;
    command.SetValue<std::uint32_t>(Clamp(record.faces, 1, command.info.faceDetection.maxFaces));
    c.FDConfigSet(command.info, command);
    c.PropertyWrite(channel, DIDUV_PROPERTY_ATTRIBUTES_ON, std::ranges::max(record.attributes) != 0);
    c.PropertyWrite(channel, DIDUV_PROPERTY_FIRST_OPTION_OFF, record.options[0] == 0);
    c.PropertyWrite(channel, DIDUV_PROPERTY_SECOND_OPTION_OFF, record.options[1] == 0);
    return 0;
  }

  static int Disable(Controller& c, CmdContext& command) {
    c.flow_->ConfigKelbo(false, command.info.channel);
    return c.FDDisable(command.info);
  }

  static int Enable(Controller& c, CmdContext& command) {
    sDSCChannelInfo& info = command.info;
    const auto asked = command.Value<std::uint8_t>();
    const std::uint32_t mode = asked & kBothDetectors ? asked & kBothDetectors : kBothDetectors;
    // What runs already is disabled in the mode in which it was enabled.
    if (info.faceDetection.state == sDSCFaceDetection::DISABLED) info.faceDetection.mode = mode;
    c.Print("[%s] CH = 0x%x   FDEnableMask 0x%x\n", c.Name(), command.ChannelWord(), asked);
    const bool inHardware = CSystemConfigurator::instance->IsHWBlockSupported(ISP_HW_BLOCK_FACE_DETECTION);
    if ((mode & sDSCFaceDetection::ONLINE) && (!inHardware || info.faceDetection.autoNetwork)) {
      c.Print("\033[31mKELBO Toggle On\033[39m\n");
      c.PropertyWrite(info.channel, kPropertyPyramid, 1);
      c.flow_->ConfigKelbo(true, info.channel);
    }
    return c.FDEnable(info);
  }

  static int InputSet(Controller& c, CmdContext& command) {
    command.info.faceDetection.input = command.Value<std::uint32_t>();
    c.Print("[%s] CH = 0x%x   FD Input Set %s\n", c.Name(), command.ChannelWord(), ResultText(0));
    return 0;
  }

  static int OrientationSet(Controller&, CmdContext& command) {
    return command.info.capture->SetImageOrientation(command.info.channel, command.Value<std::int32_t>());
  }

  static int Offline(Controller& c, CmdContext& command) {
    const auto record = command.Read<sCIspCmdChFDOffline>();
    const bool onePlane = record.layout == record.kOnePlane;
    const CBufferRef image =
        HostBufferLink(c.dummyPool_, record.image, record.layout == record.kTwoPlanes ? 2 : onePlane);
    const CBufferRef output = HostBufferLink(c.dummyPool_, record.output);
    const CBufferRef metaData = OfflineMetaDataMake(command.info.controllerMeta, onePlane);
    const std::uint32_t context[] = {1, record.request};
    return HostBuffersPost(command.info.pipes.offlineFaceDetection, {image, metaData, output}, context, sizeof context);
  }

  static int OfflineStart(Controller& c, CmdContext& command) {
    c.FDEnable(command.info);
    return c.FDStart(command.info);
  }

  static int OfflineStop(Controller& c, CmdContext& command) {
    c.FDStop(command.info);
    return c.FDDisable(command.info);
  }

  static int WindowSet(Controller& c, CmdContext& command) {
    const auto window = command.Value<sCIspRectNormalized>();
    if (!IsValid(window) || !command.info.IsConfigured()) {
      command.Auxiliary(AUXILIARY_WRONG_STATE);
      return 1;
    }
    command.info.faceDetection.window = window;
    return c.FDInputSizeConfig(command.info);
  }

  static int WindowGet(Controller&, CmdContext& command) {
    const sDSCChannelInfo& info = command.info;
    if (!info.IsConfigured()) {
      command.Auxiliary(AUXILIARY_WRONG_STATE);
      return 0;
    }
    sBTRect rect = info.faceDetection.crop;
    if (const sDSCOutput& scl1 = info.output[OUTPUT_SCL1]; info.faceDetection.input == kInputScl1) {
      const auto across = [&](std::uint32_t pixels) {
        return Quotient<std::uint32_t>(pixels * scl1.crop.width, scl1.width);
      };
      const auto down = [&](std::uint32_t pixels) {
        return Quotient<std::uint32_t>(pixels * scl1.crop.height, scl1.height);
      };
      rect = {scl1.crop.x + across(rect.x), scl1.crop.y + down(rect.y), across(rect.width), down(rect.height)};
    }
    const sBTRect shown = info.CurrentCrop();
    const auto part = [](std::uint32_t pixels, std::uint32_t origin, std::uint32_t whole) {
      return static_cast<std::uint16_t>(pixels > origin ? Quotient((pixels - origin) * kPerMille, whole) : 0);
    };
    command.SetValue<sCIspRectNormalized>({part(rect.x, shown.x, shown.width), part(rect.y, shown.y, shown.height),
                                           part(rect.width, 0, shown.width), part(rect.height, 0, shown.height)});
    return 0;
  }
};

CmdResult CDSControllerBase::FaceDetectionCommands(CmdContext& command) {
  using H = FaceDetectionHandlers;
  static constexpr CmdRow<CDSControllerBase> kCommands[] = {
      {CISP_CMD_CH_FACE_DETECTION_START, kNoPayload, H::Start},
      {CISP_CMD_CH_FACE_DETECTION_STOP, kNoPayload, H::Stop},
      {CISP_CMD_CH_FACE_DETECTION_CONFIG_GET, kConfigGetLength, H::ConfigGet},
      {CISP_CMD_CH_FACE_DETECTION_CONFIG_SET, kConfigSetLength, H::ConfigSet},
      {CISP_CMD_CH_FACE_DETECTION_DISABLE, kNoPayload, H::Disable},
      {CISP_CMD_CH_FACE_DETECTION_ENABLE, kNoPayload, H::Enable},
      {CISP_CMD_CH_FACE_DETECTION_INPUT_SET, kPayloadOf<std::uint32_t[2]>, H::InputSet},
      {CISP_CMD_CH_FACE_DETECTION_IMAGE_ORIENTATION_SET, kPayloadOf<std::int32_t>, H::OrientationSet},
      {CISP_CMD_CH_FACE_DETECTION_OFFLINE, sizeof(sCIspCmdChFDOffline), H::Offline},
      {CISP_CMD_CH_FACE_DETECTION_OFFLINE_START, kNoPayload, H::OfflineStart},
      {CISP_CMD_CH_FACE_DETECTION_OFFLINE_STOP, kNoPayload, H::OfflineStop},
      {CISP_CMD_CH_FACE_DETECTION_WINDOW_PARAM_SET, kPayloadOf<sCIspRectNormalized>, H::WindowSet},
      {CISP_CMD_CH_FACE_DETECTION_WINDOW_PARAM_GET, kPayloadOf<sCIspRectNormalized>, H::WindowGet},
  };
  return RunCommand(kCommands, *this, command);
}
