#pragma once

#include <QLineEdit>
#include <QWidget>
#include <vector>

#include "analysis/common/cross_spectrum.h"

namespace qelora::crossspec {

/// The column of ten values at the cursor's line. A box has its caption as object name: "R", "Kg".
class Readouts : public QWidget {
 public:
  Readouts();

  void Show(const analysis::CrossPoint& point);

 private:
  std::vector<QLineEdit*> boxes_;
};

}  // namespace qelora::crossspec
