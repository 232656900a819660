#include "automation/chanmath/main_dialog.h"

#include <QLabel>
#include <cmath>

#include "activex/common/color_button.h"
#include "frame/about_box.h"
#include "frame/controls.h"
#include "frame/remote_fields.h"
#include "frame/value_format.h"

namespace qelora::chanmath {
namespace {

using measurements::NewPanel;

const frame::RemoteFields<Settings> kRemoteFields{
    {0, &Settings::channel_a},  {1, &Settings::channel_b}, {2, &Settings::operation},
    {3, &Settings::multiplier}, {4, &Settings::offset},
};

/// In the order of `Operation`.
constexpr struct {
  const char* choice;
  const char* label;  ///< begins the result's name
  const char* symbol;
} kOperationTexts[] = {
    {"Сложить +", "А+", "+"},        {"Вычесть -", "А-", "-"},        {"Умножить *", "А*", "*"},
    {"Поделить /", "А:", "/"},       {"Максимальный", "Макс", "max"}, {"Минимальный", "Мин", "min"},
    {"Средний (ариф.)", "СР", "am"}, {"Модуль", "Мо", "|"},           {"Средний (геом.)", "СГ", "gm"},
};

const auto& TextsOf(Operation operation) {
  return kOperationTexts[static_cast<int>(operation)];
}

QString FormatValue(double value) {
  return frame::FormatByMagnitude(value, {.top = 1000, .fewest = 0, .most = 5, .by_magnitude = true});
}

frame::ChannelDescription DescribeResult(const Formula& formula, const frame::ChannelInfo& a,
                                         const frame::ChannelInfo& b) {
  const auto& texts = TextsOf(formula.operation);
  const bool joins_units = formula.operation == Operation::kMultiply || formula.operation == Operation::kDivide;
  const Levels levels = formula.LevelsOf({a.max_level, a.min_level}, {b.max_level, b.min_level});
  return {.name = QString(texts.label) + ' ' + a.name,
          .unit = joins_units ? a.unit + texts.symbol + b.unit : a.unit,
          .rate_hz = a.rate_hz,
          .max_level = levels.maximum,
          .min_level = levels.minimal,
          .reference = a.reference,
          .source = a.number};
}

}  // namespace

MainDialog::MainDialog()
    : Instrument(kProgram),
      symbol_(NewPanel("symbol")),
      mean_(NewPanel("mean", "Среднее значение результата")),
      unit_(NewPanel("unit", measurements::kUnitHint)),
      channel_a_(NewOperand("channel_a", "Канал A", &Settings::channel_a)),
      channel_b_(NewOperand("channel_b", "Канал B", &Settings::channel_b)),
      operation_(frame::Named(new QComboBox, "operation")),
      multiplier_(NewCoefficient("multiplier", "Множитель", &Settings::multiplier)),
      offset_(NewCoefficient("offset", "Смещение", &Settings::offset)) {
  for (const auto& texts : kOperationTexts) operation_->addItem(texts.choice);
  connect(operation_, &QComboBox::activated, this,
          [this](int index) { Edit([&](Settings& s) { s.operation = Operation{index}; }); });
  LayOut();
  frame::AddAboutBox(*this, "About Chanmath", "chanmath, Version 1.0");
  AddReader(worker_);
}

measurements::ChannelBox* MainDialog::NewOperand(const QString& name, const QString& hint,
                                                 std::int32_t Settings::*field) {
  auto* box = new measurements::ChannelBox(port(), name, hint);
  connect(box, &measurements::ChannelBox::ChannelPicked, this,
          [this, field](int channel) { Edit([&](Settings& s) { s.*field = channel; }); });
  return box;
}

QLineEdit* MainDialog::NewCoefficient(const QString& name, const QString& hint, double Settings::*field) {
  auto* box = frame::Named(new QLineEdit, name, hint);
  measurements::OnNumberTyped(box, [this, field](std::optional<double> number) {
    Edit([&](Settings& s) { s.*field = number.value_or(s.*field); });
  });
  return box;
}

QLayout* MainDialog::NewColourButtons() {
  using activex::Readout;
  auto* row = new QHBoxLayout;
  const auto add = [&](const char* name, const char* label, activex::OleColor now,
                       void (Readout::*set)(activex::OleColor), std::initializer_list<Readout*> panels) {
    constexpr QSize kButtonSize(32, 20);
    auto* button = frame::Named(new activex::ColorButton, name);
    button->SetColor(now);
    button->setFixedSize(kButtonSize);
    for (Readout* panel : panels) connect(button, &activex::ColorButton::ColorChosen, panel, set);
    row->addWidget(button);
    row->addWidget(new QLabel(label), 1);
  };
  add("back_colour", "Фон", symbol_->BackColor(), &Readout::SetBackColor, {symbol_, mean_, unit_});
  add("digit_colour", "Цифры", symbol_->TextColor(), &Readout::SetTextColor, {symbol_, mean_});
  add("unit_colour", "Ед. изм.", unit_->TextColor(), &Readout::SetTextColor, {unit_});
  return row;
}

void MainDialog::LayOut() {
  constexpr int kSymbolWidth = 52;
  constexpr int kTight = 3;
  auto* scaling = new QWidget;
  auto* terms = new QHBoxLayout(scaling);
  terms->setContentsMargins({});
  terms->setSpacing(kTight);
  for (QWidget* term : std::initializer_list<QWidget*>{new QLabel("х"), multiplier_, new QLabel("+"), offset_}) {
    terms->addWidget(term);
  }

  symbol_->setFixedWidth(kSymbolWidth);
  unit_->setFixedWidth(measurements::kUnitWidth);
  auto* readouts = new QWidget;
  auto* panels = new QGridLayout(readouts);
  panels->setContentsMargins({});
  panels->addWidget(symbol_, 0, 0);
  panels->addWidget(mean_, 0, 1);
  panels->addWidget(unit_, 0, 2);
  panels->addLayout(NewColourButtons(), 1, 0, 1, 3);
  panels->setRowStretch(0, 1);
  measurements::LayOutMeter(this, {{readouts}}, {channel_a_, channel_b_, operation_, scaling});
}

void MainDialog::SetDefaults(Settings& settings) {
  std::ranges::fill(settings.first_channel_ids, port().ChannelId(0).value_or(0));
}

void MainDialog::OnApplyParameters(const Settings&, frame::SettingsSource) {
  const Settings& s = settings();
  for (const auto& [box, channel] : {std::pair(channel_a_, s.channel_a), {channel_b_, s.channel_b}}) {
    box->SetChannel(channel);
    box->HideOwnChannels(channels());
  }
  operation_->setCurrentIndex(static_cast<int>(s.operation));
  measurements::ShowUnlessTyping(*multiplier_, FormatValue(s.multiplier).trimmed());
  measurements::ShowUnlessTyping(*offset_, FormatValue(s.offset).trimmed());
  symbol_->SetText(TextsOf(s.operation).symbol);
  if (!HasSignals()) ShowMean(NAN);
  // The worker itself waits for a channel that has left the list.
  if (channels()[s.channel_a].own || channels()[s.channel_b].own) return worker_.KeepLiveDescription();

  const frame::ChannelInfo& a = channels()[s.channel_a];
  const frame::ChannelInfo& b = channels()[s.channel_b];
  const frame::ChannelDescription result = DescribeResult(s.formula(), a, b);
  unit_->SetText(result.unit);
  QString refusal;
  if (!worker_.Configure(channels(), s.channel_a, s.channel_b, s.formula(), result)) {
    refusal = QString("Частоты дискретизации каналов «%1» и «%2» слишком различаются: результат не вычисляется")
                  .arg(a.name, b.name);
    means_.Clear();
    ShowMean(NAN);
  }
  if (std::exchange(refusal_, refusal) != refusal && !refusal.isEmpty()) ShowErrorLater(refusal);
}

void MainDialog::OnUnitEvent(const unit::UnitCommand& command) {
  Settings wanted = CollectedSettings();
  if (kRemoteFields.Write(command, wanted)) RequestApply(wanted);
}

void MainDialog::mousePressEvent(QMouseEvent*) {
  setFocus();  // which commits the box that is being typed in
}

void MainDialog::StartAnew() {
  Reconfigure();
  worker_.Restart();
}

bool MainDialog::HasSignals() const {
  return channels()[settings().channel_a].HasSignal() && channels()[settings().channel_b].HasSignal();
}

void MainDialog::ShowMean(float mean) {
  mean_->SetText(std::isfinite(mean) && HasSignals() ? FormatValue(mean) : "No Data");
}

}  // namespace qelora::chanmath
