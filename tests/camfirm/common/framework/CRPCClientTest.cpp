#include "camfirm/common/framework/CRPCClient.h"

#include <cstring>

#include "camfirm/common/framework/TracePoint.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/ffw64_rtxc/ffw/CRoot.h"
#include "tests/camfirm/BootedTest.h"

namespace {

constexpr std::uint32_t kEverySubkind8 = 1 << 8;

class CRPCClientTest : public BootedTest {
 protected:
  CRPCClientTest() {
    boot();
    firmware([this] {
      const CEnvironment& channels = *CEnvironment::instance;
      client = new CRPCClient("RPCDaemon", nullptr, 56, channels.ChannelManagerGet("IO_T2H"),
                              channels.ChannelIndexGet("IO_T2H"));
      client->EnabledSet(1);
    });
    property(CRPCClient::kPropertyWrite, 0x1602, kEverySubkind8);
  }
  ~CRPCClientTest() override {
    firmware([this] {
      delete client;
      delete CRoot::Instance();
    });
  }

  // The client's answer, in the same words.
  std::vector<std::uint32_t> command(CRPCClient::eCmd code, const std::vector<std::uint32_t>& words) {
    sCIOObjectCmd record;
    record.code = code;
    std::memcpy(record.payload, words.data(), 4 * words.size());
    firmware([&] { EXPECT_EQ(client->Cmd(&record, -1), 0); });
    std::vector<std::uint32_t> answer(words.size());
    std::memcpy(answer.data(), record.payload, 4 * answer.size());
    return answer;
  }
  std::uint32_t property(CRPCClient::eCmd access, std::uint32_t identifier, std::uint32_t value = 0) {
    return command(access, {0, 0, 0, 0, identifier, value})[5];
  }

  void trace(int count) {
    for (int i = 0; i < count; ++i) client->TracePost2Host(8, 8, ++traced, 0, 0, 0);
  }
  // The count of the next block, and its first record's number.
  std::string block() { return script("receive IO_T2H 1s\nprint u32(message+12) u32(message+32)\n"); }

