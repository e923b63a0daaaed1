/*
 * Declares one parser type for each revision of the actuator's calibration section, in two
 * families below a common base. In the first family V8, V9 and V16 derive from one another, so a
 * change to V7 reaches all three, but not V6. In the second family CNVMParserAPSComCal_H2 does the
 * decoding, and a derived type binds it to a table of offsets and may add a step after the shared
 * ones.
 */
#pragma once

#include "camfirm/drivers/NVMParser/NVMParserDualCameraV2/ApsLayout.h"
#include "camfirm/drivers/NVMParser/NVMParserDualCameraV2/SectionParserBases.h"

// The calibration of the focus actuator and its absolute position sensor. A module of an unknown project is decoded as
// far as possible, and gets no controller.
class CNVMParserAPSComCal : public CNVMParserAPSComCalBase {
 public:
  int Info() const override { return AddressInfo("  pAPSCommonCal       %p / %3d\n"); }

 protected:
  explicit CNVMParserAPSComCal(const Origin& origin) : CNVMParserAPSComCalBase(origin) {}
  void PeaksCopy(sApsCalData* aps) const;
};

// The first generation, in which each revision from 7 on adds to the one before.
struct CNVMParserAPSComCalV6 : CNVMParserAPSComCal {
  explicit CNVMParserAPSComCalV6(const Origin& origin);
  int GetAPSCalData(sApsCalData* aps) const override;
};
class CNVMParserAPSComCalV7 : public CNVMParserAPSComCal {
 public:
  explicit CNVMParserAPSComCalV7(const Origin& origin);
  int GetAPSCalData(sApsCalData* aps) const override;

 private:
  // The record must already hold the build information and the defaults when this is called.
  void ProjectApply(sApsCalData* aps) const;
  // For the XKQ and KJQ projects, after controllerVersion has been set, because some paths leave
  // that value in place.
  void XkqControllersChoose(sApsCalData* aps) const;
};
struct CNVMParserAPSComCalV8 : CNVMParserAPSComCalV7 {
  explicit CNVMParserAPSComCalV8(const Origin& origin);
  int GetAPSCalData(sApsCalData* aps) const override;
};
struct CNVMParserAPSComCalV9 : CNVMParserAPSComCalV8 {
  explicit CNVMParserAPSComCalV9(const Origin& origin);
  int GetAPSCalData(sApsCalData* aps) const override;
};
struct CNVMParserAPSComCalV16 : CNVMParserAPSComCalV9 {
  explicit CNVMParserAPSComCalV16(const Origin& origin);
  int GetAPSCalData(sApsCalData* aps) const override;
};

// The second generation. Its first revision is empty.
struct CNVMParserAPSComCal_H2V1 : CNVMParserAPSComCal {
  explicit CNVMParserAPSComCal_H2V1(const Origin& origin) : CNVMParserAPSComCal(origin) {}
  // Reports success without touching the record, so its fields keep what the caller had put there.
  int GetAPSCalData(sApsCalData*) const override { return 0; }
};

class CNVMParserAPSComCal_H2 : public CNVMParserAPSComCal {
 public:
  // Defined in the source file, which keeps the offsets out of this header. A reference to the
  // incomplete type is enough here.
  struct Revision;

  int GetAPSCalData(sApsCalData* aps) const override;

 protected:
  CNVMParserAPSComCal_H2(const Origin& origin, const Revision& revision);
  // For the derived revisions that use the reading; the shared decode does not store it.
  std::uint16_t SecondEndStopReading() const;

 private:
  void ProjectApply(sApsCalData* aps) const;

  // Not a copy, so the object passed to the constructor must outlive the parser. Constants with
  // static storage do.
  const Revision& revision_;
};

struct CNVMParserAPSComCal_H2V2 : CNVMParserAPSComCal_H2 {
  explicit CNVMParserAPSComCal_H2V2(const Origin& origin);
};
struct CNVMParserAPSComCal_H2V3 : CNVMParserAPSComCal_H2 {
  explicit CNVMParserAPSComCal_H2V3(const Origin& origin);
};
struct CNVMParserAPSComCal_H2V7 : CNVMParserAPSComCal_H2V2 {
  explicit CNVMParserAPSComCal_H2V7(const Origin& origin);
  int GetAPSCalData(sApsCalData* aps) const override;
};
struct CNVMParserAPSComCal_H2V16 : CNVMParserAPSComCal_H2V3 {
  // The name serves the log alone. Revisions 17 and 18 pass their own and otherwise decode exactly
  // as revision 16.
  explicit CNVMParserAPSComCal_H2V16(const Origin& origin, const char* className = "CNVMParserAPSComCal_H2V16");
  int GetAPSCalData(sApsCalData* aps) const override;
};
struct CNVMParserAPSComCal_H2V17 : CNVMParserAPSComCal_H2V16 {
  explicit CNVMParserAPSComCal_H2V17(const Origin& origin)
      : CNVMParserAPSComCal_H2V16(origin, "CNVMParserAPSComCal_H2V17") {}
};
struct CNVMParserAPSComCal_H2V18 : CNVMParserAPSComCal_H2V16 {
  explicit CNVMParserAPSComCal_H2V18(const Origin& origin)
      : CNVMParserAPSComCal_H2V16(origin, "CNVMParserAPSComCal_H2V18") {}
};
struct CNVMParserAPSComCal_H2V19 : CNVMParserAPSComCal_H2 {
  explicit CNVMParserAPSComCal_H2V19(const Origin& origin);
  int GetAPSCalData(sApsCalData* aps) const override;
};
