/*
 * Checks how the host's metadata record is laid out, converted and upgraded. A record starts with
 * a header and a directory of section offsets, in which 0 means that the section is absent.
 * DefaultLayout says where sections belong; an old record is first moved into that layout, then
 * gets missing sections added, and then has fields filled according to its version. Guard bytes
 * behind the record show writes past its capacity.
 */
#include "camfirm/filters/IC/HostMetaLayout.h"

#include <gtest/gtest.h>

#include <cstring>
#include <vector>

#include "camfirm/bases/HostMetaSections.h"
#include "tests/camfirm/NativeHeap.h"

namespace {

constexpr std::uint32_t kDefaultSize = 16504;
constexpr std::uint8_t kGuard = 0xee;

HostMetaLayout DefaultLayout() {
  HostMetaLayout layout;
  layout.Reset(1001);
  layout.Place();
  return layout;
}

// A record that is followed by guard bytes.
struct Record {
  // The view is told only the capacity, not the 64 guard bytes behind it. The vector is declared
  // before the view, which needs its address.
  explicit Record(std::size_t capacity) : bytes(capacity + 64), view(bytes.data(), capacity) {
    std::fill(bytes.begin() + capacity, bytes.end(), kGuard);
  }
  bool GuardIsIntact() const { return std::count(bytes.begin() + view.Capacity(), bytes.end(), kGuard) == 64; }

