#include "measurements/common/panels.h"

#include "frame/controls.h"
#include "measurements/common/controls.h"
#include "measurements/common/rounding.h"

namespace qelora::measurements {

activex::CNumpanelCtrl* NewPanel(const QString& name, const QString& hint, const QString& text) {
  constexpr activex::OleColor kSkyBlue = 0xF7CB01;
  auto* panel = frame::Named(new activex::CNumpanelCtrl, name, hint);
  panel->SetText(text);
  panel->SetBackColor(kSkyBlue);
  return panel;
}

void ShowReadResult(QWidget& window, int read_result) {
  constexpr activex::OleColor kSound = 0x171717, kWithGaps = 0x787878, kRefused = 0xC8C8C8;
  for (auto* panel : window.findChildren<activex::CNumpanelCtrl*>()) {
    panel->SetTextColor(read_result == 0 ? kSound : read_result > 0 ? kWithGaps : kRefused);
  }
}

activex::CFancycomboCtrl* NewCombo(const QString& name, const QString& hint, const QStringList& items,
                                   std::function<void(int)> choose) {
  auto* combo = frame::Named(new activex::CFancycomboCtrl, name, hint);
  combo->SetTextFontType(activex::CFancycomboCtrl::kRegular);
  combo->SetItems(items);
  QObject::connect(combo, &activex::CFancycomboCtrl::SelectedItem,
                   [choose = std::move(choose)](const QString&, int index) { choose(index); });
  return combo;
}

void ShowItem(activex::CFancycomboCtrl& combo, int index) {
  combo.SetCaption(combo.Items().value(index));
}

NumberBox::NumberBox(const QString& name, const QString& hint, int decimals, std::function<void(double)> commit)
    : decimals_(decimals) {
  frame::Named(this, name, hint);
  OnNumberTyped(this, [this, commit = std::move(commit)](std::optional<double> number) {
    number ? commit(*number) : SetValue(value_);
  });
}

void NumberBox::SetValue(double value) {
  value_ = value;
  ShowUnlessTyping(*this, RoundedText(value, decimals_));
}

}  // namespace qelora::measurements
