#pragma once

#include <QLineEdit>
#include <QPushButton>

#include "activex/levelbar/levelbar_ctrl.h"

namespace qelora::analysis {

/// The buttons and read-outs that every analyser of one channel has beside its chart. The derived panel adds its own,
/// and must lay out all of these, which gives them their parent.
class SpectrumSidePanel : public QWidget {
 public:
  /// Of the highest line or band.
  void ShowPeak(const QString& frequency, const QString& level);

  QPushButton* const parameters;
  QPushButton* const save;
  QLineEdit* const elapsed;
  QLineEdit* const peak_frequency;
  QLineEdit* const peak_level;
  activex::CLevelbarCtrl* const input_level;

 protected:
  SpectrumSidePanel();
};

}  // namespace qelora::analysis
