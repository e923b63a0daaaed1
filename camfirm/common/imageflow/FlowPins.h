/*
 * Brings together the headers that number the filters' pins and pools, so the flow's tables need a
 * single include, and gives some of those numbers a second name. The second names take their
 * values from the filters' own constants, so a renumbering there carries over.
 */
#pragma once

#include <cstdint>

// The filters whose pins and pools the image flow names.
#include "camfirm/IspEngine/agent/CIspEngineAgentTq11.h"
#include "camfirm/bases/CAEBase.h"
#include "camfirm/bases/CAFBase.h"
#include "camfirm/bases/CAWBBase.h"
#include "camfirm/bases/CICBase.h"
#include "camfirm/filters/AlgoControl/CAlgoControl.h"
#include "camfirm/filters/Algorithm/3A/CLSC2.h"
#include "camfirm/filters/Algorithm/3A/CLTMTq11.h"
#include "camfirm/filters/Algorithm/3A/CToneCurve.h"
#include "camfirm/filters/Algorithm/BlurM/CBlurM.h"
#include "camfirm/filters/Algorithm/FingerOcclusionDetection/FOD.h"
#include "camfirm/filters/DCN/CDcnAttnTq11.h"
#include "camfirm/filters/DCN/CFDDcnProcTq11.h"
#include "camfirm/filters/DIDuv/kelbo1/CAICamProcKelbo1.h"
#include "camfirm/filters/FESTAT/CFEStat.h"
#include "camfirm/filters/Flow/CVideoFlowTq11.h"
#include "camfirm/filters/Keypoint/CKeypointTq11.h"
#include "camfirm/filters/LensController/CLensController.h"
#include "camfirm/filters/PDAF/CPDAF.h"
#include "camfirm/filters/PDE/CPDEProc.h"
#include "camfirm/filters/Quorlith/CQuorlith.h"
#include "camfirm/filters/Sink/CSyncSink.h"
#include "camfirm/filters/VIO/Tq11/CVioProcTq11.h"
#include "camfirm/filters/VisionProc/CVisionResize.h"

// The names that the flow's assertions use for some of them.
inline constexpr std::uint64_t CFESTAT_POOL_STATS = CFESTAT_POOL_STATISTICS;
inline constexpr std::uint64_t CKEYPOINT_POOL_0 = CKEYPOINT_POOL;
// FLOW_PIPE copies the pin's name into the assertion text as it is spelt, so the pipe VISRES
// reports [FILTER_VISRESIZE][CVISIONRESIZE_OUTPUT_0]. Writing kOutputImage in the table would
// leave the pin the same but change that text.
inline constexpr std::uint64_t CVISIONRESIZE_OUTPUT_0 = CVisionResize::kOutputImage;
inline constexpr std::uint64_t CVISIONRESIZE_OUTPUT_1 = CVisionResize::kOutputIR;

// Nothing writes it in this generation.
inline constexpr std::uint64_t CVUKDCNPROC_OUTPUT_FRAME = 0;
