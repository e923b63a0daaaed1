/*
 * Puts two ring buffer objects over one block of memory, as the two ends of a message channel. The
 * fixture's writer is constructed first and sets up the header, then the tests build their own
 * readers on it. Messages pass through the memory and its offsets, while the doorbell register and
 * the interrupt serve to wake a reader that waits.
 */
#include "camfirm/ffw64_rtxc/ffw/CIOPRingBuffer.h"

#include <cstring>
#include <string>

#include "hardware/Hw.h"
#include "tests/camfirm/LogCapture.h"
#include "tests/camfirm/Printed.h"
#include "tests/camfirm/ffw64_rtxc/ffw/rtxc/InterruptTest.h"

namespace {

constexpr int kIrq = 103;
constexpr long kSemaphore = 1;
constexpr std::uint64_t kDoorbell = 0x2'2BAA'4100;  // a register that keeps what was written
constexpr std::uint32_t kDoorbellValue = 0x80;

class CIOPRingBufferTest : public InterruptTest {
 protected:
  static constexpr std::uint64_t kSize = sizeof(IopRingHeader) + 1024;

  static std::uint64_t now() { return time; }
  // Fixes the argument at 5 and the tag at 6; ReadMessage hands them back tag first.
  int write(const std::string& text) { return writer.WriteMessage(text.data(), text.size(), 5, 6); }
  // Returns "-" for a failed read, so that an empty message, which reads as "", can be told from
  // no message. The length goes in as the buffer's size and comes back as the message's.
  static std::string read(CIOPRingBuffer& ring, bool wait = false) {
    char buffer[256];
    unsigned long length = sizeof buffer;
    return ring.ReadMessage(buffer, length, wait, nullptr, nullptr, nullptr) == 0 ? std::string(buffer, length) : "-";
  }

