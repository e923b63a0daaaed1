// Dumps the ISP's registers into the log, and prints the state of each channel.

#include <algorithm>

#include "camfirm/IspEngine/Tq11/CIspEngineClientTq11.h"
#include "camfirm/IspEngine/Tq11/CIspHWRegConfigTq11.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/filters/Flow/CVideoFlowTq11.h"
#include "camfirm/filters/Flow/VideoFlowRecords.h"
#include "hardware/Hw.h"

namespace {

constexpr std::uint32_t kRegisterWords = 127'780;
constexpr std::uint32_t kTopLevelWords = 256;

// The host needs time to take the lines.
constexpr std::uint32_t kLinesBetweenPauses = 8;
constexpr int kPauseMs = 2;

// Reads the hardware when there is no image.
void RegistersPrint(const CIspHWRegConfigTq11* image, std::uint32_t first, std::uint32_t count) {
  const std::uint32_t end = count ? std::min(first + count, kRegisterWords) : kRegisterWords;
  for (std::uint32_t word = first; word < end; ++word) {
    const std::uint32_t offset = word * sizeof(std::uint32_t);
    CLogger::Print(":: %#x, %#x\n", offset, image ? image->Register(offset) : HwRead32(kIspRegisterBase + offset));
    if ((word - first + 1) % kLinesBetweenPauses == 0) KS_delay(0, kPauseMs);
  }
}

const char* ClockName() {
  const CSystemConfigurator* system = CSystemConfigurator::instance;
  const eISPClock clock = system ? system->DefaultISPClkControlGet() : ISP_CLOCK_HIGH;
  return clock == ISP_CLOCK_LOW ? "Vmin" : clock == ISP_CLOCK_MEDIUM ? "Vmid" : "Vnom";
}

void RoutingPrint(CObject::Outputter print, const sChannelInfoTq11& channel) {
  const auto on = [&](eFlowBaseDst block) { return (channel.dstEn & block) != 0; };
  print("pplMode=%d,stats0=%d,stats1=%d,BEIF=%d,outSel=(%#x,%#x),dstEn=%#x,mpMode=%d,maxP=%d,dataSrc=%d\n",
        channel.pplMode, on(FLOWBASE_DST_STATS0), on(FLOWBASE_DST_STATS1), on(FLOWBASE_DST_BEIF), channel.outSel[0],
        channel.outSel[1], channel.dstEn, channel.mpMode, channel.maxP[channel.mpMode], channel.dataSrc);
  print("dst:rscl0=%d,bayer=%d,noi=%d,clr=%d,bes=%d,aux=%d, VISPIPE0=%d,VISSDET=%d\n", on(FLOWBASE_DST_RSCL0),
        on(FLOWBASE_DST_BAYER), on(FLOWBASE_DST_NOI), on(FLOWBASE_DST_CLR), on(FLOWBASE_DST_BES), on(FLOWBASE_DST_AUX),
        on(FLOWBASE_DST_VISPIPE0), on(FLOWBASE_DST_VISSDET));
}

void StreamsPrint(CObject::Outputter print, const sChannelInfoTq11& channel) {
  if (const sFlowBaseInputConfig& in = channel.inputConfig; channel.seqNum)
    print("inStrm:width=%d, height=%d, inX=%d, inY=%d, dmaFmt=%d, packType=%d\n", in.width, in.height, in.inX, in.inY,
          in.dmaFmt, in.packType);
  for (int i = 0; i < channel.numBesStrm; ++i) {
    const sFlowBaseOutStrmConfig& out = channel.outStrm[FLOWBASE_OUT_STRM_BES][i];
    print("BesProc outStrm[%d]:strmId=%d, scl=%d, width=%d,height=%d,x=%d,y=%d,dmaFmt=%d,pType=%d,2Sink=%d,cmp=%d\n", i,
          out.strmId, out.scaler, out.width, out.height, out.x, out.y, out.dmaFmt, out.pType, out.toSink,
          out.compressed);
  }
  const sFlowBaseOutStrmConfig& clr = channel.outStrm[FLOWBASE_OUT_STRM_CLRPROC][0];
  print("ClrProc outStrm[0]:interleaved=%d, width=%d,height=%d,x=%d,y=%d,dmaFmt=%d,pType=%d,2Sink=%d,cmp=%d\n",
        !flow::HasTwoPlanes(clr.dmaFmt), clr.width, clr.height, clr.x, clr.y, clr.dmaFmt, clr.pType, clr.toSink,
        clr.compressed);
  const sFlowBasePyramidConfig& pyramid = channel.pyramidConfig;
  const sFlowSize first = flow::Halved(pyramid, 1);
  print("Pyramid:En=%d,bChromaEn=%d,Levels=%d,inWidth=%d,inHeight=%d,PyrA:W=%d,H=%d\n", pyramid.pyrEnable,
        pyramid.pyrChroma, pyramid.pyrLevels, pyramid.pyrWidth, pyramid.pyrHeight, first.width, first.height);
}

}  // namespace

