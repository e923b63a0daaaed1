/*
 * Checks the file transfers of CDebugUtility between a booted firmware and the files that the host
 * side keeps. The code under test runs inside firmware(), where it needs a CRPCClient for the
 * channel and one utility instance for the static calls. Data passes through a 64-byte buffer in
 * the host's window, and the tests then look at the files, the log and the return values.
 */
#include "camfirm/common/Debug/CDebugUtility.h"

#include <cstring>

#include "camfirm/common/framework/CRPCClient.h"
#include "tests/camfirm/BootedTest.h"

namespace {

class CDebugUtilityTest : public BootedTest {
 protected:
  CDebugUtilityTest() {
    boot();
    buffer = reinterpret_cast<char*>(host.window.at(host.window.allocate(64), 64));
    firmware([this] {
      const CEnvironment& channels = *CEnvironment::instance;
      client = new CRPCClient("RPCDaemon", nullptr, 56, channels.ChannelManagerGet("IO_T2H"),
                              channels.ChannelIndexGet("IO_T2H"));
      client->EnabledSet(1);
      utility = new CDebugUtility("DebugUtil", nullptr);
    });
  }
  ~CDebugUtilityTest() override {
    // The utility is deleted before the client, the reverse of the order in which they were
    // created.
    firmware([this] {
      delete utility;
      delete client;
    });
  }

  CRPCClient* client;
  CDebugUtility* utility;
  char* buffer;
};

TEST_F(CDebugUtilityTest, TransfersFiles) {
  firmware([this] {
    std::strcpy(buffer, "data");
    // The length cuts the name to "saved"; a length beyond the end, such as 64 below, takes the
    // whole name.
    EXPECT_TRUE(utility->saveDataFile("saved.raw", 5, buffer, 4));
    EXPECT_EQ(utility->fileWrite(buffer, 3, "file-%03d.raw", 7), 0);
    // The number has 200 digits, of which the path keeps the first 127, all zeros.
    EXPECT_EQ(CDebugUtility::saveDebugFile(buffer, 2, "%0200d", 1), 0);

    EXPECT_TRUE(utility->loadDataFile("file-007.raw", 64, buffer + 8, 56));
    EXPECT_STREQ(buffer + 8, "dat");
    EXPECT_EQ(utility->fileRead(buffer + 16, 48, "sav%s", "ed"), 0);
    EXPECT_STREQ(buffer + 16, "data");

    std::uint64_t size = 9;
    EXPECT_TRUE(utility->getFileSize("file-007.raw", 192, &size));
    EXPECT_EQ(size, 3u);
    EXPECT_EQ(utility->fileInfo(&size, "%s", "saved"), 0);
    EXPECT_EQ(size, 4u);
    // A missing file fails and also overwrites the earlier size with 0.
    EXPECT_EQ(utility->fileInfo(&size, "%s", "other"), ~0);
    EXPECT_EQ(size, 0u);
  });
  EXPECT_EQ(host.debugFiles.files.count(std::string(127, '0')), 1u) << "a longer path is cut";
}

TEST_F(CDebugUtilityTest, SaysWhyItFails) {
  firmware([this] {
    EXPECT_EQ(utility->fileRead(buffer, 0, "%d.raw", 1), ~0);
    EXPECT_EQ(utility->fileWrite(nullptr, 1, "%d.raw", 1), ~0);
    EXPECT_FALSE(utility->loadDataFile("missing", 64, buffer, 64));
  });
  const std::string log = host.log.text();
  // The messages contain the format as it was passed, with %d not filled in.
  for (const char* text : {"FileRead invalid file %d.raw", "FileWrite invalid file %d.raw", "CRPCClient is not up yet"})
    EXPECT_NE(log.find(text), std::string::npos) << text;
}

TEST_F(CDebugUtilityTest, NeedsTheBackChannel) {
  firmware([this] {
    delete client;
    // The fixture's destructor deletes client again, which only a null pointer permits.
    client = nullptr;
    std::uint64_t size;
    EXPECT_FALSE(utility->saveDataFile("a", 1, buffer, 4));
    EXPECT_FALSE(utility->getFileSize("a", 1, &size));
    EXPECT_EQ(utility->fileWrite(buffer, 1, "a"), ~0);
    // Returns 0 as long as a utility exists, even though the same write through fileWrite has just
    // failed without a client.
    EXPECT_EQ(CDebugUtility::saveDebugFile(buffer, 1, "a"), 0);
    EXPECT_EQ(CDebugUtility::InstanceDbgLevel(), 20);
    delete utility;
    utility = nullptr;
    EXPECT_EQ(CDebugUtility::saveDebugFile(buffer, 1, "a"), ~0);
    EXPECT_EQ(CDebugUtility::InstanceDbgLevel(), 10);
  });
}

}  // namespace
