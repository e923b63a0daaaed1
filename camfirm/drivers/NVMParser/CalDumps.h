#pragma once

#include <initializer_list>

#include "camfirm/drivers/NVMParser/CalRecords.h"
#include "camfirm/drivers/NVMParser/NvmBytes.h"
#include "camfirm/ffw64_rtxc/ffw/CObject.h"

// What the debug commands of all parsers print alike.
namespace Nvm {

// As the third argument of a parser's debug command, this asks for the records as C arrays as well.
inline constexpr std::uint64_t kDumpGuard = 0xCA11'B4A7'ED00'DA7A;
enum DumpCommand : std::uint64_t { kDumpExtrinsic = 0, kDumpDistortion = 1 };

inline constexpr int kChartDistances[] = {400, 700, 1000, 1500, 2000};  // mm

// Prints bytes as a C array, sixteen to a line. Without a name it prints only the lines.
void CStyleByteMapDump(CObject::Outputter out, Bytes bytes, const char* name);

void ExtrinsicArrayDump(CObject::Outputter out, const sExtBaseCalData& record, std::size_t bodyBytes, bool wide);
void DistortionArraysDump(CObject::Outputter out, const sDistortionCalData& record, bool wide);

// Prints the doubles of a packed record, one to a line, moving on from the offset that At() has set.
class FieldPrinter {
 public:
  static constexpr int kIndent = 9;

  FieldPrinter(CObject::Outputter out, Bytes record, const char* prefix = "", int indent = kIndent)
      : out_(out), record_(record), prefix_(prefix), indent_(indent) {}

  FieldPrinter& At(std::size_t offset);
  FieldPrinter& Singles();  // The record has floats in place of doubles.
  FieldPrinter& Fields(std::initializer_list<const char*> names);
  // `pattern` has a "%d", which counts from `first` to `last`.
  FieldPrinter& Series(const char* pattern, int first, int last, int step = 1);

  // Groups of fields that several layouts have.
  FieldPrinter& Pose();
  FieldPrinter& Fit();
  FieldPrinter& TeleThermal() { return Fields({"teleDEFLdt", "teleTempCorrectedEFL", "teleTempCorrectedTemp"}); }
  FieldPrinter& WideThermal() { return Fields({"wideDEFLdt", "wideTempCorrectedEFL", "wideTempCorrectedTemp"}); }
  // These take the record to be a distortion record.
  FieldPrinter& DistortionCentres();
  FieldPrinter& DistortionApproximations(int lastOrder);
  FieldPrinter& DistortionLensModel();

 private:
  const CObject::Outputter out_;
  const Bytes record_;
  const char* const prefix_;
  const int indent_;
  bool singles_ = false;
  std::size_t offset_ = 0;
};

}  // namespace Nvm
