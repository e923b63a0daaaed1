#pragma once

#include "camfirm/IspEngine/Tq11/CIspOperationRuntimeResourceTq11.h"
#include "camfirm/IspEngine/agent/OperationLists.h"
#include "camfirm/IspEngine/agent/StripRequests.h"
#include "camfirm/ffw64_rtxc/ffw/CMultiFilter.h"

class CISPBESProcDrvTq11;

namespace StripSlot {
enum : std::uint32_t { kInput, kOutput, kParameters, kMetaData, kOutputMetaData, kCount };
}

// Warps and rescales the host's pictures in the back-end scaler, one tile after the other. A tile that does not lie
// within its pictures, or that a silent engine doesn't finish, ends the request, whose buffers go back all the same.
class CIspEngineAgentBesTq11 : public CMultiFilter {
 public:
  CIspEngineAgentBesTq11(const char* name, CObject* parent, int priority, std::uint64_t channels);
  ~CIspEngineAgentBesTq11() override;

  // It holds until the next one, or until a request brings its own.
  void CompressConfigSet(const sCIspCmdChGeneralProcessCompressConfig* config);
  std::uint32_t stripProcessingFrameCnt() const { return stripFrames_; }

  // Whether each of the tiles lies within its pictures, which are not compressed.
  static bool TilesFit(const CBuffer& input, const CBuffer& output, HostBytes tileTable);

  void BufferProcessor(std::uint64_t pin, std::uint64_t count, CBuffer** buffers, std::uint64_t contextLength,
                       void* context) override;

 private:
  struct Format;
  struct Picture;

  struct Compression {
    sCompressionFlags flags;
    sCompressedPicture::Plane input[2];
    sCompressedPicture::Plane output[2];
  };

  int EngineAcquire();
  void CompressionTake(HostBytes block);
  void StripProcess(std::span<CBuffer*> buffers);
  int PicWarpTileProcess(const CBuffer& input, const CBuffer& output, HostBytes tileTable,
                         sCIspGeneralProcessOutputCompressedSize* sizes);
  std::uint32_t ScalerSetup(const sWarpTile& tile, HostBytes matrices, const Format& in, const Format& out,
                            bool twoPasses);
  int PlainDmasSetup(const Picture& picture, std::uint32_t firstDma, std::uint32_t planes);
  int CompressedDmasSetup(const Picture& picture, const sCompressedPicture::Plane (&layout)[2],
                          const sCIspGeneralProcessOutputCompressedSize* writtenSoFar);
  void WarpTableSetup(std::uint32_t words);

  static constexpr std::uint32_t kWarpTableWords = 432;

  CIspOperationRuntimeResourceTq11 engine_;
  std::unique_ptr<CISPBESProcDrvTq11> scaler_;
  SharedBlock warpTable_;
  CPooledLock compressionLock_;  // held for a whole request
  Compression compression_ = {};
  std::uint32_t stripFrames_ = 0;
  sRequestStatistics statistics_;
};
