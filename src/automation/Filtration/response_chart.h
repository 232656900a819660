#pragma once

#include "activex/glchart/glchart_ctrl.h"
#include "automation/Filtration/chain.h"

namespace qelora::filtration {

/// The preview of a filter's frequency response.
class ResponseChart : public glchart::CGlchartCtrl {
 public:
  ResponseChart();

  /// The user's zoom stays for as long as the design does.
  void Show(const QString& name, const Design& design);

 private:
  Design shown_;
};

}  // namespace qelora::filtration