  inline static std::uint64_t time;
  struct alignas(64) {
    IopRingHeader header;
    std::uint8_t items[1024];
  } memory;
  CIOPRingBuffer writer{"IpcRingBufferOut", nullptr,        &memory, kSize,  false, kIrq, 0,
                        kDoorbell,          kDoorbellValue, true,    nullptr};
};

TEST_F(CIOPRingBufferTest, MessagesArriveWithTagAndArgument) {
  EXPECT_EQ(memory.header.length, 1024u);
  EXPECT_EQ(memory.header.version, 0x00070000u);
  CIOPRingBuffer reader("IpcRingBufferIn", nullptr, &memory, 0, true, -1, 0, 0, 0, false, nullptr);
  EXPECT_EQ(read(reader), "-");
  EXPECT_EQ(read(reader, true), "-");  // nothing to wait on
  EXPECT_EQ(write("first"), 0);
  EXPECT_EQ(HwRead32(kDoorbell), kDoorbellValue);
  EXPECT_EQ(write(""), 0);

  char buffer[8];
  unsigned long length = sizeof buffer, tag, argument;
  unsigned version;
  EXPECT_EQ(reader.ReadMessage(buffer, length, false, &tag, &argument, &version), 0);
  EXPECT_EQ(std::string(buffer, length), "first");
  EXPECT_EQ(argument, 5u);
  EXPECT_EQ(tag, 6u);
  // The upper half of the header's 0x00070000.
  EXPECT_EQ(version, 7u);
  EXPECT_EQ(read(reader), "");
  EXPECT_EQ(read(reader), "-");
}

TEST_F(CIOPRingBufferTest, MessagesGoRoundTheEnd) {
  CIOPRingBuffer reader("reader", nullptr, &memory, kSize, true, -1, 0, 0, 0, false, nullptr);
  for (int i = 0; i < 100; ++i) {
    const std::string text(7 * i % 250, static_cast<char>('a' + i % 26));
    ASSERT_EQ(write(text), 0);
    ASSERT_EQ(read(reader), text);
  }
  int fitting = 0;
  while (write(std::string(48, 'x')) == 0) ++fitting;
  // A 48-byte message takes 64 of the 1024 bytes, so sixteen would fill the ring; the last 64
  // bytes stay free.
  EXPECT_EQ(fitting, 15);
  reader.DiscardAllMessage();
  EXPECT_EQ(read(reader), "-");
}

TEST_F(CIOPRingBufferTest, AnItemThatCannotBeReadStays) {
  CIOPRingBuffer reader("reader", nullptr, &memory, kSize, true, -1, 0, 0, 0, false, nullptr);
  write("too long");
  LogCapture log;
  char buffer[7];
  // One byte short of the message. The read fails and leaves the item, which a larger buffer then
  // gets.
  unsigned long length = sizeof buffer;
  EXPECT_EQ(reader.ReadMessage(buffer, length, false, nullptr, nullptr, nullptr), ~0);
  EXPECT_NE(log.take().find("IOP Ring buffer skip item with larger size"), std::string::npos);
  EXPECT_EQ(read(reader), "too long");

  write("damaged");
  const std::uint32_t damaged = 2000;
  // The item's length lies four bytes in. 2000 is more than the whole ring holds, so the read
  // fails without moving the read offset, which stays at 64, just behind the first item.
  std::memcpy(memory.items + memory.header.readOffset + 4, &damaged, sizeof damaged);
  EXPECT_EQ(read(reader), "-");
  ringbufferInfo info;
  reader.DebugInfo(&info);
  EXPECT_EQ(info.readOffset, 64u);
  EXPECT_EQ(info.writeOffset, 128u);
  EXPECT_EQ(info.read, 1u);
}

TEST_F(CIOPRingBufferTest, ThePeersLengthIsBoundedByTheSize) {
  memory.header.length = ~0u;
  // A header length of ~0 is cut to what the size allows: kSize is 192 + 1024 = 1216, and a size
  // of 192 covers the header alone.
  for (const auto& [size, shown] : {std::pair{kSize, "bufLen is 1216\n"}, {sizeof(IopRingHeader), "bufLen is 192\n"}}) {
    CIOPRingBuffer reader("reader", nullptr, &memory, size, true, -1, 0, 0, 0, false, nullptr);
    CObject& object = reader;
    object.Info(Printed::print);
    EXPECT_NE(Printed::take().find(shown), std::string::npos);
  }
}

TEST_F(CIOPRingBufferTest, TheInterruptWakesTheReader) {
  time = 1000;
  CIOPRingBuffer reader("reader", nullptr, &memory, 0, true, kIrq, kSemaphore, kDoorbell, 1, false, now);
  EXPECT_EQ(KS_inqsema(kSemaphore), 0);  // to look at messages that are there already
  LogCapture log;
  // The semaphore starts out signalled, so this wait ends at once and finds the ring empty. It
  // also uses up that signal, which lets the next read block until the interrupt.
  EXPECT_EQ(read(reader, true), "-");
  EXPECT_NE(log.take().find("IOP racing"), std::string::npos);

  std::string received;
  spawn(50, [&] { received = read(reader, true); });
  write("wake up");
  EXPECT_EQ(received, "");
  raise(kIrq);
  EXPECT_EQ(received, "wake up");
  EXPECT_EQ(HwRead32(kDoorbell), 1u);  // acknowledged

  // With the interrupt at 1000 these make three, the 0x3 in the count line, at intervals of 300
  // (0x12c) and 20 (0x14).
  for (const int interval : {300, 20}) {
    time += interval;
    raise(kIrq);
  }
  CObject& object = reader;
  object.Info(Printed::print);
  const std::string printed = Printed::take();
  EXPECT_NE(printed.find("count (0x1 0x0 0x3)\n"), std::string::npos) << printed;
  EXPECT_NE(printed.find("int (0x12c 0x14 0x1320)\n"), std::string::npos) << printed;
}

}  // namespace
