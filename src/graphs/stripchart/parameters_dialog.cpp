#include "graphs/stripchart/parameters_dialog.h"

#include <QBoxLayout>
#include <QFormLayout>
#include <QGroupBox>
#include <QHeaderView>
#include <QLabel>
#include <QPushButton>
#include <QRadioButton>

#include "activex/common/color_button.h"
#include "activex/common/number_entry.h"
#include "frame/controls.h"
#include "platform/numbers.h"
#include "platform/text.h"

namespace qelora::stripchart {
namespace {

using frame::Named;
using platform::FormatNumber;
using Editor = frame::CListCtrlEx::Editor;

/// The names, with a number behind each that has stood before: the table tells a choice by its text.
QStringList DistinctChoices(const QStringList& names) {
  QStringList choices;
  for (const QString& name : names) {
    QString choice = name;
    for (int number = 2; choice.isEmpty() || choices.contains(choice); ++number) {
      choice = name + " (" + QString::number(number) + ')';
    }
    choices << choice;
  }
  return choices;
}

QString DurationText(double duration) {
  return FormatNumber(u"%7.3f", duration);
}

/// A rounded text that was left alone must not replace the finer duration.
double DurationIn(const QLineEdit& box, double shown) {
  return box.text() == DurationText(shown) ? shown : frame::TypedNumber(box).value_or(shown);
}

}  // namespace

ParametersDialog::ParametersDialog(const Settings& settings, const frame::ChannelList& channels,
                                   std::function<bool(int)> is_in_service, QWidget* parent)
    : QDialog(parent),
      settings_(settings),
      channels_(channels),
      list_(settings_.rows, channels_, std::move(is_in_service)),
      channel_choices_(DistinctChoices(channels.Names())) {
  setWindowTitle("Настройка параметров самописца");
  auto* groups = new QHBoxLayout;
  groups->addWidget(NewMeasurementGroup());
  groups->addWidget(NewLogGroup());

  auto* apply = Named(new QPushButton("Применить"), "apply");
  auto* cancel = Named(new QPushButton("Отменить"), "cancel");
  connect(apply, &QPushButton::clicked, this, &QDialog::accept);
  connect(cancel, &QPushButton::clicked, this, &QDialog::reject);
  auto* buttons = new QHBoxLayout;
  buttons->addStretch();
  buttons->addWidget(apply);
  buttons->addWidget(cancel);

  auto* layout = new QVBoxLayout(this);
  layout->addLayout(groups);
  layout->addLayout(NewCountLine());
  layout->addWidget(NewRowTable(), 1);
  layout->addLayout(NewReferenceLine());
  layout->addLayout(buttons);
  apply->setDefault(true);
  ApplyReferenceFrequency();
}

void ParametersDialog::accept() {
  constexpr int kFewestPoints = 10;
  constexpr double kLongestWindow = 500'000;
  ApplyReferenceFrequency();
  settings_.time_unit = TimeUnit{time_unit_->currentIndex()};
  settings_.interval = LimitedInterval(DurationIn(*interval_, settings_.interval), settings_.time_unit);
  settings_.window = DurationIn(*window_->lineEdit(), settings_.window);
  frame::Limit(settings_.window, kFewestPoints * settings_.interval, kLongestWindow);
  settings_.write_file = write_file_->isChecked();
  settings_.file_mode = FileMode{file_modes_.checkedId()};
  platform::WriteField(settings_.file_base, file_base_->text());
  QDialog::accept();
}

QWidget* ParametersDialog::NewMeasurementGroup() {
  window_->setEditable(true);
  window_->setCompleter(nullptr);
  window_->setInsertPolicy(QComboBox::NoInsert);
  for (QLineEdit* box : {window_->lineEdit(), interval_}) activex::RestrictToNumber(box, activex::Sign::kPositive);
  window_->addItems({"1", "10", "100", "1000", "10000", "100000"});
  window_->setMinimumContentsLength(10);
  window_->setEditText(DurationText(settings_.window));
  interval_->setText(DurationText(settings_.interval));
  time_unit_->addItems({"секунды", "минуты", "часы"});
  time_unit_->setCurrentIndex(static_cast<int>(settings_.time_unit));

  auto* group = new QGroupBox("Измерения");
  auto* form = new QFormLayout(group);
  form->addRow("Интервал", Named(window_, "window"));
  form->addRow("Усреднение", Named(interval_, "interval"));
  form->addRow("Единица измерения", Named(time_unit_, "time_unit"));
  return group;
}

QWidget* ParametersDialog::NewLogGroup() {
  file_base_->setMaxLength(kNameField - 1);
  file_base_->setText(platform::ReadField(settings_.file_base));
  write_file_->setChecked(settings_.write_file);
  auto* name_line = new QHBoxLayout;
  name_line->addWidget(Named(write_file_, "write_file"));
  name_line->addWidget(Named(file_base_, "file_base"));

  auto* group = new QGroupBox("Непрерывная запись в файл");
  auto* layout = new QVBoxLayout(group);
  layout->addLayout(name_line);
  const struct {
    FileMode mode;
    const char* name;
    const char* text;
  } modes[] = {{FileMode::kOneFile, "one_file", "В один файл"},
               {FileMode::kDaily, "daily", "С разбивкой по суткам"},
               {FileMode::kWeekly, "weekly", "С разбивкой по неделям"}};
  for (const auto& [mode, name, text] : modes) {
    auto* button = Named(new QRadioButton(text), name);
    file_modes_.addButton(button, static_cast<int>(mode));
    button->setChecked(mode == settings_.file_mode);
    button->setEnabled(settings_.write_file);
    connect(write_file_, &QCheckBox::toggled, button, &QWidget::setEnabled);
    layout->addWidget(button);
  }
  return group;
}

QLayout* ParametersDialog::NewCountLine() {
  // Wider than the rows' limits, so that a count beyond them is corrected and not refused.
  count_->setRange(0, 999);
  connect(count_, &QSpinBox::valueChanged, this, [this](int count) {
    list_.SetItemCount(count);
    RefreshTable();
  });
  auto* arrange = Named(new QPushButton("Упорядочить по всем каналам"), "arrange");
  connect(arrange, &QPushButton::clicked, this, [this] {
    list_.ArrangeAllChannels();
    RefreshTable();
  });

  auto* line = new QHBoxLayout;
  line->addWidget(new QLabel("Количество измеряемых параметров"));
  line->addWidget(Named(count_, "count"));
  line->addStretch();
  line->addWidget(arrange);
  return line;
}

QWidget* ParametersDialog::NewRowTable() {
  table_->SetOptions({.rows_down_after_edit = 0});
  table_->SetColumnEditor(kChannel, Editor::kChoice, channel_choices_);
  // A selected row would hide its colour.
  table_->setSelectionMode(QAbstractItemView::NoSelection);
  QHeaderView* const header = table_->horizontalHeader();
  header->setStretchLastSection(false);
  header->resizeSection(kNumber, 36);
  header->resizeSection(kColour, 50);
  for (const int column : {kChannel, kKind}) header->setSectionResizeMode(column, QHeaderView::Stretch);
  connect(table_, &QTableWidget::cellClicked, this, &ParametersDialog::OnCellClicked);
  connect(table_, &frame::CListCtrlEx::CellEdited, this, &ParametersDialog::OnCellEdited);
  return Named(table_, "rows");
}

QLayout* ParametersDialog::NewReferenceLine() {
  activex::ExpectEntry(reference_);
  connect(reference_, &QLineEdit::editingFinished, this, [this] {
    if (reference_->isModified()) ApplyReferenceFrequency();
  });
  auto* line = new QHBoxLayout;
  line->addWidget(new QLabel("Значение опорной частоты для расчета фазы (Гц)"));
  line->addWidget(Named(reference_, "reference"));
  return line;
}

void ParametersDialog::ApplyReferenceFrequency() {
  // The rounded text of a box that was left alone must not replace a finer frequency.
  if (reference_->isModified()) {
    settings_.reference_hz = frame::TypedNumber(*reference_).value_or(settings_.reference_hz);
  }
  reference_->setText(FormatNumber(u"%7.2f", settings_.reference_hz));

  table_->EndEdit();
  kind_choices_.clear();
  for (int kind = 0; Kind{kind} < Kind::kPhase; ++kind) kind_choices_ << LongLabel(Kind{kind}, 0);
  kind_choices_ << FormatNumber(u"Фаза %7.2f Гц", settings_.reference_hz);
  table_->SetColumnEditor(kKind, Editor::kChoice, kind_choices_);
  RefreshTable();
}

void ParametersDialog::RefreshTable() {
  if (count_->value() != list_.ItemCount()) count_->setValue(list_.ItemCount());
  table_->setRowCount(list_.ItemCount());
  const Rows& rows = settings_.rows;
  for (int item = 0; item < list_.ItemCount(); ++item) {
    const int row = list_.RowOf(item);
    table_->SetText(item, kNumber, QString::number(item + 1));
    table_->SetText(item, kChannel, channel_choices_.value(rows.channels[row]));
    table_->SetText(item, kKind, LongLabel(rows.kinds[row], settings_.reference_hz));
    table_->SetCellColor(item, kColour, activex::FromOleColor(rows.colours[row]));
  }
}

void ParametersDialog::OnCellClicked(int item, int column) {
  const int row = list_.RowOf(item);
  if (column == kColour) {
    activex::OpenColorDialog(*this, settings_.rows.colours[row], [this, row](activex::OleColor colour) {
      settings_.rows.colours[row] = colour;
      RefreshTable();
    });
  } else if (auto* choices = qobject_cast<QComboBox*>(table_->indexWidget(table_->model()->index(item, column)))) {
    if (column == kKind) choices->setCurrentIndex(static_cast<int>(settings_.rows.kinds[row]));
    choices->showPopup();
  }
}

void ParametersDialog::OnCellEdited(int item, int column) {
  if (item >= list_.ItemCount()) return;
  const QStringList& choices = column == kChannel ? channel_choices_ : kind_choices_;
  const auto choice = static_cast<int>(choices.indexOf(table_->Text(item, column)));
  if (choice < 0) return;
  if (column == kChannel) {
    list_.SetChannel(list_.RowOf(item), choice);
  } else {
    settings_.rows.kinds[list_.RowOf(item)] = Kind{choice};
  }
  RefreshTable();
}

}  // namespace qelora::stripchart
