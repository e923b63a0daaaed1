// Prints the queues of each channel, where it is within a frame, and how its blocks are set.

#include "camfirm/filters/AlgoControl/AlgoControlChDescr.h"
#include "camfirm/filters/AlgoControl/CAlgoControl.h"

using namespace algoctl;

namespace {

constexpr Ticks kLogDrainTicks = 2;  // lets the log keep up with the dump
constexpr std::uint32_t kFlowModeNominal = 2;

int CountOf(const CFifo* queue) { return static_cast<int>(queue->Count()); }

void OutputsPrint(CObject::Outputter print, const sAlgoControlChDescr& ch) {
  const auto& out = ch.out;
  const auto& tileGdc = ch.gdc.tileGdc;
  print(" ClrProc: format=%d, bCmp=%d, bUseLtmRgbGTC=%d, YCCEn=%d\n", out.clrOutputFormat, out.clrOutputCompressed,
        ch.ltm.ltmRgbToneCurveEnable, out.yccEnable);
  print("  BES[0]:outW=%d,outH=%d,outFormat=%d,En=%d,visOn=%#x,visEff=%#x\n", out.besOutWidth[kOutVideo],
        out.besOutHeight[kOutVideo], out.besOutFormat[kOutVideo], out.besOutEnable[kOutVideo], out.besVisOn,
        out.besVisEffective);
  print("  BES[1]:outW=%d,outH=%d,outFormat=%d,En=%d,AuxPYR=%d,%d,tileGDC=%d,%d,%d,%d,bVIOReplay=%d\n",
        out.besOutWidth[kOutAux], out.besOutHeight[kOutAux], out.besOutFormat[kOutAux], out.besOutEnable[kOutAux],
        out.auxPyrEnable, out.auxPyrHalfStep, tileGdc[GdcFields::kStill], tileGdc[GdcFields::kVideo],
        tileGdc[GdcFields::kStillTwoPass], tileGdc[GdcFields::kVideoTwoPass], out.vioReplayEnable);
  print("  GDCStrength=%.2f, %.2f\n", ch.gdc.gdcStrength[kVideo], ch.gdc.gdcStrength[kStill]);
  print("  BES[2]:outW=%d,outH=%d,outFormat=%d,En=%d\n", out.besOutWidth[kOutStill], out.besOutHeight[kOutStill],
        out.besOutFormat[kOutStill], out.besOutEnable[kOutStill]);
}

void VisionPrint(CObject::Outputter print, const sAlgoControlChDescr& ch) {
  const auto& vision = ch.vision;
  print("  dpmEn=%d, pdeEnPreview=%d, pdeEnStill=%d,FD=%d, Key=%d,rawResize=%d\n", vision.dpmEnable,
        vision.pdeEnPreview, vision.pdeEnStill, ch.faces.fdEnable, vision.keyPointEnable, vision.rawResize);
  if (!vision.dpmEnable) return;
  print("  OutVisPipe0:w=%d,h=%d, OutVisSDet:w=%d,h=%d, DPM:w=%d,h=%d\n", vision.visOutWidth[0], vision.visOutHeight[0],
        vision.visOutWidth[1], vision.visOutHeight[1], vision.dpmSize.width, vision.dpmSize.height);
}

}  // namespace

int CAlgoControl::Info() const {
  CMultiFilter::Info();
  if (channelCount_ == 0) return 0;  // the constructor has not come that far
  KS_delay(0, kLogDrainTicks);
  outputter_("Vnom=%d, stillInQ=%d,outGoingQ=%d,%d\n", flowMode_ == kFlowModeNominal, stillFramesInFlight_,
             CountOf(orderFifo_[kVideo]), CountOf(orderFifo_[kStill]));
  for (const Channel& ch : Channels()) ChannelInfo(ch);
  return 0;
}

void CAlgoControl::ChannelInfo(const Channel& ch) const {
  const Outputter print = outputter_;
  print("\n");
  print("  CH %d\n", static_cast<int>(ch.channel));
  CFSM::instance->Log(ch.fsm, print);
  KS_delay(0, kLogDrainTicks);

  print("  bufRecvd=%ld, stillReq=%d, frameDropped=%d, orderSync=%d\n", ch.counters.bufRecvdCount,
        static_cast<int>(ch.counters.stillReqCount), static_cast<int>(ch.counters.frameDroppedCount), ch.orderSync);
  print("  QueueSize:IN=%d,STILL=%d,SENT=%d\n", CountOf(ch.inputQueue), CountOf(ch.stillQueue), CountOf(ch.sentQueue));
  print("  SBS=%d,fscl=%d,stats0En=%d,stats1En=%d,camProcMode=%d\n", ch.raw.sbsEnable, ch.sizes.fsclOutputSizeSet,
        ch.stat[0].statEnableActive, ch.stat[1].statEnableActive, ch.frame.camProcMode);
  print("  mpMode=%d,frame=%d,passId=%d,dataExp=%#x,dataAct=%#x,going=%d\n", ch.mpInfo.mode, ch.mpInfo.frame,
        ch.mpInfo.passId, ch.mpInfo.dataExp, ch.mpInfo.dataAct, ch.mpInfo.going);
  print("  msMode=%d,frame=%d,stepId=%d,going=%d\n", ch.msInfo.mode, ch.msInfo.frame, ch.msInfo.step, ch.msInfo.going);

  const auto& noise = ch.noise;
  print("  DPCEn=%d,MBNR HW En=%d,%d DualRscl=%d\n", ch.defects.dpcEnable, noise.mbnrHwEnable[kUsePreview],
        noise.mbnrHwEnable[kUseStill], ch.raw.dualRsclSecond);
  print("  Noi: TFEn=%d, config.bypassTF=%d, CNFEn=%d, CTFPixFmt=%d\n", !noise.tfDisabled, noise.tfFlags.bypass,
        noise.cnfEnable, noise.ctfPixFmt);
  OutputsPrint(print, ch);
  VisionPrint(print, ch);
  const auto mbnrPrint = [&](const char* format, UseCase use) {
    print(format, noise.mbnr[use].mbnrMode, noise.mbnr[use].chEn, noise.mbnr[use].strengths[0],
          ch.raw.rnfStrength[use]);
  };
  mbnrPrint("  MBNR(preview):mbnrMode=%d, chEn=%d, lumaStrength[0]=%d, rnfStrength=%d\n", kUsePreview);
  mbnrPrint("  MBNR(still):mbnrMode=%d, chEn=%d, lumaStrength[0]=%d, rnfStrength=%d\n", kUseStill);
  print("\n");
}
