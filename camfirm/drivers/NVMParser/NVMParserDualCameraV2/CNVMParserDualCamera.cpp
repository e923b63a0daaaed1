// The walk through an image's header.

#include "camfirm/drivers/NVMParser/NVMParserDualCameraV2/CNVMParserDualCamera.h"

#include <cstdio>
#include <cstring>

#include "camfirm/common/misc/Boards.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

using namespace Nvm;

namespace {

constexpr const char* kLogSource = NVM_SECTION_SOURCE("CNVMParserDualCamera");

// One row for each kind of section. A field of 0 means that headers of that generation don't have
// the kind, and the walk then skips it. The first entry is for generation 1, so kWexolCal is found
// through byte 22 there and through byte 17 in generation 4.
struct KindRow {
  SectionKind kind;
  const char* name;
  const char* label;                        // in the parser's name
  std::uint8_t fields[kHeaderGenerations];  // of its offset, by header generation
  std::uint8_t dualField = 0;               // in the dual header, which only generation 1 has
};

constexpr KindRow kKinds[] = {
    {kBuildInfo, "BuildInfo", "BldInfo", {6, 6, 6, 9}},
    {kColorAFCal, "ColorAFCal", "ClrAFCal", {8, 8, 8, 11}},
    {kOverrideCal, "OverrideCal", "OvrdCal", {0, 38, 38, 39}, 8},
    {kColorShading, "ColorShading", "ClrShade", {12, 10, 10, 13}},
    {kOisZCal, "OisZCal", "VkfZCal", {0, 0, 0, 37}},
    {kWexolCal, "WexolCal", "VkfCal", {22, 14, 14, 17}},
    {kAPSComCal, "APSComCal", "APSCal", {24, 24, 24, 29}},
    {kAPSSingleCal, "", "", {}},
    {kExtCal, "ExtCal", "Ext", {0, 22, 22, 25}, 12},
    {kDistCal, "DistCal", "DistCal", {0, 26, 26, 31}, 14},
    {kWexolReCal, "WexolReCal", "VkfReCal", {0, 16, 16, 19}, 10},
    {kColorReCal, "ColorReCal", "ClrReCal", {0, 18, 18, 21}, 6},
    {kFPDC, "FPDC", "FPDCInfo", {28, 0, 44, 41}},
    {kDualBuildInfo, "DualBuildInfo", "DualBld", {}, 2},
    {kMultiBuildInfo, "MultiBuildInfo", "MultiBld", {0, 20, 20, 23}},
    {kMultiDPCTagging, "MultiDPCTagging", "MultiDPCTag", {0, 34, 34, 35}},
    {kDefectMap, "DefectMap", "", {16, 0, 0, 0}},
    {kFPCGainTable, "FPCGainTable", "", {18, 30, 30, 43}},
    {kFPCXTalkMap, "FPCXTalkMap", "", {20, 32, 32, 45}},
    {kDualHeader, "DualHeader", "", {26, 0, 0, 0}},
    {kSensorCal, "SensorCal", "", {0, 0, 40, 49}},
};
// HeaderField uses the kind as an index, so a missing row or two swapped ones would read another
// section's offset. This is also why kAPSSingleCal has a row, though no header leads to it.
static_assert(std::size(kKinds) == kSectionKinds &&
              std::ranges::all_of(kKinds, [](const KindRow& row) { return row.kind == &row - kKinds; }));

// The order matters: parsers ask for the build information, and the distortion depends on the extrinsic section.
constexpr SectionKind kOrder1[] = {kBuildInfo, kColorAFCal, kColorShading, kDefectMap,   kFPDC,
                                   kAPSComCal, kWexolCal,   kFPCGainTable, kFPCXTalkMap, kDualHeader};
// The extrinsic section must stay ahead of the distortion, which takes its model number from it.
constexpr SectionKind kDualOrder[] = {kDualBuildInfo, kColorReCal, kOverrideCal, kWexolReCal, kExtCal, kDistCal};
// Generation 2 has no fields for kFPDC and kSensorCal, so those entries take effect in generation
// 3 alone.
constexpr SectionKind kOrder2And3[] = {
    kBuildInfo,  kColorAFCal, kOverrideCal,  kColorShading, kAPSComCal, kWexolCal,       kExtCal,          kDistCal,
    kWexolReCal, kColorReCal, kFPCGainTable, kFPCXTalkMap,  kFPDC,      kMultiBuildInfo, kMultiDPCTagging, kSensorCal};
constexpr SectionKind kOrder4[] = {kBuildInfo,       kColorAFCal,   kOverrideCal, kColorShading, kOisZCal,
                                   kWexolCal,        kAPSComCal,    kExtCal,      kDistCal,      kWexolReCal,
                                   kColorReCal,      kFPCGainTable, kFPCXTalkMap, kFPDC,         kMultiBuildInfo,
                                   kMultiDPCTagging, kSensorCal};
constexpr std::span<const SectionKind> kOrders[] = {kOrder1, kOrder2And3, kOrder2And3, kOrder4};

// A header of generation 4 also says which module and which layouts it has.
struct ModuleHeader {
  // The module's id is in bytes 4 and 5 and the layout in byte 6, ahead of the first section
  // offset at byte 9.
  U8 flags, type, generation, unused;
  U16 moduleId;
  U8 layoutGeneration;
};

// Guards the tables that are indexed with the generation minus 1.
bool IsGeneration(int generation) { return generation >= 1 && generation <= kHeaderGenerations; }

// For the log: 1 to 3 become digits and 10 to 35 the letters A to Z, so 12 prints as C, and 5 as a
// dash.
char LayoutCharacter(std::uint8_t layout) {
  if (layout >= 10 && layout <= 35) return static_cast<char>('A' + layout - 10);
  return layout >= 1 && layout <= 3 ? static_cast<char>('0' + layout) : '-';
}

}  // namespace

