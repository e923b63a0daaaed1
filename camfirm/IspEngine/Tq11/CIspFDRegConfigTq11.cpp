/*
 * Keeps face-detection settings in memory images and moves them between those images and the two
 * hardware banks. CopySectionFrom picks the direction: Commit writes an image to the registers,
 * ReadBack fills an image from them, and two images are copied in memory. Init must run before an
 * image is made, since the pool, the banks and the defaults come from it. A bank object owns no
 * memory, whereas a shadow image holds one pool buffer until it is deleted.
 */
#include "camfirm/IspEngine/Tq11/CIspFDRegConfigTq11.h"

#include <cstring>
#include <utility>

#include "camfirm/IspEngine/CSharedPools.h"
#include "camfirm/IspEngine/FaceDetectionRegisters.h"
#include "camfirm/IspEngine/Tq11/CIspHWRegConfigTq11.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPool.h"
#include "camfirm/ffw64_rtxc/ffw/CBundle.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CSharedMemory.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"

using namespace FaceDetectionRegisters;

namespace {

constexpr char kLogSource[] = "IspEngine/Tq11/CIspFDRegConfigTq11";

// The layout of an image.
constexpr std::uint32_t kSharedAt = 0x000, kSharedWords = 64;
constexpr std::uint32_t kTableAt = 0x100, kTableWords = 64;
constexpr std::uint32_t kControlAt = 0x200, kControlWords = 8;
constexpr std::uint32_t kResultAt = 0x220;
constexpr std::uint32_t kStreamingControlAt = 0x224;
constexpr std::uint32_t kBankRegistersAt = 0x228, kBankRegisterWords = 21;
// The parts follow each other without gaps, and the last one ends at 0x27C + 3 * 4 = 0x288, which
// is the 648 bytes of kBytes. A change in one size moves everything behind it.
constexpr std::uint32_t kInputFormatAt = 0x27C, kInputFormatWords = 3;

struct ClassWide {
  CSharedPools* memory = nullptr;  // owns the pool
  CBufferPool* pool = nullptr;
  CBundle* dump = nullptr;
};
// A non-null memory member also tells Init that its work is done.
constinit ClassWide shared;

}  // namespace

int CIspFDRegConfigTq11::Init(std::uint32_t images) {
  // A second call succeeds without effect, even if it asks for another number of images.
  if (shared.memory) return 0;
  const std::uint32_t buffers = 2 * images;  // every client has an image, and so has every job slot
  // Nothing else exists yet if this fails, so Init can simply be called again.
  shared.memory = CSharedPools::Create("IspFDTq11Pools", SharedMemoryTag("FDCO"), CSharedPools::Bytes(buffers, kBytes));
  if (!shared.memory) return kFailed;
  shared.pool = shared.memory->Add("IspFDTq11RegPool", buffers, kBytes);
  shared.dump = new CBundle(1, 1, kBytes, "FDConfig", sizeof "FDConfig" - 1);
  pHWBank[0] = new CIspFDRegConfigTq11("DefaultFDTq11HWBank0", nullptr, 0, true);
  pHWBank[1] = new CIspFDRegConfigTq11("DefaultFDTq11HWBank1", nullptr, 1, true);
  // The constructor below resets its sections from this pointer, and finding a bank there makes it
  // read the registers. The pointer changes to the new image once that is complete, so later
  // images copy memory.
  pDefaultHWRegValue = pHWBank[0];  // so that the defaults start as what the hardware holds now
  pDefaultHWRegValue = new CIspFDRegConfigTq11("DefaultFDTq11HWRegValue", nullptr, 0, false);
  return 0;
}

void CIspFDRegConfigTq11::Destroy() {
  // The defaults must go while the pool still exists, because their destructor releases a buffer
  // into it.
  delete std::exchange(pDefaultHWRegValue, nullptr);
  for (CIspFDRegConfig*& bank : pHWBank) delete std::exchange(bank, nullptr);
  delete shared.memory;
  delete shared.dump;
  shared = {};
}

CIspFDRegConfigTq11::CIspFDRegConfigTq11(const char* name, CObject* parent, std::uint32_t bankId, bool isBank)
    : CIspFDRegConfig(name, parent, bankId, isBank) {
  // The numbers come from the generator that the register images use, which therefore has to exist
  // already.
  for (std::uint32_t& version : versions_) version = CIspHWRegConfigTq11::VersionTake();
  if (isBank) return;
  buffer_ = shared.pool->Get(kForEver);
  // The resets below copy nothing when face detection is unsupported or no defaults exist; the
  // image then stays zero.
  std::memset(RegisterWindow(0), 0, kBytes);
  for (std::uint32_t section = 0; section < kSections; ++section) ResetSection(section);
}

