/*
 * Drives the controller's channels through configuration, start, standby, stop and raw
 * reprocessing, and reads the outcome from its internal state. The first tests look at what
 * selecting a configuration decides: geometry, pools, flow type and duty cycles. The slot tests
 * follow the state machine that shares the hardware between two cameras. The last ones cover the
 * temporal filter, recorded frames and data files. Calls to the controller are made inside a
 * firmware task.
 */
#include <cstring>
#include <memory>

#include "camfirm/bases/CICBase.h"
#include "camfirm/bases/HostMetaSections.h"
#include "camfirm/common/imageflow/CImageFlowTq11.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/ffw64_rtxc/board/SharedWindow.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPoolDynamic.h"
#include "camfirm/filters/AlgoControl/CAlgoControl.h"
#include "camfirm/protocol/DataFile.h"
#include "camfirm/service/CPipelineDecimationService.h"
#include "tests/camfirm/controller/target/CameraControllerTest.h"

namespace {

TEST_F(CameraControllerTest, SelectionSizesTheScalerAndThePools) {
  inTask([this] {
    const sDSCChannelInfo& info = channel(0);
    EXPECT_EQ(info.configuration.sensor, (sBTRect{0, 0, 4224, 3176}));
    EXPECT_EQ(info.fes.crop, (sBTRect{0, 0, 2112, 3176}));  // The sensor's tuning halves the width.
    EXPECT_EQ(info.output[OUTPUT_MAIN].crop, (sBTRect{0, 0, info.fes.width, info.fes.height}));
    EXPECT_EQ(info.zoom.option.fesAlignX, 16);
    EXPECT_EQ(info.configuration.whiteLevel, 1023u);
    // 8448 is 2 * 4224, two bytes for each pixel of a full sensor line.
    EXPECT_EQ(info.pool[POOL_CAPTURE_PDC_RAW]->BlockSize(0), 8448u * 3176);
    EXPECT_STREQ(info.pool[POOL_PDE_SHIFTS + 5]->Name(), "MSCPDEShifts17");
    EXPECT_EQ(info.module.rawLineLimit[0], 2048);

    // An unknown configuration is refused, and the one selected before stays in force.
    EXPECT_NE(controller->ChannelReset(0, 99), 0);
    EXPECT_EQ(info.configuration.selected, 1);
  });
}

TEST_F(CameraControllerTest, TheHostsFlowTypeWinsOverTheSessionsAndTheTunings) {
  struct Case {
    std::uint32_t configuration;
    std::int32_t host, session;
    std::uint32_t type;
    std::uint8_t decimation;
  };
  inTask([this] {
    // -1 stands for no wish, which leaves the choice to the configuration's tuning. The type is
    // the low hexadecimal digit: the host's 0x13 gives 3 and beats the session's 0, and the
    // session's 0x20 gives 0.
    for (const Case& row : {Case{1, -1, -1, 1, 0}, {6, -1, -1, 3, 1}, {1, 0x13, 0, 3, 1}, {1, -1, 0x20, 0, 0}}) {
      channel(0).overrides.flowType = row.host;
      channel(0).flow.sessionType = row.session;
      controller->ChannelReset(0, row.configuration);
      EXPECT_EQ(controller->flow_->StreamingModeGet(0), row.type) << row.host << ' ' << row.session;
      EXPECT_EQ(channel(0).statistics.decimation[0], row.decimation) << row.host << ' ' << row.session;
    }
  });
}

TEST_F(CameraControllerTest, TheSlowestStreamChoosesTheDutyCycles) {
  inTask([this] {
    CPipelineDecimationService& decimation = *CPipelineDecimationService::instance;
    controller->SetPreviewFrameRate(30 << 8);
    // Frame rates carry eight fractional bits, which the service drops: this one is just below 121
    // and counts as 120.
    channel(0).configuration.frameRate = 120 << 8 | 0xff;
    controller->DetermineFlowType(channel(0));
    EXPECT_EQ(decimation.FrameRateGet(), 120);
    int index = -1, group = -1;
    std::uint32_t mask = 0, period = 0;
    decimation.GetConfigSetting(CPipelineDecimationService::kPreview, index, group, &mask, &period);
    // A preview of 30 frames out of 120 takes one frame in 4.
    EXPECT_EQ(period, 4u);

    channel(1).configuration.frameRate = 30 << 8;
    // Only the flag is set, which is enough for channel 1 to count as a stream. It is cleared
    // again below, or the fixture would try to stop a channel that never started.
    channel(1).flow.streaming = true;
    controller->DetermineFlowType(channel(0));
    EXPECT_EQ(decimation.FrameRateGet(), 30);
    channel(1).flow.streaming = false;
  });
}

class SlotsTest : public CameraControllerTest {
 protected:
  // States of the machine behind slots_, as numbers that CFSM reports.
  enum State { kIdle = 0, kFirstStreams = 1, kFirstStandsBy = 5, kStandbyAndStream = 7, kDual = 10, kSecondRaw = 12 };

