#pragma once

#include <bitset>

#include "camfirm/IspEngine/Tq11/CIspOperationRuntimeResourceTq11.h"
#include "camfirm/IspEngine/agent/OperationLists.h"

// Runs the host's lists of resize-and-key operations. The operation list defines operations: global ones are named by
// an identifier and stay for later requests, local ones by their place in the list. The action list says which to run
// on which buffers, in order. An operation is created at its first use, and afterwards only configured again.
//
// It belongs to its owner's task.
class COperationListRunner {
 public:
  // What the buffer references of an action mean.
  class BufferSource {
   public:
    // An absent buffer has no address. Nothing is returned for a reference that is not allowed.
    virtual std::optional<sCIspBuffer> Describe(const sActionBuffer& buffer, std::uint32_t action,
                                                std::uint32_t slot) const = 0;

   protected:
    ~BufferSource() = default;
  };

  struct Options {
    bool dualBank = false;                   // an action starts before the previous one has finished
    std::optional<std::uint16_t> threshold;  // replaces all those of the configurations
  };

  // `title` begins its warnings.
  COperationListRunner(CObject* owner, const char* title) : owner_(owner), title_(title) {}
  ~COperationListRunner() { Close(); }

  int Open(const char* clientSuffix);  // kFailed without the engine or shared memory. It may be open already
  void Close();                        // also forgets the operations

  // Returns when all actions are done, or with kFailed at the first entry that is faulty. It also fails when the engine
  // is stuck, and is closed then.
  int Run(HostBytes operations, HostBytes actions, const BufferSource& buffers, const Options& options);

 private:
  using Operation = CIspOperationResKeyTq11;
  static constexpr std::uint32_t kNames = 256;  // of each of the two kinds

  int CheckAndUpdateAnGlobalOp(HostBytes operations, const Options& options);
  Operation* UpdateAnLocalOp(HostBytes operations, std::uint32_t index, const Options& options);
  Operation* Configure(std::uint32_t place, HostBytes entry, const Options& options);
  int ActionStart(std::uint32_t index, HostBytes operations, HostBytes actions, const BufferSource& buffers,
                  const Options& options);
  int Finish(std::uint32_t connection);
  int Refuse(const char* what, std::uint32_t index) const;

  CObject* const owner_;
  const char* const title_;
  CIspOperationRuntimeResourceTq11 engine_;
  SharedBlock programs_;                               // one for each place
  std::unique_ptr<Operation> operations_[2 * kNames];  // the global ones first
  std::bitset<kNames> localIsConfigured_;              // in this request
  struct {
    bool isRunning = false;
    sCIspBuffer result;
  } connections_[CIspOperationRuntimeResourceTq11::kConnectionsMax];
};
