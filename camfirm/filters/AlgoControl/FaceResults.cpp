// The results of face detection. Only the master of a camera group searches its picture, and its faces are translated
// into the view of each slave.

#include "camfirm/bases/FaceResult.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPool.h"
#include "camfirm/filters/AlgoControl/AlgoControlFrame.h"
#include "camfirm/filters/AlgoControl/CAlgoControl.h"
#include "camfirm/service/CProcWindowService.h"
#include "camfirm/service/CROIService.h"

using namespace algoctl;

namespace {

using Face = sCIspFDProcFaceDescr;
// Raw rectangles are in thousandths of the picture: x = 250 is a quarter of its width.
constexpr std::uint32_t kThousandths = 1000;
// Also the size of the local array in GenerateSlaveFDResult, so FaceCapacity keeps the loop there
// within bounds.
constexpr std::uint32_t kFacesMax = 10;

// The faces follow the header directly in the same buffer.
Face* FacesOf(sCIspFDProcDescr& header) { return reinterpret_cast<Face*>(&header + 1); }
bool IsPrimaryCandidate(const Face& face) { return face.kind != 0; }

// Returns how many faces a buffer has room for. It must hold the header.
std::uint32_t FaceCapacity(const CBuffer& buffer) {
  // The division drops an incomplete last entry. Room for three and a half faces gives 3, and room
  // for twenty gives 10.
  return std::min<std::uint64_t>((buffer.size[0] - sizeof(sCIspFDProcDescr)) / sizeof(Face), kFacesMax);
}

// Returns false if the slave does not see the face.
bool FaceTranslate(Face& face, float zoom, std::uint8_t slave, std::uint32_t frame) {
  // Works in place: the raw rectangle is moved into the slave's view, then scaled to its sensor
  // and mapped from there to the main domain. The master's coordinates are lost afterwards.
  const CProcWindowService& windows = *CProcWindowService::instance;
  const sRectSize sensor = *windows.ProcWindowOutputSizeGet(slave, PROC_SIZE_SENSOR, frame);
  const auto translate = [&](sCIspRectNormalized& raw, sBTRect& rect) {
    // The mapping reads one rectangle while it writes the other, so it gets a copy as its input.
    const sCIspRectNormalized seen = raw;
    CProcWindowService::MapRawNormalizedRect(zoom, &seen, &raw);
    // Multiplied before it is divided, to keep the precision: on a sensor 4000 wide, x = 255
    // becomes 1020, whereas 255 / 1000 would already be 0.
    const sBTRect pixels = {sensor.width * raw.x / kThousandths, sensor.height * raw.y / kThousandths,
                            sensor.width * raw.width / kThousandths, sensor.height * raw.height / kThousandths};
    windows.MapAbsoluteRect(slave, PROC_DOMAIN_SENSOR, PROC_DOMAIN_MAIN, &pixels, &rect, frame, false);
  };
  translate(face.rawRect, face.rect);
  // The test needs the mapped rectangle, so it comes after the first translation. The eyes are
  // left alone if the face is dropped.
  if (!face.rawRect.width || !face.rawRect.height) return false;
  for (std::size_t eye = 0; eye < std::size(face.eyes); ++eye) translate(face.rawEyes[eye], face.eyes[eye]);
  return true;
}

void RegionDescribe(const Face& face, sROIInfo& region) {
  constexpr std::int32_t kCandidateColour = 2, kOtherColour = 13;
  const auto fraction = [](std::uint16_t value) { return static_cast<float>(value / double{kThousandths}); };
  const sCIspRectNormalized& rect = face.rawRect;
  region.id = face.id;
  region.kind = sROIInfo::kFace;
  region.valid = region.drawSecondRect = true;
  region.rawRect = {fraction(rect.x), fraction(rect.y), fraction(rect.width), fraction(rect.height)};
  region.score = face.score;
  region.secondColour = IsPrimaryCandidate(face) ? kCandidateColour : kOtherColour;
  region.flag = IsPrimaryCandidate(face);
}

[[gnu::noinline]] void RegionsRegister(const sCIspFDProcDescr& header, const Face* faces, std::uint32_t master,
                                       std::uint32_t slave) {
  if (!CROIService::instance) return;
  sROIInfoNode node = {.sourceChannel = master,
                       .timeCode = header.timestamp,
                       .frameNumber = header.frameNumber,
                       .count = header.faceCount,
                       .primary = static_cast<std::uint32_t>(header.mainFace),
                       .channel = slave};
  // The count comes from GenerateSlaveFDResult and is at most kFacesMax. The regions of the node
  // need room for as many.
  for (std::uint32_t i = 0; i < node.count; ++i) RegionDescribe(faces[i], node.regions[i]);
  CROIService::instance->AddROI(ROI_FACES, &node);
}

}  // namespace

