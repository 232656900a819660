#include "measurements/dcgauge/main_dialog.h"

#include <QShortcut>
#include <cmath>

#include "frame/controls.h"
#include "frame/value_format.h"
#include "measurements/dcgauge/texts.h"
#include "platform/numbers.h"
#include "server/dataport/channel_cursor.h"

namespace qelora::dcgauge {
namespace {

using namespace std::chrono_literals;
using measurements::Change;
using measurements::NewPanel;

constexpr measurements::MultiMeterTraits kTraits{.settling_time = 300ms,
                                                 .command_pause = 300ms,
                                                 .selected_text = "Установка текущего индекса канала = %1",
                                                 .single_averaging_text = "Переходим на усреднение с кодом =  %1",
                                                 .keeps_first_record = true};
constexpr int kSymbolWidth = 44;
constexpr int kDeviationHeight = 28;

void Copy(const activex::CNumpanelCtrl* panel) {
  frame::CopyTextToClipboard(panel->Text(), true);
}

}  // namespace

MainDialog::MainDialog()
    : MultiMeter(kProgram, kTraits),
      value_(NewPanel("value", "Измеренное значение")),
      deviation_(NewPanel("deviation", "СКО измеренного значения")),
      unit_(NewPanel("unit", measurements::kUnitHint)),
      channel_(new measurements::ChannelBox(port(), "channel", "Выбор канала для измерений", measurements::kLevelHint)),
      averaging_(measurements::NewCombo("averaging", "Выбор времени усреднения",
                                        {"Быстро 0.1 с", "Медленно 1 с", "Сверхмедленно 10 c"},
                                        std::bind_front(&MainDialog::ChooseAveraging, this))) {
  multi_reader().EnableSlow();

  QWidget* symbol = NewPanel("symbol", {}, "––");
  symbol->setFixedWidth(kSymbolWidth);
  unit_->setFixedWidth(measurements::kUnitWidth);
  deviation_->setFixedHeight(kDeviationHeight);
  channel_->setFixedWidth(measurements::kControlsWidth);
  averaging_->setFixedWidth(measurements::kControlsWidth);
  auto* face = new QGridLayout(this);
  face->addWidget(symbol, 0, 0, 2, 1);
  face->addWidget(value_, 0, 1);
  face->addWidget(deviation_, 1, 1);
  face->addWidget(unit_, 0, 2, 2, 1);
  face->addWidget(channel_, 0, 3);
  face->addWidget(averaging_, 1, 3);

  connect(channel_, &measurements::ChannelBox::ChannelPicked, this, &MainDialog::ChooseChannel);
  for (auto* panel : {value_, deviation_}) connect(panel, &activex::CNumpanelCtrl::Click, [panel] { Copy(panel); });
  new QShortcut(QKeySequence::Copy, this, [this] { Copy(value_); });
}

void MainDialog::Validate(Settings& wanted) const {
  wanted.header.word = InstanceNumber();
  LimitAveraging(wanted, IsMultiChannel() ? record().channel : channels()[wanted.channel]);
}

void MainDialog::OnApplyParameters(const Settings&, frame::SettingsSource source) {
  const bool other_averaging = settings().averaging != record().settings.averaging;
  if (other_averaging) deviation_->SetText({});
  ApplyToRecord(other_averaging ? Change::kEngine : Change::kNothing, source);
}

std::unique_ptr<Averager> MainDialog::MakeEngine(const Settings& settings, const frame::ChannelInfo& channel) const {
  return std::make_unique<Averager>(settings.averaging, IsSlow(channel));
}

frame::StartRule MainDialog::StartRule() const {
  return settings().averaging == Averaging::kFast ? frame::StartRule::kTenth : frame::StartRule::kSecond;
}

std::optional<MainDialog::Reading> MainDialog::Measure(Averager& engine, frame::ChannelRecord& block) {
  // The reader leaves a slow channel unread until it is asked for.
  if (block.slow && !std::exchange(block.slow_read, true)) return std::nullopt;
  return engine.Take(block.buffer, block.result);
}

std::vector<float> MainDialog::ValuesForHost(const Reading& reading, const Settings&) const {
  return {static_cast<float>(reading.mean)};
}

void MainDialog::ShowReading(const Reading& reading) {
  const frame::Digits digits = frame::DigitsFor(record().channel.max_level, record().channel.min_level);
  const bool measured = std::isfinite(reading.mean);
  value_->SetText(measured ? digits.Format(reading.mean) : measurements::kNoValueText);
  deviation_->SetText(measured ? DeviationText(reading.deviation) : QString());
  measurements::ShowReadResult(*this, reading.read_result);
}

void MainDialog::ClearReading() {
  // The newest sample stands in until the first reading, which may be ten seconds away.
  const dataport::ChannelCursor channel(port(), record().index, record().channel.Ref());
  const std::int64_t end = port().CurrentSample(channel.index());
  float sample = 0;
  const bool has_sample = end > 0 && channel.Read(0, end, {&sample, 1}) == 0;
  value_->SetText(has_sample ? platform::FormatNumber(u"%7.2g", sample) : QString());
  deviation_->SetText({});
}

void MainDialog::ShowSettings() {
  const frame::ChannelInfo& channel = record().channel;
  const bool is_idle_voltmeter = !record().HasChannel() && !IsMultiChannel();
  setWindowTitle(TitleFor(is_idle_voltmeter ? "V" : channel.unit) +
                 (record().HasChannel() ? channel.Title() : QString()));
  unit_->SetText(channel.unit);
  channel_->SetChannel(record().index);
  measurements::ShowItem(*averaging_, static_cast<int>(settings().averaging));
}

}  // namespace qelora::dcgauge
