#pragma once

#include "camfirm/ffw64_rtxc/ffw/CObject.h"

// The driver of a processing block of the engine. It edits a shadow register image and never touches the hardware; the
// engine commits the image with a job. A driver has no lock and is used by its creator's task.
//
// The interfaces of the blocks share these conventions:
// - A region is given by two corners, (x0, y0) inclusive and (x1, y1) exclusive, and read back as a rectangle.
// - Values are cut to the width of their register fields.
// - An operation that ends in Access reads a table into `data`, or with `write` writes it. It always begins at the
// first
//   entry, whatever `start` is, and returns the result of the image's AccessTable.
// - An operation with an empty default concerns hardware that not every generation has.
class CISPDriver : public CObject {
 public:
  using CObject::CObject;

  virtual int Reset() = 0;  // writes the block's defaults into the image
};
