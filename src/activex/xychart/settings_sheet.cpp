#include "activex/xychart/settings_sheet.h"

#include <QCheckBox>
#include <QColorDialog>
#include <QDialogButtonBox>
#include <QGridLayout>
#include <QGroupBox>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QRadioButton>
#include <QTabWidget>

#include "platform/numbers.h"

namespace qelora::xychart {
namespace {

constexpr double kSmallestSpan = 0.1;

struct BoundTexts {
  const char* lower_label;
  const char* lower_tip;
  const char* upper_label;
  const char* upper_tip;
};

constexpr std::array<BoundTexts, 4> kBoundTexts{{{"Нижняя по X", "Нижняя граница отображения графика по оси Х",
                                                  "Верхняя по X", "Верхняя граница отображения графика по оси Х"},
                                                 {"Нижняя по Y", "Нижняя граница отображения графика по оси Y",
                                                  "Верхняя по Y", "Верхняя граница отображения графика по оси Y"},
                                                 {"Нижняя по Z", "Нижняя граница отображения графика по оси Z",
                                                  "Верхняя по Z", "Верхняя граница отображения графика по оси Z"},
                                                 {"Нижняя по Т", "Нижняя граница отображения графика по оси T",
                                                  "Верхняя по Т", "Верхняя граница отображения графика по оси T"}}};

QString BoundText(double bound) {
  return QString::number(bound, 'g', 7);
}

QIcon Swatch(activex::OleColor color) {
  QPixmap swatch(16, 16);
  swatch.fill(activex::FromOleColor(color));
  return swatch;
}

}  // namespace

SheetValues::SheetValues(const Model& model)
    : plane_code(model.plane().code),
      horizontal_lines(model.grid_flags & kHorizontalLines),
      vertical_lines(model.grid_flags & kVerticalLines),
      colors(model.colors) {
  for (const AxisId axis : kAllAxes) bounds[axis] = {model.axes[axis].ValueAt(0), model.axes[axis].ValueAt(1)};
}

void SheetValues::ApplyTo(Model& model) const {
  for (const AxisId axis : kAllAxes) {
    const auto [lower, upper] = bounds[axis];
    model.axes[axis].lower = lower;
    model.axes[axis].span = upper > lower ? upper - lower : kSmallestSpan;
  }
  const int flags = (horizontal_lines ? kHorizontalLines : 0) | (vertical_lines ? kVerticalLines : 0);
  model.grid_flags = flags != 0 ? flags : kNoLines;
  model.plane_code = plane_code;
  model.colors = colors;
}

CPropSheet::CPropSheet(const SheetValues& values, QWidget* parent) : QDialog(parent), values_(values) {
  setWindowTitle("Настройка параметров");
  auto* pages = new QTabWidget;
  pages->addTab(MakeDisplayPage(), "Параметры отображения");
  pages->addTab(MakeColorsPage(), "Цвета");

  auto* buttons = new QDialogButtonBox;
  buttons->addButton("ОК", QDialogButtonBox::AcceptRole);
  buttons->addButton("Отмена", QDialogButtonBox::RejectRole);
  apply_button_ = buttons->addButton("Применить", QDialogButtonBox::ApplyRole);
  apply_button_->setEnabled(false);
  const auto apply = [this] {
    apply_button_->setEnabled(false);
    emit Applied(values_);
  };
  connect(apply_button_, &QPushButton::clicked, this, apply);
  connect(this, &QDialog::accepted, this, apply);
  connect(buttons, &QDialogButtonBox::accepted, this, &QDialog::accept);
  connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);

  auto* layout = new QVBoxLayout(this);
  layout->setSizeConstraint(QLayout::SetFixedSize);
  layout->addWidget(pages);
  layout->addWidget(buttons);
}

QWidget* CPropSheet::MakeDisplayPage() {
  auto* page = new QWidget;
  auto* layout = new QGridLayout(page);
  layout->addWidget(MakeBoundsGroup(), 0, 0, 1, 2);
  layout->addWidget(MakeLinesGroup(), 1, 0);
  layout->addWidget(MakePlaneGroup(), 1, 1);
  return page;
}

QGroupBox* CPropSheet::MakeBoundsGroup() {
  auto* group = new QGroupBox("Границы видимости");
  auto* layout = new QGridLayout(group);
  for (const AxisId axis : kAllAxes) {
    const BoundTexts& texts = kBoundTexts[axis];
    layout->addWidget(new QLabel(texts.lower_label), axis, 0);
    layout->addWidget(MakeBoundEdit(values_.bounds[axis].lower, texts.lower_tip), axis, 1);
    layout->addWidget(new QLabel(texts.upper_label), axis, 2);
    layout->addWidget(MakeBoundEdit(values_.bounds[axis].upper, texts.upper_tip), axis, 3);
  }
  return group;
}