  CRPCClient* client;
  std::uint32_t traced = 0;
};

TEST_F(CRPCClientTest, NotifiesTheHost) {
  firmware([this] {
    EXPECT_EQ(client->ErrorNotification(3, 4, 5), 0);
    EXPECT_EQ(client->ControllerNotification(0xe01, 2), 0);
  });
  EXPECT_EQ(script("receive IO_T2H\n"
                   "print first second bytes(message, 20)\n"
                   "receive IO_T2H\n"
                   "print first second bytes(message, 12)\n"),
            "IO_T2H: 0xe02 status 0\n"
            "20 20 00 00 00 00 02 0e 00 00 05 00 00 00 03 00 00 00 04 00 00 00\n"
            "IO_T2H: 0xe01 status 0\n"
            "12 12 00 00 00 00 01 0e 00 00 02 00 00 00\n");
}

TEST_F(CRPCClientTest, DropsEverythingWhileDisabled) {
  firmware([this] {
    client->EnabledSet(0);
    EXPECT_EQ(client->ErrorNotification(3, 4, 5), 0);
    EXPECT_EQ(client->FileRead("name", 4, nullptr, 0, 0), 0);
    trace(65);
    client->Suspend();
  });
  EXPECT_EQ(script("run 50ms\nprint waiting(\"IO_T2H\")\n"), "0\n");
}

TEST_F(CRPCClientTest, TellsWhatItDrops) {
  script("reply IO_T2H never\n");
  int dropped = 0;
  firmware([&] {
    for (int i = 0; i < 67; ++i) dropped += client->ErrorNotification(0, 0, 0);
  });
  EXPECT_EQ(dropped, 2) << "64 wait while the host has one";
  EXPECT_NE(host.log.text().find("RPCDaemon: Error notification dropped"), std::string::npos);
  script("reply IO_T2H 0\nreturn IO_T2H\n");
}

TEST_F(CRPCClientTest, SendsTraceRecordsWhenNoMoreCome) {
  firmware([this] {
    client->TracePost2Host(8, 7, 0, 0, 0, 0);
    client->TracePost2Host(8, 8, 0x101, 2, 3, 4);
    TracePoint(KTRACE_EVENT_MSC_READY);
  });
  EXPECT_EQ(script("run 9ms\nprint waiting(\"IO_T2H\")\n"), "0\n");
  EXPECT_EQ(script("receive IO_T2H 2ms\n"
                   "print first u32(message+12) bytes(message+16, 32) u32(message+48+32)\n"
                   "expect u64(message+56) >= 3000  # microseconds\n"),
            "IO_T2H: 0xe05 status 0\n"
            "3088 2 00 00 00 00 04 0e 00 00 00 00 00 00 08 08 00 00 01 01 00 00 02 00 00 00 03 00 00 00 04 00 00 00 "
            "422\n");
}

TEST_F(CRPCClientTest, SelectsTraceRecordsByMask) {
  const struct {
    std::uint32_t mask;
    unsigned long kind;
    int subkind;
    bool sent;
  } cases[] = {{1u << 9, 8, 9, true},   {1u << 9, 8, 41, true}, {1u << 9, 8, 8, false}, {1u << 28, 9, 1, true},
               {1u << 28, 8, 1, false}, {1u << 6, 6, 1, true},  {0, 8, 8, false}};
  for (const auto& [mask, kind, subkind, sent] : cases) {
    property(CRPCClient::kPropertyWrite, 0x1602, mask);
    firmware([&] {
      client->TracePost2Host(kind, subkind, 0, 0, 0, 0);
      client->Suspend();
    });
    EXPECT_EQ(host.channels.find("IO_T2H")->arrivals.size(), sent) << mask << ' ' << kind << ' ' << subkind;
    host.channels.find("IO_T2H")->arrivals.clear();
  }
}

TEST_F(CRPCClientTest, SendsAFullBufferWhileTheOtherFills) {
  firmware([this] { trace(64); });
  EXPECT_EQ(script("print waiting(\"IO_T2H\")\n"), "0\n");
  firmware([this] { trace(1); });
  EXPECT_EQ(block(), "IO_T2H: 0xe05 status 0\n64 1\n");
  EXPECT_EQ(block(), "IO_T2H: 0xe05 status 0\n1 65\n");
}

// The host is slow, and the client's pipe too full for the request to send a buffer.
TEST_F(CRPCClientTest, TracesAgainAfterRecordsWereDropped) {
  script("reply IO_T2H never\n");
  firmware([this] {
    for (int i = 0; i < 65; ++i) client->ErrorNotification(0, 0, 0);
    trace(128);
  });
  EXPECT_EQ(host.log.text().find("Both ping and pong"), std::string::npos);
  EXPECT_NE(host.log.text().find("RPCDaemon: KTrace lost"), std::string::npos);
  firmware([this] { trace(1); });
  EXPECT_NE(host.log.text().find("Both ping and pong trace buffer is full!"), std::string::npos);

  script("receive IO_T2H\nreply IO_T2H 0\nreturn IO_T2H\n");
  EXPECT_EQ(block(), "IO_T2H: 0xe05 status 0\n64 1\n");
  EXPECT_EQ(block(), "IO_T2H: 0xe05 status 0\n64 65\n");
  script("repeat 64\nreceive IO_T2H\nend\n");
  firmware([this] { trace(1); });
  EXPECT_EQ(block(), "IO_T2H: 0xe05 status 0\n1 130\n");
}

// New records fill both buffers while the host still takes the last ones.
TEST_F(CRPCClientTest, ServesRequestsBetweenTheTraces) {
  script("reply IO_T2H 3ms\n");
  static bool served;
  CRPCClient::_sRPCUserRequestCmd request = {};
  request.noWait = 1;
  request.completion = [](CRPCClient::_sRPCUserRequestCmd*, std::uint32_t) { served = true; };
  firmware([&] {
    trace(130);
    client->SendUserRequest(&request);
    for (int ms = 0; ms < 100 && !served; ++ms) {
      trace(130);
      KS_delay(0, 1);
    }
  });
  EXPECT_TRUE(served);
}

// Meanwhile the client waits for another answer.
TEST_F(CRPCClientTest, SendsTheTraceBeforeASuspend) {
  script("reply IO_T2H 3ms\n");
  firmware([this] {
    client->ErrorNotification(0, 0, 0);
    trace(70);
    client->Suspend();
  });
  EXPECT_EQ(script("expect now() < 1000000\nprint waiting(\"IO_T2H\")\n"), "3\n");
}

TEST_F(CRPCClientTest, CarriesRequests) {
  CRPCClient::_sRPCUserRequestCmd request = {};
  request.noWait = 1;
  request.identifier = 77;
  request.bufferTot = 9;
  request.buffers[0] = {0x1234, 16, 1};
  request.buffers[7] = {0x5678, 32, 2};
  static std::uint32_t result;
  request.context = &result;
  request.completion = [](CRPCClient::_sRPCUserRequestCmd* done, std::uint32_t answer) {
    *static_cast<std::uint32_t*>(done->context) = answer + done->sequence;
  };
  request.sequence = 100;
  script("reply IO_T2H never\n");
  firmware([&] { EXPECT_EQ(client->SendUserRequest(&request), 0); });
  EXPECT_EQ(script("receive IO_T2H\n"
                   "print first u32(message+8) u32(message+12) u32(message+64) bytes(message+68, 16)\n"
                   "print bytes(message+180, 16)\n"
                   "write address+24 5\n"
                   "return IO_T2H\n"
                   "run 1ms\n"),
            "IO_T2H: 0x7000 status 0\n"
            "196 1 77 8 34 12 00 00 00 00 00 00 10 00 00 00 01 00 00 00\n"
            "78 56 00 00 00 00 00 00 20 00 00 00 02 00 00 00\n");
  EXPECT_EQ(result, 105u);
}

TEST_F(CRPCClientTest, ReadsAndWritesFilesOnTheHost) {
  const std::uint32_t address = host.window.allocate(64);
  char* buffer = reinterpret_cast<char*>(host.window.at(address, 64));
  const std::string name(192, 'n');
  firmware([&] {
    std::strcpy(buffer, "hello");
    EXPECT_EQ(client->FileWrite(name.data(), 192, buffer, 3, false), 0);
    EXPECT_EQ(client->FileWrite(name.data(), 192, buffer + 3, 3, true), 0);
    std::memset(buffer, 0, 64);
    EXPECT_EQ(client->FileRead(name.data(), 192, buffer, 64, 1), 0);
    EXPECT_STREQ(buffer, "ello");

    sCIspCmdBackChannelDbgRPCFileInfo file = {};
    name.copy(file.name, sizeof file.name);
    file.nameLength = 192;
    EXPECT_EQ(client->FileInfo(&file), 0);
    EXPECT_EQ(file.fileSize, 6u);
    file.nameLength = 5;
    EXPECT_EQ(client->FileInfo(&file), 1) << "the host's reason";
    EXPECT_EQ(client->FileRead(name.data(), 193, buffer, 64, 0), ~0);
  });
}

// An answer that comes too late is not taken for the next request's.
TEST_F(CRPCClientTest, GivesUpAHostThatDoesNotAnswer) {
  const std::uint32_t address = host.window.allocate(64);
  script("reply IO_T2H never\nfile \"a\" \"text\"\n");
  int result = 0;
  begin([&] { result = client->FileRead("a", 1, reinterpret_cast<void*>(std::uintptr_t{address}), 4, 0); });
  script("run 501s\n");
  EXPECT_EQ(result, ~0);
  end();

  begin([&] { result = client->FileRead("a", 1, reinterpret_cast<void*>(std::uintptr_t{address}), 4, 0); });
  script("run 3ms\nreturn IO_T2H 0 0 0\nrun 3ms\n");
  EXPECT_EQ(result, ~0);
  script("return IO_T2H\n");
  end();
  EXPECT_EQ(result, 0);
  EXPECT_STREQ(reinterpret_cast<char*>(host.window.at(address, 4)), "text");
}

TEST_F(CRPCClientTest, ControlsThePowerOfTheHost) {
  EXPECT_EQ(property(CRPCClient::kPropertyRead, 0x1601), ~0u);
  property(CRPCClient::kPropertyWrite, 0x1601, 3);
  EXPECT_EQ(script("receive IO_T2H\nprint first bytes(message+8, 8)\n"),
            "IO_T2H: 0xe03 status 0\n16 00 00 00 00 01 00 00 00\n");
  EXPECT_EQ(property(CRPCClient::kPropertyRead, 0x1601), 1u);

  script("reply IO_T2H never\n");
  begin([this] {
    sCIOObjectCmd record;
    record.code = CRPCClient::kPowerControl;
    record.Set<std::uint32_t>(0, 1);
    client->Cmd(&record, -1);
  });
  script("receive IO_T2H\nwrite address+6 u16 1\nreturn IO_T2H\n");
  end();
  EXPECT_EQ(property(CRPCClient::kPropertyRead, 0x1601), 1u) << "the host has refused";
}

TEST_F(CRPCClientTest, IgnoresWhatItDoesNotKnow) {
  command(static_cast<CRPCClient::eCmd>(9), {1, 0, 0});
  command(CRPCClient::kErrorNotification, {0x100, 1, 2, 3});
  command(CRPCClient::kTracePost, {1, 2});
  command(CRPCClient::kMCacheRequest, {1, 5, 100});
  EXPECT_EQ(property(CRPCClient::kPropertyRead, 0x1603, 40), 40u);
  EXPECT_EQ(script("print waiting(\"IO_T2H\")\n"), "0\n");
}

class MemoryCacheTest : public CRPCClientTest {
 protected:
  MemoryCacheTest() {
    script("reply IO_T2H never\n");
    firmware([] { new CSystemConfigurator("SysConfig", nullptr); });
  }
  ~MemoryCacheTest() override {
    firmware([] { delete CSystemConfigurator::instance; });
  }

