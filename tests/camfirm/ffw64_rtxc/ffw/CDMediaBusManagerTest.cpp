/*
 * Checks the media bus manager against a simulated coprocessor that shares two rings and a window
 * of memory with it. Requests travel from the coprocessor's ring to the manager, which answers
 * them or passes buffers on to the callback registered for their SAP; the manager's own messages
 * go the other way. Regions of shared memory are named by handles and must be mapped before a
 * buffer in them can be sent. The later tests follow what is still out, buffers or identifiers,
 * while regions are unmapped and endpoints closed.
 */
#include "camfirm/ffw64_rtxc/ffw/CDMediaBusManager.h"

#include <cstring>
#include <optional>
#include <string>
#include <vector>

#include "standins/camhost/Coprocessor.h"
#include "tests/camfirm/BootedTest.h"

namespace {

// Their fields of 64 bits have no alignment: a plus copies one before it is compared.
using Header = sMediaBusHeader;
using Hello = sMediaBusHello;
using Remap = sCDMediaBusManagerEndPointRemapCmd;
using Buffers = sCDMediaBusManagerEndPointSendBufMsgCmd;

constexpr unsigned kDepth = 80;
constexpr unsigned kSAP = 2;
constexpr std::uint32_t kPage = camhost::SharedWindow::kPageBytes;

// Copies of what the callback was given, so that a test can look at them after it has returned.
struct Delivery {
  sCDMediaBusManagerRecvBufMsg message;
  std::string payload;
};

// The manager with endpoint 0 open to the coprocessor.
class CDMediaBusManagerTest : public BootedTest {
 protected:
  CDMediaBusManagerTest() {
    boot();
    firmware([this] {
      manager = new CDMediaBusManager("DMBusManager", nullptr, 50, kDepth, false, true);
      manager->Start();
    });
    EXPECT_EQ(open(0), 0);
    EXPECT_EQ(call([this] { return manager->RegSAP(0, kSAP, deliver, this); }), 0);
  }
  // This body runs before the members are destroyed, so the coprocessor and its rings are still
  // there while the manager is deleted.
  ~CDMediaBusManagerTest() override {
    firmware([this] { delete manager; });
  }

  static int deliver(sCDMediaBusManagerRecvBufMsg* message, unsigned length, void* payload, unsigned payloadLength,
                     void* test) {
    EXPECT_EQ(length, 188u);
    static_cast<CDMediaBusManagerTest*>(test)->delivery = {*message, {static_cast<char*>(payload), payloadLength}};
    return 0;
  }

  int call(const std::function<int()>& operation) {
    // Neither success nor ~0, so an operation that didn't finish satisfies no expectation. The
    // extra millisecond lets the messages it caused reach the coprocessor.
    int result = 1;
    firmware([&] { result = operation(); });
    script("run 1ms\n");
    return result;
  }
  int open(unsigned endpoint) {
    return call([=, this] {
      return manager->IpcEndpointSet(endpoint, coprocessor.toFirmware(), coprocessor.kRingBytes,
                                     coprocessor.fromFirmware(), coprocessor.kRingBytes,
                                     coprocessor.kDoorbell & 0x0fff'ffff, coprocessor.kDoorbellValue,
                                     coprocessor.kInterrupt, coprocessor.kAcknowledge, coprocessor.kAcknowledgeValue);
    });
  }
  unsigned state() {
    unsigned result = 99;
    EXPECT_EQ(call([&] { return manager->IpcEndpointState(0, result); }), 0);
    return result;
  }

  // Sends a request to the firmware; answers what comes back, if anything does.
  template <typename Message>
  std::optional<Message> request(Header::eCommand command, Message message, std::uint16_t identifier = 5,
                                 const std::string& payload = "") {
    message.header.command = command;
    // The length covers the message and its payload, which follows without a gap.
    message.header.length = static_cast<std::uint32_t>(sizeof message + payload.size());
    message.header.identifier = identifier;
    std::string bytes(reinterpret_cast<const char*>(&message), sizeof message);
    bytes += payload;
    // Cleared first, so that whatever is there afterwards was caused by this request.
    coprocessor.received.clear();
    EXPECT_TRUE(coprocessor.send(bytes.data(), static_cast<std::uint32_t>(bytes.size())));
    script("run 1ms\n");
    if (coprocessor.received.empty()) return std::nullopt;
    return last<Message>();
  }
  template <typename Message>
  Message last() {
    Message message;
    EXPECT_GE(coprocessor.received.back().size(), sizeof message);
    // The bytes are copied because a string gives no alignment for the message. Something must
    // have been received before, as back needs an element.
    std::memcpy(&message, coprocessor.received.back().data(), sizeof message);
    return message;
  }