QWidget* CPropSheet::MakeBoundEdit(double& bound, const QString& tip) {
  auto* edit = new QLineEdit(BoundText(bound));
  edit->setToolTip(tip);
  connect(edit, &QLineEdit::textEdited, this, [this, &bound](const QString& text) {
    bound = platform::ParseNumber(text).value_or(bound);
    MarkModified();
  });
  connect(edit, &QLineEdit::editingFinished, this, [edit, &bound] { edit->setText(BoundText(bound)); });
  return edit;
}

QGroupBox* CPropSheet::MakeLinesGroup() {
  auto* group = new QGroupBox("Линии сетки");
  auto* layout = new QVBoxLayout(group);
  const auto add = [&](bool& on, const QString& caption, const QString& tip) {
    auto* box = new QCheckBox(caption);
    box->setToolTip(tip);
    box->setChecked(on);
    connect(box, &QCheckBox::toggled, this, [this, &on](bool checked) {
      on = checked;
      MarkModified();
    });
    layout->addWidget(box);
  };
  add(values_.horizontal_lines, "Горизонтальные", "Добавить/убрать горизонтальные линии сетки для отображения");
  add(values_.vertical_lines, "Вертикальные", "Добавить/убрать вертикальные линии сетки для отображения");
  layout->addStretch();
  return group;
}

QGroupBox* CPropSheet::MakePlaneGroup() {
  constexpr int kRows = 3;
  auto* group = new QGroupBox("Координатная сетка");
  auto* layout = new QGridLayout(group);
  for (int i = 0; const Plane& plane : kPlanes) {
    auto* button = new QRadioButton(plane.name);
    button->setToolTip(QString("Отображение графика в координатах ") + plane.name);
    button->setChecked(plane.code == values_.plane_code);
    connect(button, &QRadioButton::clicked, this, [this, code = plane.code] {
      values_.plane_code = code;
      MarkModified();
    });
    layout->addWidget(button, i % kRows, i / kRows);
    ++i;
  }
  return group;
}

QWidget* CPropSheet::MakeColorsPage() {
  Colors& colors = values_.colors;
  auto* group = new QGroupBox("Цвета");
  auto* layout = new QGridLayout(group);
  layout->addWidget(MakeColorButton(colors.background, "Фон...", "Выбор цвета заднего фона"), 0, 0);
  layout->addWidget(MakeColorButton(colors.grid, "Сетка...", "Выбор цвета сетки"), 0, 1);
  layout->addWidget(MakeColorButton(colors.legend, "Легенда...", "Выбор цвета для легенды графика"), 1, 0);
  layout->addWidget(MakeColorButton(colors.digits, "Цифры...", "Выбор цвета надписей на осях"), 1, 1);

  auto* curve = new QGroupBox("График");
  auto* ends = new QHBoxLayout(curve);
  ends->addWidget(MakeColorButton(colors.curve_begin, "Начало...", "Выбор цвета для начального участка графика"));
  ends->addWidget(MakeColorButton(colors.curve_end, "Конец...", "Выбор цвета для конечного участка графика"));
  layout->addWidget(curve, 2, 0, 1, 2);
  layout->addWidget(MakeColorButton(colors.cursor, "Курсор...", "Выбор цвета курсора"), 3, 0);

  auto* page = new QWidget;
  auto* page_layout = new QVBoxLayout(page);
  page_layout->addWidget(group);
  page_layout->addStretch();
  return page;
}

QPushButton* CPropSheet::MakeColorButton(activex::OleColor& color, const QString& caption, const QString& tip) {
  auto* button = new QPushButton(Swatch(color), caption);
  button->setToolTip(tip);
  button->setAutoDefault(false);
  connect(button, &QPushButton::clicked, this, [this, button, &color] {
    const QColor chosen = QColorDialog::getColor(activex::FromOleColor(color), this, button->toolTip());
    if (chosen.isValid()) color = activex::ToOleColor(chosen);
    button->setIcon(Swatch(color));
    MarkModified();
  });
  return button;
}

void CPropSheet::MarkModified() {
  apply_button_->setEnabled(true);
}

}  // namespace qelora::xychart
