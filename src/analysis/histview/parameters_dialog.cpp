#include "analysis/histview/parameters_dialog.h"

#include <QFormLayout>
#include <QGroupBox>
#include <QRadioButton>
#include <algorithm>
#include <cmath>
#include <functional>
#include <utility>

#include "activex/common/number_entry.h"
#include "analysis/common/parameter_controls.h"
#include "frame/controls.h"
#include "frame/dialog_buttons.h"
#include "frame/value_format.h"
#include "platform/numbers.h"

namespace qelora::histview {
namespace {

using analysis::NewGroup;
using frame::Named;
using platform::FormatNumber;

/// `earlier` when the text is no number.
float NumberOf(const QString& text, float earlier = 0) {
  return static_cast<float>(platform::ParseNumber(text).value_or(earlier));
}

/// Radio buttons that are named `name` and their position.
QWidget* NewChoice(const QString& name, const QStringList& texts, int chosen, const std::function<void(int)>& choose) {
  auto* choice = new QWidget;
  auto* column = new QVBoxLayout(choice);
  column->setContentsMargins({});
  for (int position = 0; position < texts.size(); ++position) {
    auto* button = Named(new QRadioButton(texts[position]), name + QString::number(position));
    button->setChecked(position == chosen);
    QObject::connect(button, &QRadioButton::clicked, [choose, position] { choose(position); });
    column->addWidget(button);
  }
  return choice;
}

QCheckBox* NewLawSwitch(const QString& name, const QString& text, std::uint8_t& field) {
  auto* box = Named(new QCheckBox(text), name);
  box->setChecked(field);
  QObject::connect(box, &QCheckBox::toggled, [&field](bool on) { field = on; });
  return box;
}

/// From the widest to the finest. An entry's data is the step itself: one rounded as the text is would part the codes
/// unevenly among the columns.
void OfferSteps(QComboBox& list, const frame::ChannelInfo& channel, bool by_voltage) {
  // The widest step makes 2^5 columns. The slack keeps a step of exactly one code out of the voltage scale.
  constexpr int kFewestColumnBits = 5;
  constexpr double kSlackBits = 1e-4;
  const double ratio = channel.max_level / channel.min_level;
  const double bits = std::log2(2 * std::min(ratio, std::ldexp(1, kMostBits))) - kSlackBits;
  list.clear();
  for (int column_bits = kFewestColumnBits; column_bits < bits; ++column_bits) {
    const auto step = static_cast<float>(by_voltage ? std::ldexp(2 * channel.max_level, -column_bits)
                                                    : std::round(bits - column_bits));
    list.addItem(FormatNumber(by_voltage ? QString(frame::kAnySize) : "%2.0f", step), step);
  }
}

}  // namespace

ParametersDialog::ParametersDialog(const Settings& settings, frame::ChannelList channels, int measured, QWidget* parent)
    : QDialog(parent), edited_(settings), channels_(std::move(channels)), measured_(measured) {
  setWindowTitle("Настройка параметров Гистограммы");
  for (QComboBox* box : {step_, interval_}) {
    box->setEditable(true);
    box->setInsertPolicy(QComboBox::NoInsert);
    box->setCompleter(nullptr);
    activex::RestrictToNumber(box->lineEdit(), activex::Sign::kPositive);
  }
  QWidget* modes = NewChoice("y_mode", {"Гистограмма", "Плотность вер-ти", "Вероятность"},
                             static_cast<int>(edited_.y_mode), [this](int mode) { edited_.y_mode = YMode{mode}; });

  auto* page = new QGridLayout(this);
  page->setSizeConstraint(QLayout::SetFixedSize);
  page->addWidget(NewConverterGroup(), 0, 0, 1, 2);
  page->addWidget(NewMeasurementGroup(), 1, 0);
  page->addWidget(NewTimesGroup(), 1, 1);
  page->addWidget(NewGroup("Тип представления по Y", {new QLabel("Вид графика"), modes}), 2, 0);
  page->addWidget(NewLawsGroup(), 2, 1);
  page->addWidget(frame::NewDialogButtons(*this), 3, 0, 1, 2);
  ShowChannel(edited_.step);
  ShowIntervals(edited_.interval_s);
}

QWidget* ParametersDialog::NewConverterGroup() {
  auto* group = new QGroupBox("Текущие настройки АЦП");
  auto* form = new QFormLayout(group);
  form->addRow("Частота дискретизации, Гц", Named(rate_, "rate"));
  form->addRow("Разрядность, бит", Named(bits_, "bits"));
  return group;
}

QWidget* ParametersDialog::NewMeasurementGroup() {
  channel_->addItems(channels_.Names());
  analysis::ShortenLongEntries(*channel_);
  channel_->setCurrentIndex(measured_);
  connect(channel_, &QComboBox::currentIndexChanged, this,
          [this] { ShowChannel(NumberOf(step_->currentText(), edited_.step)); });
  QWidget* scales = NewChoice("scale", {"Напряжению", "Разрядам"}, edited_.by_voltage ? 0 : 1, [this](int scale) {
    edited_.by_voltage = scale == 0;
    ShowChannel(NumberOf(step_->currentText(), edited_.step));
  });
  return NewGroup("Параметры измерений",
                  {new QLabel("Канал измерений"), Named(channel_, "channel"), new QLabel("Расчет значений по:"), scales,
                   step_caption_, Named(step_, "step")});
}

QWidget* ParametersDialog::NewTimesGroup() {
  const auto chosen = std::ranges::find(kAveragingSeconds, edited_.averaging_s) - kAveragingSeconds.begin();
  QWidget* averagings = NewChoice("averaging", {"Быстрое 0.1с", "Медленное 1с", "Сверхмедленное 10с"},
                                  static_cast<int>(chosen), [this](int averaging) {
                                    edited_.averaging_s = kAveragingSeconds[averaging];
                                    ShowIntervals(NumberOf(interval_->currentText(), edited_.interval_s));
                                  });
  return NewGroup("Временные характеристики", {new QLabel("Интервал расчета, с"), Named(interval_, "interval"),
                                               new QLabel("Время усреднения, с"), averagings});
}

QWidget* ParametersDialog::NewLawsGroup() {
  auto* caption = new QLabel("Число степеней свободы:");
  auto* degrees = Named(new QComboBox, "degrees_of_freedom");
  for (int count = 1; count <= kMostDegreesOfFreedom; ++count) degrees->addItem(QString::number(count));
  degrees->setCurrentIndex(edited_.degrees_of_freedom - 1);
  connect(degrees, &QComboBox::currentIndexChanged, this,
          [this](int index) { edited_.degrees_of_freedom = index + 1; });

  QCheckBox* chi_square = NewLawSwitch("chi_square", "Хи-квадрат", edited_.chi_square_law);
  QWidget* group =
      NewGroup("Дополнительные графики",
               {new QLabel("Виды распределений"), NewLawSwitch("normal", "Нормальное (Гаусс)", edited_.normal_law),
                NewLawSwitch("harmonic", "Гармоническое", edited_.harmonic_law), chi_square, caption, degrees});
  for (QWidget* control : std::initializer_list<QWidget*>{caption, degrees}) {
    QSizePolicy policy = control->sizePolicy();
    policy.setRetainSizeWhenHidden(true);
    control->setSizePolicy(policy);
    control->setVisible(edited_.chi_square_law);
    connect(chi_square, &QCheckBox::toggled, control, &QWidget::setVisible);
  }
  return group;
}

void ParametersDialog::ShowChannel(float step) {
  const frame::ChannelInfo& channel = channels_[channel_->currentIndex()];
  rate_->setText(FormatNumber(u"%7.1f", channel.rate_hz));
  bits_->setText(FormatNumber(u"%2.0f", ResolutionBits(channel.max_level, channel.min_level)));
  step_caption_->setText("Шаг (ширина столбца), " + (edited_.by_voltage ? channel.unit : kBitUnit));
  OfferSteps(*step_, channel, edited_.by_voltage);
  step_->setEditText(FormatNumber(QString(frame::kAnySize), step));
}

void ParametersDialog::ShowIntervals(float interval_s) {
  interval_->clear();
  for (double decade_s = edited_.averaging_s; decade_s < kLongestIntervalSeconds; decade_s *= 10) {
    for (const int factor : {1, 2, 5}) {
      const QString text = FormatNumber(u"%3.1f", factor * decade_s);
      interval_->addItem(text);
      if (NumberOf(text) == interval_s) interval_->setCurrentIndex(interval_->count() - 1);
    }
  }
}

void ParametersDialog::accept() {
  if (channel_->currentIndex() != measured_) edited_.channel_id = frame::kUnknownChannelId;
  edited_.interval_s = NumberOf(interval_->currentText(), edited_.interval_s);
  edited_.step = NumberOf(step_->currentText(), edited_.step);
  if (step_->count() > 0) {
    const auto offered = [this](int entry) { return step_->itemData(entry).toFloat(); };
    const int chosen = step_->findText(step_->currentText());
    edited_.step = chosen >= 0 ? offered(chosen) : std::clamp(edited_.step, offered(step_->count() - 1), offered(0));
  }
  QDialog::accept();
}

}  // namespace qelora::histview
