// The built-in exposure tables. The host can replace each of them.

#include "camfirm/drivers/Algorithm/3A/ExposureGainTable.h"
#include "camfirm/protocol/CameraChannels.h"

namespace AE {
namespace {

// Each entry is a time in nanoseconds and an 8.8 gain.
constexpr sCAEExpGainEntry kOisLong[] = {{8'333'333, 512},    {16'666'666, 384},    {25'000'000, 341},
                                         {30'000'000, 512},   {60'000'000, 1280},   {100'000'000, 1194},
                                         {120'000'000, 1092}, {245'000'000, 24576}, {256'666'666, 24576}};
// The times in each of these tables rise, but the gains need not. In kOisLong the gain falls over
// the first three entries while the product still grows: 8.33 ms at 2.0, 16.67 ms at 1.5, 25 ms at
// about 1.33. Where the last two entries share a gain, as here 24576 or 96.0, only the time still
// grows.
constexpr sCAEExpGainEntry kType1[] = {{8'333'333, 2048},  {16'666'666, 5120},  {25'000'000, 4778},
                                       {30'000'000, 8192}, {60'000'000, 24576}, {71'666'666, 24576}};
constexpr sCAEExpGainEntry kType2[] = {{8'333'333, 256},   {16'666'666, 2048},  {30'000'000, 2560},
                                       {38'333'333, 3072}, {121'666'666, 4367}, {128'333'333, 4367}};
// Agrees with kOisLong in the first seven entries and, like kType2, ends at 128.33 ms, but at a
// gain of 96.0 instead of about 17.06.
constexpr sCAEExpGainEntry kOtherType2[] = {{8'333'333, 512},    {16'666'666, 384},    {25'000'000, 341},
                                            {30'000'000, 512},   {60'000'000, 1280},   {100'000'000, 1194},
                                            {120'000'000, 1092}, {125'000'000, 24576}, {128'333'333, 24576}};
constexpr sCAEExpGainEntry kType3[] = {{833'333, 512},     {6'666'666, 4096},   {13'333'333, 10240},
                                       {21'666'666, 9559}, {30'000'000, 16384}, {36'666'666, 16384}};
constexpr sCAEExpGainEntry kOtherType3[] = {
    {833'333, 512}, {8'333'333, 4096}, {16'666'666, 16384}, {20'833'333, 16384}};
constexpr sCAEExpGainEntry kStream[] = {{4'900'000, 256},   {8'233'333, 1024},  {16'566'666, 4096},
                                        {24'900'000, 4778}, {33'233'333, 8192}, {66'666'666, 24576}};
constexpr sCAEExpGainEntry kStreamSecond[] = {
    {4'066'666, 384}, {6'150'000, 341}, {8'233'333, 4608}, {16'666'666, 24576}};
constexpr sCAEExpGainEntry kStreamCamera1[] = {
    {4'900'000, 256}, {8'233'333, 2048}, {16'566'666, 7680}, {24'900'000, 9557}, {33'333'333, 24576}};
constexpr sCAEExpGainEntry kStreamCamera1Second[] = {{4'066'666, 2048}, {8'333'333, 24576}};
constexpr sCAEExpGainEntry kShortExposure[] = {
    {16'566'666, 10240}, {24'900'000, 16384}, {33'233'333, 32256}, {41'666'666, 32256}};
constexpr sCAEExpGainEntry kShortExposureSecond[] = {{4'066'666, 1024}, {8'333'333, 32256}};
constexpr sCAEExpGainEntry kBracketCamera0[] = {{29'900'000, 256},  {33'233'333, 512},   {66'566'666, 1024},
                                                {99'900'000, 1194}, {124'900'000, 1090}, {250'000'000, 24576}};
constexpr sCAEExpGainEntry kBracketCamera1[] = {
    {21'566'666, 256}, {24'900'000, 1365}, {33'233'333, 2560}, {41'566'666, 3072}, {125'000'000, 24576}};
constexpr sCAEExpGainEntry kBracketCamera2[] = {{16'566'666, 256}, {33'233'333, 512}, {66'666'666, 24576}};
// Both entries give the same exposure up to rounding, since 8.33 ms at 4.0 equals 33.33 ms at 1.0.
// They trade time for gain.
constexpr sCAEExpGainEntry kBracketTarget[] = {{8'333'333, 1024}, {33'333'333, 256}};
constexpr sCAEExpGainEntry kType14[] = {
    {833'333, 256}, {4'166'666, 1024}, {8'333'333, 2048}, {16'666'666, 24576}, {18'333'333, 24576}};

}  // namespace

TableEntries BuiltInTable(eCAETableType type, std::uint64_t camera, std::uint8_t source, bool usesOtherTables) {
  using Entries = std::span<const sCAEExpGainEntry>;
  // This has to come before the switch, where AE_TABLE_CUSTOM would pick a stream table whatever
  // the source is. The camera plays no part here.
  if (type == AE_TABLE_CUSTOM && source == kTableShortExposure) return {kShortExposure, kShortExposureSecond};
  switch (static_cast<std::uint32_t>(type)) {
    case AE_TABLE_OIS_LONG:
      return {kOisLong, {}};
    case 1:
      return {kType1, {}};
    case 2:
      // The arrays differ in length, so without the spans the conditional would turn both into
      // bare pointers and lose their sizes.
      return {usesOtherTables ? Entries(kOtherType2) : Entries(kType2), {}};
    case 3:
      return {usesOtherTables ? Entries(kOtherType3) : Entries(kType3), {}};
    case AE_TABLE_CUSTOM:
    case 5:
      // The camera matters only for these two types. The bracket types select their table by the
      // offset in the type itself.
      if (camera == kTeleChannel) return {kStreamCamera1, kStreamCamera1Second};
      return {kStream, kStreamSecond};
    case AE_TABLE_BRACKET:
      return {kBracketCamera0, {}};
    case AE_TABLE_BRACKET + 1:
      return {kBracketCamera1, {}};
    case AE_TABLE_BRACKET + 2:
      return {kBracketCamera2, {}};
    case AE_TABLE_BRACKET_TARGET:
    case AE_TABLE_BRACKET_TARGET + 1:
    case AE_TABLE_BRACKET_TARGET + 2:
      return {kBracketTarget, {}};
    case 14:
      return {kType14, {}};
    default:
      // A type that is not listed gets an empty result, neither an error nor another type's table.
      return {};
  }
}

}  // namespace AE
