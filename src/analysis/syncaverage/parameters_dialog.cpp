#include "analysis/syncaverage/parameters_dialog.h"

#include <QCheckBox>
#include <QColorDialog>
#include <QGridLayout>
#include <QGroupBox>
#include <QLabel>
#include <algorithm>

#include "activex/common/number_entry.h"
#include "activex/common/ole_color.h"
#include "analysis/common/parameter_controls.h"
#include "analysis/syncaverage/curve_windows.h"
#include "frame/controls.h"
#include "frame/dialog_buttons.h"
#include "platform/numbers.h"

namespace qelora::syncaverage {
namespace {

using analysis::BoundedEdit;
using analysis::EnableBy;
using analysis::NewList;
using analysis::NewSwitch;

enum CurveColumn { kNumberColumn, kOrderColumn, kColorColumn };

QStringList CountingTo(int last) {
  QStringList numbers;
  for (int number = 1; number <= last; ++number) numbers << QString::number(number);
  return numbers;
}

}  // namespace

ParametersDialog::ParametersDialog(const Settings& settings, const frame::ChannelList& channels, QWidget* parent)
    : QDialog(parent),
      edited_(settings),
      wheel_teeth_(new BoundedEdit("wheel_teeth", "%.0f", settings.wheel_teeth, 1, kMostGearTeeth)),
      section_points_(new BoundedEdit("section_points", "%7.0f", settings.section_points, kFewestSectionPoints,
                                      kMostSectionPoints)),
      curves_(new BoundedEdit("curves", "%.0f", settings.curves, 1, kMostCurves)) {
  setWindowTitle("Настройка параметров синхронного накопления");
  auto* page = new QGridLayout(this);
  page->setSizeConstraint(QLayout::SetFixedSize);
  page->addLayout(NewChannelFields(channels), 0, 0);
  page->addWidget(NewGearGroup(), 1, 0);
  page->addWidget(NewSpectrumGroup(), 2, 0);
  page->addWidget(NewSectionGroup(), 0, 1, 2, 1);
  page->addWidget(NewPolarGroup(), 2, 1);
  page->addWidget(frame::NewDialogButtons(*this, "Сохранить"), 3, 0, 1, 2);
}

QLayout* ParametersDialog::NewChannelFields(const frame::ChannelList& channels) {
  averaging_->setEditable(true);
  averaging_->setInsertPolicy(QComboBox::NoInsert);
  averaging_->setCompleter(nullptr);
  activex::RestrictToNumber(averaging_->lineEdit(), activex::Sign::kPositive);
  averaging_->addItems({"0.1", "0.2", "0.5", "1.0", "2.0", "5.0", "10.0"});
  averaging_->setEditText(platform::FormatNumber(u"%3.1f", edited_.averaging_s));
  const QStringList integrations{"дв.дифференцирование", "дифференцирование", "без обработки", "интегрирование",
                                 "дв.интегрирование"};
  return analysis::NewFieldGrid({
      {"Канал измерений", NewList("channel", channels.Names(), edited_.channels[kSignal])},
      {"Опорный канал", NewList("reference", channels.Names(), edited_.channels[kReference])},
      {"Усреднение, с", frame::Named(averaging_, "averaging_time")},
      {"Запуск", NewSwitch("rising_edge", "По фронту 0-->1", edited_.rising_edge)},
      {"Интегрирование / дифференцирование", NewList("integration", integrations, edited_.integration)},
      {"Комментарий для записи", analysis::NewCommentEdit(edited_.comment)},
  });
}

QWidget* ParametersDialog::NewGearGroup() {
  constexpr int kStages = 3;
  auto* group = new QGroupBox("Передаточное отношение");
  auto* grid = new QGridLayout(group);
  grid->addWidget(new QLabel("Зубья ведущих"), 0, 0);
  grid->addWidget(new QLabel("Зубья ведомых"), 1, 0);
  for (int wheel = 0; wheel < std::ssize(teeth_); ++wheel) {
    teeth_[wheel] =
        new BoundedEdit("z" + QByteArray::number(wheel + 1), "%.0f", edited_.gear_teeth[wheel], 1, kMostGearTeeth);
    teeth_[wheel]->setMaximumWidth(fontMetrics().horizontalAdvance("0000000"));
    connect(teeth_[wheel], &BoundedEdit::Left, this, &ParametersDialog::ShowGearRatio);
    grid->addWidget(teeth_[wheel], wheel / kStages, 1 + wheel % kStages);
  }
  grid->addWidget(frame::Named(ratio_, "ratio", "Отношение можно также ввести числом"), 0, 1 + kStages, 2, 1);
  activex::ExpectEntry(ratio_, [](const QString& text) { return activex::IsNumber(QString(text).remove('=')); });
  edited_.ratio_is_typed ? ratio_->setText(platform::FormatNumber(u"%7.3f", edited_.typed_ratio)) : ShowGearRatio();
  return group;
}

QWidget* ParametersDialog::NewSpectrumGroup() {
  auto* orders = frame::Named(new QComboBox, "orders");
  orders->addItems(CountingTo(kMostOrders));
  orders->setCurrentIndex(edited_.orders - 1);
  connect(orders, &QComboBox::currentIndexChanged, this, [this](int index) {
    edited_.orders = index + 1;
    OfferCurveOrders();
  });
  QWidget* fields = analysis::NewFieldPanel({
      {"Количество гармоник", orders},
      {"Шкала уровней", NewList("decibels", {"Лин.", "Лог."}, edited_.decibels)},
      {"Субгармоники", NewList("subharmonic", {"1/1", "1/2", "1/4", "1/8"}, edited_.subharmonic)},
  });
  QCheckBox* spectrum = NewSwitch("spectrum", "Спектр", edited_.spectrum);
  QCheckBox* flat = NewSwitch("spectrogram", "Спектрограмма", edited_.spectrogram);
  QCheckBox* relief = NewSwitch("spectrogram_3d", "3D - Спектрограмма", edited_.spectrogram_3d);
  EnableBy(fields, {spectrum, flat, relief});
  return analysis::NewGroup("Уровни гармоник", {spectrum, flat, relief, fields});
}

QWidget* ParametersDialog::NewPolarGroup() {
  QCheckBox* polar = NewSwitch("polar", "Включить", edited_.polar);
  QCheckBox* wheel = NewSwitch("wheel", "График шестеренки", edited_.wheel);
  QWidget* fields = analysis::NewFieldPanel({{"Количество зубьев", wheel_teeth_}});
  EnableBy(wheel, {polar});
  EnableBy(wheel_teeth_, {wheel});
  EnableBy(fields, {polar});
  return analysis::NewGroup(PolarWindow::kTitle, {polar, wheel, fields});
}

QWidget* ParametersDialog::NewSectionGroup() {
  QCheckBox* sections = NewSwitch("sections", "Включить", edited_.sections);
  QCheckBox* speed = NewSwitch("speed_graph", "График по оборотам", edited_.speed_graph);
  QWidget* fields = analysis::NewFieldPanel({{"Длина, точек", section_points_}, {"Количество кривых", curves_}});
  EnableBy(speed, {sections});
  EnableBy(fields, {sections});

  QSizePolicy policy(QSizePolicy::Expanding, QSizePolicy::Ignored);
  policy.setRetainSizeWhenHidden(true);
  policy.setVerticalStretch(1);
  frame::Named(curve_list_, "curve_list")->setSizePolicy(policy);
  curve_list_->setMinimumHeight(9 * fontMetrics().height());
  curve_list_->setColumnWidth(kNumberColumn, fontMetrics().horizontalAdvance("00000"));
  curve_list_->setSelectionMode(QAbstractItemView::NoSelection);  // A selection would cover the row's colour.
  OfferCurveOrders();
  ListCurves();
  connect(curves_, &BoundedEdit::Left, this, &ParametersDialog::ListCurves);
  connect(curve_list_, &frame::CListCtrlEx::CellEdited, this,
          [this](int row) { edited_.curve_orders[row] = static_cast<int>(curve_list_->Number(row, kOrderColumn)); });
  connect(curve_list_, &QTableWidget::cellClicked, this, [this](int row, int column) {
    if (column == kColorColumn) ChooseColor(row);
  });
  connect(sections, &QCheckBox::toggled, curve_list_, &QWidget::setVisible);

  QWidget* group = analysis::NewGroup("Проходная гармоник", {sections, speed, fields, curve_list_});
  curve_list_->setVisible(edited_.sections);
  return group;
}

GearTeeth ParametersDialog::TypedTeeth() const {
  GearTeeth teeth;
  std::ranges::transform(teeth_, teeth.begin(),
                         [](const BoundedEdit* edit) { return static_cast<int>(edit->Value()); });
  return teeth;
}

void ParametersDialog::ShowGearRatio() {
  edited_.ratio_is_typed = false;
  ratio_->setText(platform::FormatNumber(u" = %7.3f", RatioOf(TypedTeeth()).Value()));
}

int ParametersDialog::HighestCurveOrder() const {
  return std::max(edited_.orders - 1, 1);
}

void ParametersDialog::OfferCurveOrders() {
  curve_list_->SetColumnEditor(kOrderColumn, frame::CListCtrlEx::Editor::kChoice, CountingTo(HighestCurveOrder()));
}

void ParametersDialog::ListCurves() {
  curve_list_->setRowCount(static_cast<int>(curves_->Value()));
  for (int row = 0; row < curve_list_->rowCount(); ++row) {
    curve_list_->SetText(row, kNumberColumn, QString::number(row + 1));
    curve_list_->SetText(row, kOrderColumn, QString::number(edited_.curve_orders[row]));
    curve_list_->SetCellColor(row, kColorColumn, activex::FromOleColor(edited_.curve_colors[row]));
  }
}

void ParametersDialog::ChooseColor(int curve) {
  const QColor color = QColorDialog::getColor(activex::FromOleColor(edited_.curve_colors[curve]), this);
  if (!color.isValid()) return;
  edited_.curve_colors[curve] = activex::ToOleColor(color);
  ListCurves();
}

Settings ParametersDialog::Result() {
  curve_list_->EndEdit();
  Settings result = edited_;
  result.averaging_s = frame::TypedNumber(*averaging_->lineEdit()).value_or(edited_.averaging_s);
  result.gear_teeth = TypedTeeth();
  const auto ratio = ratio_->isModified() ? platform::ParseNumber(ratio_->text().remove('=')) : std::nullopt;
  if (ratio) {
    result.ratio_is_typed = true;
    result.typed_ratio = *ratio;
  }
  if (!result.ratio_is_typed) result.typed_ratio = RatioOf(result.gear_teeth).Value();
  if (result.wheel) result.wheel_teeth = static_cast<int>(wheel_teeth_->Value());
  result.section_points = static_cast<float>(section_points_->Value());
  result.curves = static_cast<int>(curves_->Value());
  for (int curve = 0; result.sections && curve < result.curves; ++curve) {
    frame::Limit(result.curve_orders[curve], 1, HighestCurveOrder());
  }
  return result;
}

}  // namespace qelora::syncaverage
