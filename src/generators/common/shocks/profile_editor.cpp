#include "generators/common/shocks/profile_editor.h"

#include <QBoxLayout>
#include <QPushButton>
#include <QShowEvent>
#include <utility>

#include "frame/controls.h"

namespace qelora::shaker {

ShockProfileEditor::ShockProfileEditor(const SHAKERINFO& shaker, QWidget* parent) : QDialog(parent), shaker_(shaker) {
  setWindowTitle("Редактирование профиля виброиспытаний");
}

void ShockProfileEditor::SetUnit(const QString& unit) {
  const QString before = std::exchange(unit_, unit);
  if (unit == before) return;
  const bool are_known = IsAccelerationUnit(unit) && IsAccelerationUnit(before);
  ScaleAccelerations(are_known ? GravitiesPerUnit(before) / GravitiesPerUnit(unit) : 1);
  if (isVisible()) ShowProfile();
}

void ShockProfileEditor::ShowFields() {
  for (const auto& [lamp, value, range_of] : fields_) {
    const ValueRange range = range_of();
    lamp->SetLimits(range.min, range.max);
    lamp->SetValue(value());
    lamp->SetClrText(lamp->isEnabled() ? 0x006400 : 0x969696);
    lamp->SetClrBgr(lamp->isEnabled() ? 0xDCDCDC : 0xC8C8C8);
  }
}

ValueRange ShockProfileEditor::FieldRange(float amplitude) const {
  const ValueRange range = AmplitudeRange(shaker_, unit_);
  return {range.min, std::max(range.max, amplitude)};
}

void ShockProfileEditor::AddClosingButtons(QBoxLayout& row) {
  auto* apply = frame::Named(new QPushButton("Применить"), "apply_profile");
  auto* revert = frame::Named(new QPushButton("Отменить"), "revert_profile");
  for (QPushButton* button : {apply, revert}) {
    button->setAutoDefault(false);
    row.addWidget(button);
  }
  connect(apply, &QPushButton::clicked, this, [this] {
    Apply();
    accept();
  });
  connect(revert, &QPushButton::clicked, this, &QDialog::reject);
}

void ShockProfileEditor::showEvent(QShowEvent* event) {
  if (!event->spontaneous()) Revert();  // Not when it only comes back from being minimised.
  QDialog::showEvent(event);
}

}  // namespace qelora::shaker