CIspFDRegConfigTq11::~CIspFDRegConfigTq11() {
  if (buffer_) buffer_->Release();
}

std::uint32_t* CIspFDRegConfigTq11::RegisterWindow(std::uint32_t offset) const {
  // The offset counts bytes although the result points to words. A bank fails this check, as it
  // has no buffer.
  FFW_ASSERT(buffer_ && offset < kBytes);
  return reinterpret_cast<std::uint32_t*>(buffer_->address[0] + offset);
}

void CIspFDRegConfigTq11::ResetSection(std::uint32_t section) {
  if (pDefaultHWRegValue) CopySectionFrom(pDefaultHWRegValue, section, kCopyPlain);
}

void CIspFDRegConfigTq11::CopySectionFrom(CIspFDRegConfig* from, std::uint32_t section, std::uint32_t how) {
  const bool control = how & kCopyControl;
  const auto& source = *static_cast<CIspFDRegConfigTq11*>(from);
  // Copying from bank to bank is ignored, as are section numbers above kJobSection.
  if (!IsSupported() || section > kJobSection || (isBank_ && source.isBank_)) return;
  if (isBank_) return source.Commit(bankId_, section, control);
  if (source.isBank_) return ReadBack(section, control);
  // The shared section is the 0x100 bytes up to the table, and the other takes the remaining
  // 0x188. Between two images the control and result words move along with the job whether or not
  // control was asked for.
  const std::uint32_t first = section == kSharedSection ? kSharedAt : kTableAt;
  const std::uint32_t end = section == kSharedSection ? kTableAt : kBytes;
  std::memmove(RegisterWindow(first), source.RegisterWindow(first), end - first);
}

void CIspFDRegConfigTq11::ReadResultFromHW(std::uint32_t, std::uint32_t) {
  if (!IsSupported()) return;
  Fetch({kControl, kControlAt, kControlWords});
  Fetch({kResult, kResultAt, 1});
  Fetch({kStreamingControl, kStreamingControlAt, 1});
}

void CIspFDRegConfigTq11::ReadBack(std::uint32_t section, bool control) {
  if (section == kSharedSection) return Fetch({kSharedConfig, kSharedAt, kSharedWords});
  // Without control, the image keeps its old control and result words.
  if (control) ReadResultFromHW(section, bankId_);
  Fetch({BankRegisters(bankId_), kBankRegistersAt, kBankRegisterWords});
  Fetch({BankRegisters(bankId_) + kInputFormatOffset, kInputFormatAt, kInputFormatWords});
  Fetch({BankTable(bankId_), kTableAt, kTableWords});
}

void CIspFDRegConfigTq11::Commit(std::uint32_t bank, std::uint32_t section, bool control) const {
  if (section == kSharedSection) return Put({kSharedConfig, kSharedAt, kSharedWords});
  // Control and job registers are never written by the same call, so a caller that wants both has
  // to commit twice. The bank is selected after the control registers are in place.
  if (control) {
    Put({kControl, kControlAt, kControlWords});
    Put({kStreamingControl, kStreamingControlAt, 1});
    HwWrite32(kBankSelect, FieldBit(1).Of(bank != 0));
    return;
  }
  // The first of the bank's registers is written after all others.
  Put({BankRegisters(bank) + 4, kBankRegistersAt + 4, kBankRegisterWords - 1});
  // The run before this one skipped a word and wrote 20, for image offsets 0x22C to 0x27B. These
  // three follow, and then the word at 0x228.
  Put({BankRegisters(bank) + kInputFormatOffset, kInputFormatAt, kInputFormatWords});
  Put({BankRegisters(bank), kBankRegistersAt, 1});
  Put({BankTable(bank), kTableAt, kTableWords});
}

void CIspFDRegConfigTq11::Fetch(Run run) {
  // The index counts words and the address bytes. RegisterWindow checks the start alone, so a run
  // must end within the image.
  for (std::uint32_t i = 0; i < run.words; ++i) RegisterWindow(run.offset)[i] = HwRead32(run.address + 4 * i);
}

void CIspFDRegConfigTq11::Put(Run run) const {
  // Registers are written singly in ascending order, so the order of the Put calls in Commit is
  // the order of the writes.
  for (std::uint32_t i = 0; i < run.words; ++i) HwWrite32(run.address + 4 * i, RegisterWindow(run.offset)[i]);
}
