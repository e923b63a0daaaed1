/*
 * Builds packets with both framings and feeds them back to a receiver, which must find them again
 * in a stream of bytes. Sending goes through init(), append() and finish(), or through build() for
 * control packets; receiving repeats hold(), parse() and consume(). The helpers make whole packets
 * as strings, so that tests can damage, join or cut them before parsing. Size limits and the rules
 * for control packets are checked on small buffers that fit to the byte.
 */
#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "sensfirm/Vnx/serial/BasebandPacket.h"
#include "sensfirm/Vnx/serial/SyncFramedPacket.h"
#include "tests/sensfirm/Vnx/HubTest.h"

namespace {

using namespace std::string_literals;

std::string text(std::span<const std::uint8_t> bytes) { return {bytes.begin(), bytes.end()}; }

// The payloads that a packet finds in the bytes, which come one by one. Bad packets are "bad".
std::vector<std::string> parse(FramedPacket& packet, const std::string& bytes) {
  // One byte can settle more than one result, so the inner loop goes on until the packet asks for
  // more. Payloads are copied before consume() gives up their bytes. Without consume() after good
  // and bad results alike, the loop would not get past them.
  std::vector<std::string> found;
  for (const char byte : bytes) {
    const auto next = static_cast<std::uint8_t>(byte);
    packet.hold(&next, 1);
    for (;;) {
      const FramedPacket::Parsed parsed = packet.parse();
      if (parsed == FramedPacket::kIncomplete) break;
      found.push_back(parsed == FramedPacket::kComplete ? text(packet.payload()) : "bad");
      packet.consume();
    }
  }
  return found;
}

// Expects a packet that has been initialised. finish() comes before the bytes are taken, and the
// result is a copy, so it outlives the caller's local buffer.
template <typename Packet>
std::string make(Packet& packet, const std::string& payload) {
  EXPECT_EQ(packet.append(payload.data(), payload.size()), VNX_ST_OK);
  packet.finish();
  return {reinterpret_cast<const char*>(packet.data()), packet.totalLength()};
}

std::string makeSync(const std::string& payload, SyncFramedPacket::Header header = SyncFramedPacket::kShort) {
  std::uint8_t buffer[600];
  SyncFramedPacket packet(buffer, header);
  packet.init(3, 7, FramedPacket::kLast);
  packet.sequence = 9;
  return make(packet, payload);
}

std::string makeBaseband(const std::string& payload) {
  std::uint8_t buffer[300];
  BasebandPacket packet(buffer);
  packet.init(0, 32, 0);
  return make(packet, payload);
}

TEST(SyncFramedPacketTest, WritesItsHeader) {
  // Type 3, length 2, class 7 and sequence 9 can be seen in the header. "ab" is a literal of its
  // own because both letters are hex digits and would be read as part of \xdd.
  EXPECT_EQ(makeSync("ab"), "\x55\x29\x03\x02\x07\x09\x86\xdd"s + "ab");
  const std::string longPacket = makeSync(std::string(300, 'x'), SyncFramedPacket::kLong);
  EXPECT_EQ(longPacket.substr(0, 6), "\x55\x2a\0\0\x07\x09"s);
  // The long form leaves the short type and length at 0 and puts them behind the first eight
  // bytes: 0x012c is 300, low byte first, followed by type 3.
  EXPECT_EQ(longPacket.substr(8, 8), "\x2c\x01\x03\0\0\0\0\0"s);
}

TEST(SyncFramedPacketTest, PacketsAreFoundAmongOtherBytes) {
  std::string flipped = makeSync("flipped");
  // The header takes 8 bytes, so this changes one bit in the second letter of the payload.
  flipped[9] ^= 1;
  std::uint8_t buffer[64];
  SyncFramedPacket packet(buffer);
  // Plain noise is skipped without a result. The false start 0x55 0x07 counts as one bad packet
  // and must not swallow "two", which follows directly. An empty payload is a valid packet.
  const std::string bytes = "noise" + makeSync("one") + "\x55\x07" + makeSync("two") + flipped +
                            makeSync("long", SyncFramedPacket::kLong) + makeSync("");
  EXPECT_EQ(parse(packet, bytes), (std::vector<std::string>{"one", "bad", "two", "bad", "long", ""}));
  // 57 bytes and the header of 8 make 65, one more than the buffer holds. What the remaining bytes
  // turn into does not matter, so just the first result is checked.
  EXPECT_EQ(parse(packet, makeSync(std::string(57, 'x'))).front(), "bad");
}

TEST(SyncFramedPacketTest, AReceivedPacketHasItsFields) {
  // The receiver is not told which header to expect; it has to recognise both.
  for (const auto header : {SyncFramedPacket::kShort, SyncFramedPacket::kLong}) {
    std::uint8_t buffer[64];
    SyncFramedPacket packet(buffer);
    const std::string bytes = makeSync("payload", header);
    packet.hold(reinterpret_cast<const std::uint8_t*>(bytes.data()), bytes.size());
    ASSERT_EQ(packet.parse(), FramedPacket::kComplete);
    EXPECT_EQ(packet.type, 3);
    EXPECT_EQ(packet.packetClass, 7);
    EXPECT_EQ(packet.sequence, 9);
    EXPECT_EQ(packet.flags, FramedPacket::kLast);
    EXPECT_EQ(packet.classify(), FramedPacket::kData);
  }
}

TEST(SyncFramedPacketTest, ControlPacketsHaveKinds) {
  std::uint8_t sequence = 0;
  for (const auto kind :
       {FramedPacket::kWake, FramedPacket::kSleep, FramedPacket::kAcknowledgement, FramedPacket::kNotification}) {
    // Eight bytes are just the header: these control packets have no payload.
    std::uint8_t buffer[8], received[8];
    SyncFramedPacket control(buffer), packet(received);
    EXPECT_EQ(control.build(kind, 5, nullptr, 0, nullptr, nullptr), VNX_ST_OK);
    EXPECT_TRUE(control.busy);
    packet.hold(control.data(), control.totalLength());
    ASSERT_EQ(packet.parse(), FramedPacket::kComplete);
    EXPECT_EQ(packet.classify(), kind);
    EXPECT_EQ(packet.type, 5);
    // The wake packet comes first and has no predecessor to compare with. The others count on by
    // one although each round uses new objects, so the counter does not belong to a single packet.
    // The cast lets 255 be followed by 0.
    if (kind != FramedPacket::kWake) {
      EXPECT_EQ(packet.sequence, static_cast<std::uint8_t>(sequence + 1));
    }
    sequence = packet.sequence;
  }
}

TEST(SyncFramedPacketTest, ADataPacketMayFollowAControlPacketThatFailed) {
  // Room for the header and one byte, so the two bytes of the first packet cannot fit.
  std::uint8_t buffer[9], received[9];
  SyncFramedPacket packet(buffer), other(received);
  EXPECT_EQ(packet.build(FramedPacket::kAcknowledgement, 0, "12", 2, nullptr, nullptr), VNX_ST_BAD_ARGUMENT);
  // init() has to clear the kind that the failed build left, or the data packet would arrive as an
  // acknowledgement.
  packet.init(0, 0, 0);
  const std::string bytes = make(packet, "1");
  other.hold(reinterpret_cast<const std::uint8_t*>(bytes.data()), bytes.size());
  ASSERT_EQ(other.parse(), FramedPacket::kComplete);
  EXPECT_EQ(other.classify(), FramedPacket::kData);
}

TEST(SyncFramedPacketTest, APayloadMustFit) {
  std::uint8_t buffer[600];
  // The header leaves 8 of the 16 bytes. After "12345", four more would make 9 and are refused
  // without a trace; three fill the buffer exactly.
  SyncFramedPacket small(std::span(buffer, 16));
  EXPECT_EQ(small.append("12345", 5), VNX_ST_OK);
  EXPECT_EQ(small.append("6789", 4), VNX_ST_BAD_ARGUMENT);
  EXPECT_EQ(small.append("678", 3), VNX_ST_OK);
  EXPECT_EQ(text(small.payload()), "12345678");
  SyncFramedPacket shortHeader(buffer);
  // The buffer is large enough here, but a length of 256 does not fit the single length byte of
  // the short header.
  EXPECT_EQ(shortHeader.append(std::string(256, 'x').data(), 256), VNX_ST_BAD_ARGUMENT);
}

TEST(BasebandPacketTest, PacketsAreFoundAmongOtherBytes) {
  std::string flipped = makeBaseband("flipped");
  flipped[9] ^= 1;
  std::string shorter = makeBaseband("");
  // Damages a packet without payload. An intact one follows it, and the parser must recover in
  // time to find it.
  shorter[4] = 9;
  std::uint8_t buffer[64];
  BasebandPacket packet(buffer);
  const std::string bytes =
      "noise O OC" + makeBaseband("one") + flipped + makeBaseband("two") + shorter + makeBaseband("");
  EXPECT_EQ(parse(packet, bytes), (std::vector<std::string>{"one", "bad", "two", "bad", ""}));
  // The framing adds 10 bytes, and 65 do not fit into 64. Unlike the other framing's test, this
  // one expects a single bad result for the whole packet.
  EXPECT_EQ(parse(packet, makeBaseband(std::string(55, 'x'))), (std::vector<std::string>{"bad"}));
}

TEST(BasebandPacketTest, WakePacketsCarryThePrefix) {
  // Exactly the size of the wake packet: 10 bytes of framing, one for the kind and 32 for the
  // prefix.
  std::uint8_t buffer[43];
  BasebandPacket control(buffer);
  const std::string prefix(32, 'p');
  EXPECT_EQ(BasebandPacket::setDefaultPrefix(prefix.data(), prefix.size()), VNX_ST_OK);
  control.build(FramedPacket::kWake, 0, nullptr, 0, nullptr, nullptr);
  // The kind is the first payload byte, 0 for wake and 1 for sleep. The prefix is added to the
  // wake packet alone.
  EXPECT_EQ(text(control.payload()), '\0' + prefix);
  EXPECT_EQ(control.classify(), FramedPacket::kWake);
  control.build(FramedPacket::kSleep, 0, nullptr, 0, nullptr, nullptr);
  EXPECT_EQ(text(control.payload()), "\1");
  EXPECT_EQ(control.classify(), FramedPacket::kSleep);
  // The prefix is shared by the whole class, so it is taken back for the tests that follow.
  BasebandPacket::setDefaultPrefix("", 0);
}

using BasebandPacketPanicTest = HubTest;
TEST_F(BasebandPacketPanicTest, ThereIsNoPlaceForAType) {
  runToPanic("BasebandPacket:64", [] {
    std::uint8_t buffer[16];
    BasebandPacket packet(buffer);
    // Any type but 0 has nowhere to go in this framing, and losing it silently would be worse than
    // a panic.
    packet.init(1, 32, 0);
    packet.finish();
  });
}

}  // namespace
