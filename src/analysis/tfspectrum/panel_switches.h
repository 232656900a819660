#pragma once

#include <QObject>
#include <QVariantAnimation>
#include <QWidget>
#include <vector>

#include "activex/roundbutton/roundbutton_ctrl.h"

namespace qelora::tfspectrum {

/// Round buttons in a window's lower right corner, each of which opens a panel. The window grows for it.
class PanelSwitches : public QObject {
 public:
  static constexpr int kButtonSize = 22;

  /// `height` is the window's with all panels closed.
  PanelSwitches(QWidget& window, int height);

  /// Panels are added from the top down. `name` is the button's `objectName`.
  activex::CRoundbuttonCtrl* Add(const QString& name, QWidget* panel, const QString& show_tip, const QString& hide_tip);

 private:
  struct Switch {
    activex::CRoundbuttonCtrl* button;
    QWidget* panel;
    QString show_tip;
    QString hide_tip;
    bool is_open = false;
  };

  bool eventFilter(QObject* watched, QEvent* event) override;
  void Toggle(Switch& pressed);
  void ShowStates();
  void PlaceButtons();

  QWidget& window_;
  const int closed_height_;
  std::vector<Switch> switches_;
  QVariantAnimation growth_;
};

}  // namespace qelora::tfspectrum
