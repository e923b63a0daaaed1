/*
 * Sends host commands through the controller and checks the crops that zoom gives the front-end
 * scaler, the outputs and the face detector. The fixture builds the commands and a cascade in
 * which the second output takes its picture from the main one. A factor of 1024 means 1x. While
 * the channel isn't streaming a factor is merely kept as pending, so tests that look at crops
 * switch streaming on around the command.
 */
#include "camfirm/common/controller/target/commands/SessionRecords.h"
#include "camfirm/filters/AlgoControl/CAlgoControl.h"
#include "camfirm/protocol/HostCommands.h"
#include "tests/camfirm/controller/target/CameraControllerTest.h"

namespace {

struct Pair {
  std::uint16_t first, second;
};

class ZoomTest : public CameraControllerTest {
 protected:
  static constexpr std::uint32_t kBothRearCameras = 1u << 31;

  // Sends a command to channel 0, and returns the payload that comes back.
  template <typename T>
  T send(std::uint16_t code, T payload, int expected = 0, std::uint32_t channelWord = 0) {
    // The payload's bytes follow the header as the host would lay them out, so the field order of
    // a payload type is part of the command. The reply lands in the same record, which is why the
    // payload is returned after the call.
    struct {
      sCIspControllerCmdHdrCh header;
      T payload;
    } record = {{}, payload};
    record.header.code = code;
    record.header.channelWord = channelWord;
    std::uint32_t replyLength = 0, auxiliary = 0;
    const CHostCommand command(reinterpret_cast<uCIspCmd*>(&record), sizeof record, &replyLength, &auxiliary);
    EXPECT_EQ(controller->ChannelCommand(command, false), expected) << std::hex << code;
    return record.payload;
  }