// The generation must be from 1 to 4, as it is not checked here.
std::size_t Nvm::HeaderField(SectionKind kind, int generation) { return kKinds[kind].fields[generation - 1]; }
std::size_t Nvm::DualHeaderField(SectionKind kind) { return kKinds[kind].dualField; }

// One pass over one image.
class CNVMParserDualCamera::Walk {
 public:
  // The generation is read through image_, which works because image_ is declared before
  // generation_ and so is initialised first.
  Walk(CNVMParserDualCamera& owner, std::span<std::uint8_t> image)
      : owner_(owner), writable_(image), image_(image), generation_(image_[kHeaderGeneration]) {}

  void Run() {
    // An image with an unknown generation changes nothing in the owner.
    if (!IsGeneration(generation_)) return;
    for (const SectionKind kind : kOrders[generation_ - 1]) {
      if (const std::size_t field = HeaderField(kind, generation_)) Visit(kind, field);
    }
  }

 private:
  using ParserPointer = std::unique_ptr<CNVMSectionParser>;

  // Offsets are mended before the section is looked up, since the lookup reads the same field.
  // Whether a kind has been seen is judged by the owner's tables, which outlast the walk. A
  // section of a second image is therefore ignored if the first one gave a parser, unless its kind
  // may be overridden.
  void Visit(SectionKind kind, std::size_t field) {
    if (kind == kSensorCal) return SensorCalOffsetMend(field);
    if (kind == kDefectMap) return DefectMapLocate(field);
    if (kind == kDistCal && generation_ == 2) DistortionOffsetMend(field);
    const Bytes section = image_.Section(field);
    if (!section) return;
    // Kinds from kParsedKinds on have no parser, and are kept as plain bytes.
    if (kind >= kParsedKinds) return Locate(kind, section);
    if (Overrides(kind)) return Override(kind, section);
    if (owner_.parsers_[kind]) return AlreadyCreatedLog(kind);
    Take(kind, section, ParserCreate(kind, section));
    if (kind == kBuildInfo && generation_ == 2)
      CLogger::Print("received build info revision %d project id %d\n", section[0], Project());
  }

