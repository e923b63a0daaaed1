/*
 * Turns a prepared job slot or operation into an engine request and hands it to the server. The
 * job slots, each with two register images and a destination mask per source, are shared by all
 * clients, while each client has its own DMA managers and server connection. DataDestinationConfig
 * gathers a job's destinations, SourceGo derives the section list from them, and Submit converts
 * the manager's DMA settings into hardware actions before it sends. InitShared has to run before a
 * slot is taken, since RequestAcquire uses the shared store unchecked.
 */
#include "camfirm/IspEngine/Tq11/CIspEngineClientTq11.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <utility>

#include "camfirm/IspEngine/Tq11/CIspEngineServerTq11.h"
#include "camfirm/IspEngine/Tq11/CIspFDRegConfigTq11.h"
#include "camfirm/IspEngine/Tq11/CIspOperationTq11.h"
#include "camfirm/IspEngine/driver/Tq11/CISPLogicalDMAManagerTq11.h"
#include "camfirm/IspEngine/driver/Tq11/CISPRegActionTq11.h"
#include "camfirm/ffw64_rtxc/ffw/CBundle.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CResourceLock.h"

namespace {

constexpr char kLogSource[] = "IspEngine/Tq11/CIspEngineClientTq11";

constexpr std::uint32_t kSpareManagers = 8;
// The pools serve as index allocators: only an item's position counts, and its content is not used
// here.
constexpr std::uint64_t kIndexItemBytes = 4;

// What the job slots hold besides their images.
struct RequestInfo {
  std::uint32_t destinations[kDataSources];  // a DestinationBit each
};
struct SharedStore : ffwAllocated {
  CPooledLock lock;  // for pReqIndexPool, which the tasks of all clients use
  RequestInfo* pReqInfo = nullptr;
};
// Null before InitShared and after DestroyShared. Both test it, so repeating either call does
// nothing.
constinit SharedStore* store = nullptr;

// The bound is nbrOfReq, which is 0 without a store, so the check fails for every job number then.
std::uint32_t& DestinationsOf(std::uint32_t job, eDataSource source) {
  FFW_ASSERT(job < CIspEngineClientTq11::nbrOfReq && Number(source) < kDataSources);
  return store->pReqInfo[job].destinations[Number(source)];
}

// An alias may stand for several back ends: RawChainAlias yields three bits, the other aliases one
// each.
std::uint32_t DestinationSet(eDataDestination destination) {
  using enum eDataDestination;
  switch (destination) {
    case Stats0Alias:
      return DestinationBit(Stats0BackEnd);
    case Stats1Alias:
      return DestinationBit(Stats1BackEnd);
    case RawChainAlias:
      return DestinationBit(RawScale0) | DestinationBit(Bayer) | DestinationBit(Rsm);
    case FaceDetectionAlias:
      return DestinationBit(FaceDetection);
    case BesAlias:
      return DestinationBit(Bes);
    default:
      return DestinationBit(destination);
  }
}

// In ascending order.
SectionList SectionsNeeded(eDataSource source, std::uint32_t destinations) {
  // Flags instead of a list, because source and destinations may name the same section. If the
  // source gives 5 and 2 and a destination 5 and 9, the result is 2, 5, 9.
  bool needed[kIspSections] = {};
  for (const std::uint8_t section : SectionsOf(source)) needed[section] = true;
  for (std::uint32_t bit = 0; bit < kDestinations; ++bit)
    if (destinations >> bit & 1)
      for (const std::uint8_t section : SectionsOf(eDataDestination{kFirstDestination + bit})) needed[section] = true;
  SectionList sections;
  for (std::uint8_t section = 0; section < kIspSections; ++section)
    if (needed[section]) sections.Add(section);
  return sections;
}

template <typename T>
T* ArrayAllocate(std::uint32_t count) {
  // No constructor runs, so T has to be a plain type, and the memory goes back through _ffwFree,
  // not delete.
  return static_cast<T*>(_ffwCalloc(count, sizeof(T)));
}

// The caller holds the lock that guards the pool.
std::uint32_t IndexTake(CPoolSecured& pool) {
  const void* item = pool.Get();
  return item ? pool.IndexOf(item) : CIspEngineClient::kNoIndex;
}

void FileAdd(CBundle& bundle, std::uint32_t directory, const char* name, const void* data, std::uint32_t bytes) {
  bundle.WriteFile(bundle.CreateFile(name, std::strlen(name), bytes, directory, 0), bytes, data, 0, false);
}

// The job's source and sections, as a script and in binary, for the host's simulation of the pipeline.
void SourceDump(CBundle& bundle, eDataSource source, const SectionList& sections) {
  constexpr std::uint32_t kDestinationOrigin = 535;
  const std::uint32_t directory = bundle.CreateDir("Tq11Source", std::strlen("Tq11Source"), 0);
  const std::uint32_t sourceIndex = Number(source) - kFirstEngineSource;

  char text[256];
  int length = std::snprintf(text, sizeof text, "source = %d\ndst = [", static_cast<int>(sourceIndex));
  for (const std::uint8_t section : sections)
    length += std::snprintf(text + length, sizeof text - length, "%d, ", section);
  // Source index 4 with sections 2 and 5 gives "dst = [2, 5, ]"; Python accepts the trailing
  // comma.
  length += std::snprintf(text + length, sizeof text - length, "]\n");
  FileAdd(bundle, directory, "SourceGo.py", text, length);

  std::uint32_t bits = 0;
  // The bit is the destination's distance from the origin, modulo 32: number 540 sets bit 5.
  // Sections without a destination appear only in the script.
  for (const std::uint8_t section : sections)
    if (const eDataDestination destination = DestinationOf(section); destination != eDataDestination::None)
      bits |= 1u << (Number(destination) - kDestinationOrigin) % 32;
  // Room for the source index and up to 32 bit numbers. Source index 4 with bits 0 and 2 set is
  // written as the words 4, 0, 2, which is 12 bytes.
  BoundedList<std::uint32_t, 33> words = {sourceIndex};
  for (std::uint32_t bit = 0; bit < 32; ++bit)
    if (bits >> bit & 1) words.Add(bit);
  FileAdd(bundle, directory, "SourceGo.bin", words.begin(), 4 * words.size());
}

}  // namespace