  void scalerSet(const sBTRect& crop, const sRectSize& size) {
    send(CISP_CMD_CH_FES_CROP_SET, crop);
    send(CISP_CMD_CH_FES_OUTPUT_SIZE_SET, size);
  }
  // The second output is made from the main one's picture.
  sDSCChannelInfo& chain(sRectSize main, sRectSize second) {
    sDSCChannelInfo& info = channel(0);
    scalerSet({0, 0, 2112, 3168}, {1056, 1584});
    info.zoom.option = {};
    for (const auto& [index, size] : {std::pair{OUTPUT_MAIN, main}, std::pair{OUTPUT_SCL1, second}}) {
      sDSCOutput& output = info.output[index];
      output.configured = true;
      output.width = output.bufferWidth = size.width;
      output.height = output.bufferHeight = size.height;
    }
    // The source is chosen after both outputs have their sizes, and callers rely on the returned
    // reference to the live channel state.
    send<std::uint32_t>(CISP_CMD_CH_SECONDARY_SCALER_SOURCE_SET, 1);
    return info;
  }
  void streamingZoomTo1x() {
    // Streaming makes the command recompute the crops at once. It is switched off again so that
    // later settings start from an idle channel.
    channel(0).flow.streaming = true;
    send<std::uint16_t>(CISP_CMD_CH_ZOOM_FACTOR_SET, 1024);
    channel(0).flow.streaming = false;
  }
};

TEST_F(ZoomTest, TheFrontEndScalerZoomsFirstAndTheBackEndDoesTheRest) {
  inTask([this] {
    sDSCChannelInfo& info = channel(0);
    info.output[OUTPUT_MAIN].configured = true;
    info.output[OUTPUT_MAIN].width = 264;
    info.output[OUTPUT_MAIN].height = 396;
    scalerSet({0, 0, 2112, 3168}, {1056, 1584});
    info.statistics.width = 1056;
    info.zoom.option = {};
    // The limit is 8x: the crop is 2112 wide and the main output 264.
    EXPECT_EQ(send(CISP_CMD_CH_MAX_ZOOM_FACTOR_GET, Pair{}).first, 8192);

    // A factor below 1x is raised to 1024, and the reply carries the value in use.
    EXPECT_EQ(send<std::uint16_t>(CISP_CMD_CH_ZOOM_FACTOR_SET, 512), 1024);
    send<std::uint16_t>(CISP_CMD_CH_ZOOM_FACTOR_SET, 4096);
    EXPECT_EQ(info.fes.crop.width, 2112u);  // It waits for the start.
    EXPECT_EQ(info.zoom.pending[0], 4096);

    info.flow.streaming = true;
    send<std::uint16_t>(CISP_CMD_CH_ZOOM_FACTOR_SET, 4096);
    info.flow.streaming = false;
    // The 4x is split in two. The scaler halves its crop from 2112 to 1056, where it matches its
    // own output width and no longer shrinks. The output then takes the middle 528 of those 1056
    // columns for the other 2x. Both crops stay centred, as in (2112 - 1056) / 2 = 528.
    EXPECT_EQ(info.fes.crop, (sBTRect{528, 792, 1056, 1584}));
    EXPECT_EQ(info.output[OUTPUT_MAIN].crop, (sBTRect{264, 396, 528, 792}));
    info.preview.stream = 1;
    EXPECT_EQ(send(CISP_CMD_CH_CURRENT_ZOOM_FACTOR_GET, Pair{}).first, 4096);
  });
}

TEST_F(ZoomTest, TheTeleCameraZoomsFromWhereItsFieldOfViewBegins) {
  inTask([this] {
    // With bit 31 set one command drives both channels. The second gets half the factor but not
    // less than 1x: 1536 / 2 = 768 is raised to 1024, while 3072 / 2 = 1536 stands.
    send<std::uint16_t>(CISP_CMD_CH_ZOOM_FACTOR_SET, 1536, 0, kBothRearCameras);
    EXPECT_EQ(channel(0).zoom.pending[0], 1536);
    EXPECT_EQ(channel(1).zoom.pending[0], 1024);
    send<std::uint16_t>(CISP_CMD_CH_ZOOM_FACTOR_SET, 3072, 0, kBothRearCameras);
    EXPECT_EQ(channel(1).zoom.pending[0], 1536);
  });
}

TEST_F(ZoomTest, WithoutZoomThePictureIsTheHostsCrop) {
  inTask([this] {
    sDSCChannelInfo& info = channel(0);
    scalerSet({100, 200, 1000, 1500}, {1000, 1500});
    info.zoom.option = {};
    // Statistics wider than the host's crop are a precondition here, so that the crop can be seen
    // to stay 1000 wide regardless of them.
    ASSERT_GT(info.statistics.width, 1000u);
    info.flow.streaming = true;
    send<std::uint16_t>(CISP_CMD_CH_ZOOM_FACTOR_SET, 1024);
    info.flow.streaming = false;
    EXPECT_EQ(info.fes.crop, (sBTRect{100, 200, 1000, 1500}));
  });
}

TEST_F(ZoomTest, TheFaceDetectorFollowsTheHostsWindow) {
  inTask([this] {
    std::uint16_t whole[4] = {}, part[4] = {};
    send(CISP_CMD_CH_FACE_DETECTION_WINDOW_PARAM_SET, sCIspRectNormalized{0, 0, 1000, 1000});
    controller->algoControl_->GetFDMapSize(0, whole);
    // Same width, but a quarter of the height, so the map must lose rows.
    send(CISP_CMD_CH_FACE_DETECTION_WINDOW_PARAM_SET, sCIspRectNormalized{0, 0, 1000, 250});
    controller->algoControl_->GetFDMapSize(0, part);
    EXPECT_NE(whole[0], 0);
    EXPECT_LT(part[1], whole[1]);
  });
}

TEST_F(ZoomTest, TheFaceDetectorSeesWhatTheSecondOutputOfACascadeShows) {
  inTask([this] {
    // One second output is smaller than the main picture and one larger. Either way its crop is
    // the whole 528 by 792 main picture, and the detector's window maps back to the scaler's whole
    // 1056 by 1584.
    for (const sRectSize second : {sRectSize{264, 396}, {800, 1200}}) {
      sDSCChannelInfo& info = chain({528, 792}, second);
      info.cropInUse = CROP_SCL1;
      streamingZoomTo1x();
      EXPECT_EQ(info.output[OUTPUT_SCL1].crop, (sBTRect{0, 0, 528, 792})) << second.width;
      send(CISP_CMD_CH_FACE_DETECTION_WINDOW_PARAM_SET, sCIspRectNormalized{0, 0, 1000, 1000});
      EXPECT_EQ(info.faceDetection.crop, (sBTRect{0, 0, 1056, 1584})) << second.width;
    }
  });
}

TEST_F(ZoomTest, ACascadesImageFitsTheMainOutputsBuffers) {
  inTask([this] {
    sDSCChannelInfo& info = chain({264, 396}, {264, 396});
    sDSCOutput& main = info.output[OUTPUT_MAIN];
    for (const std::uint32_t buffer : {1, 2, 4}) {
      main.bufferWidth = buffer * main.width;
      main.bufferHeight = buffer * main.height;
      // The picture sits in the middle of its buffer, with equal padding above and below.
      main.paddingRows = (main.bufferHeight - main.height) / 2;
      sCIspCmdMultiCamZoom request = {{}, 1, {{0, 2048, 1024, 1024}}};
      CHostCommand command(reinterpret_cast<uCIspCmd*>(&request), sizeof request, nullptr, nullptr);
      constexpr bool kReconfigure = false;
      controller->ProcessMulitCamZoomCommand(command, &kReconfigure);
      // The request asks for 2x, so the image grows with the buffer up to twice the output size. A
      // buffer of four times the size still gets 528 by 792.
      const std::uint32_t scale = std::min(buffer, 2u);
      EXPECT_EQ(info.zoom.cascadeImage, (sRectSize{scale * main.width, scale * main.height})) << buffer;
    }
  });
}

TEST_F(ZoomTest, ACascadesMainOutputMayBeLargerThanTheScalersPicture) {
  inTask([this] {
    sDSCChannelInfo& info = chain({1600, 800}, {400, 200});
    // A reference, so the checks below see what each later command does to the crop.
    const sBTRect& crop = info.output[OUTPUT_SCL1].crop;
    streamingZoomTo1x();
    EXPECT_EQ(info.zoom.cascadeImage, (sRectSize{1600, 800}));
    EXPECT_EQ(crop, (sBTRect{0, 0, 1600, 800}));

    // At 1x the host's own crop of the cascade image is kept instead of the whole image.
    send(CISP_CMD_CH_CROP_SCL1_SET, sBTRect{400, 200, 800, 400});
    streamingZoomTo1x();
    EXPECT_EQ(crop, (sBTRect{400, 200, 800, 400}));
  });
}

TEST_F(ZoomTest, TheScalerShrinksToTheRequestedCropButKeepsItsMinimum) {
  inTask([this] {
    scalerSet({0, 0, 2000, 3000}, {1000, 1500});
    send<std::uint8_t>(CISP_CMD_CH_FES_OUTPUT_SIZE_AUTO_ADJUST_ENABLE, 1);
    send(CISP_CMD_CH_CROP_SET, sBTRect{100, 200, 600, 500});
    const sDSCChannelInfo& info = channel(0);
    // The host counts in scaler output pixels, and the scaler shrinks by two, so 100, 200, 600,
    // 500 doubles to sensor pixels. The output then needs its whole, smaller input and its crop
    // starts at 0.
    EXPECT_EQ(info.fes.crop, (sBTRect{200, 400, 1200, 1000}));
    EXPECT_EQ(info.output[OUTPUT_MAIN].crop, (sBTRect{0, 0, 600, 500}));

    send(CISP_CMD_CH_CROP_SET, sBTRect{400, 600, 272, 272});
    // The request still counts from the geometry the host set, not from the shrunken one. The
    // scaler keeps 544 by 544 pixels around the wanted 272 by 272, so it starts at (400 - 136) * 2
    // = 528, and the output crop removes the 136 on either side.
    EXPECT_EQ(info.fes.crop, (sBTRect{528, 928, 1088, 1088}));
    EXPECT_EQ(info.output[OUTPUT_MAIN].crop, (sBTRect{136, 136, 272, 272}));
  });
}

TEST_F(ZoomTest, ACompressedOutputStartsOnATile) {
  struct Config {
    std::uint32_t stride, colorRange, height, pixelFormat;
    std::uint8_t compressed;
  };
  inTask([this] {
    for (const std::uint8_t compressed : {0, 1}) {
      scalerSet({0, 0, 2000, 3000}, {1000, 1500});
      send(CISP_CMD_CH_YCC_DMAOUT_CONFIG_SET, Config{320, 0, 272, 0, compressed});
      send(CISP_CMD_CH_YCC_DMAOUT_CROP_SET, sBTRect{400, 600, 272, 272});
      // The uncompressed crop begins at 136; compression moves the start down to 128.
      EXPECT_EQ(channel(0).ycc.crop.x, compressed ? 128u : 136u);
    }
  });
}

TEST_F(ZoomTest, EmptyGeometryIsRefusedAndHugeSurvived) {
  inTask([this] {
    send<std::uint8_t>(CISP_CMD_CH_FES_OUTPUT_SIZE_AUTO_ADJUST_ENABLE, 1);
    // Zero must be refused by the three geometry commands, but the zoom command after them still
    // has to succeed. The value 0xffff is accepted, and being odd it also switches the secondary
    // source to 1.
    for (const std::uint32_t size : {0u, 0xffffu}) {
      const int expected = size == 0 ? kFailed : 0;
      send(CISP_CMD_CH_FES_CROP_SET, sBTRect{size, size, size, size}, expected);
      send(CISP_CMD_CH_FES_OUTPUT_SIZE_SET, sRectSize{size, size}, expected);
      send(CISP_CMD_CH_CROP_SET, sBTRect{size, 0, size, size}, expected);
      send<std::uint32_t>(CISP_CMD_CH_SECONDARY_SCALER_SOURCE_SET, size & 1);
      send<std::uint16_t>(CISP_CMD_CH_ZOOM_FACTOR_SET, 0xffff);
    }
    // One more than 16 bits can hold is refused.
    send(CISP_CMD_CH_FES_OUTPUT_SIZE_SET, sRectSize{0x10000, 16}, kFailed);
  });
}

TEST(ZoomGeometry, ANarrowWorkBoxIsWidenedBeforeTheSensorCropsAroundIt) {
  sDSCChannelInfo info;
  info.configuration.rawWidth = 4000;
  info.configuration.rawHeight = 3000;
  info.zoom.option = {
      .enable = 1, .fesAlign = 1, .sensorAlignX = 64, .sensorAlignY = 8, .fesAlignX = 16, .fesAlignY = 2};
  info.output[OUTPUT_MAIN].configured = true;
  sDSCCrops crops;
  crops.bes[OUTPUT_MAIN] = {1600, 1200, 800, 600};
  dsc::FrontEndEnclose(info, false, false, {}, &crops);
  // The 800 by 600 box is widened to 1088 by 832 around the same centre, 2000, 1500, and so starts
  // at 1456, 1084. The sensor crop must start on multiples of 64 and 8, hence 1408, 1080. The
  // offsets add up again: 1408 + 48 + 144 = 1600 and 1080 + 4 + 116 = 1200.
  EXPECT_EQ(crops.sensor, (sBTRect{1408, 1080, 1184, 840}));
  EXPECT_EQ(crops.fesAlign, (sBTRect{48, 4, 1088, 832}));
  EXPECT_EQ(crops.bes[OUTPUT_MAIN], (sBTRect{144, 116, 800, 600}));
}

}  // namespace