  void Locate(SectionKind kind, Bytes section) {
    constexpr std::size_t kMapHeaderBytes = 2;
    if (owner_.sections_[kind]) return AlreadyAssignedLog(kind);
    // Maps have a header of two bytes from generation 2 on, which is cut off here. The dual header
    // exists in generation 1 alone and stays whole.
    owner_.sections_[kind] = generation_ == 1 ? section : section.From(kMapHeaderBytes);
    if (kind == kDualHeader) DualHeaderWalk(section);
  }

  // The defect map belongs to the shading section. A second image withdraws it.
  void DefectMapLocate(std::size_t field) {
    // Without a shading section the map is not looked at.
    if (!image_.Section(HeaderField(kColorShading, generation_))) return;
    Bytes& map = owner_.sections_[kDefectMap];
    if (map) AlreadyAssignedLog(kDefectMap);
    map = map ? Bytes() : image_.From(image_.As<U16>(field));
  }

  // The offsets in the dual header count from the start of the image, not from this header. Locate
  // gets here once at most, as it returns early when a dual header is already known.
  void DualHeaderWalk(Bytes header) {
    CLogger::Print("pDualHeader->Revision 0x%02x\n", header[0]);
    for (const SectionKind kind : kDualOrder) {
      const std::uint16_t offset = header.As<U16>(DualHeaderField(kind));
      if (IsOneOf(kind, {kColorReCal, kOverrideCal, kWexolReCal}))
        CLogger::Print("pDualHeader->dual_header_Address_%s %04x\n", kKinds[kind].name, offset);
      // Offset 0 marks an absent section. It needs its own test because it would otherwise name
      // the start of the image.
      if (const Bytes section = image_.From(offset); section && offset != 0)
        Take(kind, section, ParserCreate(kind, section));
    }
  }

  // Whether a later section of this kind replaces an earlier one.
  bool Overrides(SectionKind kind) const {
    if (generation_ == 2) return kind == kExtCal;
    return generation_ == 4 && IsOneOf(kind, {kBuildInfo, kAPSComCal, kExtCal, kDistCal, kWexolReCal, kColorReCal,
                                              kMultiBuildInfo, kMultiDPCTagging});
  }

  // The new parser is built first, so that it can be judged while the old one still exists. With
  // no earlier parser the section is taken whatever came of it. Otherwise the new parser must
  // exist and be valid, or it is destroyed on return.
  void Override(SectionKind kind, Bytes section) {
    ParserPointer parser = ParserCreate(kind, section);
    const char* name = kKinds[kind].name;
    if (!owner_.parsers_[kind]) {
      if (generation_ == 2) CLogger::Print("create header_Address_MULTI_EXTRINSIC_CAL for revision %d\n", section[0]);
    } else if (parser && parser->Valid()) {
      CLogger::Print("%s: pNVMParser%s override existing instance\n", owner_.Name(), name);
      // Prints the earlier calibration, as Take has not replaced it yet. The cast holds because
      // kExtCal is the one kind that generation 2 overrides.
      if (generation_ == 2) owner_.Parser<CNVMParserExtCalBase>(kExtCal)->PrintData();
    } else {
      // For the build information too the earlier parser stays and the walk goes on, in spite of
      // the wording.
      CLogger::Print("%s: pNVMParser%s override inval %s\n", owner_.Name(), name,
                     kind == kBuildInfo ? "ABORT!" : "keep original");
      return;
    }
    Take(kind, section, std::move(parser));
  }

