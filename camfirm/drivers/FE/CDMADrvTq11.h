/*
 * Splits a DMA driver into a shared base and two thin classes for reading and writing memory. The
 * base does the common programming with a register layout that the derived constructor chooses,
 * and calls the virtual SizeRead when it reports a picture. Operations that a direction lacks are
 * empty overrides, so callers can treat both kinds alike.
 */
#pragma once

#include "camfirm/drivers/FE/CDMADrv.h"
#include "camfirm/drivers/FE/DmaRegisters.h"
#include "camfirm/drivers/FE/RegisterBlock.h"

// What the read and the write DMA of generation 11 have in common.
class CDMADrvTq11 : public CDMADrv {
 public:
  using CObject::Info;
  int Info() const override;
  int Reset() override { return 1; }
  int Standby(bool) override { return 1; }

  void Config(std::uint16_t width, std::uint16_t height, eDMAPixelFormat format, eFEPixelPackType pack,
              eDMACompandExpandType compand) override;
  void ConfigFormat(eDMAPixelFormat format, eFEPixelPackType pack, eDMACompandExpandType compand) override;
  void Enable(bool on) override;
  void DMAConfig(const void* address, std::uint16_t stride, std::uint16_t x, std::uint16_t y) override;
  void RTTraffic(bool) override {}
  using CDMADrv::DMACmpConfig;
  // This form lacks a header pitch and does nothing; compression is set up through the one with
  // four arguments.
  void DMACmpConfig(const void*, std::uint32_t, std::uint32_t) override {}
  void DMAConfigBaseStride(const void* address, std::uint16_t stride) override;
  void PixelScaleOffsetConfig(std::uint16_t scale, std::uint16_t offset, bool flag) override;
  void DMAConfigInfoGet(std::uint64_t channel, const HostMetaData& meta) override;
  void CompandSet(bool enable, bool secondCurve) override;

 protected:
  CDMADrvTq11(const char* name, CObject* parent, std::uint64_t bank0, std::uint64_t bank1,
              const DmaRegisters::Layout& layout)
      : CDMADrv(name, parent, bank0, bank1), layout_(layout) {}

  // Built anew for each use, so a change of the selected bank takes effect with the next access.
  RegisterBlock Registers() const { return {RegisterBaseGet()}; }
  void SizeWrite(std::uint16_t width, std::uint16_t height);
  void OffsetWrite(std::uint16_t x, std::uint16_t y);
  // Virtual because the write engine can have a region in place of a size; both dimensions come
  // packed in one word.
  virtual std::uint32_t SizeRead() const;  // width and height

 private:
  struct Picture {
    eDMAPixelFormat format;
    bool pack;
    std::uint16_t width;
    std::uint16_t height;
  };

  bool IsEnabled() const;
  Picture PictureRead() const;

  // A reference, so the layout has to outlive the driver; the two derived classes pass kRead and
  // kWrite.
  const DmaRegisters::Layout& layout_;
};

// Reads memory.
class CDMADrvTq11Src : public CDMADrvTq11 {
 public:
  CDMADrvTq11Src(const char* name, CObject* parent, std::uint64_t bank0, std::uint64_t bank1)
      : CDMADrvTq11(name, parent, bank0, bank1, DmaRegisters::kRead) {}

  // Does not touch the engine, unlike the write engine's version, so a reader has to be started
  // with Enable.
  void CmpEnable(bool) override {}
  using CDMADrvTq11::DMACmpConfig;
  void DMACmpConfig(const void*, std::uint32_t, std::uint32_t, std::uint32_t) override {}
  void RegionSet(std::uint16_t, std::uint16_t, std::uint16_t, std::uint16_t) override {}
  // Lets callers change the size alone, without the format that Config also writes.
  void SrcSizeSet(std::uint16_t width, std::uint16_t height) override { SizeWrite(width, height); }
  void OffsetSet(std::uint16_t x, std::uint16_t y) override { OffsetWrite(x, y); }
};

// Writes memory.
class CDMADrvTq11Dst : public CDMADrvTq11 {
 public:
  CDMADrvTq11Dst(const char* name, CObject* parent, std::uint64_t bank0, std::uint64_t bank1)
      : CDMADrvTq11(name, parent, bank0, bank1, DmaRegisters::kWrite) {}

  void CmpEnable(bool on) override;
  using CDMADrvTq11::DMACmpConfig;
  void DMACmpConfig(const void* base, std::uint32_t headerSize, std::uint32_t payloadSize,
                    std::uint32_t headerPitch) override;
  void RegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) override;
  std::uint32_t DMACmpTileOffsetGet() override;

 protected:
  std::uint32_t SizeRead() const override;
};
