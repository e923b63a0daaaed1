// General processing: the back end works on buffers that the host supplies with each request. The pools and the agent
// that the requests need exist only in this generation.

#include <algorithm>
#include <array>
#include <iterator>
#include <span>
#include <utility>

#include "camfirm/IspEngine/agent/CIspEngineAgentBesTq11.h"
#include "camfirm/IspEngine/agent/CIspEngineAgentTq11.h"
#include "camfirm/bases/CarriedBuffers.h"
#include "camfirm/bases/GeneralProcess.h"
#include "camfirm/common/controller/target/commands/HostBuffers.h"
#include "camfirm/common/imageflow/CImageFlowTq11.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/controller/target/Tq11/CDSControllerTq11.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPoolDynamicDummy.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPoolStatic.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CTimeProfiler.h"
#include "camfirm/ffw64_rtxc/ffw/CVideoBufferPoolDynamicDummy.h"
#include "camfirm/filters/Quorlith/CQuorlith.h"
#include "camfirm/protocol/HostCommands.h"

namespace {

constexpr char kLogSource[] = "controller/target/Tq11/CDSControllerTq11CmdProcess";

// The bits of a request's status.
constexpr std::uint16_t kNoResource = 1, kInvalid = 2;

constexpr std::uint32_t kStripRequestsMax = 7;  // that the agent has not finished
constexpr std::uint16_t kLastInputFormat = 8;

struct sCIspCmdChGeneralProcess {
  struct Output {
    std::uint32_t words[5];
    std::uint16_t format;
    std::uint16_t colorRange;
    std::uint16_t values[2];
    std::uint32_t word;
    sHostImagePair image;
    std::uint32_t reserved64[2];
  };

  sCIspControllerCmdHdrCh header;
  std::uint16_t session;
  std::uint32_t words[4];
  std::uint16_t width;
  std::uint16_t height;
  std::uint16_t inputFormat;
  std::uint16_t unpacked;
  std::uint32_t word;
  std::uint32_t reserved44;
  sHostImagePair input;
  std::uint32_t reserved80[2];
  sHostBlock parameters;
  sHostBlock outputMetaData;  // none if its address is 0
  std::uint16_t outputCount;
  std::uint16_t status;
  Output outputs[sGeneralProcessDescr::kOutputsMax];
};
using Request = sCIspCmdChGeneralProcess;
static_assert(offsetof(Request, input) == 48 && offsetof(Request, status) == 122 && sizeof(Request::Output) == 72);

// The outputs follow.
struct sCIspCmdChGeneralProcessGenericRequest {
  struct Output {
    std::uint16_t format;
    std::uint32_t reserved4[2];
    sHostImagePair image;
    std::uint32_t reserved44[7];
  };

  sCIspControllerCmdHdrCh header;
  std::uint16_t reserved12;
  std::uint16_t status;
  std::uint16_t outputCount;
  sHostBlock operations;
  sHostBlock actions;
  sHostBlock outputMetaData;
  std::uint32_t reserved68[5];
};
using GenericRequest = sCIspCmdChGeneralProcessGenericRequest;
static_assert(offsetof(GenericRequest, operations) == 20 && sizeof(GenericRequest) == 88 &&
              sizeof(GenericRequest::Output) == 72);

// The list of operations in a request's parameters. Its entries follow.
struct ParameterList {
  static constexpr std::uint32_t kOffsetAt = 16;  // in the parameters
  static constexpr std::uint8_t kEntriesMax = 32;
  struct Entry {
    std::uint16_t kind;
    std::uint16_t size;
    std::uint8_t unread[16];
    bool IsValid() const { return kind <= 48 && (size == 16 || size == 32 || size == 64 || size == 128); }
  };

