// Raw frames that come from the host instead of the sensor: one at a time, or as a replayed stream.

#include <algorithm>
#include <cstring>
#include <iterator>

#include "camfirm/bases/CICBase.h"
#include "camfirm/bases/HostMetaSections.h"
#include "camfirm/bases/StoredPicture.h"
#include "camfirm/common/controller/target/CDSControllerBase.h"
#include "camfirm/common/controller/target/commands/HostBuffers.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPoolDynamicDummy.h"
#include "camfirm/filters/AlgoControl/AlgoControlProperties.h"
#include "camfirm/filters/AlgoControl/CAlgoControl.h"
#include "camfirm/filters/Algorithm/3A/CLSC.h"
#include "camfirm/filters/MotionCapture/CMotionCaptureBase.h"
#include "camfirm/protocol/HostCommands.h"

namespace {

// Feeds raw frames from host memory or from a replay source into the channel in place of the
// sensor's. For a single frame, RawFrameProcess links the host's buffers, checks their sizes,
// updates the configuration, posts them to the reprocess pipe and starts the processing, unless
// the host asked to start it with a command of its own. Replay instead hands a source, or one pair
// of host buffers, to capture. Handlers that need algorithm control are reached through
// WithBackEnd, which turns the command away before they run if it cannot be served. The output
// format and replay mode are kept in the channel's reprocess state.
constexpr Ticks kIntakeDelay = 10;  // Capture gets this long to take the frame in.

// The second metadata block must stay last: the command's row gives the length up to that field,
// so that the record may end before it.
struct sCIspCmdChRawFrameProcess {
  sCIspControllerCmdHdrCh header;
  sHostImage raw;
  sHostBlock metaData;
  sHostImagePair output;  // none if its address is 0
  std::uint32_t reserved80[3];
  std::uint16_t waitForGo;
  sHostBlock secondMetaData;
};
static_assert(offsetof(sCIspCmdChRawFrameProcess, output) == 48 &&
              offsetof(sCIspCmdChRawFrameProcess, waitForGo) == 92 && sizeof(sCIspCmdChRawFrameProcess) == 112);

// The row's length stops at `raw`, byte 536, since the two buffers matter only when the source is
// empty.
struct sCIspCmdChReplay {
  sCIspControllerCmdHdrCh header;
  char source[256];  // empty: the frame is in the two buffers
  std::uint32_t frames;
  std::uint32_t loop;
  std::uint32_t inputOption;
  char metaDataSource[256];
  sHostImage raw;
  sHostBlock metaData;
};
static_assert(offsetof(sCIspCmdChReplay, raw) == 536 && sizeof(sCIspCmdChReplay) == 572);

// The formats in which a reprocessed frame can be delivered, and the stage of processing that each stands for.
struct OutputFormat {
  // Both ends of a range belong to it.
  std::uint16_t first;
  std::uint16_t last;
  std::uint16_t planes;
  std::uint16_t reprocessKind;
};
constexpr std::uint16_t kKindScaled = 4, kKindDepth = 9;
// Format 9 lies in 4 to 12, so it has one plane and kind 1. The ranges leave gaps: 16, 18, 19 and
// everything from 25 on match no row and give 0 planes.
constexpr OutputFormat kOutputFormats[] = {{0, 0, 2, kKindScaled}, {1, 1, 1, kKindScaled}, {2, 2, 1, 3},
                                           {3, 3, 1, 2},           {4, 12, 1, 1},          {13, 13, 1, 5},
                                           {14, 15, 1, 1},         {17, 17, 1, 8},         {20, 24, 1, kKindDepth}};

// Returns the number of planes that the output has, or 0.
std::size_t OutputFormatTake(sDSCChannelInfo& info, const HostMetaData& metaData) {
  auto* section = metaData.Get<sCIspMetaDataSharedOutput>();
  if (!section) return 0;
  // The format comes from the section's version field and is stored in the channel even if no row
  // below matches it.
  const std::uint16_t format = info.reprocess.outputFormat = section->version;
  for (const OutputFormat& row : kOutputFormats) {
    if (format < row.first || format > row.last) continue;
    // Writes the kind into the metadata itself. HasRoomForResult reads it from there, so this
    // function has to run first.
    section->reprocessKind = row.reprocessKind;
    return row.planes;
  }
  return 0;
}

// A depth map has the size that the request names, and any other image that of the channel's output, or that with which
// the frame was stored.
bool HasRoomForResult(sDSCOutput output, const HostMetaData& metaData, const sHostImagePair& image) {
  // A depth value takes two bytes, so a map 640 wide needs a stride of at least 1280.
  constexpr std::uint32_t kDepthBytes = 2;
  const auto* request = metaData.Get<sCIspMetaDataSharedOutput>();
  if (!request || request->reprocessKind != kKindDepth) {
    const auto* input = metaData.Get<sCIspMetaDataSharedInput>();
    if (request && input && request->reprocessKind == kKindScaled) {
      // Width and height are raised separately. With an output of 1920x1080 and a stored picture
      // of 1600x1200 the image must have room for 1920x1200. `output` is a copy, so the channel's
      // own output is not changed.
      const sRectSize stored = StoredPictureSize(*input, *request);
      output.width = std::max(output.width, stored.width);
      output.height = std::max(output.height, stored.height);
    }
    return HasRoomFor(output, image);
  }
  return image.first.stride >= kDepthBytes * request->width && image.first.HoldsLines(request->height);
}

}  // namespace

