#include "activex/xychart/settings_pages.h"

#include <QCheckBox>
#include <QColorDialog>
#include <QGridLayout>
#include <QGroupBox>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QRadioButton>
#include <cmath>
#include <limits>

#include "activex/common/color_button.h"
#include "activex/common/number_entry.h"
#include "platform/numbers.h"

namespace qelora::xychart {
namespace {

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

/// The axes hold floats, and so does the span between two bounds.
std::optional<double> ParseBound(const QString& text) {
  const std::optional<double> bound = platform::ParseNumber(text);
  return bound && std::abs(*bound) <= std::numeric_limits<float>::max() / 2 ? bound : std::nullopt;
}

QIcon Swatch(activex::OleColor color) {
  QPixmap swatch(16, 16);
  swatch.fill(activex::FromOleColor(color));
  return swatch;
}

}  // namespace

CPage1::CPage1(SheetValues& values) : values_(values) {
  auto* layout = new QGridLayout(this);
  layout->addWidget(MakeBoundsGroup(), 0, 0, 1, 2);
  layout->addWidget(MakeLinesGroup(), 1, 0);
  layout->addWidget(MakePlaneGroup(), 1, 1);
  ShowBounds();
}

void CPage1::ShowBounds() {
  for (auto& [edit, bound, shown] : bound_edits_) edit->setText(BoundText(shown = *bound));
}

QGroupBox* CPage1::MakeBoundsGroup() {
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

QWidget* CPage1::MakeBoundEdit(double& bound, const QString& tip) {
  auto* edit = new QLineEdit;
  const std::size_t place = bound_edits_.size();
  bound_edits_.push_back({edit, &bound, bound});
  edit->setToolTip(tip);
  activex::ExpectEntry(edit, [](const QString& text) { return ParseBound(text).has_value(); });
  connect(edit, &QLineEdit::textEdited, this, [this, place](const QString& text) {
    *bound_edits_[place].bound = ParseBound(text).value_or(bound_edits_[place].shown);
    emit Modified();
  });
  connect(edit, &QLineEdit::editingFinished, this, &CPage1::ShowBounds);
  return edit;
}

QGroupBox* CPage1::MakeLinesGroup() {
  auto* group = new QGroupBox("Линии сетки");
  auto* layout = new QVBoxLayout(group);
  const auto add = [&](bool& on, const QString& caption, const QString& tip) {
    auto* box = new QCheckBox(caption);
    box->setToolTip(tip);
    box->setChecked(on);
    connect(box, &QCheckBox::toggled, this, [this, &on](bool checked) {
      on = checked;
      emit Modified();
    });
    layout->addWidget(box);
  };
  add(values_.horizontal_lines, "Горизонтальные", "Добавить/убрать горизонтальные линии сетки для отображения");
  add(values_.vertical_lines, "Вертикальные", "Добавить/убрать вертикальные линии сетки для отображения");
  layout->addStretch();
  return group;
}

QGroupBox* CPage1::MakePlaneGroup() {
  constexpr int kRows = 3;
  auto* group = new QGroupBox("Координатная сетка");
  auto* layout = new QGridLayout(group);
  for (int i = 0; const Plane& plane : kPlanes) {
    auto* button = new QRadioButton(plane.name);
    button->setToolTip(QString("Отображение графика в координатах ") + plane.name);
    button->setChecked(plane.code == values_.plane_code);
    connect(button, &QRadioButton::clicked, this, [this, code = plane.code] {
      values_.plane_code = code;
      emit Modified();
    });
    layout->addWidget(button, i % kRows, i / kRows);
    ++i;
  }
  return group;
}

CPage2::CPage2(Colors& colors) {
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

  auto* page_layout = new QVBoxLayout(this);
  page_layout->addWidget(group);
  page_layout->addStretch();
}

QPushButton* CPage2::MakeColorButton(activex::OleColor& color, const QString& caption, const QString& tip) {
  auto* button = new QPushButton(Swatch(color), caption);
  button->setToolTip(tip);
  button->setAutoDefault(false);
  connect(button, &QPushButton::clicked, this, [this, button, &color] {
    QColorDialog* dialog = activex::OpenColorDialog(*button, color, [button, &color](activex::OleColor chosen) {
      color = chosen;
      button->setIcon(Swatch(color));
    });
    dialog->setWindowTitle(button->toolTip());
    emit Modified();
  });
  return button;
}

}  // namespace qelora::xychart