  std::uint8_t count;
  std::uint8_t unread1;
  std::uint8_t inputFormat;
  std::uint8_t outputFormat;
  std::uint8_t unread4[16];
};

// 0 for a format that does not exist.
std::size_t OutputPlanes(std::uint16_t format) {
  return format == 0 || format == 18 ? 2 : format == 1 || format == 3 || format == 16 || format == 25;
}

// Whether it is one of the pictures that the back end's scalers write.
bool IsScaled(std::uint16_t format) { return format == 0 || format == 1 || format == 18 || format == 25; }

std::size_t InputPlanes(std::uint16_t format) { return format == 0 || format == 2 ? 2 : format <= kLastInputFormat; }

// Whether the frame lies in the buffers that the host names for it, and the channel's pictures fit into theirs.
// TilesFit looks at what tiles read and write, but the scaler that warps them writes no picture of one plane.
bool FitsItsBuffers(const Request& request, std::uint16_t sessionType, const sDSCChannelInfo& info) {
  const std::span outputs(request.outputs, request.outputCount);
  if (sessionType != GENERAL_PROCESSING_FULL) return outputs.empty() || OutputPlanes(outputs[0].format) == 2;
  if (!request.input.first.HoldsLines(request.height)) return false;
  if (InputPlanes(request.inputFormat) == 2 && !request.input.second.HoldsLines(request.height / 2)) return false;
  std::size_t scaler = 0;
  return std::ranges::all_of(outputs, [&](const Request::Output& output) {
    return !IsScaled(output.format) || scaler == std::size(info.output) ||
           HasRoomFor(info.output[scaler++], output.image);
  });
}

// Enters the formats, and returns false if the list is not valid.
bool ParameterListComplete(const CBuffer& buffer, const Request& request) {
  CHostBytes parameters(reinterpret_cast<void*>(buffer.address[0]), buffer.size[0]);
  const auto offset = parameters.Get<std::uint32_t>(ParameterList::kOffsetAt);
  if (offset == 0) return true;
  auto list = parameters.Get<ParameterList>(offset);
  if (list.count > list.kEntriesMax || !parameters.At(offset, sizeof list + list.count * sizeof(ParameterList::Entry)))
    return false;
  list.inputFormat = static_cast<std::uint8_t>(request.inputFormat);
  list.outputFormat = static_cast<std::uint8_t>(request.outputs[0].format);
  parameters.Set<ParameterList>(offset, list);
  for (std::uint32_t i = 0; i < list.count; ++i)
    if (!parameters.Get<ParameterList::Entry>(offset + sizeof list + i * sizeof(ParameterList::Entry)).IsValid())
      return false;
  return true;
}

void DescriptorFill(const Request& request, const sDSCGeneralProcess& held, std::uint32_t requestCount,
                    sGeneralProcessDescr& out) {
  out = {};
  out.session = request.session;
  out.requestCount = requestCount;
  std::ranges::copy(request.words, out.words);
  out.width = request.width;
  out.height = request.height;
  out.inputFormat = request.inputFormat;
  out.unpacked = request.unpacked;
  out.word = request.word;
  out.outputCount = request.outputCount;
  for (std::uint32_t i = 0; i < request.outputCount; ++i) {
    const Request::Output& output = request.outputs[i];
    out.outputs[i] = {{},          output.format, output.colorRange, {output.values[0], output.values[1]},
                      output.word, held.output[i]};
    std::ranges::copy(output.words, out.outputs[i].words);
  }
}

// Returns the buffer with a reference that the caller must release.
CBuffer* Held(const CBufferRef& buffer) {
  if (buffer) buffer->Retain();
  return buffer.Get();
}

void ProfileBegin() {
  if (CTimeProfiler::instance) CTimeProfiler::instance->QuickProfilingBegin();
}

}  // namespace

struct CDSControllerTq11::GeneralProcessHandlers {
  using Controller = CDSControllerTq11;

  static std::uint16_t Lacks(const Controller& c, const char* format, int index = 0) {
    if (c.LogsErrors()) FFW_ERROR(format, c.Name(), index);
    return kNoResource;
  }

  static int SessionStart(Controller& c, CmdContext& command) {
    auto [type, session] = command.Value<std::array<std::uint16_t, 2>>();
    if (type > GENERAL_PROCESSING_STRIP_DUAL) return kFailed;
    const int result = c.frameHistory_->GeneralProcessSessionStart(eGeneralProcessingType{type}, &session);
    command.SetValue<std::array<std::uint16_t, 2>>({type, session});
    if (result != 0) return result;
    c.processingSession_[session] = {true, type};
    return c.flow_->GeneralProcessStart(command.info.channel);
  }

  static int SessionStop(Controller& c, CmdContext& command) {
    const auto session = command.Value<std::uint16_t>();
    std::uint16_t remaining = 0;
    if (const int result = c.frameHistory_->GeneralProcessSessionStop(session, &remaining)) return result;
    c.processingSession_[session].active = false;
    if (remaining != 0) return 0;
    // Any camera may have had pictures, whichever the session was opened for.
    for (std::uint64_t channel = 0; channel < c.channels_; ++channel) {
      c.flow_->GeneralProcessStop(channel);
      c.ReleaseGeneralProcessBuffers(c.Channel(channel));
    }
    return 0;
  }

  static int CompressConfigSet(Controller& c, CmdContext& command) {
    const void* record = command.At(0, sizeof(sCIspCmdChGeneralProcessCompressConfig));
    c.tilesCompressed_ =
        IsCompressed(command.Get<sCompressionFlags>(offsetof(sCIspCmdChGeneralProcessCompressConfig, flags)));
    return c.userAgent_->StripProcessingCompressConfigSet(
        static_cast<const sCIspCmdChGeneralProcessCompressConfig*>(record));
  }

