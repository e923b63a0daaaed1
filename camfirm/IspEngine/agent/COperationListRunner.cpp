#include "camfirm/IspEngine/agent/COperationListRunner.h"

#include <algorithm>
#include <utility>

#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

namespace {
constexpr char kLogSource[] = "IspEngine/agent/COperationListRunner";
using List = sCIspCmdChGeneralProcessListHeader;
}  // namespace

int COperationListRunner::Open(const char* clientSuffix) {
  char name[2 * CObject::kNameBytes];
  if (!programs_.bytes) programs_ = SharedBlock(std::size(operations_) * Operation::sharedMemorySize(), owner_);
  if (!programs_.bytes) return kFailed;
  return engine_.Acquire(engine_.ISRVisProcDone, std::size(connections_), owner_->NameAppend(name, clientSuffix),
                         owner_);
}

void COperationListRunner::Close() {
  engine_.Release();
  for (auto& operation : operations_) operation.reset();
  programs_ = {};
}

int COperationListRunner::Run(HostBytes operations, HostBytes actions, const BufferSource& buffers,
                              const Options& options) {
  if (!engine_.IsAcquired()) return kFailed;
  localIsConfigured_.reset();
  int result = CheckAndUpdateAnGlobalOp(operations, options);
  const std::uint32_t count = List::Count(actions);
  for (std::uint32_t i = 0; i < count && result == 0; ++i) {
    result = ActionStart(i, operations, actions, buffers, options);
    result |= Finish((options.dualBank ? i + 1 : i) % std::size(connections_));
  }
  for (std::uint32_t connection = 0; connection < std::size(connections_); ++connection) result |= Finish(connection);
  return result;
}

int COperationListRunner::Finish(std::uint32_t connection) {
  if (!std::exchange(connections_[connection].isRunning, false)) return 0;
  if (engine_.Wait(connection, engine_.kStuck) == 0) return 0;
  FFW_ERROR("%s: the engine is stuck", title_);
  for (auto& each : connections_) each.isRunning = false;
  Close();
  return kFailed;
}

int COperationListRunner::CheckAndUpdateAnGlobalOp(HostBytes operations, const Options& options) {
  const std::uint32_t count = List::Count(operations);
  for (std::uint32_t i = 0; i < count; ++i) {
    const HostBytes entry = List::Entry(operations, i);
    const auto head = entry.Read<sOperationEntry>(0);
    if (!head) return Refuse("operation", i);
    if (head->type != Operation::kResizeAndKey || head->identifier == sOperationEntry::kNoIdentifier) continue;
    if (head->identifier >= kNames || !Configure(head->identifier, entry, options)) return Refuse("operation", i);
  }
  return 0;
}

COperationListRunner::Operation* COperationListRunner::UpdateAnLocalOp(HostBytes operations, std::uint32_t index,
                                                                       const Options& options) {
  if (localIsConfigured_[index]) return operations_[kNames + index].get();
  Operation* const operation = Configure(kNames + index, List::Entry(operations, index), options);
  localIsConfigured_[index] = operation != nullptr;
  return operation;
}

// The program's memory goes by the operation's place, so that no order of a list makes two operations share one.
COperationListRunner::Operation* COperationListRunner::Configure(std::uint32_t place, HostBytes entry,
                                                                 const Options& options) {
  auto config = entry.Read<Operation::Config>(sizeof(sOperationEntry));
  if (!config) return nullptr;
  if (options.threshold) std::ranges::fill(config->thresholds, *options.threshold);

  std::unique_ptr<Operation>& operation = operations_[place];
  if (!operation) {
    constexpr std::uint32_t kBytes = Operation::sharedMemorySize();
    operation = std::make_unique<Operation>("KeyOp", owner_, nullptr, programs_.bytes.get() + place * kBytes, kBytes);
  }
  operation->setConfig(*config);
  return operation.get();
}

int COperationListRunner::ActionStart(std::uint32_t index, HostBytes operations, HostBytes actions,
                                      const BufferSource& buffers, const Options& options) {
  constexpr std::uint32_t kColumn = 1;
  const HostBytes entry = List::Entry(actions, index);
  const auto action = entry.Read<sActionEntry>(0);
  if (!action || action->Operation() >= kNames || action->bufferCount > Operation::kSlots)
    return Refuse("action", index);
  Operation* const operation = action->IsLocal() ? UpdateAnLocalOp(operations, action->Operation(), options)
                                                 : operations_[action->Operation()].get();
  if (!operation) return Refuse("action", index);

  const std::uint32_t number = index % std::size(connections_);
  auto& connection = connections_[number];
  connection.result = {};
  Operation::_sBufferInfo slots[Operation::kSlots];
  for (std::uint32_t slot = 0; slot < action->bufferCount; ++slot) {
    const auto reference = entry.Read<sActionBuffer>(sizeof(sActionEntry) + slot * sizeof(sActionBuffer));
    const auto buffer = reference ? buffers.Describe(*reference, index, slot) : std::nullopt;
    if (!buffer) return Refuse("action", index);
    if (buffer->address) slots[slot] = Operation::_sBufferInfo::From(*buffer);
    if (slot == Operation::kResultSlot) connection.result = *buffer;
  }
  if (operation->PrepareDMANew(engine_.Manager(number), slots) != 0) return Refuse("action", index);
  connection.isRunning = engine_.Start(operation, number, &connection.result, kColumn) == 0;
  return connection.isRunning ? 0 : kFailed;
}

int COperationListRunner::Refuse(const char* what, std::uint32_t index) const {
  FFW_ERROR("%s: %s %u is faulty", title_, what, index);
  return kFailed;
}
