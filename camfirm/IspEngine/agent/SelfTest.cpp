// Runs one resize-and-key operation from the host's files, and saves its buffers there afterwards.

#include <algorithm>

#include "camfirm/IspEngine/Tq11/CIspOperationRuntimeResourceTq11.h"
#include "camfirm/IspEngine/agent/CIspEngineAgentTq11.h"
#include "camfirm/IspEngine/agent/OperationLists.h"
#include "camfirm/common/Debug/CDebugUtility.h"
#include "camfirm/ffw64_rtxc/board/Cache.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CRoot.h"

namespace {

constexpr char kLogSource[] = "IspEngine/Tq11/CIspEngineAgentTq11";
using List = sCIspCmdChGeneralProcessListHeader;
using Operation = CIspOperationResKeyTq11;

// The two last files only give the sizes of the outputs.
enum eFile : std::uint32_t { kOperations, kActions, kInput, kFirstOutput, kFiles = 5 };
constexpr const char* kFileNames[kFiles] = {"operationbuf.bin", "actionbuf.bin", "iobuf0.bin", "iobuf1.bin",
                                            "iobuf2.bin"};

SharedBlock FileLoad(std::uint32_t file, CObject* owner) {
  CDebugUtility* const host = CDebugUtility::instance;
  std::uint64_t size = 0;
  if (!host || host->fileInfo(&size, "%s", kFileNames[file]) != 0) return {};
  SharedBlock block(size, owner);
  if (!block.bytes) return block;
  std::fill_n(block.bytes.get(), size, 0);
  if (file < kFirstOutput) host->fileRead(block.bytes.get(), size, "%s", kFileNames[file]);
  ffwCacheFlush(block.bytes.get(), size);
  return block;
}

// Returns how many buffers the action uses, or nothing if one of them overruns its file.
std::optional<std::size_t> BuffersDescribe(const SharedBlock (&files)[kFiles], std::span<sCIspBuffer> buffers) {
  const HostBytes action = List::Entry(files[kActions].Bytes(), 0);
  std::size_t count = 0;
  for (std::uint32_t slot = 0; slot < buffers.size(); ++slot) {
    const auto reference = action.Read<sActionBuffer>(sizeof(sActionEntry) + slot * sizeof(sActionBuffer));
    if (!reference || reference->Index() == sActionBuffer::kNoBuffer) continue;
    const std::uint32_t file = kInput + reference->Index();
    const HostBytes memory = file < kFiles ? files[file].Bytes() : HostBytes();
    const auto buffer = reference->PartOf(memory, slot);
    if (!buffer) {
      FFW_ERROR("Insufficient buf. size: Action Buffer out of bound");
      FFW_ERROR("Buffer %d sz %zu", file, memory.Size());
      return std::nullopt;
    }
    buffers[count++] = *buffer;
  }
  return count;
}

}  // namespace

void ResizeAndKeySelfTest(CObject* owner) {
  SharedBlock files[kFiles];
  for (std::uint32_t file = 0; file < kFiles; ++file) files[file] = FileLoad(file, owner);
  const auto config = List::Entry(files[kOperations].Bytes(), 0).Read<Operation::Config>(sizeof(sOperationEntry));
  const SharedBlock program(Operation::sharedMemorySize(), owner);
  CIspOperationRuntimeResourceTq11 engine;
  if (!config || !program.bytes || engine.Acquire(engine.ISRKeyProcDone) != 0) {
    FFW_ERROR("%s: the self-test has no operation to run", owner->Name());
    return;
  }

  sCIspBuffer buffers[Operation::kSlots];
  const auto count = BuffersDescribe(files, buffers);
  const auto operation =
      std::make_unique<Operation>("KeyOp", CRoot::Instance(), &*config, program.bytes.get(), program.size);
  if (!count || operation->Operate(engine, {buffers, *count}) != 0) return;
  for (std::uint32_t file = 0; file < kFiles; ++file) {
    ffwCacheInvalidate(files[file].bytes.get(), files[file].size);
    CDebugUtility::saveDebugFile(files[file].bytes.get(), files[file].size, "ref/%s", kFileNames[file]);
  }
}