  static bool IsCompressed(const sCompressionFlags& flags) {
    return flags.inputIsCompressed || flags.outputIsCompressed;
  }

  // How compressed pictures lie in their buffers is known when their tiles are processed.
  static bool TilesFit(Controller& c, const sDSCGeneralProcess& held) {
    const HostBytes parameters(held.parameters);
    const sStripParameters head = parameters.Read<sStripParameters>(0).value_or(sStripParameters{});
    if (head.version >= head.kFirstVersionWithCompression && head.compressionOffset)
      c.tilesCompressed_ =
          IsCompressed(parameters.Read<sCompressionFlags>(head.compressionOffset).value_or(sCompressionFlags{}));
    return c.tilesCompressed_ || !head.tilesOffset || !held.output[0] ||
           CIspEngineAgentBesTq11::TilesFit(*held.input, *held.output[0], parameters.From(head.tilesOffset));
  }

  // The buffers stay in the channel's record. Returns the request's status.
  static std::uint16_t BuffersLink(Controller& c, const Request& request, sDSCGeneralProcess& held) {
    held.parameters = Held(HostBufferLink(c.dummyPool_, request.parameters));
    if (!held.parameters) return Lacks(c, "%s: pGenProcessInputParamBuffer == 0\n");
    if (!ParameterListComplete(*held.parameters, request)) return kInvalid;

    if (request.outputMetaData.address) {
      held.outputMeta = Held(HostBufferLink(c.dummyPool_, request.outputMetaData));
      if (!held.outputMeta) return Lacks(c, "%s: pGenProcessOutputMetaDataBuffer == 0\n");
    }
    const std::size_t inputPlanes = InputPlanes(request.inputFormat);
    held.input = Held(HostBufferLink(c.videoDummyPool_, request.input, inputPlanes));
    if (!held.input) return Lacks(c, "%s: pGenProcessInputBuffer == 0\n") | (inputPlanes ? 0 : kInvalid);
    for (int i = 0; i < request.outputCount; ++i) {
      const std::size_t planes = OutputPlanes(request.outputs[i].format);
      held.output[i] = Held(HostBufferLink(c.videoDummyPool_, request.outputs[i].image, planes));
      if (!held.output[i]) return Lacks(c, "%s: pGenProcessOutputBuffer[%d] == 0\n", i) | (planes ? 0 : kInvalid);
    }
    return 0;
  }

  static std::uint16_t RequestPost(Controller& c, CmdContext& command) {
    sDSCChannelInfo& info = command.info;
    const auto request = command.Read<Request>();
    if (request.outputCount > std::size(request.outputs) || request.session >= kProcessingSessions ||
        !command.Holds(offsetof(Request, outputs) + request.outputCount * sizeof(Request::Output)))
      return kInvalid;
    if (!FitsItsBuffers(request, c.processingSession_[request.session].type, info)) return kInvalid;
    const bool counted =
        !info.multiCam.member && c.processingSession_[request.session].type == GENERAL_PROCESSING_STRIP;
    if (std::uint32_t finished = 0; counted) {
      c.userAgent_->StripProcessingFrameCntGet(&finished);
      if (c.processingRequests_ - finished >= kStripRequestsMax) return kNoResource;
    }

    sDSCGeneralProcess& held = info.generalProcess;
    if (const std::uint16_t status = BuffersLink(c, request, held)) return status;
    if (c.processingSession_[request.session].type != GENERAL_PROCESSING_FULL && !TilesFit(c, held)) return kInvalid;
    const CBufferRef buffer = CBufferRef::Adopt(c.processDescriptors_->Get(0));
    auto* descriptor = BufferRecord<sGeneralProcessDescr>(buffer);
    if (!descriptor) return Lacks(c, "%s: pIODescrBuffer == 0\n");
    DescriptorFill(request, held, c.processingRequests_, *descriptor);
    std::ranges::fill(held.output, nullptr);  // The descriptor carries their references now.
    buffer->releaseCallback = CarriedBuffersRelease<sGeneralProcessDescr>;
    // The session may have been opened for another camera, or before this one's stop.
    if (c.processingSession_[request.session].active && !c.flow_->ChannelStreams(info.channel))
      c.flow_->GeneralProcessStart(info.channel);
    if (HostBuffersPost(info.pipes.generalProcess, {held.input, held.parameters, held.outputMeta, buffer}) != 0)
      return Lacks(c, "%s: hGeneralProcessPipe full\n");

    c.processingRequests_ += counted;
    c.ReleaseGeneralProcessBuffers(info);
    return 0;
  }