// The offset and the count are in words; a count of 0 goes to the last register.
void CVideoFlowTq11::DumpHWRegisters(std::uint64_t index, std::uint32_t offset, std::uint32_t count,
                                     std::uint16_t context, bool direct) {
  const sChannelInfoTq11& channel = Channel(index);
  KS_delay(0, 1);
  if (const auto* head = static_cast<const sIspPipelineInfoTq11*>(channel.pplInfoQ.Peek());
      head && context == kFlowNoContext)
    context = head->engineCtx;
  if (context == kFlowNoContext && std::ranges::count(channel.engineContext, kFlowNoContext) != kFlowPassesMax)
    context = channel.lastContext;
  const bool fromImage = !direct && context < CIspEngineClientTq11::nbrOfReq;

  CLogger::Print("RegDump: START\n");
  if (!fromImage) {
    CLogger::Print("Dump direct from HW\n");
    RegistersPrint(nullptr, 0, kTopLevelWords);
  }
  RegistersPrint(fromImage ? CIspEngineClientTq11::ppReqList[context] : nullptr, offset, count);
  CLogger::Print("RegDump: END\n");
}

int CVideoFlowTq11::Info() const {
  CMultiFilter::Info();
  outputter_("%s,SyncOutEnabled=%d,SyncQSize=%d, InSyncQSize=%d\n", ClockName(), syncOutEnabled_,
             static_cast<int>(syncRecQ_.Count()), static_cast<int>(stillSyncQ_.Count()));
  for (std::uint64_t index = 0; index < Channels().size() && Channels()[index]; ++index) {
    const sChannelInfoTq11& channel = Channel(index);
    outputter_("flow=%d,ch=%ld,inFrameQSize=%ld,ispJobQSize=%ld,pplInfoQSize=%ld(2nd:%ld), dmaMgrQSize=%ld\n",
               flowIndex_, index, channel.inFrameQ.Count(), channel.ispJobQ.Count(), channel.pplInfoQ.Count(),
               channel.pplInfoQ2.Count(), channel.dmaMgrQ.Count());
    outputter_("seqNum=%d, jobDoneCnt=%d, jobPendingCnt=%d, frameDropped=%d, oppMissed=%d\n", channel.seqNum,
               channel.jobDoneCnt, channel.jobPendingCnt, channel.frameDropped, channel.oppMissed);
    RoutingPrint(outputter_, channel);
    StreamsPrint(outputter_, channel);
    const auto& masks = channel.dmaEn;
    outputter_("dmaEnInfo:RSCL=%#x,STAT=%#x,BAYER=%#x,NOI=%#x,CLR=%#x,RSM=%#x,bes=%#x,VIS=%#x\n",
               masks[FLOWBASE_DMA_RSCL], masks[FLOWBASE_DMA_STAT], masks[FLOWBASE_DMA_BAYER], masks[FLOWBASE_DMA_NOI],
               masks[FLOWBASE_DMA_CLR], masks[FLOWBASE_DMA_RSM], masks[FLOWBASE_DMA_BES], masks[FLOWBASE_DMA_VIS]);
    CFSM::instance->Log(channel.fsm, outputter_);
    KS_delay(0, kPauseMs);
  }
  return 0;
}
