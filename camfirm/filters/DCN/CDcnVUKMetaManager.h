#pragma once

#include "camfirm/ffw64_rtxc/ffw/CObject.h"
#include "camfirm/filters/DCN/DetectorRecords.h"
#include "camfirm/service/RoiRecords.h"

class CBuffer;
struct sCIspMetaDataSharedCRC;
struct sCIspMetaDataSharedInput;
struct sMetaData;

// The parts of a frame's two metadata buffers that the IR detection filters use. Each is null if it is absent.
struct sDcnMetaView {
  sDcnMetaView() = default;
  sDcnMetaView(const CBuffer* softwareMeta, const CBuffer* hostMeta);

  std::uint32_t FrameNumber() const { return host ? host.Header()->frameNumber : ~0u; }
  std::uint32_t FlowType() const;  // Of face identification; all ones without the frame's record.
  bool IsReplayed() const;
  void CrcUpdate(eCISPMetaDataField section) const;

  const sMetaData* meta = nullptr;
  HostMetaData host;
  const sCIspMetaDataSharedInput* input = nullptr;
  sCIspMetaDataSharedFDDCN* faces = nullptr;
  sCIspMetaDataSharedFDDebug* faceDebug = nullptr;
  sCIspMetaDataSharedAttention* attention = nullptr;
  std::uint16_t* attentionDebugVersion = nullptr;
  sCIspMetaDataSharedCRC* crc = nullptr;
};

// Through it the attention filter reads a frame's faces and writes its results. It holds no reference on the buffers.
// Operations that return bool fail when their section is absent.
class CDcnVUKMetaManager : public CObject {
 public:
  explicit CDcnVUKMetaManager(CObject* parent);

  void initialize(const CBuffer* softwareMeta, const CBuffer* hostMeta);
  void reset() { view_ = {}; }

  // Gives the frame's selected face, if it has one.
  bool getOneFace(sCIspFwDetectorFace& face, std::uint32_t& index) const;
  std::uint32_t frameId() const { return view_.FrameNumber(); }
  std::uint64_t outputPathUUID() const { return view_.faces ? view_.faces->channelStartTime : ~std::uint64_t{0}; }
  std::uint32_t bracketMode() const;
  std::uint32_t flowType() const { return view_.FlowType(); }
  const sDcnMetaView& view() const { return view_; }
  sCIspMetaDataShared* sharedMeta() const { return view_.host.Header(); }
  sCIspMetaDataSharedAttention* attn() const { return view_.attention; }

  // Publishes the selected face, or that there is none. Returns kFailed for a frame on which no detection ran.
  int roiAdd(std::uint32_t channel);
  bool updateFDWithLandmarkRegressor(const sCIspFwDetectorFace& face, std::uint32_t index);
  bool odWriteResult(const sCIspFwDetectorOdResults* results);
  bool attnWriteResult(const sCIspFwDetectorADResults& results, std::uint64_t frameFlags);

 private:
  void attnWriteFace(const sCIspFwDetectorADResults& results);

  sDcnMetaView view_;
  _sROIInfoNode node_;
};
