#include "analysis/common/parameter_controls.h"

#include <QAbstractItemView>
#include <QBoxLayout>
#include <QDialog>
#include <QFileDialog>
#include <QFocusEvent>
#include <QGridLayout>
#include <QGroupBox>
#include <QLabel>
#include <QPushButton>
#include <QToolButton>
#include <algorithm>
#include <cmath>

#include "activex/common/number_entry.h"
#include "analysis/common/curve_holder.h"
#include "frame/message_box.h"
#include "platform/numbers.h"
#include "platform/text.h"
#include "server/pathctl/pathctl.h"

namespace qelora::analysis {
namespace {

using platform::FormatNumber;

std::optional<QString> AskNormPath(QWidget* parent) {
  QFileDialog dialog(parent, "Введите имя файла нормы", pathctl::CPathctlCtrl::Pathctl(pathctl::kDirConfig),
                     "Файл нормы (*.nrm);;Все файлы (*.*)");
  dialog.setDefaultSuffix("nrm");
  if (dialog.exec() != QDialog::Accepted) return std::nullopt;
  return dialog.selectedFiles().value(0);
}

QMessageBox* NewWarning(QWidget* control, const QString& text) {
  return frame::NewMessageBox(QMessageBox::Warning, control, text);
}

}  // namespace

void ShortenLongEntries(QComboBox& list) {
  constexpr int kMostLetters = 40;
  int longest = 0;
  for (int i = 0; i < list.count(); ++i) longest = std::max<int>(longest, list.itemText(i).size());
  if (longest <= kMostLetters) return;
  list.setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
  list.setMinimumContentsLength(kMostLetters);
  list.view()->setTextElideMode(Qt::ElideMiddle);
}

QComboBox* NewList(dsp::WindowKind& field) {
  return NewList("window", {"Прямоугольная", "Ханна", "Хэмминга", "Блэкмана", "Барлета", "Блэкмана (стд.)"}, field);
}

QComboBox* NewList(Integration& field) {
  return NewList(
      "integration",
      {"дв. дифференцирование", "дифференцирование", "без обработки", "интегрирование", "дв. интегрирование"}, field);
}

QComboBox* NewList(Averaging& field) {
  return NewList("averaging", {"линейное", "экспоненциальное"}, field);
}

QComboBox* NewList(YScale& field) {
  return NewList("y_scale", {"линейное", "логарифмическое, дБ"}, field);
}

QComboBox* NewList(Transform& field) {
  return NewList("transform", {"быстрое ПФ", "дискретное ПФ"}, field);
}

QComboBox* NewRangeList(std::int32_t& decade) {
  return NewList("range", QStringList(kDecades), decade);
}

void ShowRanges(QComboBox& list, double full_rate_hz) {
  for (int decade = 0; decade < kDecades; ++decade) {
    list.setItemText(decade, FormatNumber(u"%g", kUsableBand * DecadeRate(full_rate_hz, decade)));
  }
}

QCheckBox* NewSwitch(const char* name, const QString& text, std::int32_t& field) {
  auto* box = new QCheckBox(text);
  box->setObjectName(name);
  box->setChecked(field != 0);
  QObject::connect(box, &QCheckBox::toggled, [&field](bool on) { field = on; });
  return box;
}

QLineEdit* NewCommentEdit(std::span<char16_t> field) {
  auto* edit = new QLineEdit(platform::ReadField(field));
  edit->setObjectName("comment");
  edit->setMaxLength(static_cast<int>(field.size()) - 1);
  QObject::connect(edit, &QLineEdit::textChanged, [field](const QString& text) { platform::WriteField(field, text); });
  return edit;
}

QWidget* NewNormChooser(std::int32_t& shown, std::span<char16_t> path) {
  QCheckBox* box = NewSwitch("norm", "Файл (норма)", shown);
  auto* button = new QToolButton;
  button->setObjectName("norm_file");
  button->setText("...");
  button->setToolTip("Выбор файла нормы");

  const auto show_path = [box, path] {
    box->setEnabled(path.front() != 0);
    box->setToolTip(platform::ReadField(path));
  };
  show_path();
  QObject::connect(button, &QToolButton::clicked, [button, path, show_path] {
    const std::optional<QString> chosen = AskNormPath(button);
    if (!chosen) return;
    if (chosen->size() >= std::ssize(path)) return NewWarning(button, "Слишком длинное имя файла")->open();
    platform::WriteField(path, *chosen);
    show_path();
  });

  auto* chooser = new QWidget;
  auto* row = new QHBoxLayout(chooser);
  row->setContentsMargins({});
  row->addWidget(box, 1);
  row->addWidget(button);
  return chooser;
}

QLayout* NewFieldGrid(std::initializer_list<Field> fields) {
  constexpr int kColumns = 2;
  constexpr int kCaptionGap = 2;
  auto* grid = new QGridLayout;
  for (int position = 0; const auto& [caption, control, tool_tip] : fields) {
    control->setToolTip(tool_tip);
    auto* cell = new QVBoxLayout;
    cell->setSpacing(kCaptionGap);
    cell->addWidget(new QLabel(caption));
    cell->addWidget(control, 1);
    grid->addLayout(cell, position / kColumns, position % kColumns);
    grid->setColumnStretch(position++ % kColumns, 1);
  }
  return grid;
}

QWidget* NewFieldPanel(std::initializer_list<Field> fields) {
  auto* panel = new QWidget;
  panel->setLayout(NewFieldGrid(fields));
  panel->layout()->setContentsMargins({});
  return panel;
}

void EnableBy(QWidget* control, const std::vector<QCheckBox*>& switches) {
  const auto follow = [control, switches] {
    control->setEnabled(std::ranges::any_of(switches, &QCheckBox::isChecked));
  };
  for (QCheckBox* box : switches) QObject::connect(box, &QCheckBox::toggled, control, follow);
  follow();
}

QGroupBox* NewGroup(const QString& title, std::initializer_list<QWidget*> controls) {
  auto* group = new QGroupBox(title);
  auto* column = new QVBoxLayout(group);
  for (QWidget* control : controls) column->addWidget(control);
  column->addStretch();
  return group;
}

NumberBox::NumberBox(const char* name) {
  constexpr int kMostCharacters = 15;
  setObjectName(name);
  setEditable(true);
  setInsertPolicy(NoInsert);
  setCompleter(nullptr);
  lineEdit()->setMaxLength(kMostCharacters);
  activex::ExpectEntry(lineEdit());
}

std::optional<double> NumberBox::Number() const {
  return platform::ParseNumber(currentText());
}

void NumberBox::focusOutEvent(QFocusEvent* event) {
  QComboBox::focusOutEvent(event);
  if (isVisible() && event->reason() != Qt::PopupFocusReason && event->reason() != Qt::ActiveWindowFocusReason)
    OnLeft();
}

AveragingTimeBox::AveragingTimeBox(double seconds, double shortest_s, double longest_s)
    : NumberBox("averaging_time"), shortest_s_(shortest_s), longest_s_(longest_s), accepted_s_(seconds) {
  for (double power = shortest_s; 2 * power < longest_s; power *= 10) {
    for (const int multiple : {1, 2, 4, 5}) addItem(FormatNumber(u"%g", multiple * power));
  }
  addItem(FormatNumber(u"%g", longest_s));

  const QString text = FormatNumber(u"%g", seconds);
  setCurrentIndex(findText(text));
  setEditText(text);
  connect(this, &QComboBox::activated, this, [this] { accepted_s_ = Seconds(); });
}

double AveragingTimeBox::Seconds() const {
  return std::clamp(Number().value_or(accepted_s_), shortest_s_, longest_s_);
}

void AveragingTimeBox::OnLeft() {
  const std::optional<double> typed_s = Number();
  accepted_s_ = Seconds();
  if (typed_s == accepted_s_) return;
  setEditText(FormatNumber(u"%g", accepted_s_));
  if (!typed_s) return;
  const QStringView complaint = *typed_s < shortest_s_ ? u"Усреднение не может быть меньше %g секунды"
                                                       : u"Усреднение не может быть больше %g секунд";
  NewWarning(this, FormatNumber(complaint, accepted_s_))->open();
}

IntervalEdit::IntervalEdit(double seconds) : QLineEdit(FormatNumber(u"%.0f", seconds)), shown_s_(seconds) {
  setObjectName("interval");
  activex::RestrictToNumber(this, activex::Sign::kPositive);
}

double IntervalEdit::TakeSeconds() {
  const double typed_s = std::trunc(platform::ParseNumber(text()).value_or(shown_s_));
  if (typed_s < kShortestIntervalSeconds) NewWarning(this, "Интервал не может быть меньше 10 секунд")->exec();
  if (typed_s > kLongestIntervalSeconds) NewWarning(this, "Интервал не может быть более 100000 секунд")->exec();
  return std::clamp(typed_s, kShortestIntervalSeconds, kLongestIntervalSeconds);
}

}  // namespace qelora::analysis
