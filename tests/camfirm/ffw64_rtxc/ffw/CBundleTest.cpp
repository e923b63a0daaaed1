/*
 * Checks the bundle that the firmware builds in memory granted by the host: a header, a table of
 * directories, a table of files, then the files' data. The fixture plays the host's part,
 * answering the request for memory and then reading the records at their offsets. Calls that
 * create or write go through the bundle, and what they did is checked in the memory itself.
 */
#include "camfirm/ffw64_rtxc/ffw/CBundle.h"

#include <string>

#include "tests/camfirm/BootedTest.h"

namespace {

constexpr std::uint32_t kNone = CBundle::kNone;

class CBundleTest : public BootedTest {
 protected:
  CBundleTest() { boot(); }
  ~CBundleTest() override {
    firmware([this] { delete bundle; });
  }

  void create(std::uint32_t directories, std::uint32_t files, std::uint32_t dataSize, bool granted = true) {
    if (granted) memory_ = host.window.allocate(16384, 16384);
    // The constructor asks the host for memory, so it is started with begin and finished with end:
    // the script in between holds the answer back for 3 ms before it gives it. Without a grant,
    // the address answered is 0.
    begin([&] { bundle = new CBundle(directories, files, dataSize, "PipeDump", 8); });
    script("reply SHAREDMALLOC never\nrun 3ms\nreply SHAREDMALLOC 0\nreturn SHAREDMALLOC " + std::to_string(memory_) +
           " 16384 0\n");
    end();
  }

  // As the host reads it.
  template <typename Record = std::uint8_t>
  Record& at(std::uint64_t offset) {
    return *reinterpret_cast<Record*>(memory_ + offset);
  }
  std::string text(std::uint64_t offset, std::size_t length) { return {&at<char>(offset), length}; }

  CBundle* bundle = nullptr;

 private:
  std::uint64_t memory_ = 0;
};

TEST_F(CBundleTest, TheHostFindsDirectoriesAndFiles) {
  create(2, 1, 100);
  const auto& header = at<sBundleHeader>(0);
  EXPECT_EQ(text(0, header.nameLength), "PipeDump");
  EXPECT_EQ(header.size, 512u);
  // The tables follow each other: two directories of 48 bytes from 124 lead to 220, and one file
  // of 132 bytes leads to its data at 352. With 100 bytes of data that makes 452, rounded up to
  // 512 for the size.
  EXPECT_EQ(header.directoryTable, 124u);
  EXPECT_EQ(header.fileTable, 220u);

  const std::string longName(40, 'd');
  EXPECT_EQ(bundle->CreateDir("Tq11Dma", 7, 1), 0u);
  EXPECT_EQ(bundle->CreateDir(longName.data(), 40, 2), 1u);
  EXPECT_EQ(bundle->CreateDir("third", 5, 3), kNone);
  EXPECT_EQ(header.directories, 2u);
  const auto& directory = at<sBundleDirectory>(124 + 48);
  EXPECT_EQ(directory.nameLength, 32u);
  EXPECT_EQ(directory.attribute, 2u);
  EXPECT_EQ(directory.index, 1u);

  const auto& file = at<sBundleFile>(220);
  EXPECT_EQ(file.index, kNone);
  EXPECT_EQ(bundle->CreateFile("Action", 6, 100, 1, 9), 0u);
  EXPECT_EQ(bundle->CreateFile("second", 6, 0, 1, 9), kNone);
  EXPECT_EQ(header.files, 1u);
  EXPECT_EQ(text(220, file.nameLength), "Action");
  EXPECT_EQ(file.directory, 1u);
  EXPECT_EQ(file.data, 352u);
  bundle->SetTag(0, 15, 77);
  // There are 16 tags, so this one is dropped. The first word of data, right behind the file's
  // entry, must stay zero.
  bundle->SetTag(0, 16, 78);
  EXPECT_EQ(file.tags[15], 77u);
  EXPECT_EQ(at<std::uint32_t>(352), 0u);
}

TEST_F(CBundleTest, WritesStayInTheirFile) {
  create(0, 3, 200);
  EXPECT_EQ(bundle->CreateDir("none", 4, 0), kNone);
  EXPECT_EQ(bundle->CreateFile("first", 5, 100, 0, 0), 0u);
  EXPECT_EQ(bundle->CreateFile("second", 6, 100, 0, 0), 1u);
  EXPECT_EQ(bundle->CreateFile("third", 5, 100, 0, 0), kNone);  // its data wouldn't fit
  auto& file = at<sBundleFile>(124);

  const std::string data(200, 'x');
  // 50 bytes at offset 80 would end at 130, so they are cut to the 20 that fit into the file, and
  // the call still succeeds. At offset 101 nothing is left to write, which succeeds as well.
  EXPECT_EQ(bundle->WriteFile(0, 50, data.data(), 80, true), 0);
  EXPECT_EQ(file.length, 100u);
  EXPECT_EQ(file.flushed, 1u);
  EXPECT_EQ(bundle->WriteFile(0, 50, data.data(), 101, false), 0);
  EXPECT_EQ(file.length, 100u);
  EXPECT_EQ(text(file.data + 79, 22), '\0' + std::string(20, 'x') + '\0');

  // File 2 was not created, so there is nothing to write to.
  EXPECT_EQ(bundle->WriteFile(2, 1, data.data(), 0, false), ~0);
  // The entry lies in shared memory, so its data offset may have changed since the file was
  // created; one beyond the bundle is refused.
  file.data = 0x1000'0000;
  EXPECT_EQ(bundle->WriteFile(0, 1, data.data(), 0, false), ~0);
}

TEST_F(CBundleTest, WithoutMemoryNothingIsCreated) {
  create(1, 1, 100, false);
  EXPECT_EQ(bundle->CreateDir("Tq11Dma", 7, 1), kNone);
  EXPECT_EQ(bundle->CreateFile("Action", 6, 0, 0, 0), kNone);
  EXPECT_EQ(bundle->FlushAll(), 0);
}

}  // namespace