  // Keeps a section and its parser, and lets that fill the container's record.
  void Take(SectionKind kind, Bytes section, ParserPointer parser) {
    // The bytes are kept even when no parser matches the section.
    owner_.sections_[kind] = section;
    owner_.parsers_[kind] = std::move(parser);
    if (!owner_.parsers_[kind]) return;
    // Looked up after the new parser is stored, so for kExtCal or kDistCal the matching pointer is
    // the new parser and not null.
    const auto* extrinsic = owner_.Parser<CNVMParserExtCalBase>(kExtCal);
    auto* distortion = owner_.Parser<CNVMParserDistCalBase>(kDistCal);
    if (kind == kExtCal) extrinsic->ParseExtBaseCalData(&owner_.extrinsic_);
    if (kind == kDistCal) {
      // The model number has to be set before the decode on which it bears.
      if (extrinsic)
        distortion->modelNumber = extrinsic->GetCoordinateModel();
      else if (owner_.LogsErrors())
        FFW_ERROR("%s: %s: Unknown ExtCal model number", owner_.Name(), "ParseData");
      distortion->ParseDistCalData(&owner_.distortion_);
    }
    // The posture belongs to the distortion record but comes from the assembly's section. The
    // multi section follows the distortion in the orders above, so its arrival has to trigger this
    // as well. The dual section precedes the distortion and needs no trigger. If both exist, the
    // multi section is applied last and its posture stands.
    if (!distortion || (kind != kDistCal && kind != kMultiBuildInfo)) return;
    for (const SectionKind assembly : {kDualBuildInfo, kMultiBuildInfo}) {
      if (const auto* posture = owner_.Parser<CNVMParserDualBuildInfoBase>(assembly))
        posture->ParseDistCalData(&owner_.distortion_);
    }
  }

  // Generation 4 selects a parser by module, layout and revision, the earlier ones by revision
  // alone. Null means that nothing matched, which callers accept.
  ParserPointer ParserCreate(SectionKind kind, Bytes section) {
    const std::uint8_t revision = RevisionOf(kind, section);
    if (generation_ == 4) {
      // The actuator's section goes by another label in this generation than the one in the table.
      const bool aps = kind == kAPSComCal;
      ParserPointer parser = CreateSectionParserByModule(kind, aps ? "AFCal" : kKinds[kind].label, revision, section);
      if (!parser && owner_.LogsErrors())
        FFW_ERROR("%s: %s: No matching %s parser", owner_.Name(), "ParseData", aps ? "AFCal" : kKinds[kind].name);
      return parser;
    }
    // This project gets no parser for the section, but Take still records its bytes.
    if (kind == kWexolReCal && generation_ == 2 && Project() == kProject40) return nullptr;

    const char* label = kKinds[kind].label;
    CLogger::Print("%s Revision 0x%02x\n", label, revision);
    const auto registry = RegistryOf(kind, generation_);
    const auto row = std::ranges::find(registry, revision, &sNVMSectionRegistryEntry::revision);
    if (row == registry.end()) return nullptr;
    char suffix[kNameBytes];
    // Revision 4 of the colour section is named ClrAFCalV4 in generation 1 and ClrAFCal_H2V4 in 2
    // and 3, while FPDC keeps the short form everywhere.
    std::snprintf(suffix, sizeof suffix, generation_ == 1 || kind == kFPDC ? "%sV%u" : "%s_H2V%u", label, revision);
    return Create(*row, suffix, section);
  }

  ParserPointer CreateSectionParserByModule(SectionKind kind, const char* label, std::uint8_t revision, Bytes section) {
    // The header is that of the image being walked, so an image from the host is matched by its
    // own module id and layout.
    const auto header = image_.As<ModuleHeader>();
    CLogger::Print("%s module %#x:%c rev %#02x\n", label, +header.moduleId, LayoutCharacter(header.layoutGeneration),
                   revision);
    const auto registry = RegistryOf(kind, generation_);
    if (registry.empty()) {
      CLogger::Print("%s: Parser list empty %u\n", label, 0);
      return nullptr;
    }
    // Searched from the end, so that of several equal rows the last one counts.
    const auto row = std::find_if(registry.rbegin(), registry.rend(), [&](const sNVMSectionRegistryEntry& entry) {
      return entry.moduleId == header.moduleId && entry.layoutGeneration == header.layoutGeneration &&
             entry.revision == revision;
    });
    ParserPointer parser = row == registry.rend() ? nullptr : Create(*row, label, section);
    if (!parser) CLogger::Print("%s: Could not find a matching parser\n", label);
    return parser;
  }

