#pragma once

#include "devices/devhub/pages/tab.h"
#include "devices/devhub/vinto/config.h"

namespace qelora::grid {
class CGridCtrl;
}

/// The pages of a smart sensor's configuration. Their edits go into mbbridge's mapping, and reach the sensor only with
/// the dialog's request.
namespace qelora::devhub {

class CVintoTab : public CTab {
 public:
  explicit CVintoTab(const vinto::page& page);
};

/// The points of a calibration table, and their curve.
class CCalibrationTab : public CTab {
 public:
  explicit CCalibrationTab(const vinto::page& page);

 private:
  void UpdateCalibrationGraph();

  const vinto::page page_;
  grid::CGridCtrl* const chart_;
};

/// The page's points by rising X. One that is not finite is (0, 0).
std::vector<vinto::param::Point> CalibrationCurve(const vinto::page& page);

}  // namespace qelora::devhub