  SlotsTest() {
    inTask([this] {
      // With the system configuration switched off and flow type 0 on both channels, a camera on
      // its own streams on the fly. The reset is what makes the new type take effect.
      CSystemConfigurator::instance->SysConfigGet()->enabled = false;
      for (const std::uint64_t number : kChannels) {
        channel(number).overrides.flowType = 0;
        controller->ChannelReset(number, 1);
      }
    });
  }

  int state() const { return CFSM::instance->Get(controller->slots_); }
  // Asks the capture side, so it shows the mode in use and not merely the one that was chosen.
  eStreamingMode mode(std::uint64_t number) {
    eStreamingMode answer{};
    channel(number).capture->StreamingModeGet(number, &answer, kApplyNow);
    return answer;
  }
};

TEST_F(SlotsTest, ASecondStreamSendsTheFirstThroughMemory) {
  inTask([this] {
    controller->ChannelStart(0);
    EXPECT_EQ(state(), kFirstStreams);
    EXPECT_EQ(mode(0), STREAMING_DMA_OTF);
    // Two cameras can't both stream on the fly, so the running one is switched to DMA without
    // being stopped. It goes back as soon as it is alone again.
    controller->ChannelStart(1);
    EXPECT_EQ(state(), kDual);
    EXPECT_EQ(mode(0), STREAMING_DMA);
    controller->ChannelStop(1, false);
    EXPECT_EQ(state(), kFirstStreams);
    EXPECT_EQ(mode(0), STREAMING_DMA_OTF);
  });
}

TEST_F(SlotsTest, ACameraKeepsItsDutyCyclesThoughAFasterOneWasConfiguredLast) {
  inTask([this] {
    channel(1).configuration.frameRate = 30 << 8;
    channel(0).configuration.frameRate = 60 << 8;
    // Leaves the service at channel 0's rate of 60, though channel 0 never starts. Starting
    // channel 1 has to work out the rate again from its own 30.
    controller->DetermineFlowType(channel(0));
    EXPECT_EQ(CPipelineDecimationService::instance->FrameRateGet(), 60);
    controller->ChannelStart(1);
    EXPECT_EQ(CPipelineDecimationService::instance->FrameRateGet(), 30);
  });
}

TEST_F(SlotsTest, StandbyOutlastsTheOtherStream) {
  inTask([this] {
    controller->ChannelStart(0);
    // The second argument asks for standby in place of a full stop.
    controller->ChannelStop(0, true);
    EXPECT_EQ(mode(0), STREAMING_STANDBY);
    controller->ChannelStart(1);
    EXPECT_EQ(state(), kStandbyAndStream);
    // The machine must return to standby and not to idle, or the waiting camera would lose its
    // place.
    controller->ChannelStop(1, false);
    EXPECT_EQ(state(), kFirstStandsBy);
    controller->ChannelStart(0);
    EXPECT_EQ(state(), kFirstStreams);
    EXPECT_EQ(mode(0), STREAMING_DMA_OTF);
    EXPECT_FALSE(channel(0).flow.inStandby);
  });
}

TEST_F(SlotsTest, ACameraIsRefusedWhileAnotherHoldsItsSlotEvenInStandby) {
  inTask([this] {
    // The flag alone makes channel 3 the holder of the slot that channel 0 needs. The refusal must
    // leave no trace: the machine stays idle, and channel 0 isn't marked as streaming. Once the
    // flag is gone, the same call succeeds.
    channel(3).flow.inStandby = true;
    EXPECT_NE(controller->ChannelStart(0), 0);
    EXPECT_EQ(state(), kIdle);
    EXPECT_FALSE(channel(0).flow.streaming);
    channel(3).flow.inStandby = false;
    EXPECT_EQ(controller->ChannelStart(0), 0);
  });
}

TEST_F(SlotsTest, RawReprocessingRunsOnItsOwnChannel) {
  inTask([this] {
    // Channel 0 is the current one, yet the reprocessing must go to channel 1, which is named in
    // the call and has no sensor.
    controller->CurrentChannelSet(0);
    EXPECT_EQ(controller->RawReprocessEnable(1, true), 0);
    EXPECT_EQ(state(), kSecondRaw);
    EXPECT_EQ(mode(1), STREAMING_HOST_RAW);
    controller->RawReprocessEnable(1, false);
    EXPECT_EQ(state(), kIdle);
  });
}

TEST_F(CameraControllerTest, AStopFreesTheReferenceFrameAndLeavesTheSession) {
  inTask([this] {
    const sDSCTemporalFilter& filter = controller->Extension(channel(0)).temporalFilter;
    // Enters channel 0 into a session by hand, so that the stop has something to remove.
    controller->session_.channels = controller->session_.channelMask = 1;
    controller->session_.group[0] = 0;
    EXPECT_EQ(controller->ChannelStart(0), 0);
    // The filter is refused with the last argument true and accepted with false, at the same size.
    EXPECT_NE(controller->TemporalFilterStart(0, 1000, 100, true), 0);
    EXPECT_EQ(controller->TemporalFilterStart(0, 1000, 100, false), 0);
    EXPECT_EQ(filter.stride, 1792u);  // 1750 bytes of 14-bit pixels, and the slack
    EXPECT_EQ(controller->ChannelStop(0, false), 0);
    EXPECT_FALSE(filter.reference);
    EXPECT_EQ(controller->session_.channelMask, 0u);
    EXPECT_EQ(controller->session_.group[0], sDSCSession::kNoGroup);
  });
}

TEST_F(CameraControllerTest, WideFramesHaveBothRescalersAfterARestartToo) {
  inTask([this] {
    controller->ChannelStart(0);
    controller->ChannelStop(0, false);
    // The second start must set up both rescalers again after the stop; Info() then writes their
    // state to the host's log.
    controller->ChannelStart(0);
    controller->algoControl_->Info();
  });
  EXPECT_NE(host.log.text().find("DualRscl=1"), std::string::npos);
}

// A frame's metadata as the host would hand it over: a header, and one input section found through
// its offset. The rectangles all differ, so that the expected crop tells which of them were used.
struct RecordedFrame {
  explicit RecordedFrame(std::uint16_t version) {
    header.version = version;
    header.sectionCount = 1;
    header.offsets[kHostMetaInput] = offsetof(RecordedFrame, input);
    input.inputKind = sCIspMetaDataSharedInput::kInputKindRaw;
    input.captureRect = {8, 4, 4000, 3000};
    input.rawCrop = {20, 10, 3600, 2800};
    input.crop = {100, 50, 3000, 2000};
    input.sensorCrop = {160, 90, 2800, 1900};
    input.sensorOutputWidth = 1400;
    input.sensorOutputHeight = 950;
    input.outputCrop = {2, 6, 1200, 900};
  }
  // Refers to this object without copying it, so the frame has to outlive the view.
  HostMetaData View() { return {this, sizeof *this}; }