// Job slots

void CIspEngineClientTq11::InitShared(std::uint32_t count) {
  // The first call fixes the count; a later one with another count has no effect until
  // DestroyShared.
  if (store) return;
  store = new SharedStore;
  store->pReqInfo = ArrayAllocate<RequestInfo>(count);
  nbrOfReq = count;
  pReqIndexPool = new CPoolSecured(count, kIndexItemBytes, 1);
  ppReqList = ArrayAllocate<CIspHWRegConfigTq11*>(count);
  ppFDReqList = ArrayAllocate<CIspFDRegConfigTq11*>(count);
  for (std::uint32_t job = 0; job < count; ++job) {
    char name[kNameBytes];
    std::snprintf(name, sizeof name, "IEC_Reg%d", static_cast<int>(job));
    // These images have no parent in the object tree, so DestroyShared has to delete them itself.
    ppReqList[job] = new CIspHWRegConfigTq11(name, nullptr, 0, false);
    std::snprintf(name, sizeof name, "IEC_FD%d", static_cast<int>(job));
    ppFDReqList[job] = new CIspFDRegConfigTq11(name, nullptr, 0, false);
  }
}

void CIspEngineClientTq11::DestroyShared() {
  if (!store) return;
  for (std::uint32_t job = 0; job < nbrOfReq; ++job) {
    delete ppReqList[job];
    delete ppFDReqList[job];
  }
  // Cleared only after the loop that needs it as its bound. From here on RequestRelease returns
  // before it touches the store.
  nbrOfReq = 0;
  _ffwFree(std::exchange(ppReqList, nullptr));
  _ffwFree(std::exchange(ppFDReqList, nullptr));
  delete std::exchange(pReqIndexPool, nullptr);
  _ffwFree(store->pReqInfo);
  delete std::exchange(store, nullptr);
}

