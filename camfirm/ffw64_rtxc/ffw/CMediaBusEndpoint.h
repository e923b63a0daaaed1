#pragma once

#include <array>
#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CIndexPool.h"
#include "camfirm/ffw64_rtxc/kernel/KernelIds.h"
#include "interproc/MediaBusMessage.h"

class CDMediaBusManager;
class CIOPRingBuffer;

#pragma pack(push, 4)
// A buffer message as its receiver gets it. The regions are references for sending the buffers back.
struct sCDMediaBusManagerRecvBufMsg {
  static constexpr std::uint32_t kBuffersMax = sCDMediaBusManagerEndPointSendBufMsgCmd::kBuffersMax;

  std::uint32_t header[5] = {};  // as in the message
  std::uint32_t sap = 0;
  std::uint32_t count = 0;
  std::uint64_t address[kBuffersMax] = {};
  std::uint64_t length[kBuffersMax] = {};
  std::uint32_t region[kBuffersMax] = {};
};
#pragma pack(pop)
static_assert(sizeof(sCDMediaBusManagerRecvBufMsg) == 188);

using MediaBusSAPCallback = int (*)(sCDMediaBusManagerRecvBufMsg* message, unsigned messageLength, void* payload,
                                    unsigned payloadLength, void* context);

enum eMediaBusEndpointState : std::uint32_t {
  ECDMEDIABUSMANGER_ENDPOINT_CB_STATE_IDLE = 0,
  ECDMEDIABUSMANGER_ENDPOINT_CB_STATE_RUNNING = 1,
  ECDMEDIABUSMANGER_ENDPOINT_CB_STATE_CLOSING = 2,  // the firmware still holds buffers of the coprocessor's regions
};

// Arguments and results of the operations below.
struct sMediaBusRings {
  unsigned endpoint;
  int inInterrupt;
  std::uint64_t inAddress;
  std::uint64_t inLength;
  std::uint64_t inRegister;  // acknowledges the interrupt
  std::uint64_t outAddress;
  std::uint64_t outLength;
  std::uint64_t outRegister;  // the coprocessor's doorbell
  std::uint32_t inValue;
  std::uint32_t outValue;
};

struct sMediaBusMemory {
  unsigned endpoint;
  unsigned slot;
  unsigned handle;
  std::uint64_t size;
  void* address;
};

struct sMediaBusBuffers {
  unsigned endpoint;
  unsigned sap;
  void* payload;
  unsigned payloadLength;
  unsigned count;
  void** addresses;
  unsigned long* lengths;
  unsigned* regions;
};

struct sMediaBusSAP {
  unsigned endpoint;
  unsigned number;
  MediaBusSAPCallback callback;
  void* context;
};

struct sMediaBusState {
  unsigned endpoint;
  unsigned state;
};

// One connection to the coprocessor. All of it runs in the manager's task; operations answer 0 or all ones.
class CMediaBusEndpoint {
 public:
  CMediaBusEndpoint(CDMediaBusManager& manager, std::uint64_t commandDepth);
  ~CMediaBusEndpoint();
  CMediaBusEndpoint(const CMediaBusEndpoint&) = delete;
  CMediaBusEndpoint& operator=(const CMediaBusEndpoint&) = delete;

  SemaphoreId Semaphore() const { return messages_; }  // signalled when the coprocessor has written
  bool IsRunning() const { return state_ == ECDMEDIABUSMANGER_ENDPOINT_CB_STATE_RUNNING; }
  void Serve();
  int SayHello();

  int Open(sMediaBusRings& rings);
  int Close(sMediaBusState&);
  int Allocate(sMediaBusMemory& memory);
  int Free(sMediaBusMemory& memory);
  int Send(sMediaBusBuffers& buffers);
  int Register(sMediaBusSAP& sap);
  int Unregister(sMediaBusSAP& sap);
  int StateGet(sMediaBusState& state);

 private:
  struct Region {
    std::uint32_t handle = 0;
    std::uint64_t size = 0;
    std::uint8_t* address = nullptr;  // null: the slot is free
    std::uint32_t held = 0;           // buffers that the firmware was sent and has not sent back
    bool leaving = false;             // is unmapped with the last of them
  };
  using Regions = std::array<Region, 32>;
  using BufferMessage = sCDMediaBusManagerEndPointSendBufMsgCmd;

  void DeleteRings();
  Region* Find(Regions& regions, std::uint32_t handle, std::uint64_t size);
  Region* Referenced(unsigned reference);
  static void Release(Region& region);
  static void LocalFree(Region& region);
  bool HoldsRemote() const;
  sMediaBusSAP* FindSAP(unsigned number);

  // Messages begin with their header.
  int Request(void* message, sMediaBusHeader::eCommand command, std::uint32_t length, bool awaitsResponse = true);
  int Answer(void* message, std::uint32_t length);

  void Receive(std::uint32_t length);
  int Execute(std::uint32_t length);
  int AnswerHello();
  int Map();
  int Unmap();
  int ReceiveBuffers(std::uint32_t length);
  bool Locate(const BufferMessage& message, std::uint32_t index, sCDMediaBusManagerRecvBufMsg& received);
  bool Name(const sMediaBusBuffers& buffers, unsigned index, BufferMessage& message);

  CDMediaBusManager& manager_;
  SemaphoreId messages_;
  eMediaBusEndpointState state_ = ECDMEDIABUSMANGER_ENDPOINT_CB_STATE_IDLE;
  CIOPRingBuffer* in_ = nullptr;
  CIOPRingBuffer* out_ = nullptr;
  CIndexPool identifiers_;                  // of requests without a response
  std::array<sMediaBusSAP, 16> saps_ = {};  // without a callback: free
  Regions local_;                           // allocated for the coprocessor
  Regions remote_;                          // mapped at its request
  alignas(8) std::uint8_t message_[1024];   // the one being received or sent
};