  // Memory of the coprocessor's own, mapped by the firmware; answers its handle.
  std::uint32_t share(std::uint32_t size) {
    // A handle is the number of a page, so multiplying it by kPage gives the address back.
    const std::uint32_t handle = host.window.allocate(size, kPage) / kPage;
    const auto response = request(Header::Map, Remap{{}, handle, size});
    EXPECT_TRUE(response && response->header.isResponse && response->header.status == Header::Done);
    return handle;
  }
  static Buffers oneBuffer(std::uint32_t handle, std::uint64_t offset, std::uint64_t length) {
    Buffers message;
    message.sap = kSAP;
    message.count = 1;
    message.handle[0] = handle;
    message.offset[0] = offset;
    message.length[0] = length;
    return message;
  }
  int sendBack(const sCDMediaBusManagerRecvBufMsg& received) {
    return call([&] {
      // Turned into locals first: SendBufMsg takes pointers, and the message's own fields may not
      // be aligned. The payload goes out as four bytes, without its terminating zero.
      void* address = reinterpret_cast<void*>(received.address[0]);
      unsigned long length = received.length[0];
      unsigned region = received.region[0];
      char payload[] = "done";
      return manager->SendBufMsg(0, 7, payload, 4, 1, &address, &length, &region);
    });
  }
  bool logged(const char* text) const { return host.log.text().find(text) != std::string::npos; }