// The slot comes as its last user left it, destination bits included, which is why a job's
// configuration begins with None.
std::uint32_t CIspEngineClientTq11::RequestAcquire() {
  const CResourceLock locked(store->lock);
  return IndexTake(*pReqIndexPool);
}

void CIspEngineClientTq11::RequestRelease(std::uint32_t job) {
  if (job >= nbrOfReq) return;
  const CResourceLock locked(store->lock);
  pReqIndexPool->Return(pReqIndexPool->ItemAt(job));
}

// A client

CIspEngineClientTq11::CIspEngineClientTq11(const char* name, CObject* parent, std::uint32_t registerSets, bool ownImage)
    : CIspEngineClient(name, parent),
      managerCount_(registerSets + kSpareManagers),
      managerIndices_(managerCount_, kIndexItemBytes, 1),
      managers_(ArrayAllocate<CISPLogicalDMAManagerTq11*>(managerCount_)),
      server_(static_cast<CIspEngineServerTq11*>(CIspEngineServer::pGlobalInstance)) {
  FFW_ASSERT(server_);
  char childName[2 * kNameBytes];  // CObject cuts it
  for (std::uint32_t i = 0; i < managerCount_; ++i) {
    std::snprintf(childName, sizeof childName, "%s_Reg%d", Name(), static_cast<int>(i));
    managers_[i] = new CISPLogicalDMAManagerTq11(childName, this);
  }
  // Without an image of its own, the client returns null from RegConfigGet.
  if (ownImage) image_ = new CIspHWRegConfigTq11(childName, this, 0, false);
  fdImage_ = new CIspFDRegConfigTq11(childName, this, 0, false);
  // Comes last, so that managers and images exist before the server knows the client.
  Connect();
}

void CIspEngineClientTq11::Connect() {
  connection_ = server_->CreateUserConnection(static_cast<CIspEngineClient*>(this), nullptr, ISRCallbackWithSource);
}

void CIspEngineClientTq11::JobsAbandon() {
  // Each request carries the connection it was sent with. Jobs sent earlier therefore stay tied to
  // the deleted one, and only jobs submitted after Connect get answers.
  server_->DeleteUserConnection(connection_);
  Connect();
}

CIspEngineClientTq11::~CIspEngineClientTq11() {
  // The connection goes first, while the managers and images that a running job may use still
  // exist. The object tree deletes those after this body; only the pointer array is freed here.
  server_->DeleteUserConnection(std::exchange(connection_, CIspEngineServer::kNoConnection));
  _ffwFree(managers_);
  delete dump_;
}

// An index is valid only with the client that gave it out, so the client's own lock is enough.
std::uint32_t CIspEngineClientTq11::ManagerAcquire() {
  const CResourceLock locked(lock_);
  return IndexTake(managerIndices_);
}

void CIspEngineClientTq11::ManagerRelease(std::uint32_t manager) {
  if (manager >= managerCount_) return;
  const CResourceLock locked(lock_);
  managerIndices_.Return(managerIndices_.ItemAt(manager));
}

CISPLogicalDMAManagerTq11* CIspEngineClientTq11::ManagerGet(std::uint32_t manager) const {
  if (manager == kNoIndex) return nullptr;
  FFW_ASSERT(manager < managerCount_);
  return managers_[manager];
}

// Jobs

void CIspEngineClientTq11::DataDestinationConfig(eDataSource source, eDataDestination destination, std::uint32_t job) {
  FFW_ASSERT(Number(destination) < kFirstDestination + kDestinations);
  std::uint32_t& destinations = DestinationsOf(job, source);
  // Destinations accumulate: None, then RawScale0, then Bayer leaves two bits set. Without None
  // first, bits of an earlier job would add their sections to this one.
  destinations = destination == eDataDestination::None ? 0 : destinations | DestinationSet(destination);
}