  sCIspMetaDataShared header{};
  sCIspMetaDataSharedInput input{};
};

TEST_F(CameraControllerTest, ReprocessingTakesTheFramesGeometry) {
  struct Case {
    std::uint16_t version;
    const char* build;
    std::uint8_t cropMode;
    sBTRect scalerCrop;
  };
  inTask([this] {
    sDSCChannelInfo& info = channel(0);
    // In the first two rows the crop starts at the sensor crop relative to the crop: 160 - 100 =
    // 60 and 90 - 50 = 40. The build in the third row also has the raw crop's start taken off, 60
    // - 20 = 40 and 40 - 10 = 30. Crop mode 1 in the older version takes the whole raw crop, 3600
    // x 2800.
    for (const Case& row : {Case{sCIspMetaDataShared::kVersion, "", 0, {60, 40, 2800, 1900}},
                            {0x417, "Tq9ISP-14.65.00", 0, {60, 40, 2800, 1900}},
                            {0x417, "Tq9ISP-14.63.03", 0, {40, 30, 2800, 1900}},
                            {0x416, "", 1, {0, 0, 3600, 2800}}}) {
      RecordedFrame frame(row.version);
      std::strcpy(frame.input.fwVersion, row.build);
      frame.input.cropMode = row.cropMode;
      EXPECT_EQ(controller->RawReprocessConfigurationUpdate(info, frame.View(), false), 0);
      EXPECT_EQ(info.fes.crop, row.scalerCrop) << row.version << ' ' << row.build;
      EXPECT_EQ(info.configuration.rawWidth, 4000);
    }

    RecordedFrame frame(sCIspMetaDataShared::kVersion);
    frame.header.offsets[kHostMetaInput] += 4;  // The section would end beyond the buffer.
    EXPECT_EQ(controller->RawReprocessConfigurationUpdate(info, frame.View(), false), 0);
    // The damaged section is passed over without an error, and the width is still the 3600 that
    // the table's last row left.
    EXPECT_EQ(info.fes.width, 3600);
  });
}

TEST_F(CameraControllerTest, DataFilesMustBeWholeAndKnown) {
  struct Case {
    std::uint32_t type, address, size;
    bool accepted;
  };
  // 8547 bytes are the largest size in the table, so the rows that use this block stay within it,
  // and the last three are refused for their size alone.
  const std::uint32_t file = host.window.allocate(8547, 64);
  inTask([this, file] {
    for (const Case& row : {Case{3, file, 16, true},
                            {9, file, 16, false},
                            {DATA_FILE_KEPT, file, 16, true},
                            {DATA_FILE_KEPT, 0x1000, 16, false},
                            {DATA_FILE_PROJECTOR_MODULE, file, 19, false},
                            {DATA_FILE_FLOOD_ILLUMINATOR, file, 63, false},
                            {DATA_FILE_DEPTH_CALIBRATION, file, 8547, false}}) {
      EXPECT_EQ(controller->ProcessDataFile(channel(0), {{}, row.type, row.address, row.size}) == 0, row.accepted)
          << row.type;
    }
    // The refused file at 0x1000 came after the accepted one and must not have replaced its
    // address.
    EXPECT_EQ(controller->Extension(channel(0)).dataFile.address, file);
  });
}

}  // namespace
