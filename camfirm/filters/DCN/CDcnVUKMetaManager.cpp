#include "camfirm/filters/DCN/CDcnVUKMetaManager.h"
#include <algorithm>

#include <cstring>

#include "camfirm/bases/HostMetaCrc.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferRef.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"
#include "camfirm/filters/DCN/modules/fd/FwDetectorBuffer.h"
#include "camfirm/service/CProcWindowService.h"
#include "camfirm/service/CROIService.h"

namespace {

constexpr char kLogSource[] = "filters/DCN/CDcnVUKMetaManager";
constexpr std::uint16_t kAttentionDebugVersion = 10;
constexpr std::uint16_t kErrorsWithoutFeedback = 0xe0;  // Bits of `captureErrors`.
constexpr std::int32_t kOverlayColour = 4;

bool IsEnabled(const sCIspMetaDataSharedAttention* section) {
  if (!section) FFW_WARNING("AD: meta data not enabled");
  return section;
}

}  // namespace

sDcnMetaView::sDcnMetaView(const CBuffer* softwareMeta, const CBuffer* hostMeta)
    : meta(BufferRecord<sMetaData>(softwareMeta)),
      host(HostMetaDataOf(hostMeta)),
      input(host.Get<sCIspMetaDataSharedInput>()),
      faces(host.Get<sCIspMetaDataSharedFDDCN>()),
      faceDebug(host.Get<sCIspMetaDataSharedFDDebug>()),
      attention(host.Get<sCIspMetaDataSharedAttention>()),
      attentionDebugVersion(reinterpret_cast<std::uint16_t*>(host.Bytes(kHostMetaFaceIdData))),
      crc(host.Get<sCIspMetaDataSharedCRC>()) {}

std::uint32_t sDcnMetaView::FlowType() const { return meta ? meta->ae.irParameter : ~0u; }

bool sDcnMetaView::IsReplayed() const { return input && input->inputMode == input->kInputReplay; }

void sDcnMetaView::CrcUpdate(eCISPMetaDataField section) const {
  if (crc) UpdateCrcNode(host, crc, section, kHostMetaSectionSizes[section]);
}

CDcnVUKMetaManager::CDcnVUKMetaManager(CObject* parent) : CObject("VUKMetaManager", parent) { DbgLevelSet(kDbgErrors); }

void CDcnVUKMetaManager::initialize(const CBuffer* softwareMeta, const CBuffer* hostMeta) {
  view_ = {softwareMeta, hostMeta};
  if (!LogsErrors()) return;
  if (softwareMeta && !view_.meta) FFW_ERROR("FD null meta data");
  if (!softwareMeta || !hostMeta) {
    FFW_ERROR("ROI: meta data missing: sMeta %p hMeta %p", softwareMeta, hostMeta);
  } else if (!view_.faces || !view_.attention) {
    FFW_ERROR("ROI: meta data missing: pFd %p pAttn %p", view_.faces, view_.attention);
  }
}

std::uint32_t CDcnVUKMetaManager::bracketMode() const { return view_.meta ? view_.meta->ae.bktMode : ~0u; }

bool CDcnVUKMetaManager::getOneFace(sCIspFwDetectorFace& face, std::uint32_t& index) const {
  const sCIspMetaDataSharedFDDCN* section = view_.faces;
  if (!section || !(section->state & section->kHasResults)) return false;
  for (std::uint32_t i = 0; i < std::min(section->faceCount, kDetectorFacesMax); ++i) {
    const auto& entry = section->faces[i];
    if (!entry.selected) continue;
    face = {{1, entry.box, entry.score, eCIspFwDetectorFaceOrientation{entry.orientation}},
            {entry.pose[0], entry.pose[1]},
            entry.angle,
            entry.filteredOrientation,
            entry.distance,
            section->details[i].word,
            static_cast<std::uint8_t>(entry.newTrack),
            {}};
    index = i;
    return true;
  }
  return false;
}

