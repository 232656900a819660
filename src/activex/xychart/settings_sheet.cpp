#include "activex/xychart/settings_sheet.h"

#include <QDialogButtonBox>
#include <QPushButton>
#include <QTabWidget>
#include <QVBoxLayout>

#include "activex/xychart/settings_pages.h"

namespace qelora::xychart {
namespace {

constexpr double kSmallestSpan = 0.1;

}  // namespace

SheetValues::SheetValues(const Model& model)
    : plane_code(model.plane().code),
      horizontal_lines(model.grid_flags & kHorizontalLines),
      vertical_lines(model.grid_flags & kVerticalLines),
      colors(model.colors) {
  for (const AxisId axis : kAllAxes) bounds[axis] = {model.axes[axis].ValueAt(0), model.axes[axis].ValueAt(1)};
}

void SheetValues::OrderBounds() {
  for (auto& [lower, upper] : bounds) {
    if (!(upper > lower)) upper = lower + kSmallestSpan;
  }
}

void SheetValues::ApplyTo(Model& model) const {
  for (const AxisId axis : kAllAxes) {
    const auto [lower, upper] = bounds[axis];
    model.axes[axis].lower = lower;
    model.axes[axis].span = upper - lower;
  }
  const int flags = (horizontal_lines ? kHorizontalLines : 0) | (vertical_lines ? kVerticalLines : 0);
  model.grid_flags = flags != 0 ? flags : kNoLines;
  model.plane_code = plane_code;
  model.colors = colors;
}

CPropSheet::CPropSheet(const SheetValues& values, QWidget* parent) : QDialog(parent), values_(values) {
  setWindowTitle("Настройка параметров");
  auto* display_page = new CPage1(values_);
  auto* colors_page = new CPage2(values_.colors);
  auto* pages = new QTabWidget;
  pages->addTab(display_page, "Параметры отображения");
  pages->addTab(colors_page, "Цвета");

  auto* buttons = new QDialogButtonBox;
  buttons->addButton("ОК", QDialogButtonBox::AcceptRole);
  buttons->addButton("Отмена", QDialogButtonBox::RejectRole);
  QPushButton* apply_button = buttons->addButton("Применить", QDialogButtonBox::ApplyRole);
  apply_button->setEnabled(false);
  const auto mark_modified = [apply_button] { apply_button->setEnabled(true); };
  connect(display_page, &CPage1::Modified, this, mark_modified);
  connect(colors_page, &CPage2::Modified, this, mark_modified);
  const auto apply = [this, display_page, apply_button] {
    values_.OrderBounds();
    display_page->ShowBounds();
    apply_button->setEnabled(false);
    emit Applied(values_);
  };
  connect(apply_button, &QPushButton::clicked, this, apply);
  connect(this, &QDialog::accepted, this, apply);
  connect(buttons, &QDialogButtonBox::accepted, this, &QDialog::accept);
  connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);

  auto* layout = new QVBoxLayout(this);
  layout->setSizeConstraint(QLayout::SetFixedSize);
  layout->addWidget(pages);
  layout->addWidget(buttons);
}

}  // namespace qelora::xychart