  // The owner is passed along as the container, through which a parser asks for the build
  // information. The unique pointer takes over the new object.
  ParserPointer Create(const sNVMSectionRegistryEntry& row, const char* suffix, Bytes section) {
    char name[kNameBytes];
    return ParserPointer(row.Create({owner_.NameAppend(name, suffix), &owner_, section}));
  }

  // Some kinds pack other bits into the first byte. For the shading section generation 1 uses the
  // upper six bits and later ones five of them: 0x8C gives 35 in the first case and 3 in the
  // second.
  std::uint8_t RevisionOf(SectionKind kind, Bytes section) const {
    constexpr std::uint8_t kLastUntaggedReCal = 0x0F;
    const std::uint8_t first = section[0];
    switch (kind) {
      case kColorShading:
        return generation_ == 1 ? first >> 2 : first >> 2 & 0x1F;
      case kOverrideCal:
        return first >> 2;
      case kWexolCal:
        return first & 0x7F;
      case kWexolReCal:
        // The revision is in the upper four bits, so 0x3A means 3. A byte up to 0x0F has none
        // there, and in generation 2 the build information has to settle it.
        return generation_ == 2 && first <= kLastUntaggedReCal ? WexolReCalRevisionMend() : first >> 4;
      case kColorAFCal:
        return generation_ == 1 && first == 1 && section[1] == '#' ? ColorAFCalRevisionMend() : first;
      default:
        return first;
    }
  }

  // Four builds of modules left the factory with a wrong revision or offset.

  std::uint8_t ColorAFCalRevisionMend() const {
    // Relies on the build information, which comes first in the order. Modules that don't match
    // keep revision 1, as their section says.
    CLogger::Print("%s hack for R8814 XKQ-R\n", "ParseData");
    if (IsMislabelledXKQ(owner_)) {
      CLogger::Print("%s Forcing V4 version of ColorAFCal parser\n", "ParseData");
      return 4;
    }
    CLogger::Print("Unexpected build info for ColorAFCal\n");
    return 1;
  }

  std::uint8_t WexolReCalRevisionMend() const {
    CLogger::Print("%s: %s: hack for R8.0 KJQ module\n", owner_.Name(), "ParseData");
    if (IsMislabelledKJQ(owner_)) {
      CLogger::Print("%s Forcing V4 version of WexolReCal parser\n", "ParseData");
      return 4;
    }
    CLogger::Print("Unexpected build info for WexolReCal on project %#x\n", Project());
    // The same 0 that the upper four bits of such a byte give.
    return 0;
  }

  void DistortionOffsetMend(std::size_t field) {
    constexpr std::uint16_t kOffset = 0x0826;
    // Any build of stage 4, 0x40 to 0x4F, qualifies. The field must hold 0, which would make the
    // section look absent, so an offset that is already there is never replaced.
    if (Project() == kProject40 && Version() == 16 && (Build() & 0xF0) == 0x40 && Plant() == 2 &&
        OffsetReplace(field, 0, kOffset))
      CLogger::Print("Overriding header_Address_DISTORTION to 0x%04x\n", kOffset);
  }

  void SensorCalOffsetMend(std::size_t field) {
    // No parser is made for this section: the sole effect is the corrected offset in the image,
    // for whoever reads it there.
    if (Project() == kWideKJQ && Version() == 16 && Build() == '0' && IsOneOf(Config(), {'a', 'r'}) && Plant() == 11 &&
        OffsetReplace(field, 0x0C10, 0x0CC0))
      CLogger::Print("Overwrite SENSOR CAL address from 0x0C10 to 0x0CC0\n");
  }

  // Changes the caller's image, and does so only if the known wrong value is there, so a second
  // pass does nothing. The size is tested before the read: field 40 needs an image of at least 42
  // bytes.
  bool OffsetReplace(std::size_t field, std::uint16_t wrong, std::uint16_t right) {
    if (field + sizeof(U16) > writable_.size() || image_.As<U16>(field) != wrong) return false;
    // Stored with the low byte first, so 0x0CC0 becomes C0 0C.
    writable_[field] = right & 0xFF;
    writable_[field + 1] = right >> 8;
    return true;
  }

