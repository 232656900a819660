#pragma once

#include <QLineEdit>
#include <QPushButton>
#include <array>
#include <vector>

#include "activex/levelbar/levelbar_ctrl.h"
#include "analysis/common/cross_spectrum.h"

namespace qelora::analysis {

/// The column beside the chart of a cross analyser: the buttons "parameters", "start", "stop" and "record", ten values
/// at the cursor, and the levels of the two channels. A read-out has its caption as object name: "R", "Kg".
class CrossSidePanel : public QWidget {
 public:
  /// The printf conversions of the read-outs.
  struct Formats {
    QString power;      ///< R, I, A1, A2
    QString phase;      ///< F
    QString coherence;  ///< Kg
    QString response;   ///< Hr, Hi, Hm, Km
  };

  explicit CrossSidePanel(Formats formats);

  void Show(const CrossPoint& point);

  QPushButton* const parameters = new QPushButton("Параметры");
  QPushButton* const start = new QPushButton("Старт");
  QPushButton* const stop = new QPushButton("Стоп");
  QPushButton* const record = new QPushButton("Запись");
  const std::array<activex::CLevelbarCtrl*, 2> levels = {new activex::CLevelbarCtrl, new activex::CLevelbarCtrl};

 private:
  QWidget* NewReadouts();

  const Formats formats_;
  std::vector<QLineEdit*> boxes_;
};

}  // namespace qelora::analysis