struct CDSControllerBase::ReprocessHandlers {
  using Controller = CDSControllerBase;

  static void RecordedMotionTake(Controller& c, const CBuffer* metaData) {
    // Does nothing if the buffer yields no metadata record.
    if (const HostMetaData record = HostMetaDataOf(metaData))
      c.RawReprocessMetadataProcess(record.Header(), record.Capacity());
  }

  static int RawFrameProcess(Controller& c, CmdContext& command) {
    sDSCChannelInfo& info = command.info;
    const auto record = command.Read<sCIspCmdChRawFrameProcess>();
    CBufferRef metaData = HostBufferLink(c.dummyPool_, record.metaData), raw = HostBufferLink(c.dummyPool_, record.raw);
    // The raw image, its metadata and the lens shading object are all required, and are checked
    // before anything in the channel is changed.
    if (!metaData || !raw || !info.lsc) return kFailed;
    const auto* input = HostMetaDataOf(metaData).Get<sCIspMetaDataSharedInput>();
    // The input section may be missing, and then the height is not checked. If it is there, the
    // first raw image must hold as many lines as it names.
    if (input && !record.raw.first.HoldsLines(input->rawHeight)) return kFailed;
    CBufferRef second, output;
    // The second block is optional and counts only if its address and its size are both nonzero.
    if (record.secondMetaData.address && record.secondMetaData.size)
      second = HostBufferLink(c.dummyPool_, record.secondMetaData);
    RecordedMotionTake(c, metaData);
    RecordedMotionTake(c, second);
    if (record.output.first.address) {
      // Must come before the check below, which relies on the kind that this call writes into the
      // metadata.
      const std::size_t planes = OutputFormatTake(info, HostMetaDataOf(metaData));
      output = HostBufferLink(c.dummyPool_, record.output, planes);
      // The checks apply only to a format that has planes. For one that has none, such as 16,
      // neither of them can fail the command.
      if (planes && (!output || !HasRoomForResult(info.output[OUTPUT_MAIN], HostMetaDataOf(metaData), record.output)))
        return kFailed;
    }

    // This and the shading come before the post, so that the settings are in place when the frame
    // enters the pipe.
    c.RawReprocessConfigurationUpdate(info, HostMetaDataOf(metaData), false);
    info.lsc->ConfigRawReprocessLSC(nullptr, metaData, nullptr, kApplyNow);
    int result = HostBuffersPost(info.pipes.reprocess, {raw, metaData, output});
    // The addresses are copied for the trace, because the next line clears the references.
    const void* const traced[] = {raw.Get(), metaData.Get(), output.Get()};
    // This handler gives up its references before it sleeps, and does so even if the post failed.
    for (CBufferRef* buffer : {&raw, &metaData, &output, &second}) buffer->Reset();
    KS_delay(0, kIntakeDelay);
    // Starts only after a successful post. If waitForGo is set, the frame stays posted until the
    // host sends the command that runs Go.
    if (result == 0 && !record.waitForGo) result = c.algoControl_->ReProcessingGo(info.channel);
    c.Print("[%s] CH = 0x%x   Raw processing, pRaw = %p, meta = %p, output = %p\n", c.Name(), command.ChannelWord(),
            traced[0], traced[1], traced[2]);
    return result;
  }

  template <bool on>
  static int RawProcessEnable(Controller& c, CmdContext& command) {
    return c.RawReprocessEnable(command.info.channel, on);
  }

  static int Go(Controller& c, CmdContext& command) { return c.algoControl_->ReProcessingGo(command.info.channel); }

  static int StillFlowSet(Controller& c, CmdContext& command) {
    // The command reports success whatever the write returns.
    c.algoControl_->PropertyWrite(command.info.channel, algoctl::kPropertyReprocessAsStill,
                                  command.Value<std::uint32_t>());
    return 0;
  }

