/*
 * Feeds hand-built module images to the dual camera parser and compares its records, log messages
 * and printed dumps with expected values. A test calls begin for the header and build, then fills
 * sections through section and at, and lets parse create the parser. Later calls go through the
 * parser member, which still reads the same image, so some tests change a byte and ask again
 * without parsing anew. The last test builds the separate Wemsa parser directly on its own layout.
 */
#include "camfirm/drivers/NVMParser/CalDumps.h"
#include "camfirm/drivers/NVMParser/NVMParserWemsa/CNVMParserWemsaV1.h"
#include "tests/camfirm/Printed.h"
#include "tests/camfirm/drivers/NVMParser/ParserTest.h"

namespace {

using namespace Nvm;
using testing::HasSubstr;
using testing::Not;
using CNVMParserDualCameraTest = ParserTest;

// The half format has 5 exponent and 10 fraction bits, the 24-bit one 7 and 16. 0xC08000 thus has
// exponent 0x40, one above the bias of 63, and fraction one half: -1.5 * 2 = -3. Patterns that
// would be NaN, such as 0x7C01, become infinity with their sign.
TEST(NvmNumbersTest, CompactFloatsFlushSubnormalsAndHaveNoNaN) {
  for (const auto& [bits, value] : {std::pair{0x3C00, 1.0f}, {0xC000, -2.0f}, {0x0001, 0.0f}, {0x7C01, INFINITY}})
    EXPECT_EQ(Float16ToFloat32(bits), value);
  for (const auto& [bits, value] : {std::pair{0x3F8000, 1.5f}, {0xC08000, -3.0f}, {0xFF1234, -INFINITY}})
    EXPECT_EQ(Float24ToFloat32(bits), value);
  // The nine digits are the customary check input for a CRC, so another polynomial, start value or
  // bit order would show here.
  EXPECT_EQ(ComputeCRC8(reinterpret_cast<const std::uint8_t*>("123456789"), 9), 0xBC);
}

// The first byte of a section does not hold its revision alone. Shading keeps it above two low
// bits, so 0x89 is revision 34; WexolReCal keeps it in the upper half, so 0x46 is revision 4 and
// 0x06 is revision 0, which is refused. WexolCal has it below the top bit: 0x91 is 17.
TEST_F(CNVMParserDualCameraTest, TheHeaderGenerationAndTheRevisionChooseTheParser) {
  const struct {
    std::uint8_t generation, layout;
    SectionKind kind;
    std::uint8_t first;
    const char *name, *logged;
  } cases[] = {
      {1, 0, kColorShading, 0x89, "WideNVMClrShadeV34", "CNVMParserColorShadingV2::"},
      {1, 0, kWexolReCal, 0x46, "WideNVMVkfReCalV4", "dual_header_Address_WexolReCal"},
      {2, 0, kAPSComCal, 19, "WideNVMAPSCal_H2V19", "CNVMParserAPSComCal_H2V19 pAPSCommonCal"},
      {3, 0, kAPSComCal, 19, nullptr, "APSCal Revision 0x13"},
      {3, 0, kFPDC, 1, "WideNVMFPDCInfoV1", "FPDCInfo Revision 0x01"},
      {2, 0, kWexolCal, 0x91, "WideNVMVkfCal_H2V17", "version = 0x11, NOTE extends on version 0x9"},
      {2, 0, kWexolReCal, 0x06, nullptr, "Unexpected build info for WexolReCal on project 0x2c"},
      {4, 2, kAPSComCal, 16, "WideNVMAFCal", "CNVMParserAPSComCal_H2V16 "},
      {4, 1, kAPSComCal, 16, "WideNVMAFCal", "CNVMParserAPSComCalV16 "},
      {4, 12, kFPDC, 1, nullptr, "FPDCInfo module 0xffff:C rev 0x1\nFPDCInfo: Could not find a matching parser"},
      {4, 2, kOisZCal, 1, nullptr, "VkfZCal: Parser list empty 0"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.logged);
    begin(c.generation, {44});
    section(c.kind).u8({c.first});
    // Byte 6 of the header chooses the layout in generation 4, where the same actuator revision 16
    // goes to the H2V16 parser for layout 2 and to V16 for layout 1.
    if (c.generation == 4) memory.at(6).u8({c.layout});
    const CObject* newest = parse().Child(0);
    EXPECT_THAT(log.take(), HasSubstr(c.logged));
    if (c.name)
      EXPECT_STREQ(newest->Name(), c.name);
    else
      EXPECT_TRUE(!newest || std::strstr(newest->Name(), "BldInfo"));
  }
  EXPECT_FALSE(CNVMParserDualCamera::IsSupported("Other", nullptr, memory.bytes, 0x353));
}

TEST_F(CNVMParserDualCameraTest, BothFormsOfBuildInformationDescribeTheModule) {
  for (const std::uint8_t header : {1, 2}) {
    begin(header, {.project = 35, .version = 27, .build = 'P', .plant = 5});
    // Both forms give the same ids from different bit fields. In the second, each id is the top
    // four bits of a word: 0x1234 gives 1, 0x7FFF gives 7, 0x2000 gives 2. In the first, 0xE0 and
    // 0x5F give 7 and 2 from their top three bits. The other bits are set on purpose and must not
    // leak into the ids.
    header == 1 ? at(kBuildInfo, 18).u8({1, 0, 0, 0xE0, 0x5F, 9})
                : at(kBuildInfo, 19).u16({0x1234, 0, 0, 0x7FFF, 0x2000, 0x9000});
    sCImageSensorModuleInfo info;
    parse().UpdateModuleBuildInfo(&info);
    EXPECT_EQ(std::tuple(info.integratorPlantCode, info.ircf.id, info.actuator.id, info.lens.id, info.driver,
                         info.cameraBuild),
              std::tuple(5, 1, 7, 2, 9, 'P'));
    EXPECT_EQ(parser->GetBuildInfoProjectVersion(), 27u);
  }
}

TEST_F(CNVMParserDualCameraTest, KnownMistakesOfTheFactoryAreCorrected) {
  // The same section bytes are accepted for plant 2, with result 0, and refused for plant 3, with
  // result 1.
  for (const int plant : {2, 3}) {
    begin(1, {.project = 35, .version = 27, .build = 'P', .plant = plant});
    section(kColorAFCal).u8({1, '#'});
    std::uint16_t infinity, macro;
    EXPECT_EQ(parse().GetAFLimits(&infinity, &macro), plant == 2 ? 0 : 1);
  }
  begin(2, {.project = 40, .version = 16, .build = 0x43, .plant = 2});
  // For this build the distortion record is found at a fixed place in the image, without a section
  // being announced through section().
  memory.at(0x826).u8({1}).at(0x826 + 11).f32({2.5});
  sDistortionCalData distortion;
  ASSERT_EQ(parse().GetDistortionCalData(&distortion), 0);
  EXPECT_EQ(+distortion.polynomial.efl, 2.5);
  EXPECT_EQ(+distortion.polynomial.pixelScale, 0.5);

  begin(3, {.project = 44, .version = 16, .build = '0', .plant = 11});
  at(kBuildInfo, 7).u8({'r'}).at(40).u16({0x0C10});
  parse();
  // The correction is written into the image itself, so parse() alters the bytes it was given and
  // they cannot be assumed unchanged afterwards.
  EXPECT_EQ(memory.bytes[40], 0xC0);
}

TEST_F(CNVMParserDualCameraTest, ALaterImageReplacesOnlyWhatItMayAndWhatIsValid) {
  // The third case differs from the first just in the last character of the serial number, which
  // is enough to keep the original record. In generation 4 an unknown revision keeps it too, and
  // generation 3 does not replace it at all.
  const struct {
    std::uint8_t generation, revision;
    const char* serial;
    bool replaces;
    const char* logged;
  } cases[] = {
      {2, 7, "DN8642307TKJX9R1", true, "pNVMParserExtCal override existing instance"},
      {4, 7, "DN8642307TKJX9R1", true, "pNVMParserExtCal override existing instance"},
      {2, 7, "DN8642307TKJX9R2", false, "pNVMParserExtCal override inval keep original"},
      {4, 99, "DN8642307TKJX9R1", false, "No matching ExtCal parser"},
      {3, 3, "DN8642307TKJX9R1", false, "pNVMParserExtCal class already created"},
  };
  for (const auto& c : cases) {
    begin(c.generation, {44});
    section(kExtCal).u8({3});
    at(kExtCal, 11).u8({3}).f24({1});
    parse();
    // Working on a copy keeps the first image intact. The first translation is 1 there and 2 in
    // the later image, which tells from which of them the record was read.
    camhw::ModuleMemory later = memory;
    later.at(offsetOf(kExtCal)).u8({c.revision}).at(offsetOf(kExtCal) + 12).f24({2});
    later.at(offsetOf(kExtCal) + 62).serial(c.serial);
    parser->ParseSyscfgData(later.bytes);
    sExtBaseCalData record;
    ASSERT_EQ(parser->GetExtBaseCalData(&record), 0);
    EXPECT_EQ(+record.cameraPairs.pose.transX[0], c.replaces ? 2 : 1);
    EXPECT_THAT(log.take(), HasSubstr(c.logged));
  }
}

TEST_F(CNVMParserDualCameraTest, ColourAndFocusDependOnTheOverrideAndTheProject) {
  // Ratios have 14 fraction bits, so 1 is 0x4000 and 0.5 is 0x2000. rgA shows the source: 0x2000
  // comes from the override section, used when the low bit of its first byte is clear, and 0x4000
  // from the colour section. Focus positions are either the stored ones or those plus 1024, as in
  // 100 and 1124.
  const struct {
    std::uint8_t generation, revision, override;
    int project, rgA, infinity, peakResult, peak;
  } cases[] = {{2, 1, 0x05, 44, 0x4000, 1124, 0, 1174},
               {2, 1, 0x04, 53, 0x2000, 100, 1, 0},
               {2, 2, 0x05, 54, 0x4000, 0, 0, 1174},
               {1, 5, 0x08, 26, 0x2000, 100, 0, 150},
               {1, 3, 0x09, 23, 0x4000, 1124, 0, 1174}};
  for (const auto& c : cases) {
    begin(c.generation, {c.project});
    section(kOverrideCal).u8({c.override, 0}).ratios({0.5, 0.25, 0.75, 1.5});
    section(kColorAFCal).u8({c.revision, 0}).ratios({1, 0.25, 0.75, 1.5});
    at(kColorAFCal, c.generation == 1 ? 10 : 14).u16({100, 900, 0, 150, 850});
    std::uint16_t v[4];
    parse().GetABSColorCal(v, v + 1, v + 2, v + 3);
    EXPECT_THAT(v, testing::ElementsAre(0x1000, 0x6000, c.rgA, 0x3000));
    // The array still holds the colour ratios here, so an expected 0 proves that the getter wrote
    // it. The same goes for the peak limits, whose output is zero even when the result is 1.
    parser->GetAFLimits(v, v + 1);
    EXPECT_EQ(v[0], c.infinity);
    EXPECT_EQ(parser->GetAFPeakLimits(v, v + 1, v + 2), c.peakResult);
    EXPECT_EQ(v[0], c.peak);
  }
}

TEST_F(CNVMParserDualCameraTest, AShadingTableIsValidOnlyWithItsChecksum) {
  // Tags 0x85 and 0x84 share revision 33 and differ in the low bit; without it the table is not
  // valid. Tag 0x0D needs 640 further bytes behind its table to be valid.
  const struct {
    std::uint8_t generation, tag;
    int project;
    std::size_t bytes, extra;
    int valid;
  } cases[] = {{1, 0x85, 44, 660, 0, 1}, {1, 0x84, 44, 660, 0, 0}, {1, 0x89, 44, 884, 0, 1}, {2, 0x05, 44, 660, 0, 1},
               {2, 0x09, 44, 24, 0, 1},  {2, 0x0D, 53, 24, 0, 0},  {2, 0x0D, 53, 24, 640, 1}};
  for (const auto& c : cases) {
    begin(c.generation, {.project = c.project, .build = 'P'});
    const std::vector<std::uint8_t> table(c.bytes, 7);
    section(kColorShading).shading(c.tag, 3, 2, table, c.extra);
    ASSERT_EQ(parse().GetLSCSize(), c.bytes);
    std::vector<std::uint8_t> copy(c.bytes);
    EXPECT_EQ(parser->GetLSC(copy.data()), c.valid) << +c.tag;
    // The table is copied out whatever the result, so a caller must look at the return value
    // before using it.
    EXPECT_EQ(copy, table);
    at(kColorShading, 9).u8({8});
    EXPECT_EQ(parser->GetLSC(copy.data()), 0);
  }
}

TEST_F(CNVMParserDualCameraTest, FocusPixelDataIsHandedOnWithItsChecksum) {
  begin(3, {44});
  const Bytes stored = noise(kFPDC, 1);
  // The checksum in byte 1 covers the 56 bytes from offset 2, which are 14 words. Word 13 starts
  // at 2 + 13 * 4 = 54 and ends at 57, so changing byte 57 below also proves that the last byte is
  // covered.
  at(kFPDC, 1).u8({ComputeCRC8(stored.Data() + 2, 56)});
  memory.at(30).u16({0x1F00});
  std::uint32_t revision, valid;
  uCIspFPDCCoeff coefficients;
  EXPECT_EQ(parse().GetFPDCCoeffs(&revision, &coefficients, &valid), 0);
  EXPECT_EQ(std::tuple(revision, valid, coefficients.words[13]), std::tuple(1u, 1u, +stored.As<U32>(54)));
  at(kFPDC, 57).u8({0});
  EXPECT_EQ(parser->GetFPDCCoeffs(nullptr, &coefficients, &valid), 1);
  EXPECT_EQ(valid, 0u);
  // The gain map begins two bytes after the address held at offset 30 of the header.
  EXPECT_EQ(parser->GetFocusPixelGainMap().Data(), &memory.bytes[0x1F02]);
}

TEST_F(CNVMParserDualCameraTest, DebugCommandsPrintTheRecords) {
  // The outputter is shared by the whole program and put back at the end. The checks between are
  // EXPECT and not ASSERT, since an early return would leave it exchanged.
  const CObject::Outputter usual = std::exchange(CObject::infoOutputterDefault, Printed::print);
  begin(1, {24});
  section(kDistCal).u8({5});
  at(kDistCal, 289 + 30).u16({-7});
  section(kDualBuildInfo).u8({1});
  at(kDualBuildInfo, 25).u8({3});
  parse().SpecialFn(0, kDumpExtrinsic, 0, 0);
  EXPECT_EQ(Printed::take(), "No extrinsic calibration data.\n");
  parser->SpecialFn(0, kDumpDistortion, 0, 0);
  EXPECT_THAT(
      Printed::take(),
      AllOf(testing::StartsWith(
                "Drumka V3 - Tele Distortion Calibrateion Data:\n       tele_dual_info_CalibrationPosture = 0x03\n"),
            HasSubstr("\n         tele_chart2000_focus1DAC = -7.0000000000000000\n"), Not(HasSubstr("char "))));
  parser->SpecialFn(0, kDumpDistortion, kDumpGuard, 0);
  EXPECT_THAT(Printed::take(), HasSubstr("\nunsigned char DistCalDataTele[1664] = {\n 00, 00,"));

  begin(2, {44});
  section(kDistCal).u8({10});
  parse().SpecialFn(0, kDumpDistortion, 0, 0);
  // In this revision the raw bytes are printed without the guard argument, starting with the
  // revision byte 0x0a.
  EXPECT_THAT(Printed::take(),
              AllOf(HasSubstr("  dynCoef[7] 0.000000\n"), HasSubstr("RCAM_DISTORTION_H2V10[288] = {\n 0a,")));
  parser->Info();
  EXPECT_THAT(Printed::take(), AllOf(HasSubstr("  Distortion          ffffffff\n"), HasSubstr("  pDistCal     ")));
  CObject::infoOutputterDefault = usual;
}

// Each image is a heap block of its own size, so the sanitizer sees any read beyond it.
TEST_F(CNVMParserDualCameraTest, BlankCutAndRandomImagesAreHarmless) {
  // A fixed seed repeats the same images on each run, so a failing round can be found again.
  std::mt19937 random(1);
  std::vector<std::uint8_t> table(4 * 255 * 255);
  for (int round = 0; round < 1500; ++round) {
    begin(1 + round % 4, {std::array{23, 24, 26, 35, 36, 40, 44, 54}[random() % 8]});
    for (int kind = kColorAFCal; kind < kParsedKinds; ++kind) {
      const auto rows = RegistryOf(SectionKind(kind), generation);
      if (rows.empty()) continue;
      const int shift = kind == kWexolReCal ? 4 : kind == kColorShading || kind == kOverrideCal ? 2 : 0;
      // The revision is shifted to where its section keeps it, so that a registered parser is
      // chosen and gets to read the filler. The loop below goes on from the byte after it: zeros,
      // 0xFF or random bytes, depending on the round.
      section(SectionKind(kind)).u8({rows[random() % rows.size()].revision << shift | (kind == kWexolCal ? 0x80 : 0)});
      for (int i = 1; i < kSectionBytes; ++i) memory.u8({round % 5 == 0 ? 0 : round % 5 == 1 ? 0xFF : int(random())});
    }
    // Every seventh round also damages the header, which holds addresses such as those at 30 and
    // 40.
    for (int i = 0; round % 7 == 0 && i < 8; ++i) memory.at(random() % 52).u8({int(random())});
    // One round in three cuts the image at a random length, which may be zero.
    memory.bytes = {memory.bytes.begin(), memory.bytes.begin() + (round % 3 ? 8192 : random() % 8192)};
    memory.bytes.shrink_to_fit();

    parse().ParseFdrData(memory.bytes);
    sOisCalData ois;
    sApsCalData aps;
    EXPECT_EQ(parser->GetOISCalData(&ois), 0);
    if (ois.calFlags & sOisCalData::PRESENT) {
      // Whatever the section holds, a stabiliser reported as present has at least 90 µm of travel
      // to these stops, in units of 1/256 µm.
      EXPECT_TRUE(ois.hardStopPX >= 90 * 256 && ois.hardStopNY <= -90 * 256);
    }
    parser->GetAPSCalData(&aps, APS_CAL_AUTOMATIC);
    parser->GetLSC(table.data());
    parser->GetDarkHermitDefecList(table.data());
    parser->InfoRecursive(CObject::InfoOutputterNull);
    if (round % 10 == 0) parser->SpecialFn(0, round / 10 % 2, kDumpGuard, 0);
    // The image is not put to Recognises first, so this parser must cope with bytes that are not
    // of its layout.
    CNVMParserWemsaV1("Wemsa", nullptr, Bytes(memory.bytes)).Info(CObject::InfoOutputterNull);
    log.take();
  }
}

TEST_F(CNVMParserDualCameraTest, TheWemsaLayoutHasItsOwnFixedPoint) {
  for (const int revision : {20, 243}) {
    memory = camhw::ModuleMemory(4096);
    memory.u8({revision, 14, 2, 0x2F, 'P'}).at(19).bigEndian(0x01020304, 4);
    // These numbers are stored with an offset of half their range plus one. 0x6001 - 0x8001 =
    // -0x2000, which over 2^14 is the -0.5 of oc_y. The first word comes out as 0 and leaves efl
    // at a nominal length that depends on the revision; 0xC001 comes out as 1, which radius adds
    // to 2.8.
    memory.at(1440 + 8).bigEndian(0x8000'0001, 4).bigEndian(0xC001, 2).bigEndian(0x4001, 2).bigEndian(0x6001, 2);
    memory.at(1440 + 86 + 20).bigEndian(0x8000'0000'0002, 6).at(1440 + 458 + 32).bigEndian(0x8380'0001, 4);
    // These are plain signed words without that offset: 0xFF80 is -128, and over 256 gives the
    // temperature of -0.5. The pair after it gives 0x4000 / 2^22 = 2^-8 and -0x8000 / 2^12 = -8.
    memory.at(1440 + 344).bigEndian(0xFF80, 2).at(1440 + 494).bigEndian(0x4000'8000, 4);
    ASSERT_TRUE(CNVMParserWemsaV1::Recognises(Bytes(memory.bytes)));
    const CNVMParserWemsaV1 wemsa("Wemsa", nullptr, Bytes(memory.bytes));
    EXPECT_EQ(wemsa.GetBuildInfoPPPYWW(), 0x01020304u);
    sDistortionCalData record;
    ASSERT_EQ(wemsa.GetDistortionCalData(&record), 0);
    const auto& c = record.charts;
    EXPECT_THAT((std::vector<double>{c.efl, c.radius, c.oc_x, c.oc_y, c.dis_oc_x, c.base[5], c.dynamic_approx_coef[7],
                                     record.calSensorTemp, c.aps_model_linear_m, c.aps_model_linear_b}),
                testing::ElementsAre(revision == 20 ? 6.6f : 4.0f, 1 + 2.8f, -1, -0.5, -0x1p-14, 0x1p-46, 3.5, -0.5,
                                     0x1p-8, -8));
    EXPECT_EQ(std::isnan(c.chart[4].wexol_b2), revision == 243);
  }
  memory.at(4).u8({'Q'});
  EXPECT_FALSE(CNVMParserWemsaV1::Recognises(Bytes(memory.bytes)));
}

}  // namespace
