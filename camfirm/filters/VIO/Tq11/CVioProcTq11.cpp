#include "camfirm/filters/VIO/Tq11/CVioProcTq11.h"

#include <algorithm>

#include "camfirm/IspEngine/agent/COperationListRunner.h"
#include "camfirm/common/framework/TracePoint.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPool.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferRef.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/Flow/FlowOutputs.h"

namespace {

constexpr char kLogSource[] = "filters/VIO/Tq11/CVioProcTq11";
constexpr std::uint64_t kStackBytes = 16384;
constexpr std::uint64_t kChannelsMax = 8;

using Header = sVioOutputHeader;
constexpr Header::Section kParameterSection{sizeof(Header), 512};

// The host chooses the sizes; the limit keeps their sum within 32 bits.
std::uint32_t SectionSize(std::uint64_t bytes) {
  constexpr std::uint64_t kLargest = 1u << 30;
  return static_cast<std::uint32_t>((std::min(bytes, kLargest) + 63) / 64 * 64);
}

// The first buffer of the first action is the image. All others are parts of the output, from its key points on.
class FrameBuffers final : public COperationListRunner::BufferSource {
 public:
  FrameBuffers(HostBytes image, HostBytes output) : image_(image), output_(output) {}

  std::optional<sCIspBuffer> Describe(const sActionBuffer& reference, std::uint32_t action,
                                      std::uint32_t slot) const override {
    if (reference.Index() == sActionBuffer::kNoBuffer) return sCIspBuffer{};
    if (action != 0 || slot != 0)
      return (reference.IsWholeBuffer() ? sActionBuffer{} : reference).PartOf(output_, slot);
    sActionBuffer image = reference;
    image.offset = 0;
    return image.PartOf(image_, slot);
  }

 private:
  const HostBytes image_;
  const HostBytes output_;
};

}  // namespace

struct CVioProcTq11::Channel {
  Header HeaderMake(std::uint32_t frameNumber, std::uint64_t imageBytes) const {
    Header header{.frameNumber = frameNumber, .size = outputSize};
    auto& sections = header.sections;
    sections[Header::kParameters] = kParameterSection;
    sections[Header::kKeyPoints] = {kParameterSection.End(), blobSize};
    if (reserveSize) sections[Header::kReserve] = {sections[Header::kKeyPoints].End(), reserveSize};
    if (imageSize)
      sections[Header::kImage] = {sections[Header::kKeyPoints].End() + reserveSize,
                                  static_cast<std::uint32_t>(std::min<std::uint64_t>(imageSize, imageBytes))};
    return header;
  }
  std::uint32_t BytesNeeded() const { return kParameterSection.End() + blobSize + reserveSize + imageSize; }

  SharedBlock operations;
  SharedBlock actions;
  std::uint32_t blobSize = 0;
  std::uint32_t reserveSize = 0;
  std::uint32_t imageSize = 0;
  std::uint32_t outputSize = 0;  // as the host was last told
  std::uint32_t enable = 0;
  sVioParameters parameters;
};

struct CVioProcTq11::State : ffwAllocated {
  explicit State(CObject* owner) : runner(owner, "Vio") {}

  Channel channels[kChannelsMax];
  COperationListRunner runner;
  sRequestStatistics statistics;
};

CVioProcTq11::CVioProcTq11(const char* name, CObject* parent, int priority, std::uint32_t, std::uint64_t channels)
    : CVioProc(name, parent, priority, channels), state_(std::make_unique<State>(this)) {
  Spawn(kStackBytes, 0, nullptr, true);
}

CVioProcTq11::~CVioProcTq11() = default;

CVioProcTq11::Channel& CVioProcTq11::ChannelOf(std::uint64_t channel) {
  FFW_ASSERT(channel < kChannelsMax);
  return state_->channels[channel];
}

void CVioProcTq11::SetBlobSize(std::uint64_t channel, std::uint32_t size) {
  ChannelOf(channel).blobSize = SectionSize(size);
}

void CVioProcTq11::SetReserveSize(std::uint64_t channel, std::uint32_t first, std::uint32_t second) {
  constexpr std::uint64_t kExtraReserve = 2048;
  ChannelOf(channel).reserveSize = SectionSize(first + kExtraReserve);
  ChannelOf(channel).imageSize = SectionSize(second);
}

std::uint32_t CVioProcTq11::GetOutputSize(std::uint64_t channel) {
  return ChannelOf(channel).outputSize = ChannelOf(channel).BytesNeeded();
}

std::uint32_t CVioProcTq11::EnableGet(std::uint64_t channel) { return ChannelOf(channel).enable; }

