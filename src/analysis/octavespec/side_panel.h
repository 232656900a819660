#pragma once

#include <QLabel>
#include <QLineEdit>
#include <QPushButton>

#include "activex/cln/cln.h"
#include "analysis/common/spectrum_side_panel.h"
#include "analysis/octavespec/levels.h"

namespace qelora::octavespec {

/// What stands beside the chart: the two columns of the integral levels, and the buttons and read-outs.
class SidePanel : public analysis::SpectrumSidePanel {
 public:
  SidePanel();

  /// Shows or hides the integral levels, and names the weighted one.
  void SetIntegralLevels(bool shown, Weighting weighting);
  /// The scale of their columns.
  void SetIntegralScale(double low_db, double span_db);
  void ShowIntegralLevels(const Result& result);

  QPushButton* const start;
  QPushButton* const stop;

 private:
  QWidget* const columns_ = new QWidget;
  activex::CLn* const total_column_;
  activex::CLn* const weighted_column_;
  QLabel* const columns_caption_;
  QLineEdit* const total_;
  QLineEdit* const weighted_;
  QChar letter_;
};

}  // namespace qelora::octavespec