  CDMediaBusManager* manager = nullptr;
  camhost::Coprocessor coprocessor{machine, host.chip.interrupts, host.window};
  std::optional<Delivery> delivery;
};

TEST_F(CDMediaBusManagerTest, AnswersAHello) {
  const auto response = request(Header::Hello, Hello{{}, "hello DMBus\n"});
  ASSERT_TRUE(response);
  EXPECT_EQ(response->header.identifier, 5);
  EXPECT_EQ(response->header.isResponse, 1);
  EXPECT_STREQ(response->text, "hello DMBus ACK\n");
  // A request that carries this identifier is handled without an answer.
  EXPECT_FALSE(request(Header::Hello, Hello{}, Header::kNoResponse));
}

TEST_F(CDMediaBusManagerTest, SaysHelloWhenToldTo) {
  const auto command = [this](std::int32_t code) {
    sCIOObjectCmd record;
    record.code = code;
    record.word = MsgWord(28, 0, eMsgClass::Command);
    record.Set<std::uint32_t>(16, 1);
    record.Set<std::uint32_t>(20, 1);
    return call([&] { return manager->Cmd(&record, -1); });
  };
  EXPECT_EQ(command(0), 0);
  EXPECT_STREQ(last<Hello>().text, "hello DMBus\n");
  command(10);
  EXPECT_TRUE(logged("CDM: Got an unknown Command 10\n"));
}

TEST_F(CDMediaBusManagerTest, RefusesEndpointsThatCannotBe) {
  // Endpoint 0 is open already. The refusals below are for a ring without an address, one without
  // a length and one in the wrong memory; afterwards endpoint 0 must still work.
  EXPECT_EQ(open(0), ~0);
  EXPECT_EQ(open(4), ~0);
  const auto ring = [&](std::uint64_t address, std::uint64_t length) {
    return call([=, this] { return manager->IpcEndpointSet(1, address, length, address, length, 0, 0, 102, 0, 0); });
  };
  EXPECT_EQ(ring(0, 4096), ~0);
  EXPECT_EQ(ring(0x0200'0000, 0), ~0);
  EXPECT_EQ(ring(0x0020'0000, 4096), ~0);  // the firmware's own memory
  EXPECT_EQ(call([this] { return manager->IpcEndpointUnset(1); }), ~0);
  EXPECT_TRUE(logged("ASSERT: ffw64_rtxc/ffw/CDMediaBusManager, "));
  EXPECT_TRUE(request(Header::Hello, Hello{}));
}

TEST_F(CDMediaBusManagerTest, AMessageThatIsTooLongDoesNotBlockTheNext) {
  // Too long with its 1024 bytes of payload, the message gets no response, but it has to be taken
  // off the ring or the next one would never be reached.
  EXPECT_FALSE(request(Header::Hello, Hello{}, 5, std::string(1024, 'x')));
  EXPECT_TRUE(request(Header::Hello, Hello{}));
}

TEST_F(CDMediaBusManagerTest, SharesItsMemory) {
  unsigned slot = 99, handle = 0;
  void* memory = nullptr;
  // The manager gets the memory from the host and then asks the coprocessor to map it under the
  // same handle.
  ASSERT_EQ(call([&] { return manager->IpcSharedMemoryMalloc(0, 5000, slot, handle, memory); }), 0);
  ASSERT_NE(memory, nullptr);
  Remap asked = last<Remap>();
  EXPECT_EQ(asked.header.command, Header::Map);
  EXPECT_EQ(asked.header.length, 56u);
  EXPECT_EQ(asked.handle, handle);
  EXPECT_EQ(+asked.size, 5000u);

  request(Header::Buffers, oneBuffer(handle, 100, 200), 6, "result");
  ASSERT_TRUE(delivery);
  EXPECT_EQ(delivery->payload, "result");
  EXPECT_EQ(delivery->message.sap, kSAP);
  EXPECT_EQ(delivery->message.count, 1u);
  // The coprocessor names a place by handle and offset; the user gets a pointer, here 100 bytes
  // into the region, and the slot to give back with it.
  EXPECT_EQ(+delivery->message.address[0], reinterpret_cast<std::uintptr_t>(memory) + 100);
  EXPECT_EQ(+delivery->message.length[0], 200u);
  EXPECT_EQ(delivery->message.region[0], slot);

  EXPECT_EQ(sendBack(delivery->message), 0);
  const Buffers sent = last<Buffers>();
  EXPECT_EQ(sent.header.length, 212u + 4);
  EXPECT_EQ(sent.header.marker, Header::kMarker);
  EXPECT_EQ(sent.sap, 7u);
  EXPECT_EQ(sent.handle[0], handle);
  // On the way out the pointer becomes handle and offset again.
  EXPECT_EQ(+sent.offset[0], 100u);
  EXPECT_EQ(coprocessor.received.back().back(), 'e');

  // The address has to match the slot. This call frees nothing, so the next one can still succeed.
  EXPECT_EQ(call([&] { return manager->IpcSharedMemoryFree(0, nullptr, slot); }), ~0);
  EXPECT_EQ(call([&] { return manager->IpcSharedMemoryFree(0, memory, slot); }), 0);
  EXPECT_EQ(last<Remap>().header.command, Header::Unmap);
  EXPECT_EQ(host.window.sizeOf(handle * kPage), 0u);
}

// Each of these is acknowledged, and delivered to nobody.
TEST_F(CDMediaBusManagerTest, DropsBufferMessagesThatAreWrong) {
  const std::uint32_t handle = share(4096);
  Buffers otherSAP = oneBuffer(handle, 0, 1);
  otherSAP.sap = 3;
  Buffers tooMany = oneBuffer(handle, 0, 1);
  tooMany.count = 9;
  // The region has 4096 bytes: offset 4096 starts behind it, and 1 + 4096 ends one byte too far.
  // In the last case offset plus length wraps around to 1, so comparing the sum alone would let it
  // pass.
  for (const Buffers& message : {otherSAP, tooMany, oneBuffer(handle + 1, 0, 1), oneBuffer(handle, 4096, 1),
                                 oneBuffer(handle, 1, 4096), oneBuffer(handle, ~0ull, 2)}) {
    const auto response = request(Header::Buffers, message);
    ASSERT_TRUE(response);
    EXPECT_EQ(response->header.isResponse, 1);
    EXPECT_EQ(response->header.length, 212u);
    EXPECT_FALSE(delivery);
  }
  EXPECT_TRUE(logged("ERROR: couldn't find SAP callback registered\n"));
  EXPECT_TRUE(logged("ERROR: couldn't find shared buffer item\n"));
  // 96 + 4000 ends exactly at 4096 and is still inside.
  request(Header::Buffers, oneBuffer(handle, 96, 4000));
  EXPECT_TRUE(delivery);
}

TEST_F(CDMediaBusManagerTest, MapsAsManyRegionsAsThereAreSlots) {
  for (int i = 0; i < 32; ++i) share(100);
  const std::uint32_t handle = host.window.allocate(100, kPage) / kPage;
  EXPECT_EQ(request(Header::Map, Remap{{}, handle, 100})->header.status, Header::NoRoom);
  EXPECT_EQ(request(Header::Unmap, Remap{{}, handle, 100})->header.status, Header::NoMapping);
  // Each region of 100 bytes takes a page of its own, so handle - 1 is the last one shared above.
  // Unmapping it frees the slot that the new region then gets.
  EXPECT_EQ(request(Header::Unmap, Remap{{}, handle - 1, 100})->header.status, Header::Done);
  EXPECT_EQ(request(Header::Map, Remap{{}, handle, 100})->header.status, Header::Done);
}

TEST_F(CDMediaBusManagerTest, KeepsARegionWhileItHoldsABuffer) {
  const std::uint32_t handle = share(4096);
  request(Header::Buffers, oneBuffer(handle, 0, 10));
  ASSERT_TRUE(delivery);
  // The coprocessor is told that the region is unmapped, but its memory stays as long as the user
  // holds a buffer in it.
  EXPECT_EQ(request(Header::Unmap, Remap{{}, handle, 4096})->header.status, Header::Done);
  EXPECT_NE(host.window.sizeOf(handle * kPage), 0u);
  // Nothing can be sent from the region any more, so the call fails. It still counts as giving the
  // buffer back, and that releases the memory.
  EXPECT_EQ(sendBack(delivery->message), ~0);
  EXPECT_EQ(host.window.sizeOf(handle * kPage), 0u);
}

TEST_F(CDMediaBusManagerTest, ClosesWhenTheLastBufferIsBack) {
  const std::uint32_t handle = share(4096);
  request(Header::Buffers, oneBuffer(handle, 0, 10));
  ASSERT_TRUE(delivery);
  EXPECT_EQ(call([this] { return manager->IpcEndpointUnset(0); }), 0);
  // The endpoint is closing and can't be opened again until the buffer is back. Sending it back
  // fails, yet completes the closing and leads to state 0.
  EXPECT_EQ(state(), 2u);
  EXPECT_EQ(open(0), ~0);
  EXPECT_EQ(sendBack(delivery->message), ~0);
  EXPECT_EQ(state(), 0u);
  EXPECT_EQ(sendBack(delivery->message), ~0);
  EXPECT_TRUE(logged("Recieved a SendBufMsg command during idle state 0\n"));
  EXPECT_EQ(open(0), 0);
  EXPECT_TRUE(request(Header::Hello, Hello{}));
}

TEST_F(CDMediaBusManagerTest, LeavesNothingUnreadBehind) {
  auto& ring = *host.window.at<IopRingHeader>(coprocessor.toFirmware());
  // Moves the write offset as if 64 bytes had come. Closing must skip them, or the endpoint would
  // read them as a message once it is opened again.
  ring.writeOffset += 64;  // The coprocessor has written, and not rung yet.
  EXPECT_EQ(call([this] { return manager->IpcEndpointUnset(0); }), 0);
  EXPECT_EQ(ring.readOffset, ring.writeOffset);
  EXPECT_EQ(open(0), 0);
  EXPECT_TRUE(request(Header::Hello, Hello{}));
}

TEST_F(CDMediaBusManagerTest, WaitsForResponsesWhenAllIdentifiersAreOut) {
  // Without responses each message keeps its identifier, so 80 can be sent and the next one is
  // refused.
  coprocessor.answers = false;
  const auto send = [this] {
    return call([this] { return manager->SendBufMsg(0, 7, nullptr, 0, 0, nullptr, nullptr, nullptr); });
  };
  for (unsigned i = 0; i < kDepth; ++i) ASSERT_EQ(send(), 0) << i;
  EXPECT_EQ(send(), ~0);
  EXPECT_TRUE(logged("Run out of cmdDepth !!!\n"));
  // The last message turned into its own response gives back one identifier, and the next message
  // has to use exactly that one.
  Buffers response = last<Buffers>();
  response.header.isResponse = 1;
  coprocessor.send(response);
  script("run 1ms\n");
  EXPECT_EQ(send(), 0);
  EXPECT_EQ(last<Buffers>().header.identifier, response.header.identifier);
}

}  // namespace