  std::vector<std::uint8_t> bytes;
  HostMetaData view;
};

TEST(HostMetaLayout, SectionsFollowTheDirectoryAndATogglePutsThemBack) {
  HostMetaLayout layout = DefaultLayout();
  EXPECT_EQ(layout.recordSize, kDefaultSize);
  EXPECT_EQ(layout.sections[kHostMetaAE].offset, 268u + 760 + 4280);

  layout.Toggle(kHostMetaStatistics);
  layout.Toggle(kHostMetaCrc);
  // There are 62 sections, so 62 is one past the last index and changes nothing. The statistics
  // section puts 1004 bytes in front of the Crc section.
  layout.Toggle(62);
  EXPECT_EQ(layout.sections[kHostMetaCrc].offset, kDefaultSize + 1004);
  layout.Toggle(kHostMetaStatistics);
  layout.Toggle(kHostMetaCrc);
  EXPECT_EQ(layout.recordSize, kDefaultSize);
  EXPECT_EQ(layout.sections[kHostMetaCrc].offset, 0u);
}

// An old record with three shorter sections, of which the second is absent, and with one offset that points outside.
void OldRecordWrite(Record& record) {
  sCIspMetaDataShared& header = *record.view.Header();
  header.sectionCount = 4;
  // Four offsets make a directory that ends at byte 36. The lengths 400 and 600 are stored
  // nowhere: they follow from the next offset, 436, and from the record's length, 1036.
  const std::uint32_t offsets[] = {36, 0, 436, 0x7fff0000};
  std::memcpy(header.offsets, offsets, sizeof offsets);
  std::memset(&record.bytes[36], 0x11, 400);
  std::memset(&record.bytes[436], 0x22, 600);
}

TEST(HostMetaLayout, AnOldRecordIsMovedIntoTheCurrentLayout) {
  Record record(kDefaultSize);
  OldRecordWrite(record);
  // The move is made in place and the areas overlap: the input section's new place, bytes 268 to
  // 1027, covers most of the old AE section at 436 to 1035. The counts below would show bytes
  // overwritten before they were moved.
  ASSERT_TRUE(HostMetadataOffsetAdjust(record.view, 1036, DefaultLayout()));

  const auto count = [&](eCISPMetaDataField section, std::uint8_t value) {
    return std::count(record.view.Bytes(section), record.view.Bytes(section) + kHostMetaSectionSizes[section], value);
  };
  EXPECT_EQ(record.view.Header()->sectionCount, 62u);
  EXPECT_EQ(count(kHostMetaInput, 0x11), 400);
  EXPECT_EQ(count(kHostMetaInput, 0), 360);
  EXPECT_EQ(count(kHostMetaOutput, 0), 4280);
  EXPECT_EQ(count(kHostMetaAE, 0x22), 600);
  EXPECT_EQ(count(kHostMetaAF, 0), 3652);
  EXPECT_TRUE(record.GuardIsIntact());
}

TEST(HostMetaLayout, SectionsThatDoNotFitTheHostsBufferStayAbsent) {
  Record record(1100);
  OldRecordWrite(record);
  record.view.Header()->version = 20;
  // The length given here is far beyond the capacity of 1100. The input section still fits, as it
  // ends at 1028, but the AE section would start at 5308.
  HostMetadataOffsetAdjust(record.view, 0x100000, DefaultLayout());
  HostMetadataSectionsAdd(record.view, DefaultLayout());
  HostMetadataUpdate(record.view);

  EXPECT_EQ(record.view.Get<sCIspMetaDataSharedInput>()->inputKind, 5);
  EXPECT_EQ(record.view.Header()->offsets[kHostMetaAE], 0u);
  EXPECT_TRUE(record.GuardIsIntact());
}

TEST(HostMetaLayout, AMissingSectionIsAddedOnlyWhereItOverlapsNoOther) {
  Record record(kDefaultSize);
  const HostMetaLayout layout = DefaultLayout();
  layout.DirectoryWrite(record.view);
  std::uint32_t* offsets = record.view.Header()->offsets;
  // The LTM grid now occupies the tone curve's place, so the tone curve can't be added. The place
  // of the AF section is still free.
  offsets[kHostMetaLtmGrid] = std::exchange(offsets[kHostMetaToneCurve], 0);
  offsets[kHostMetaAF] = 0;
  HostMetadataSectionsAdd(record.view, layout);
  EXPECT_EQ(offsets[kHostMetaAF], layout.sections[kHostMetaAF].offset);
  EXPECT_EQ(offsets[kHostMetaToneCurve], 0u);
}

TEST(HostMetaLayout, AnUpgradeFillsWhatCameAfterTheRecordsVersion) {
  // Going down the rows, fewer fields are touched. A cropX of 70 is the sensor crop's 100 less the
  // raw crop's 30; the first row has 0 - 30, wrapped to 16 bits. At version 1047 the release
  // string decides whether the crop is changed. In the last column 0 means that the stored 9 was
  // cleared.
  const struct {
    std::uint16_t version;
    const char* release;
    std::uint16_t inputKind, cropX, analogGain, rangeGain;
    std::int32_t black;
  } cases[] = {
      {256, "", 5, 0x10000 - 30, 0x333, 242, 0},
      {263, "", 1, 70, 0x333, 242, 0},
      {782, "", 1, 70, 0, 242, 0},
      {1046, "", 1, 70, 0, 0, 0},
      {1047, "Tq9ISP-14.64.00", 1, 70, 0, 0, 0},
      {1047, "Tq9ISP-14.65.00", 1, 100, 0, 0, 0},
      {2077, "", 1, 100, 0, 0, 9},
      {2563, "", 1, 100, 0, 0, 9},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.version);
    Record record(kDefaultSize);
    DefaultLayout().DirectoryWrite(record.view);
    record.view.Header()->version = c.version;
    auto& input = *record.view.Get<sCIspMetaDataSharedInput>();
    auto& raw = *record.view.Get<sCIspMetaDataSharedRawProc>();
    std::strcpy(input.fwVersion, c.release);
    input.inputKind = 1;
    input.sensorCrop.x = 100;
    input.rawCrop.x = 30;
    input.blackLevel = 84;
    input.rawBitDepth = 10;
    raw.blackAverage[2] = 9;
    record.view.Get<sCIspMetaDataSharedAE>()->analogGain = 0x333;

    HostMetadataUpdate(record.view);
    EXPECT_EQ(input.inputKind, c.inputKind);
    EXPECT_EQ(input.sensorCrop.x, c.cropX);
    EXPECT_EQ(raw.analogGain, c.analogGain);
    EXPECT_EQ(raw.blcRangeGain, c.rangeGain);
    EXPECT_EQ(raw.blackAverage[2], c.black);
  }
}

}  // namespace