  void AlreadyCreatedLog(SectionKind kind) const {
    if (kind == kMultiDPCTagging)
      CLogger::Print("pNVMParserMultiDPCTagging class is lready created\n");
    else if (generation_ == 2 && kind != kMultiBuildInfo)
      CLogger::Print("pNVMParser%s calss already created\n", kKinds[kind].name);
    else
      CLogger::Print("pNVMParser%s class already created\n", kKinds[kind].name);
  }

  static void AlreadyAssignedLog(SectionKind kind) {
    CLogger::Print("p%s address already assigned\n", kKinds[kind].name);
  }

  // Asked anew on each call, because the parser that knows the answers may be created during this
  // very walk.
  std::uint32_t Project() const { return owner_.GetBuildInfoCameraProject(); }
  std::uint32_t Version() const { return owner_.GetBuildInfoProjectVersion(); }
  std::uint32_t Plant() const { return owner_.GetBuildInfoIntegratorPlantCode(); }
  std::uint32_t Build() const { return owner_.GetBuildInfoCameraBuild(); }
  std::uint32_t Config() const { return owner_.GetBuildInfoConfigNumber(); }

  CNVMParserDualCamera& owner_;
  // A second view of the bytes in image_, so an offset mended through this one is seen by the next
  // read through the other.
  const std::span<std::uint8_t> writable_;
  const Bytes image_;
  const int generation_;
};

// Returns null for an unsupported sensor. Otherwise the new parser has already walked the image,
// and may have mended offsets in it.
CNVMParserDualCamera* CNVMParserDualCamera::IsSupported(const char* name, CObject* parent,
                                                        std::span<std::uint8_t> image, std::uint32_t sensorId) {
  CLogger::Print("\n");
  CLogger::Print("CNVMParserDualCamera::IsSupported()\n");
  CLogger::Print("IsSupported() sensorID = %04x\n", sensorId);
  char ownName[kNameBytes];
  std::snprintf(ownName, sizeof ownName, "%s", name);
  // Cuts the name at the match, so FrontSensorNVM becomes FrontNVM. The new tail is shorter than
  // the text it replaces, so it fits the buffer.
  if (char* tail = std::strstr(ownName, "SensorNVM")) std::strcpy(tail, "NVM");

  // The first four sensors are accepted on any board, the other three just where the board has the
  // paired memory.
  const bool supported = IsOneOf(sensorId, {0x337, 0x403, 0x503, 0x505}) ||
                         (IsOneOf(sensorId, {0x353, 0x356, 0x372}) && ThisBoard().hasPairedModuleMemory);
  auto* parser = supported ? new CNVMParserDualCamera(ownName, parent, image) : nullptr;
  if (parser) parser->ParseNVMData(image);
  CLogger::Print("supported = %d pNVMParserV2 = %p\n", supported, static_cast<void*>(parser));
  CLogger::Print("\n");
  return parser;
}

// Remembers the module's header under its generation, for the comparison in ParseSyscfgData.
int CNVMParserDualCamera::ParseNVMData(std::span<std::uint8_t> image) {
  if (const int generation = pNVM[kHeaderGeneration]; IsGeneration(generation))
    headers_[generation - 1] = pNVM;
  else
    CLogger::Print("NVM header revision invalid\n");
  return ParseData(image);
}

// The checks lead to log entries alone, and the image is walked in either case.
int CNVMParserDualCamera::ParseSyscfgData(std::span<std::uint8_t> image) {
  if (const int generation = pNVM[kHeaderGeneration]; !IsGeneration(generation))
    CLogger::Print("syscfg header revision invalid\n");
  else if (!headers_[generation - 1])
    CLogger::Print("NVM header and syscfg header V%d miss match\n", generation);
  return ParseData(image);
}

// The walk itself is temporary. What it finds stays in the owner's parsers and sections, and there
// the next image meets it.
int CNVMParserDualCamera::ParseData(std::span<std::uint8_t> image) {
  Walk(*this, image).Run();
  return 0;
}
