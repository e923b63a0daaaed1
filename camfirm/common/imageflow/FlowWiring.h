/*
 * Lists a channel's pipes as constant tables and supplies the functions by which the binding
 * tables refer to them. Each pipe has a word and a slot; Pipe looks the word up at compile time,
 * so In, AlgoFrameIn and Out can name a pipe instead of its writer and pin. The other functions
 * take a filter and numbers directly. All of them end in Link, which yields the record that ties a
 * run of a filter's pins to a run of slots.
 */
#pragma once

#include <cstdint>
#include <string_view>

#include "camfirm/common/imageflow/FlowGraph.h"
#include "camfirm/common/imageflow/FlowPins.h"

// The pipes of a channel, and the words in which the binding tables are written.

// A pipe without which the firmware stops.
#define FLOW_PIPE(word, kind, pin, depth, ...) \
  sPipeSpec { word, {kind, pin}, depth, "chEntry->pipe[" #kind "][" #pin "] != 0" __VA_OPT__(, ) __VA_ARGS__ }

// The control loops, which every generation has.
inline constexpr sPipeSpec kCommonPipes[] = {
    {"QuorlithSink", {FILTER_QUORLITH, CQUORLITH_OUTPUT_SINK}, 2},
    {"QuorlithPDE", {FILTER_QUORLITH, CQUORLITH_OUTPUT_PDE}, 2},
    {"QuorlithOut", {FILTER_QUORLITH, CQUORLITH_OUTPUT_FRAME}, 16},
    {"ICOut", {FILTER_IC, CIC_OUTPUT_FRAME}, kChannelDepth},
    {"ICLSCOut", {FILTER_IC, CIC_OUTPUT_LSC}, 1},
    {"ICDHPOut", {FILTER_IC, CIC_OUTPUT_DEPTH_HIST}, 1},
    {"ICFESOut", {FILTER_IC, CIC_OUTPUT_FES}, 1},
    {"ICPDAFFPCAFE", {FILTER_IC, CIC_OUTPUT_FPCAFE}, 2},
    {"AE2IC", {FILTER_AE, CAEBase::OUTPUT_CAPTURE}, kChannelDepth},
    {"AF2IC", {FILTER_AF, CAFBase::OUTPUT_CAPTURE}, kChannelDepth},
    {"AF2LC", {FILTER_AF, CAFBase::OUTPUT_LENS_CONTROLLER}, kChannelDepth},
    {"AWB2IC", {FILTER_AWB, CAWB_OUTPUT_CAPTURE}, kChannelDepth},
    {"AWB2Algo", {FILTER_AWB, CAWB_OUTPUT_ALGOCONTROL}, kChannelDepth},
    {"ltmOut", {FILTER_LTM, CLTMTq11::OUTPUT_RESULT}, kChannelDepth},
    {"dpcSettingsOut", {FILTER_DPC, 0}, kChannelDepth},
    {"gammaOut", {FILTER_TONECURVE, CToneCurve::OUTPUT_CURVE}, kChannelDepth},
    {"hdrOut", {FILTER_TONECURVE, CToneCurve::OUTPUT_HDR}, kChannelDepth},
    {"LSCOut", {FILTER_LSC, CLSC2::OUTPUT_RESULT}, 1},
    {"DHPOut", {FILTER_DEPTHHIST, 0}, 1},
    {"ICPDAFToCAF", {FILTER_PDAF, CPDAF::OUTPUT_FOCUS}, kChannelDepth},
};

// FLOW_PIPE builds the assertion text from the spelling of its arguments, so renaming a pin
// changes what a failure prints. ICSink has no assertion, so the set-up goes on if it can't be
// made. SFlowSyncBufOut is written out because its text lacks the "!= 0" that the macro adds. A
// filter kind at the end of an entry fills onlyWith, as FILTER_BLURM does for BlurM2CAF.
inline constexpr sPipeSpec kTq11Pipes[] = {
    FLOW_PIPE("QuorlithLTM", FILTER_QUORLITH, CQUORLITH_OUTPUT_LTM, kChannelDepth),
    FLOW_PIPE("QuorlithToneCurve", FILTER_QUORLITH, CQUORLITH_OUTPUT_TONECURVE, kChannelDepth),
    FLOW_PIPE("QuorlithStripProcess", FILTER_QUORLITH, CQUORLITH_OUTPUT_BES_STRIP_PROCESS, 8),
    FLOW_PIPE("Quorlith2FDDcn", FILTER_QUORLITH, CQUORLITH_OUTPUT_VISION_RESIZE, 3),

    FLOW_PIPE("PDE2Sink", FILTER_PDEPROC, CPDEPROC_OUTPUT_FRAME, kChannelDepth),
    FLOW_PIPE("PDE2IC", FILTER_PDEPROC, CPDEPROC_OUTPUT_IC, kChannelDepth),
    FLOW_PIPE("PDEDepth", FILTER_PDEPROC, CPDEPROC_OUTPUT_DEPTH, 5),
    FLOW_PIPE("PDENormalizedDepth", FILTER_PDEPROC, CPDEPROC_OUTPUT_DEPTH_NORMALIZED, 5),
    FLOW_PIPE("PDE2AEIR", FILTER_PDEPROC, CPDEPROC_OUTPUT_AEIR, 1),

    FLOW_PIPE("ICStatOut0", FILTER_IC, CIC_OUTPUT_STAT0, kChannelDepth),
    FLOW_PIPE("ICStatOut1", FILTER_IC, CIC_OUTPUT_STAT1, kChannelDepth),
    FLOW_PIPE("ICVisionRes", FILTER_IC, CIC_OUTPUT_VISIONRES, kChannelDepth),
    FLOW_PIPE("ICLTMOut", FILTER_IC, CIC_OUTPUT_LTM, kChannelDepth),
    FLOW_PIPE("IC2LC", FILTER_IC, CIC_OUTPUT_LC, 3),
    {"ICSink", {FILTER_IC, CIC_OUTPUT_SINK}, kChannelDepth},

    FLOW_PIPE("AlgoOutLTM", FILTER_ALGOCONTROL, CALGOCONTROL_OUTPUT_LTM, 2),
    FLOW_PIPE("AlgoOutVFlow", FILTER_ALGOCONTROL, CALGOCONTROL_OUTPUT_FLOW, kChannelDepth),
    FLOW_PIPE("AlgoOutDPCStat", FILTER_ALGOCONTROL, CALGOCONTROL_OUTPUT_DPC_STAT, 1),
    FLOW_PIPE("AlgoOutFPCAFE", FILTER_ALGOCONTROL, CALGOCONTROL_OUTPUT_FPCAFE, 1),
    FLOW_PIPE("AlgoOutRGBHist", FILTER_ALGOCONTROL, CALGOCONTROL_OUTPUT_RGBHIST, 1),
    FLOW_PIPE("AlgoOutSFlow", FILTER_ALGOCONTROL, CALGOCONTROL_OUTPUT_FLOW_STILL, kChannelDepth),
    FLOW_PIPE("Algo2AE", FILTER_ALGOCONTROL, CALGOCONTROL_OUTPUT_AE, 1),
    FLOW_PIPE("Algo2AF", FILTER_ALGOCONTROL, CALGOCONTROL_OUTPUT_AF_STAT0, 1),
    FLOW_PIPE("Algo2AWB", FILTER_ALGOCONTROL, CALGOCONTROL_OUTPUT_AWB, 1),
    FLOW_PIPE("Algo2LSC", FILTER_ALGOCONTROL, CALGOCONTROL_OUTPUT_LSC, 1),
    FLOW_PIPE("Algo2TME", FILTER_ALGOCONTROL, CALGOCONTROL_OUTPUT_TME, 1),
    FLOW_PIPE("Algo2PDE", FILTER_ALGOCONTROL, CALGOCONTROL_OUTPUT_PDE, kChannelDepth),
    FLOW_PIPE("Algo2DPM", FILTER_ALGOCONTROL, CALGOCONTROL_OUTPUT_DPM, 1),
    FLOW_PIPE("Algo2KEY", FILTER_ALGOCONTROL, CALGOCONTROL_OUTPUT_KEY, 1),
    FLOW_PIPE("Algo2FDSink", FILTER_ALGOCONTROL, CALGOCONTROL_OUTPUT_FD_SINK, kChannelDepth),
    FLOW_PIPE("Algo2FOD", FILTER_ALGOCONTROL, CALGOCONTROL_OUTPUT_FOD, 1),
    FLOW_PIPE("Algo2FDDCN", FILTER_ALGOCONTROL, CALGOCONTROL_OUTPUT_VISION_RESIZE, 1),

    FLOW_PIPE("ISPEngeVFlowACK", FILTER_ISPENGINE, 0, 4),
    FLOW_PIPE("ISPEngeSFlowACK", FILTER_ISPENGINE, 1, 4),
    FLOW_PIPE("BlurM2CAF", FILTER_BLURM, BLURM_OUTPUT_PIN_CAF, 3, FILTER_BLURM),

    FLOW_PIPE("VFlowFrameOut", FILTER_VIDEOFLOW, FLOWBASE_OUTPUT_FRAME, kChannelDepth),
    FLOW_PIPE("VFlowPYROut", FILTER_VIDEOFLOW, VFLOWTq11_OUTPUT_PYR, 1),
    FLOW_PIPE("VFlowVIOOut", FILTER_VIDEOFLOW, VFLOWTq11_OUTPUT_VIO, 1),
    FLOW_PIPE("VFlowBlurMOut", FILTER_VIDEOFLOW, VFLOWTq11_OUTPUT_BLURM, 1, FILTER_BLURM),
    FLOW_PIPE("VFlowAlgDataOut", FILTER_VIDEOFLOW, FLOWBASE_OUTPUT_ALG_DATA, 8),
    FLOW_PIPE("VFlowSyncBufOut", FILTER_VIDEOFLOW, FLOWBASE_OUTPUT_SYNC_BUF, 3),
    FLOW_PIPE("VFlowQLRscl", FILTER_VIDEOFLOW, FLOWBASE_OUTPUT_RSCL_PRESCALE, 8),

    FLOW_PIPE("SFlowFrameOut", FILTER_STILLFLOW, FLOWBASE_OUTPUT_FRAME, kChannelDepth, FILTER_STILLFLOW),
    FLOW_PIPE("SFlowAlgDataOut", FILTER_STILLFLOW, FLOWBASE_OUTPUT_ALG_DATA, 8, FILTER_STILLFLOW),
    {"SFlowSyncBufOut",
     {FILTER_STILLFLOW, FLOWBASE_OUTPUT_SYNC_BUF},
     3,
     "chEntry->pipe[FILTER_STILLFLOW][FLOWBASE_OUTPUT_SYNC_BUF]",
     FILTER_STILLFLOW},
    FLOW_PIPE("SFlowQLRscl", FILTER_STILLFLOW, FLOWBASE_OUTPUT_RSCL_PRESCALE, kChannelDepth, FILTER_STILLFLOW),

    FLOW_PIPE("UserAgent2Sink", FILTER_USERAGENT, CISPENGINEAGENT_OUTPUT_FRAME, kChannelDepth),
    FLOW_PIPE("Vio2Sink", FILTER_VIO, VIO_OUTPUT_PIN_0, 3),
    FLOW_PIPE("FDProc2Algo", FILTER_BEFDPROC, CBEFDPROCESSORTq11_OUTPUT_0, kChannelDepth),

    FLOW_PIPE("Stat2AE", FILTER_FESTAT, CFESTAT_OUTPUT_AE, kChannelDepth),
    FLOW_PIPE("Stat2AF", FILTER_FESTAT, CFESTAT_OUTPUT_AF, kChannelDepth),
    FLOW_PIPE("Stat2AWB", FILTER_FESTAT, CFESTAT_OUTPUT_AWB, 1),
    FLOW_PIPE("Stat2LSC", FILTER_FESTAT, CFESTAT_OUTPUT_LSC, 1),
    FLOW_PIPE("Stat2HDR", FILTER_FESTAT, CFESTAT_OUTPUT_HDR, kChannelDepth),
    FLOW_PIPE("Stat2FOD", FILTER_FESTAT, CFESTAT_OUTPUT_FOD, 1),

    FLOW_PIPE("FOD2Algo", FILTER_FOD, FOD_OUTPUT_RESULT, 1),
    FLOW_PIPE("VISRES", FILTER_VISRESIZE, CVISIONRESIZE_OUTPUT_0, 3),
    FLOW_PIPE("VISRES1", FILTER_VISRESIZE, CVISIONRESIZE_OUTPUT_1, 1),
    FLOW_PIPE("FDDCN", FILTER_FDDCN, CFDDCNPROC_OUTPUT_FRAME, 3),
    FLOW_PIPE("FDDCN_D", FILTER_FDDCN, CFDDCNPROC_OUTPUT_FRAME_D, 3),
    FLOW_PIPE("ADDCN", FILTER_ADDCN, CDCNPROC_OUTPUT_0, 1),
    FLOW_PIPE("ADDCN-AE", FILTER_ADDCN, CDCNPROC_OUTPUT_1, 1),
    FLOW_PIPE("VUKDCN", FILTER_VUKDCN, CVUKDCNPROC_OUTPUT_FRAME, 1),
    FLOW_PIPE("Key2Algo", FILTER_KEY, CKEYPOINT_OUTPUT, kChannelDepth),
};

#undef FLOW_PIPE

namespace wiring {

void NoSuchPipe();  // has no definition: a misspelt name fails to compile

// The slot of the pipe with this word.
consteval sFlowSlot Pipe(std::string_view word) {
  // Compares characters, not addresses. The common table comes first, so a word in both would give
  // the common pipe's slot. "Stat2AE" isn't there and gives {FILTER_FESTAT, CFESTAT_OUTPUT_AE}
  // from the second table.
  for (const sPipeSpec& pipe : kCommonPipes)
    if (word == pipe.word) return pipe.slot;
  for (const sPipeSpec& pipe : kTq11Pipes)
    if (word == pipe.word) return pipe.slot;
  // A constant evaluation can't call a function that isn't constexpr, so reaching this line is a
  // compile error and the empty slot below is never handed out.
  NoSuchPipe();
  return {};
}

// Any run of pins; without a source they are cleared.
constexpr sFlowLink Link(eFilterKind filter, sFlowLink::eRole role, std::uint64_t pin, sFlowSlot source = {},
                         std::uint64_t count = 1, std::uint8_t group = 0) {
  // Pin and count are cut to eight bits, so both must stay below 256: a count of 256 would become
  // 0. The default source is the FILTER_NONE slot, which stays empty.
  return {filter, role, group, static_cast<std::uint8_t>(pin), static_cast<std::uint8_t>(count), source};
}

// An input reads the named pipe. Algorithm control has a second group of inputs for what comes with each frame.
consteval sFlowLink In(eFilterKind filter, std::uint64_t pin, std::string_view pipe) {
  // The source is the slot of the pipe's writer: In(FILTER_AE, pin, "Stat2AE") ties that input to
  // the output CFESTAT_OUTPUT_AE of FILTER_FESTAT.
  return Link(filter, sFlowLink::Input, pin, Pipe(pipe));
}
// In leaves the group at 0, so the same pin number means a different input there than here. The
// count of 1 is written out because the group comes after it.
consteval sFlowLink AlgoFrameIn(std::uint64_t pin, std::string_view pipe) {
  return Link(FILTER_ALGOCONTROL, sFlowLink::Input, pin, Pipe(pipe), 1, CALGOCONTROL_GROUP_FRAME);
}

// The named pipe's writer gets it, or a filter gets its first outputs or pools from its own slots.
consteval sFlowLink Out(std::string_view pipe) {
  // The slot serves as destination and source, because a pipe is kept under its writer's kind and
  // output pin. Out("AE2IC") gives pin CAEBase::OUTPUT_CAPTURE of FILTER_AE the pipe kept under
  // those same two values.
  const sFlowSlot slot = Pipe(pipe);
  return Link(slot.kind, sFlowLink::Output, slot.index, slot);
}
// Outputs(FILTER_PDEPROC, 3) ties output pins 0 to 2 to slots 0 to 2 of that filter; this link
// doesn't touch pins from 3 on.
constexpr sFlowLink Outputs(eFilterKind filter, std::uint64_t count) {
  return Link(filter, sFlowLink::Output, 0, {filter, 0}, count);
}
// Counts from pool 0 as Outputs does from pin 0. A pipe and a pool can have the same slot numbers,
// and the role tells which is meant.
constexpr sFlowLink Pools(eFilterKind filter, std::uint64_t count) {
  return Link(filter, sFlowLink::Pool, 0, {filter, 0}, count);
}
// Reaches one pool without the ones before it. The index is used on both sides, so the filter must
// number the pool as the table does.
constexpr sFlowLink Pool(eFilterKind filter, std::uint64_t index) {
  return Link(filter, sFlowLink::Pool, index, {filter, index});
}

// One pin, or a filter's first pins, are cleared.
constexpr sFlowLink NoIn(eFilterKind filter, std::uint64_t pin) { return Link(filter, sFlowLink::Input, pin); }
constexpr sFlowLink NoOut(eFilterKind filter, std::uint64_t pin) { return Link(filter, sFlowLink::Output, pin); }
constexpr sFlowLink NoPool(eFilterKind filter, std::uint64_t index) { return Link(filter, sFlowLink::Pool, index); }
// Clears inputs 0 to count - 1 of one group. Without a group argument that is group 0, so
// algorithm control's frame inputs need their own call with CALGOCONTROL_GROUP_FRAME.
constexpr sFlowLink NoInputs(eFilterKind filter, std::uint64_t count, std::uint8_t group = 0) {
  return Link(filter, sFlowLink::Input, 0, {}, count, group);
}

}  // namespace wiring