  static int Replay(Controller& c, CmdContext& command) {
    sDSCChannelInfo& info = command.info;
    auto record = command.Read<sCIspCmdChReplay>();
    // A name from the host may fill all 256 characters. The last one is overwritten with a
    // terminator, since the names are used as C strings below.
    std::end(record.source)[-1] = std::end(record.metaDataSource)[-1] = '\0';
    CBufferRef raw, metaData;
    // Host buffers are linked only for an empty source with at least one frame. For a named
    // source, or when replay is switched off, both references stay empty.
    if (record.source[0] == '\0' && record.frames != 0) {
      raw = HostBufferLink(c.dummyPool_, record.raw);
      metaData = HostBufferLink(c.dummyPool_, record.metaData);
      if (!raw || !metaData) return kFailed;
    }
    // Set before capture is called and not taken back if that call fails.
    info.reprocess.mode = record.frames != 0 ? sDSCReprocess::kReplay : 0;  // Without frames the sensor is back.

    // An option beyond the last known one is replaced by numbered files, not refused.
    const auto option =
        record.inputOption <= REPLAY_HOST_BUFFERS ? eReplayInputOption{record.inputOption} : REPLAY_NUMBERED_FILES;
    // Motion data is paused while capture changes its source. There must be no return before the
    // matching call below, or the posting would stay paused; a failed replay passes through it
    // too.
    if (c.motionCapture_) c.motionCapture_->MotionDataPostPause();
    const int result = info.capture->Replay(info.channel, record.source, record.frames, record.loop != 0, option,
                                            record.metaDataSource, raw, metaData);
    if (c.motionCapture_) c.motionCapture_->MotionDataPostUnpause();
    c.Print("[%s] CH = 0x%x   Replay [%s, %d, loopback %d] %s\n", c.Name(), command.ChannelWord(), record.source,
            record.frames, record.loop, ResultText(result));
    return result;
  }

  static int YuvReplayEnable(Controller& c, CmdContext& command) {
    const auto on = command.Value<std::uint8_t>();
    c.algoControl_->YUVReplayEnable(command.info.channel, on != 0);
    c.Print("[%s] CH = 0x%zx YUV replay enable=%d\n", c.Name(), command.info.channel, on);
    return 0;
  }

  static int SifDmaReplayEnable(Controller&, CmdContext& command) {
    // Goes to capture and not to algorithm control, so its row does without WithBackEnd. Any
    // nonzero word switches it on.
    return command.info.capture->ReplaySifDMAEn(command.info.channel, command.Value<std::uint32_t>() != 0);
  }

  // Wraps a handler at compile time. A refusal by the controller is returned as it stands;
  // otherwise a missing algorithm control fails the command, so the wrapped handlers can use it
  // without a test.
  template <int (*handler)(Controller&, CmdContext&)>
  static int WithBackEnd(Controller& c, CmdContext& command) {
    if (const CmdResult refusal = c.RefusalOf(command)) return *refusal;
    return c.algoControl_ ? handler(c, command) : kFailed;
  }
};

CmdResult CDSControllerBase::ReprocessCommands(CmdContext& command) {
  using H = ReprocessHandlers;
  // Two of the lengths are offsets and not sizes, so that the host may leave out the buffers at
  // the end of those records.
  static constexpr CmdRow<CDSControllerBase> kCommands[] = {
      {CISP_CMD_CH_RAW_FRAME_PROCESS, offsetof(sCIspCmdChRawFrameProcess, secondMetaData),
       H::WithBackEnd<H::RawFrameProcess>},
      {CISP_CMD_CH_RAW_FRAME_PROCESS_START, kNoPayload, H::WithBackEnd<H::RawProcessEnable<true>>},
      {CISP_CMD_CH_RAW_FRAME_PROCESS_STOP, kNoPayload, H::WithBackEnd<H::RawProcessEnable<false>>},
      {CISP_CMD_CH_RAW_FRAME_PROCESS_GO, kNoPayload, H::WithBackEnd<H::Go>},
      {CISP_CMD_CH_RAW_FRAME_PROCESS_STILL_FLOW, kPayloadOf<std::uint32_t>, H::WithBackEnd<H::StillFlowSet>},
      {CISP_CMD_CH_REPLAY, offsetof(sCIspCmdChReplay, raw), H::Replay},
      {CISP_CMD_CH_YUV_REPLAY_ENABLE, kPayloadOf<std::uint8_t>, H::WithBackEnd<H::YuvReplayEnable>},
      {CISP_CMD_CH_REPLAY_SIFDMA_ENABLE, kPayloadOf<std::uint32_t>, H::SifDmaReplayEnable},
  };
  return RunCommand(kCommands, *this, command);
}
