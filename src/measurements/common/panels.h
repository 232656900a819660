#pragma once

#include <QLineEdit>
#include <functional>

#include "activex/fancycombo/fancycombo_ctrl.h"
#include "activex/numpanel/numpanel_ctrl.h"
#include "measurements/common/controls.h"

/// The controls of the vibration, DC and rpm meters. A `name` is the object name, a `hint` the tool tip.
namespace qelora::measurements {

activex::CNumpanelCtrl* NewPanel(const QString& name, const QString& hint = {}, const QString& text = {});

/// Greys all the window's panels by the ORed results of the reads behind their values: a little for gaps in the signal,
/// much for a refusal.
void ShowReadResult(QWidget& window, int read_result);

/// `choose` gets the index of the user's choice.
activex::CFancycomboCtrl* NewCombo(const QString& name, const QString& hint, const QStringList& items,
                                   std::function<void(int)> choose);
/// The caption is empty when there is no such item.
void ShowItem(activex::CFancycomboCtrl& combo, int index);

/// An edit box for a number, which `commit` gets when the user has typed one and then presses Enter or leaves the box.
class NumberBox : public QLineEdit {
 public:
  NumberBox(const QString& name, const QString& hint, int decimals, std::function<void(double)> commit);

  /// Does not interrupt the user's typing.
  void SetValue(double value);

  QSize sizeHint() const override { return minimumSizeHint(); }

 private:
  int decimals_;
  double value_ = 0;
};

}  // namespace qelora::measurements