int CVioProcTq11::CmdProcessor(std::int32_t code, std::uint64_t, std::uint64_t, void* data) {
  const CChannelCmd command(data);
  if (command.Channel() >= kChannelsMax) return kFailed;
  Channel& channel = ChannelOf(command.Channel());
  switch (code) {
    case VioCmd::SetConfig::kCode:
      CmdSetConfig(channel, command.Get<VioCmd::SetConfig>());
      return 0;
    case VioCmd::SetParameters::kCode: {
      const sVioParameters given = command.Get<VioCmd::SetParameters>().value;
      if (given.frameRate != given.kNone) channel.parameters.frameRate = given.frameRate;
      if (given.threshold != given.kNone) channel.parameters.threshold = given.threshold;
      return 0;
    }
    case VioCmd::PropertyWrite::kCode:
      return 0;
    case VioCmd::SetEnable::kCode:
      CmdSetEnable(channel, command.Get<VioCmd::SetEnable>().value);
      return 0;
    default:
      return kFailed;
  }
}

void CVioProcTq11::CmdSetConfig(Channel& channel, const VioCmd::SetConfig& config) {
  if (config.type != CISP_VIO_CONFIG_OPERATIONS && config.type != CISP_VIO_CONFIG_ACTIONS) return;
  SharedBlock& list = config.type == CISP_VIO_CONFIG_OPERATIONS ? channel.operations : channel.actions;
  list = SharedBlock(config.size, this);
  std::copy_n(config.data, list.size, list.bytes.get());
}

// In the filter's own task, so that no frame is under way when the engine is given up.
void CVioProcTq11::CmdSetEnable(Channel& channel, std::uint32_t enable) {
  channel.enable = enable;
  if (std::ranges::none_of(state_->channels, &Channel::enable)) return state_->runner.Close();
  if (EngineOpen() != 0) FFW_ERROR("%s: the engine is not available", Name());
}

// Also opens it again after it was stuck.
int CVioProcTq11::EngineOpen() { return state_->runner.Open("IspEngVioClient"); }

void CVioProcTq11::BufferProcessor(std::uint64_t pin, std::uint64_t count, CBuffer** buffers, std::uint64_t,
                                   void* context) {
  const std::uint64_t channel = PinChannelGet(pin);
  if (EnableGet(channel) && count >= 2 && buffers[0] && buffers[1] && context) {
    TracePoint(KTRACE_EVENT_CVISOINBUFFERIN);
    state_->statistics.Begin();
    if (IsSetUp(channel)) FrameProcess(channel, buffers[0], buffers[1], context);
    state_->statistics.End();
  }
  BuffersRelease({buffers, count});
}

bool CVioProcTq11::IsSetUp(std::uint64_t index) {
  const Channel& channel = ChannelOf(index);
  const unsigned long long operations = channel.operations.Bytes().Address();
  const unsigned long long actions = channel.actions.Bytes().Address();
  if (!operations || !actions) {
    FFW_ERROR("pOpListHdr[%lu]: %llx, pActionListHdr[%lu]: %llx, not set up yet!!!", index, operations, index, actions);
    return false;
  }
  if (!channel.blobSize) FFW_ERROR("blobSize[%lu]: %d, not set up yet!!!", index, channel.blobSize);
  return channel.blobSize != 0;
}

void CVioProcTq11::FrameProcess(std::uint64_t index, CBuffer* pyramid, CBuffer* companion, const void* context) {
  const Channel& channel = ChannelOf(index);
  sFlowOdometryInfo frame;
  std::memcpy(static_cast<void*>(&frame), context, sizeof frame);
  const HostBytes image(pyramid, frame.level);
  const Header header = channel.HeaderMake(frame.frameNumber, image.Size());
  const Header::Section copied = header.sections[Header::kImage];

  CBufferPool* const pool = Pool(PoolIndexGet(index, 0, VIO_POOL_0));
  const CBufferRef output = CBufferRef::Adopt(pool ? pool->Get(0) : nullptr);
  if (!output || output->size[0] < std::max(channel.BytesNeeded(), copied.End())) {
    if (LogsErrors()) FFW_ERROR("Can't get VIO out buffer[%lu]", index);
    return;
  }

  auto* const bytes = reinterpret_cast<std::uint8_t*>(output->address[0]);
  std::memcpy(bytes, &header, sizeof header);
  std::memcpy(bytes + kParameterSection.offset, &channel.parameters, sizeof channel.parameters);
  pyramid->Invalidate();
  std::copy_n(reinterpret_cast<const std::uint8_t*>(image.Address()), copied.size, bytes + copied.offset);
  output->WriteBack();

  COperationListRunner::Options options;
  if (channel.parameters.threshold != sVioParameters::kNone)
    options.threshold = static_cast<std::uint16_t>(channel.parameters.threshold);
  const FrameBuffers parts(image, HostBytes(output).From(kParameterSection.End()));
  if (EngineOpen() == 0 && state_->runner.Run(channel.operations.Bytes(), channel.actions.Bytes(), parts, options) == 0)
    BuffersPost(OutputIndexGet(index, 0, VIO_OUTPUT_PIN_0), {output, companion});
}
