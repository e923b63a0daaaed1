// The frames and sequences of the time-of-flight sensor. The host can change its record at any time, so the capture
// filter gets copies.

#include <memory>

#include "camfirm/bases/CICBase.h"
#include "camfirm/bases/ProjectorRecords.h"
#include "camfirm/bases/TofRecords.h"
#include "camfirm/common/controller/target/CDSControllerBase.h"
#include "camfirm/filters/Algorithm/3A/CDepthHistProc.h"
#include "camfirm/protocol/HostCommands.h"

namespace {

constexpr std::uint32_t kFrameOffset = kPayloadOf<sCIspTofBankCommandParams>;
constexpr std::uint32_t kFrameBytes = 2048;
constexpr std::uint32_t kFrameIdOffset = 2068;

struct FrameCopy : ffwAllocated {
  const sCIspTofFrameConfig* Config() const { return reinterpret_cast<const sCIspTofFrameConfig*>(bytes); }

  alignas(8) std::uint8_t bytes[kFrameBytes];
};

struct OffsetFrame {
  std::uint32_t flags;
  sCIspTofBankCommandParams bank;
  sCIspTofBankXyShiftParams shift;
  std::uint8_t spots[2];
  sCIspTofGlobalConfig global;
  std::uint32_t id;
};
static_assert(kPayloadOf<OffsetFrame> == 184);

// The record may end after the sequences that it counts.
struct sCIspCmdChTofFrameSequenceSet {
  static constexpr std::uint16_t kShortest = kNoPayload + 2;
  static constexpr std::uint32_t kSequenceBytes = 6;
  static constexpr std::uint32_t kSequencesMax = 16;

  sCIspControllerCmdHdrCh header;
  std::uint8_t count;
  std::uint8_t queueLength;
  std::uint8_t sequences[kSequencesMax][kSequenceBytes];
};

struct [[gnu::packed]] ComplianceMode {
  std::uint32_t mode;
  std::uint8_t oneShot;
};

struct BuiltinSequence {
  std::uint32_t id;
  std::uint32_t intensity;
  std::uint32_t paramA;
  std::uint32_t paramB;
  std::uint32_t bank;
};

std::unique_ptr<FrameCopy> FrameOf(const CmdContext& command) {
  std::unique_ptr<FrameCopy> frame(new FrameCopy);
  if (frame) std::memcpy(frame->bytes, command.At(kFrameOffset, kFrameBytes), kFrameBytes);
  return frame;
}

}  // namespace

struct CDSControllerBase::TofHandlers {
  using Controller = CDSControllerBase;

  static int PreloadFrameSet(Controller&, CmdContext& command) {
    const auto bank = command.Value<sCIspTofBankCommandParams>();
    const auto frame = FrameOf(command);
    if (!frame) return kFailed;
    return command.info.capture->TofPreloadFrameSet(command.info.channel, &bank, frame->Config());
  }

  static int FrameSet(Controller&, CmdContext& command) {
    const auto bank = command.Value<sCIspTofBankCommandParams>();
    const auto frame = FrameOf(command);
    if (!frame) return kFailed;
    return command.info.capture->TofFrameSet(command.info.channel, &bank, frame->Config(),
                                             command.Get<std::uint32_t>(kFrameIdOffset));
  }

  static int OffsetFrameSet(Controller&, CmdContext& command) {
    const auto frame = command.Value<OffsetFrame>();
    return command.info.capture->TofOffsetFrameSet(command.info.channel, &frame.bank, &frame.shift, frame.spots,
                                                   &frame.global, frame.id, frame.flags);
  }

  static int SequenceSet(Controller&, CmdContext& command) {
    using Record = sCIspCmdChTofFrameSequenceSet;
    const auto record = command.Read<Record>();
    if (record.count > Record::kSequencesMax) return kFailed;
    if (!command.Holds(Record::kShortest + record.count * Record::kSequenceBytes)) return kFailed;
    return command.info.capture->TofFrameSequenceSet(command.info.channel,
                                                     reinterpret_cast<const sCIspTofFrameSequences*>(&record.count));
  }

  static int ComplianceModeSet(Controller&, CmdContext& command) {
    const auto request = command.Value<ComplianceMode>();
    return command.info.capture->TofComplianceModeSet(command.info.channel, request.mode, request.oneShot != 0);
  }

  static int ProjectorComplianceGet(Controller&, CmdContext& command) {
    if (!command.info.depthHistogram) return kFailed;
    auto compliance = command.Value<sCIspTofProjectorCompliance>();
    const int result = command.info.depthHistogram->TofProjectorComplianceGet(command.info.channel, &compliance);
    command.SetValue<sCIspTofProjectorCompliance>(compliance);
    return result;
  }

  static int BuiltinSequenceSet(Controller&, CmdContext& command) {
    const auto s = command.Value<BuiltinSequence>();
    return command.info.capture->TofBuiltinSequenceSet(command.info.channel, s.id, s.intensity, s.paramA, s.paramB,
                                                       s.bank);
  }
};

CmdResult CDSControllerBase::TofCommands(CmdContext& command) {
  using H = TofHandlers;
  static constexpr CmdRow<CDSControllerBase> kCommands[] = {
      {CISP_CMD_CH_TOF_PRELOAD_FRAME_SET, kFrameOffset + kFrameBytes, H::PreloadFrameSet},
      {CISP_CMD_CH_TOF_FRAME_SET, kFrameIdOffset + sizeof(std::uint32_t), H::FrameSet},
      {CISP_CMD_CH_TOF_OFFSET_FRAME_SET, kPayloadOf<OffsetFrame>, H::OffsetFrameSet},
      {CISP_CMD_CH_TOF_FRAME_SEQUENCE_SET, sCIspCmdChTofFrameSequenceSet::kShortest, H::SequenceSet},
      {CISP_CMD_CH_TOF_COMPLIANCE_MODE_SET, kPayloadOf<ComplianceMode>, H::ComplianceModeSet},
      {CISP_CMD_CH_TOF_PROJECTOR_COMPLIANCE_GET, kPayloadOf<sCIspTofProjectorCompliance>, H::ProjectorComplianceGet},
      {CISP_CMD_CH_TOF_BUILTIN_SEQUENCE_SET, kPayloadOf<BuiltinSequence>, H::BuiltinSequenceSet},
  };
  return RunCommand(kCommands, *this, command);
}
