#pragma once

#include "activex/common/readout.h"

namespace qelora::activex {

/// The read-out of the meters: a value, a unit or a label.
class CNumviewCtrl : public Readout {
  Q_OBJECT
  Q_CLASSINFO("CLSID", "{608E17F6-3EFB-4E5F-9286-2A5E7859A70F}")

 public:
  using Readout::Readout;
};

}  // namespace qelora::activex