  static int Process(Controller& c, CmdContext& command) {
    c.ReleaseGeneralProcessBuffers(command.info);
    ProfileBegin();
    const std::uint16_t status = RequestPost(c, command);
    command.Set<std::uint16_t>(offsetof(Request, status), status);
    return status ? kFailed : 0;
  }

  // Returns the request's status. After a failure the caller releases what has been linked.
  static std::uint16_t GenericBuffersLink(Controller& c, const CmdContext& command, const GenericRequest& request,
                                          sGeneralProcessInfo& out) {
    out.operations = Held(HostBufferLink(c.dummyPool_, request.operations));
    if (!out.operations) return Lacks(c, "%s: operationList == 0\n");
    out.actions = Held(HostBufferLink(c.dummyPool_, request.actions));
    if (!out.actions) return Lacks(c, "%s: actionList == 0\n");
    if (request.outputMetaData.address) {
      out.outputMetaData = Held(HostBufferLink(c.dummyPool_, request.outputMetaData));
      if (!out.outputMetaData) return Lacks(c, "%s: outputMetaData == 0\n");
    }
    for (int i = 0; i < request.outputCount; ++i) {
      const auto output = command.Get<GenericRequest::Output>(sizeof request + i * sizeof(GenericRequest::Output));
      const std::size_t planes = OutputPlanes(output.format);
      out.outputs[i] = Held(HostBufferLink(c.videoDummyPool_, output.image, planes));
      if (!out.outputs[i]) return Lacks(c, "%s: pOutputBuffer[%d] == 0\n", i) | (planes ? 0 : kInvalid);
    }
    return 0;
  }

  // The host reads the outcome from the status; only a failed post fails the command.
  static int Generic(Controller& c, CmdContext& command) {
    const auto request = command.Read<GenericRequest>();
    ProfileBegin();
    sGeneralProcessInfo linked = {};
    const bool fits = request.outputCount <= std::size(linked.outputs) &&
                      command.Holds(sizeof request + request.outputCount * sizeof(GenericRequest::Output));
    std::uint16_t status = fits ? GenericBuffersLink(c, command, request, linked) : kInvalid;
    int result = 0;
    if (status == 0) {
      const CBufferRef buffer = CBufferRef::Adopt(c.processInfo_->Get(0));
      linked.outputCount = request.outputCount;
      linked.postedAt = IspTimeCodeGet();
      if (auto* descriptor = BufferRecord<sGeneralProcessInfo>(buffer)) {
        *descriptor = std::exchange(linked, {});
        buffer->releaseCallback = CarriedBuffersRelease<sGeneralProcessInfo>;
        // A session takes lists for all cameras, whichever it was opened for.
        if (std::ranges::any_of(c.processingSession_, &sDSCProcessingSession::active) &&
            !c.userAgent_->IsChannelRunning(command.info.channel))
          c.flow_->GeneralProcessStart(command.info.channel);
        result = HostBuffersPost(command.info.pipes.userAgent, {buffer});
        if (result != 0) status = Lacks(c, "%s: hGeneralProcessPipe full\n");
      } else {
        status = Lacks(c, "%s: pIODescrBuffer == 0\n");
      }
    }
    if (status != 0) linked.Release();
    command.Set<std::uint16_t>(offsetof(GenericRequest, status), status);
    return result;
  }

  template <int (*handler)(Controller&, CmdContext&)>
  static int WithBackEnd(Controller& c, CmdContext& command) {
    return c.backEndExists_ && c.IsSetUp(command.info.channel) ? handler(c, command) : kFailed;
  }
};

CmdResult CDSControllerTq11::GeneralProcessCommands(CmdContext& command) {
  using H = GeneralProcessHandlers;
  static constexpr CmdRow<CDSControllerTq11> kCommands[] = {
      {CISP_CMD_CH_GENERAL_PROCESS, offsetof(Request, outputs), H::WithBackEnd<H::Process>},
      {CISP_CMD_CH_GENERAL_PROCESS_START, kPayloadOf<std::uint16_t[2]>, H::WithBackEnd<H::SessionStart>},
      {CISP_CMD_CH_GENERAL_PROCESS_STOP, kPayloadOf<std::uint16_t>, H::WithBackEnd<H::SessionStop>},
      {CISP_CMD_CH_GENERAL_PROCESS_COMPRESS_CONFIG, sizeof(sCIspCmdChGeneralProcessCompressConfig),
       H::WithBackEnd<H::CompressConfigSet>},
      {CISP_CMD_CH_GENERAL_PROCESS_GENERIC_REQUEST, sizeof(GenericRequest), H::WithBackEnd<H::Generic>},
  };
  return RunCommand(kCommands, *this, command);
}
