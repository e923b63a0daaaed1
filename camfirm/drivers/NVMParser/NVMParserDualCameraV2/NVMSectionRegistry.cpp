// Which class reads which revision of which section. A new layout is a new class and a row here.
//
// Each kind has a table for each header generation. Generation 2 has the rows of generation 3 and some newer ones, and
// generation 4 has those of generations 1 and 2.

#include "camfirm/drivers/NVMParser/NVMParserDualCameraV2/NVMSectionRegistry.h"

#include "camfirm/drivers/NVMParser/NVMParserDualCameraV2/ApsSections.h"
#include "camfirm/drivers/NVMParser/NVMParserDualCameraV2/BuildInfoSections.h"
#include "camfirm/drivers/NVMParser/NVMParserDualCameraV2/ColorSections.h"
#include "camfirm/drivers/NVMParser/NVMParserDualCameraV2/DefectSections.h"
#include "camfirm/drivers/NVMParser/NVMParserDualCameraV2/DistortionSections.h"
#include "camfirm/drivers/NVMParser/NVMParserDualCameraV2/ExtrinsicSections.h"
#include "camfirm/drivers/NVMParser/NVMParserDualCameraV2/WexolSections.h"

namespace Nvm {
namespace {

using Entry = sNVMSectionRegistryEntry;
using Table = std::span<const Entry>;

// Gives a parser class a plain function that a constant table can point to. The class must be
// constructible from an Origin alone, which is why the class name parameters of some constructors
// have defaults.
template <typename Parser>
CNVMSectionParser* Create(const CNVMSectionParser::Origin& origin) {
  return new Parser(origin);
}

// Yields an array of one rather than a bare entry, so that Rows can join single rows and whole
// tables alike.
template <typename Parser>
constexpr std::array<Entry, 1> Row(std::uint8_t layoutGeneration, std::uint8_t revision) {
  constexpr std::uint16_t kCommonModule = 0xFFFF;
  // The values are matched by position. The layout generation and the revision have the same type,
  // so swapping them would compile and register the class for the wrong sections.
  return {{{Create<Parser>, kCommonModule, layoutGeneration, revision}}};
}

// Joins tables at compile time and keeps their order. The result's size is the sum of the parts'
// sizes, so three single rows give an array of three.
template <std::size_t... kSizes>
constexpr auto Rows(const std::array<Entry, kSizes>&... parts) {
  std::array<Entry, (kSizes + ...)> rows{};
  // The fold below runs from left to right, and each copy returns the place where the next part
  // starts.
  auto end = rows.begin();
  ((end = std::ranges::copy(parts, end).out), ...);
  return rows;
}

constexpr auto CNVMParserBuildInfoList = Row<CNVMParserBuildInfoV2>(1, 2);
constexpr auto CNVMParserBuildInfoList_H3 = Row<CNVMParserBuildInfo_H2V1>(2, 1);
constexpr auto CNVMParserBuildInfoList_H2 = Rows(CNVMParserBuildInfoList_H3, Row<CNVMParserBuildInfo_H2V2>(2, 2));
// Revision numbers repeat between layout generations. This table has revision 2 twice, once for
// layout generation 1 and once for 2, so a lookup must compare both fields.
constexpr auto CNVMParserBuildInfoListByModule = Rows(CNVMParserBuildInfoList, CNVMParserBuildInfoList_H2);

constexpr auto CNVMParserColorAFCalList =
    Rows(Row<CNVMParserColorAFCalV3>(1, 3), Row<CNVMParserColorAFCalV4>(1, 4), Row<CNVMParserColorAFCalV5>(1, 5));
constexpr auto CNVMParserColorAFCalList_H3 =
    Rows(Row<CNVMParserColorAFCal_H2V1>(2, 1), Row<CNVMParserColorAFCal_H2V2>(2, 2));
// A reference, not a copy: both header generations share these rows. A row for generation 2 alone
// needs a table of its own, built with Rows as for the build information.
constexpr auto& CNVMParserColorAFCalList_H2 = CNVMParserColorAFCalList_H3;
constexpr auto CNVMParserColorAFCalListByModule = Rows(CNVMParserColorAFCalList, CNVMParserColorAFCalList_H2);

constexpr auto CNVMParserOverrideCalList = Row<CNVMParserOverrideCalV2>(1, 2);
constexpr auto CNVMParserOverrideCalList_H3 = Row<CNVMParserOverrideCal_H2V1>(2, 1);
constexpr auto& CNVMParserOverrideCalList_H2 = CNVMParserOverrideCalList_H3;
constexpr auto CNVMParserOverrideCalListByModule = Rows(CNVMParserOverrideCalList, CNVMParserOverrideCalList_H2);

// The first generation's revisions are 33 and 34, which is 0x21 and 0x22, although the classes are
// numbered 1 and 2.
constexpr auto CNVMParserColorShadingList =
    Rows(Row<CNVMParserColorShadingV1>(1, 33), Row<CNVMParserColorShadingV2>(1, 34));
constexpr auto CNVMParserColorShadingList_H3 =
    Rows(Row<CNVMParserColorShading_H2V1>(2, 1), Row<CNVMParserColorShading_H2V2>(2, 2),
         Row<CNVMParserColorShading_H2V3>(2, 3));
constexpr auto& CNVMParserColorShadingList_H2 = CNVMParserColorShadingList_H3;
constexpr auto CNVMParserColorShadingListByModule = Rows(CNVMParserColorShadingList, CNVMParserColorShadingList_H2);

constexpr auto CNVMParserWexolCalList =
    Rows(Row<CNVMParserWexolCalV4>(1, 4), Row<CNVMParserWexolCalV5>(1, 5), Row<CNVMParserWexolCalV6>(1, 6));
constexpr auto CNVMParserWexolCalList_H3 =
    Rows(Row<CNVMParserWexolCal_H2V5>(2, 5), Row<CNVMParserWexolCal_H2V6>(2, 6), Row<CNVMParserWexolCal_H2V7>(2, 7),
         Row<CNVMParserWexolCal_H2V8>(2, 8), Row<CNVMParserWexolCal_H2V9>(2, 9), Row<CNVMParserWexolCal_H2V16>(2, 16));
// Revisions 10 and 17 are known to header generations 2 and 4, but not to 3. Generation 2 thus has
// eight rows, and the joined table below has 3 + 8 = 11.
constexpr auto CNVMParserWexolCalList_H2 =
    Rows(CNVMParserWexolCalList_H3, Row<CNVMParserWexolCal_H2V10>(2, 10), Row<CNVMParserWexolCal_H2V17>(2, 17));
constexpr auto CNVMParserWexolCalListByModule = Rows(CNVMParserWexolCalList, CNVMParserWexolCalList_H2);

constexpr auto CNVMParserAPSComCalList =
    Rows(Row<CNVMParserAPSComCalV6>(1, 6), Row<CNVMParserAPSComCalV7>(1, 7), Row<CNVMParserAPSComCalV8>(1, 8),
         Row<CNVMParserAPSComCalV9>(1, 9), Row<CNVMParserAPSComCalV16>(1, 16));
// Revisions 7 and 16 also exist in the first generation with other classes, so the layout
// generation decides which one reads the section.
constexpr auto CNVMParserAPSComCalList_H3 =
    Rows(Row<CNVMParserAPSComCal_H2V1>(2, 1), Row<CNVMParserAPSComCal_H2V2>(2, 2), Row<CNVMParserAPSComCal_H2V3>(2, 3),
         Row<CNVMParserAPSComCal_H2V7>(2, 7), Row<CNVMParserAPSComCal_H2V16>(2, 16),
         Row<CNVMParserAPSComCal_H2V17>(2, 17), Row<CNVMParserAPSComCal_H2V18>(2, 18));
constexpr auto CNVMParserAPSComCalList_H2 = Rows(CNVMParserAPSComCalList_H3, Row<CNVMParserAPSComCal_H2V19>(2, 19));
constexpr auto CNVMParserAPSComCalListByModule = Rows(CNVMParserAPSComCalList, CNVMParserAPSComCalList_H2);

constexpr auto CNVMParserExtCalList = Row<CNVMParserExtCalV2>(1, 2);
constexpr auto CNVMParserExtCalList_H3 = Rows(Row<CNVMParserExtCal_H2V2>(2, 2), Row<CNVMParserExtCal_H2V3>(2, 3),
                                              Row<CNVMParserExtCal_H2V4>(2, 4), Row<CNVMParserExtCal_H2V5>(2, 5));
// A section of revision 6 or 7 finds no row under header generation 3. Revision 6 decodes like 5
// and differs in the name it logs, whereas 7 adds a serial number.
constexpr auto CNVMParserExtCalList_H2 =
    Rows(CNVMParserExtCalList_H3, Row<CNVMParserExtCal_H2V6>(2, 6), Row<CNVMParserExtCal_H2V7>(2, 7));
constexpr auto CNVMParserExtCalListByModule = Rows(CNVMParserExtCalList, CNVMParserExtCalList_H2);

constexpr auto CNVMParserDistCalList = Row<CNVMParserDistCalV5>(1, 5);
// The gaps are real: revisions 5, 7 and 8 have no class for this layout generation. Revision 5 is
// in the table above, but for layout generation 1.
constexpr auto CNVMParserDistCalList_H3 =
    Rows(Row<CNVMParserDistCal_H2V1>(2, 1), Row<CNVMParserDistCal_H2V2>(2, 2), Row<CNVMParserDistCal_H2V3>(2, 3),
         Row<CNVMParserDistCal_H2V4>(2, 4), Row<CNVMParserDistCal_H2V6>(2, 6), Row<CNVMParserDistCal_H2V9>(2, 9));
constexpr auto CNVMParserDistCalList_H2 = Rows(CNVMParserDistCalList_H3, Row<CNVMParserDistCal_H2V10>(2, 10));
constexpr auto CNVMParserDistCalListByModule = Rows(CNVMParserDistCalList, CNVMParserDistCalList_H2);

constexpr auto CNVMParserWexolReCalList = Row<CNVMParserWexolReCalV4>(1, 4);
constexpr auto CNVMParserWexolReCalList_H3 = Row<CNVMParserWexolReCal_H2V4>(2, 4);
constexpr auto& CNVMParserWexolReCalList_H2 = CNVMParserWexolReCalList_H3;
// Both rows have revision 4, so the layout generation is all that tells them apart.
constexpr auto CNVMParserWexolReCalListByModule = Rows(CNVMParserWexolReCalList, CNVMParserWexolReCalList_H2);

constexpr auto CNVMParserColorReCalList = Row<CNVMParserColorReCalV3>(1, 3);
constexpr auto CNVMParserColorReCalList_H3 = Row<CNVMParserColorReCal_H2V1>(2, 1);
constexpr auto& CNVMParserColorReCalList_H2 = CNVMParserColorReCalList_H3;
constexpr auto CNVMParserColorReCalListByModule = Rows(CNVMParserColorReCalList, CNVMParserColorReCalList_H2);

constexpr auto CNVMParserDualBuildInfoList = Row<CNVMParserDualBuildInfoV1>(1, 1);
constexpr auto CNVMParserDualBuildInfoList_H3 =
    Rows(Row<CNVMParserMultiBuildInfo_H2V1>(2, 1), Row<CNVMParserMultiBuildInfo_H2V2>(2, 2),
         Row<CNVMParserMultiBuildInfo_H2V3>(2, 3));
constexpr auto CNVMParserDualBuildInfoList_H2 =
    Rows(CNVMParserDualBuildInfoList_H3, Row<CNVMParserMultiBuildInfo_H2V4>(2, 4));
// The first generation's row is used twice: here for header generation 4, and by itself as the
// kDualBuildInfo table of header generation 1.
constexpr auto CNVMParserMultiBuildInfoListByModule = Rows(CNVMParserDualBuildInfoList, CNVMParserDualBuildInfoList_H2);

constexpr auto CNVMParserFPDCList = Row<CNVMParserFPDCV1>(1, 1);
constexpr auto CNVMParserFPDCList_H3 = Row<CNVMParserFPDC_H3V1>(3, 1);
// The same class is registered with layout generation 2 here, but with 3 in the table for header
// generation 3. The joined table therefore can't simply reuse that list.
constexpr auto CNVMParserFPDCListByModule = Rows(CNVMParserFPDCList, Row<CNVMParserFPDC_H3V1>(2, 1));

// One table serves header generations 2, 3 and 4, so a row added here reaches all three.
constexpr auto CNVMParserMultiDPCTaggingList_H2 = Row<CNVMParserMultiDPCTagging_H2V1>(2, 1);
constexpr auto& CNVMParserMultiDPCTaggingListByModule = CNVMParserMultiDPCTaggingList_H2;

// The columns stand for header generations 1, 2, 3 and 4 in that order, so the _H2 table comes
// before the _H3 table that it is built from. Empty braces mean that the generation has no parser
// for the kind. The spans don't own their rows, which works because the tables above have static
// storage.
constexpr struct {
  SectionKind kind;
  Table byGeneration[kHeaderGenerations];
} kRegistries[] = {
    {kBuildInfo,
     {CNVMParserBuildInfoList, CNVMParserBuildInfoList_H2, CNVMParserBuildInfoList_H3,
      CNVMParserBuildInfoListByModule}},
    {kColorAFCal,
     {CNVMParserColorAFCalList, CNVMParserColorAFCalList_H2, CNVMParserColorAFCalList_H3,
      CNVMParserColorAFCalListByModule}},
    {kOverrideCal,
     {CNVMParserOverrideCalList, CNVMParserOverrideCalList_H2, CNVMParserOverrideCalList_H3,
      CNVMParserOverrideCalListByModule}},
    {kColorShading,
     {CNVMParserColorShadingList, CNVMParserColorShadingList_H2, CNVMParserColorShadingList_H3,
      CNVMParserColorShadingListByModule}},
    {kWexolCal,
     {CNVMParserWexolCalList, CNVMParserWexolCalList_H2, CNVMParserWexolCalList_H3, CNVMParserWexolCalListByModule}},
    {kAPSComCal,
     {CNVMParserAPSComCalList, CNVMParserAPSComCalList_H2, CNVMParserAPSComCalList_H3,
      CNVMParserAPSComCalListByModule}},
    {kExtCal, {CNVMParserExtCalList, CNVMParserExtCalList_H2, CNVMParserExtCalList_H3, CNVMParserExtCalListByModule}},
    {kDistCal,
     {CNVMParserDistCalList, CNVMParserDistCalList_H2, CNVMParserDistCalList_H3, CNVMParserDistCalListByModule}},
    {kWexolReCal,
     {CNVMParserWexolReCalList, CNVMParserWexolReCalList_H2, CNVMParserWexolReCalList_H3,
      CNVMParserWexolReCalListByModule}},
    {kColorReCal,
     {CNVMParserColorReCalList, CNVMParserColorReCalList_H2, CNVMParserColorReCalList_H3,
      CNVMParserColorReCalListByModule}},
    {kDualBuildInfo, {CNVMParserDualBuildInfoList, {}, {}, {}}},
    {kMultiBuildInfo,
     {{}, CNVMParserDualBuildInfoList_H2, CNVMParserDualBuildInfoList_H3, CNVMParserMultiBuildInfoListByModule}},
    {kFPDC, {CNVMParserFPDCList, {}, CNVMParserFPDCList_H3, CNVMParserFPDCListByModule}},
    {kMultiDPCTagging,
     {{}, CNVMParserMultiDPCTaggingList_H2, CNVMParserMultiDPCTaggingList_H2, CNVMParserMultiDPCTaggingListByModule}},
};

}  // namespace

// The generation must lie between 1 and kHeaderGenerations and isn't checked here. The kind is
// searched for rather than used as an index, so the rows of kRegistries may stand in any order.
Table RegistryOf(SectionKind kind, int generation) {
  for (const auto& registry : kRegistries) {
    // Generation 4 reads index 3, the joined table.
    if (registry.kind == kind) return registry.byGeneration[generation - 1];
  }
  // Kinds without a row, such as kOisZCal or those that are only located, get an empty span, so a
  // loop over the result does nothing.
  return {};
}

}  // namespace Nvm