int CDcnVUKMetaManager::roiAdd(std::uint32_t channel) {
  const sCIspMetaDataSharedFDDCN* section = view_.faces;
  if (!view_.meta || !section) {
    if (LogsErrors()) FFW_ERROR("Skip ROI pMetaData %p pFd %p", view_.meta, section);
    return kFailed;
  }
  if (section->state & section->kIsDepthFrame) return kFailed;
  if (!(section->frameFlags & section->kDetected)) {
    FFW_ERROR("ROI: unfinished FD frames");
    return kFailed;
  }

  node_.sourceChannel = node_.channel = channel;
  node_.timeCode = view_.meta->timestamp;
  node_.frameNumber = view_.meta->frameNumber;
  node_.count = 0;
  node_.primary = node_.kNoPrimary;
  node_.domain = PROC_DOMAIN_NONE;
  std::ranges::fill(node_.scale, 1.0f);
  sCIspFwDetectorFace face;
  if (std::uint32_t index; getOneFace(face, index)) {
    const sFloatRect rect{face.box.x / kIRImageWidth, face.box.y / kIRImageHeight, face.box.width / kIRImageWidth,
                          face.box.height / kIRImageHeight};
    const bool judged = view_.attention && view_.attention->written;
    node_.regions[node_.count++] = {
        .rect = rect,
        .rawRect = rect,
        .kind = sROIInfo::kFace,
        .flag = true,
        .score = face.score,
        .pose = {Saturate<std::int32_t>(face.pose[0]), Saturate<std::int32_t>(face.pose[1])},
        .angle = Saturate<std::int32_t>(face.angle),
        .distance = Saturate<std::int32_t>(face.distance),
        .attentionKnown = judged,
        .attentive = !judged || view_.attention->engaged,
        .colour = kOverlayColour,
        .secondColour = kOverlayColour};
  }
  if (CROIService::instance) CROIService::instance->AddROI(ROI_IR_FACES, &node_);
  return 0;
}

bool CDcnVUKMetaManager::updateFDWithLandmarkRegressor(const sCIspFwDetectorFace& face, std::uint32_t index) {
  sCIspMetaDataSharedFDDCN* section = view_.faces;
  if (!section || index >= kDetectorFacesMax) return false;
  section->frameFlags |= section->kBoxRegressed;
  section->faces[index].box = face.box;
  section->details[index].regressed = 1;
  view_.CrcUpdate(kHostMetaFaces);
  return true;
}

bool CDcnVUKMetaManager::odWriteResult(const sCIspFwDetectorOdResults* results) {
  sCIspMetaDataSharedAttention* section = view_.attention;
  if (!IsEnabled(section)) return false;
  section->objectFound = results->found != 0;
  section->objectScore = results->score;
  section->objectMetaData = results->metaData;
  std::ranges::copy(results->version, section->objectVersion);
  std::ranges::copy(results->secondVersion, section->objectSecondVersion);
  return true;
}

void CDcnVUKMetaManager::attnWriteFace(const sCIspFwDetectorADResults& results) {
  const std::uint32_t faces = view_.faces ? view_.faces->faceCount : 0;
  if (results.faceIndex >= faces) {
    FFW_ERROR("\033[31m\"faceId %d, numOfFace %d frNbr %d %d\"\033[39m", results.faceIndex, faces, frameId(),
              view_.meta ? view_.meta->projectorMode : 0);
    return;
  }
  sCIspMetaDataSharedAttention& section = *view_.attention;
  section.attended = results.attended != 0;
  section.occluded = results.occluded != 0;
  section.glasses = results.glasses != 0;
  section.eyesClosed = results.eyesClosed != 0;
  section.attentionScore = results.attentionScore;
  std::ranges::copy(results.occlusionMap, section.occlusionMap);
  section.faceIndex = results.faceIndex;
  section.glassesScore = results.glassesScore;
  section.crop = results.crop;
  std::ranges::copy(results.angles, section.angles);
  std::ranges::copy(results.landmarks, section.landmarks);
  section.occlusionBits = results.occlusionBits;
  section.eyes = results.eyes;
}

bool CDcnVUKMetaManager::attnWriteResult(const sCIspFwDetectorADResults& results, std::uint64_t frameFlags) {
  if (!IsEnabled(view_.attention)) return false;
  sCIspMetaDataSharedAttention& section = *view_.attention;
  section.version = section.kVersion;
  section.written = 1;
  section.engaged = results.engaged != 0;
  section.frameFlags = frameFlags;
  std::ranges::copy(results.version, section.resultVersion);
  std::strncpy(section.detectorVersion, fwDetectorVersion(), sizeof section.detectorVersion - 1);
  section.faceCount = results.faceCount;
  section.attentionStatus = results.attentionStatus;
  section.uxStatus = view_.input && view_.input->captureErrors & kErrorsWithoutFeedback ? 0 : results.uxStatus;
  section.uxMetaData = results.uxMetaData;
  if (results.faceCount != 0) attnWriteFace(results);
  section.metaData = results.metaData;
  if (view_.attentionDebugVersion) *view_.attentionDebugVersion = kAttentionDebugVersion;

  CLogger::Log("fr %d fd %d ad %d ux %d z %.3f od (%d %.3f)\n", frameId(), section.faceCount, section.attentionStatus,
               section.uxStatus, double{section.uxMetaData.distance}, section.objectMetaData.hasOutput,
               double{section.objectScore});
  view_.CrcUpdate(kHostMetaAttention);
  return true;
}