int CIspEngineClientTq11::SourceGo(eDataSource source, std::uint32_t job, std::uint32_t manager, std::uint32_t tag,
                                   std::uint32_t row, std::uint32_t column, bool dump) {
  // The mask is read, not cleared, so the same slot can be submitted again without being
  // configured anew.
  const std::uint32_t destinations = DestinationsOf(job, source);
  // The face detection image goes along only if that destination is set; the execution loop tests
  // the pointer before it uses the image.
  const bool detectsFaces = destinations & DestinationBit(eDataDestination::FaceDetection);
  sIspEngineRequest request = {.job = job,
                               .tag = tag,
                               .row = row,
                               .column = column,
                               .image = ppReqList[job],
                               .fdImage = detectsFaces ? ppFDReqList[job] : nullptr,
                               .manager = ManagerGet(manager),
                               .source = source,
                               .sections = SectionsNeeded(source, destinations)};
  return Submit(request, dump);
}

int CIspEngineClientTq11::StartAnOperatoin(CIspOperationTq11* operation, std::uint32_t manager, std::uint32_t tag,
                                           void* context, std::uint32_t row, std::uint32_t column) {
  // The operation takes the place of the slot's image, so there is no job to release. It has to
  // live until the job has ended, because the results are read through it.
  sIspEngineRequest request = {.job = kNoIndex,
                               .tag = tag,
                               .row = row,
                               .column = column,
                               .image = operation,
                               .manager = ManagerGet(manager),
                               .resultContext = context,
                               .source = operation->Source(),
                               .sections = operation->Sections()};
  return Submit(request, false);
}

int CIspEngineClientTq11::Submit(sIspEngineRequest& request, bool dump) {
  request.connection = connection_;
  // A job may come without a manager. Then nothing is converted, and a requested dump is not made
  // either.
  if (CISPLogicalDMAManagerTq11* manager = request.manager) {
    std::uint32_t dmaBytes = 0;
    for (const std::uint8_t section : request.sections) {
      manager->Convert2HWActionForSection(section);
      if (dump) dmaBytes += manager->GetWholeDMASizeBySection(section);
    }
    // Before sending, so that the dump shows the job as submitted, when the engine can't have
    // started it yet.
    if (dump) PipeDump(request, dmaBytes);
  }
  const int result = server_->SendUserRequest(&request);
  // A rejected job leaves its converted actions in the manager, where they would otherwise mix
  // with those of the next job that uses it.
  if (result != 0 && request.manager) request.manager->Actions().Discard();
  return result;
}

void CIspEngineClientTq11::PipeDump(const sIspEngineRequest& request, std::uint32_t dmaBytes) {
  // The bundle gets its limits at creation. The DMA data is measured by the caller, and 1 MiB is
  // added for everything else: 3 MiB of DMA data makes a bundle of 4 MiB.
  constexpr std::uint32_t kDirectories = 3, kFiles = kIspDmas + kIspTables + 4, kOtherBytes = 0x10'0000;
  // Deleted before the new one is allocated, so that a client doesn't hold two bundles at once.
  delete dump_;
  dump_ = new CBundle(kDirectories, kFiles, dmaBytes + kOtherBytes, "PipeDump", std::strlen("PipeDump"));
  const std::uint32_t directory = dump_->CreateDir("Tq11Dma", std::strlen("Tq11Dma"), 0);
  for (const std::uint8_t section : request.sections) request.manager->DumpDMABySection(section, dump_, directory);
  request.manager->DumpAction(dump_, directory);
  request.image->DumpConfig(dump_);
  SourceDump(*dump_, request.source, request.sections);
  dump_->FlushAll();
}