// The channel's own result is posted first and unchanged. Translation follows if the channel is
// the master of a controlled group.
void CAlgoControl::FDResultProcess(Channel& ch, CBuffer* result, Bytes side) {
  const auto* header = BufferRecord<sCIspFDProcDescr>(result);
  if (!header) return;
  const auto context = RecordFrom<FaceResultContext>(side);
  ch.faces.fdFaceCount = header->faceCount;
  ListPost(ch, CALGOCONTROL_OUTPUT_FD_SINK, {result}, BytesOf(context));
  // The check of the window service also covers GenerateSlaveFDResult and FaceTranslate, which use
  // the instance without asking.
  if (!ch.pair.msControl || !ch.pair.msSyncMaster || !CProcWindowService::instance) return;

  for (Channel& slave : Channels()) {
    CBufferPool* pool = PoolOf(slave, CALGOCONTROL_POOL_FD);
    // The master drops out here, too, as its msSyncMaster is set.
    if (slave.channel == kInfraredChannel || !slave.pair.msControl || slave.pair.msSyncMaster || !pool) continue;
    const CBufferRef translated = CBufferRef::Adopt(pool->Get(0));
    // Copied for each slave, because the size and face count in it are replaced by the slave's
    // own.
    FaceResultContext slaveContext = context;
    // The order of the two conditions matters. The slave's face count and regions are brought up
    // to date in any mode, but the translated buffer goes out just to a slave that processes in
    // full.
    if (GenerateSlaveFDResult(ch, slave, *result, translated, slaveContext) && slave.pair.slaveCamProcMode == kProcFull)
      ListPost(slave, CALGOCONTROL_OUTPUT_FD_SINK, {translated}, BytesOf(slaveContext));
  }
}

// The primary face is the largest candidate that the slave sees.
bool CAlgoControl::GenerateSlaveFDResult(const Channel& master, Channel& slave, const CBuffer& result,
                                         CBuffer* slaveResult, FaceResultContext& context) {
  // A zoom is worked out if both cameras are rear ones. Any other pair passes 0.
  const bool rearPair = IsRear(master.channel) && IsRear(slave.channel);
  const float zoom = rearPair ? FovZoomBetween(master.channel, slave.channel, slave.faces.faceZoomRatio.data()) : 0;
  sCIspFDProcDescr& source = *BufferRecord<sCIspFDProcDescr>(&result);
  sCIspFDProcDescr header = source;
  // The count in the header is not taken at its word: 12 faces in a buffer with room for 8 are
  // read as 8.
  const std::span found(FacesOf(source), std::min(header.faceCount, FaceCapacity(result)));
  context.size =
      *CProcWindowService::instance->ProcWindowOutputSizeGet(slave.channel, PROC_SIZE_FES, header.frameNumber);
  header.width = context.size.width;
  header.height = context.size.height;
  // The master's index is of no use here, since faces move up when others are dropped.
  header.mainFace = sCIspFDProcDescr::kNoFace;
  header.faceCount = header.debugOffset = 0;

  Face faces[kFacesMax];
  std::uint32_t largest = 0;
  for (const Face& original : found) {
    // The face is written to the next free place, and the count goes up later, if the slave sees
    // it. Otherwise the next face overwrites it. If the second of three is not seen, the third
    // ends up at index 1, and mainFace would name it by that index.
    Face& face = faces[header.faceCount] = original;
    // Taken before FaceTranslate changes the rectangle, so the faces are compared by their size in
    // the master's picture. The cast makes the product unsigned, since two 16-bit values would be
    // multiplied as int.
    const std::uint32_t area = std::uint32_t{face.rawRect.width} * face.rawRect.height;
    if (!FaceTranslate(face, zoom, slave.channel, header.frameNumber)) continue;
    // Of two candidates with the same area the earlier one stays.
    if (IsPrimaryCandidate(face) && area > largest) {
      largest = area;
      header.mainFace = header.faceCount;
    }
    ++header.faceCount;
  }
  // The count and the regions are settled before the output buffer is looked at. If that is
  // missing or too small, the slave loses the post and nothing else.
  context.faceCount = slave.faces.fdFaceCount = header.faceCount;
  RegionsRegister(header, faces, master.channel, slave.channel);

  auto* output = BufferRecord<sCIspFDProcDescr>(slaveResult);
  if (!output || FaceCapacity(*slaveResult) < header.faceCount) return false;
  *output = header;
  std::copy_n(faces, header.faceCount, FacesOf(*output));
  return true;
}