  // What the client notes when the host's answer has these words from byte 16 on.
  std::string ask(CRPCClient::eCmd code, std::uint32_t client_, std::uint32_t size, const std::string& answer) {
    begin([=, this] {
      sCIOObjectCmd record;
      record.code = code;
      record.Set<std::uint32_t>(0, 1);
      record.Set(4, client_);
      record.Set(8, size);
      client->Cmd(&record, -1);
    });
    script("receive IO_T2H\n" + (answer.empty() ? "" : "write address+16 " + answer + "\n") + "return IO_T2H\n");
    end();
    const sMCacheClient granted = CSystemConfigurator::instance->MCacheClientGet(client_);
    std::string text = std::to_string(granted.size) + (granted.valid ? " valid" : "");
    for (int i = 0; i < granted.identifierTot; ++i) text += ' ' + std::to_string(granted.identifier[i]);
    return text;
  }
};

TEST_F(MemoryCacheTest, NotesWhatTheHostGrants) {
  EXPECT_EQ(ask(CRPCClient::kMCacheRequest, 1, 4096, "4096 9 7 8 0x109"), "4096 valid 7 8 9");
  EXPECT_EQ(ask(CRPCClient::kMCacheUpdate, 1, 8192, "6000"), "6000 valid 7 8 9");
  EXPECT_NE(host.log.text().find("RPCDaemon MCache Driver returned size 0x1770 less than updated size 0x2000"),
            std::string::npos);
  EXPECT_EQ(ask(CRPCClient::kMCacheUpdate, 1, 8192, "0"), "0 0 0 0");
  EXPECT_NE(host.log.text().find("RPCDaemon MCache Driver returned size ZERO, MCacheUpdate failed!"),
            std::string::npos);
  EXPECT_EQ(ask(CRPCClient::kMCacheRelease, 1, 0, ""), "0 10 11 12");
  EXPECT_EQ(ask(CRPCClient::kMCacheRequest, 4, 4096, "0"), "0 0");
}

// A task holds the file while it waits for the client, which answers somebody else first.
TEST_F(MemoryCacheTest, GrantsWhileAFileIsRead) {
  sCIOObjectCmd request;
  request.code = CRPCClient::kMCacheRequest;
  request.Set<std::uint32_t>(0, 1);
  request.Set<std::uint32_t>(8, 4096);
  sCIspCmdBackChannelDbgRPCFileInfo file = {{"a"}, 1, {}, {}, 0};
  begin([&] {
    client->Cmd(&request, 0);
    client->FileInfo(&file);
  });
  script("file \"a\" \"text\"\nreceive IO_T2H\nreturn IO_T2H\nreceive IO_T2H\nreturn IO_T2H\n");
  end();
  EXPECT_EQ(file.fileSize, 4u);
}

}  // namespace
