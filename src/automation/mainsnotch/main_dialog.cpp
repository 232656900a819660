#include "automation/mainsnotch/main_dialog.h"

#include <QLabel>
#include <QPushButton>
#include <algorithm>
#include <limits>
#include <utility>

#include "frame/about_box.h"
#include "frame/controls.h"
#include "frame/value_format.h"
#include "measurements/common/panels.h"

namespace qelora::mainsnotch {
namespace {

using frame::Named;
using measurements::NewReadout;

const frame::RemoteFields<Settings> kRemoteFields{
    {0, &Settings::channel, &Settings::channel_id},
    {1, &Settings::frequency_length},
    {2, &Settings::averaging_length},
};

constexpr double kStepS = 0.1;
constexpr int kChartPoints = 8192;

QComboBox* NewLengthList(const QString& name, const auto& lengths) {
  auto* list = Named(new QComboBox, name);
  for (const auto length : lengths) list->addItem(QString::number(length));
  return list;
}

QString FormatEstimate(const std::optional<Mains>& mains, double Mains::*value) {
  if (!mains) return measurements::kNoValueText;
  return frame::FormatByMagnitude(*mains.*value, {.top = 10'000, .fewest = 1, .most = 7});
}

}  // namespace

MainDialog::MainDialog()
    : Meter(kProgram),
      frequency_(NewReadout("frequency", "Среднеквадратичное значение")),
      amplitude_(NewReadout("amplitude", "Пиковое значение")),
      unit_(NewReadout("unit", measurements::kUnitHint)),
      level_(Named(new activex::CLevelbarCtrl, "level", measurements::kLevelHint)),
      channel_(Named(new QComboBox, "channel", "Выберите канал для измерения")),
      frequency_length_(NewLengthList("frequency_length", kFrequencySteps)),
      averaging_length_(NewLengthList("averaging_length", kAveragingSeconds)),
      chart_(Named(new grid::CGridCtrl, "chart")),
      frequencies_(kChartPoints, kNominalHz),
      step_clock_(kStepS) {
  LayOut();
  SetUpChart();
  frame::AddAboutBox(*this, "О программе", kProgram.title + QString("\nmainsnotch, версия 1.0"));
  ConnectField(frequency_length_, &QComboBox::activated, &Settings::frequency_length);
  ConnectField(averaging_length_, &QComboBox::activated, &Settings::averaging_length);
  connect(channel_, &QComboBox::activated, this, [this] {
    Edit([this](Settings& s) {
      s.channel = channels().Locate({.number = channel_->currentData().toInt()}).value_or(s.channel);
      s.channel_id = frame::kUnknownChannelId;
    });
  });
  if (!IsClosing() && CleanableChannels(channels()).empty()) {
    ReportError("Нет каналов с частотой дискретизации от 100 Гц. Программа будет закрыта");
    RequestClose();
  }
}

void MainDialog::LayOut() {
  constexpr QSize kFirstSize(492, 440);
  auto* exit = Named(new QPushButton("Выход"), "exit", "Выход из программы");
  connect(exit, &QPushButton::clicked, this, &MainDialog::CloseForUser);
  level_->setFixedHeight(level_->sizeHint().height());
  QGridLayout* face =
      measurements::LayOutMeter(this, {{frequency_, NewReadout("frequency_unit", {}, "Гц")}, {amplitude_, unit_}},
                                {new QLabel("Канал"), channel_, level_, exit});
  auto* lengths = new QHBoxLayout;
  lengths->addWidget(new QLabel("Оценка частоты (с)"));
  lengths->addWidget(frequency_length_);
  lengths->addStretch();
  lengths->addWidget(new QLabel("Оценка ампл. (с)"));
  lengths->addWidget(averaging_length_);
  face->addLayout(lengths, 1, 0, 1, 2);
  face->addWidget(chart_, 2, 0, 1, 2);
  face->setRowStretch(2, 1);
  resize(kFirstSize);
}

void MainDialog::SetUpChart() {
  constexpr double kShownDeviationHz = 1;
  constexpr activex::OleColor kDarkRed = 0x0000C0;
  chart_->SetSize(kChartPoints);
  chart_->SetXfirst(0);
  chart_->SetXend(kChartPoints * kStepS);
  chart_->ShowX(0, kChartPoints * kStepS);
  chart_->FormatX("Время %7.1f с");
  chart_->FormatY("Частота %7.3f Гц");
  chart_->SetMathly(kNominalHz - kShownDeviationHz);
  chart_->SetMathdy(2 * kShownDeviationHz);
  chart_->SetClrGrf(kDarkRed);
  chart_->SetTypeLine(0);
  chart_->Paint(frequencies_);
}

void MainDialog::ListChannels() {
  channel_->clear();
  // An item holds its channel's number: names and identities repeat, and indexes shift.
  for (const int channel : CleanableChannels(channels())) {
    channel_->addItem(channels()[channel].name, channels()[channel].number);
  }
  channel_->setCurrentIndex(channel_->findData(channels()[settings().channel].number));
}

void MainDialog::OnApplyParameters(const Settings&, frame::SettingsSource source) {
  ListChannels();
  frequency_length_->setCurrentIndex(settings().frequency_length);
  averaging_length_->setCurrentIndex(settings().averaging_length);
  const frame::ChannelInfo& measured = channels()[settings().channel];
  if (channel_->count() == 0 && !measured.own) {
    reader().Pause();
    return ClearReading();
  }

  setWindowTitle(QString(kProgram.title) + " - " + measured.Title());
  chart_->Formatxy(windowTitle());
  if (measured.own) {
    published_.KeepLiveDescription();
  } else {
    unit_->SetText(measured.unit);
    published_.Describe({"Фильтр 50 Гц" + measured.name, measured.unit, measured.rate_hz, measured.max_level,
                         measured.min_level, measured.reference, measured.number});
  }

  const frame::ReadPlan plan{.channels = {settings().channel},
                             .step_s = kStepS,
                             .length = settings().block_size,
                             .start = frame::StartRule::kPastSecond,
                             .accept = frame::Accept::kAll,
                             .pad_start = true};
  const bool goes_on = GoesOn(plan, source);
  const frame::BlockShape shape = MeasureBy(plan, source);
  if (goes_on || measured.own) return;
  notch_.emplace(shape.rate_hz, shape.length, shape.step);
  rate_hz_ = measured.rate_hz;
}

void MainDialog::OnServerModify(int reason) {
  if (reason == server::kRebuiltBySeek) step_clock_ = analysis::RowClock(kStepS);
  Meter::OnServerModify(reason);
}

void MainDialog::OnServerSetTime(float time_s) {
  reader().SetTime(time_s - 1);
}

void MainDialog::OnUnitEvent(const unit::UnitCommand& command) {
  Obey(kRemoteFields, command);
}

Reading MainDialog::Measure(frame::Block& block) {
  const std::span<float> samples = block.samples.front();
  // The reader follows a new rate before the event comes that has the filter made anew.
  const bool is_usable = block.result >= 0 && block.shape.rate_hz == rate_hz_;
  // A gap stays in the blocks, which overlap, for seconds: what counts is that none was left out.
  const bool follows = std::exchange(last_end_, block.end) + block.shape.step == block.end;
  if (!follows || !is_usable) notch_->Reset();
  const std::optional<Mains> mains = is_usable ? notch_->Clean(samples, settings().lengths()) : std::nullopt;
  if (!mains) std::ranges::fill(notch_->NewPart(samples), std::numeric_limits<float>::quiet_NaN());
  published_.Put(block.end_s, notch_->NewPart(samples));
  return {mains, block.end_s};
}

void MainDialog::ShowEstimates(const std::optional<Mains>& mains) {
  level_->SetLevel(port().CurLevel(settings().channel));
  frequency_->SetText("Част " + FormatEstimate(mains, &Mains::frequency_hz));
  amplitude_->SetText("Ампл " + FormatEstimate(mains, &Mains::amplitude));
}

void MainDialog::ShowReading(const Reading& reading) {
  const std::optional<Mains>& mains = reading.mains;
  ShowEstimates(mains);
  // No reading comes while the channel is away.
  const int steps = std::min(step_clock_.Take(reading.end_s, kStepS).blank + 1, kChartPoints);
  std::shift_right(frequencies_.begin(), frequencies_.end(), steps);
  std::fill_n(frequencies_.begin(), steps, std::numeric_limits<float>::quiet_NaN());
  if (mains) frequencies_.front() = static_cast<float>(mains->frequency_hz);
  chart_->Paint(frequencies_);
  if (!mains) return;
  const float estimates[] = {frequencies_.front(), static_cast<float>(mains->amplitude)};
  unit().SendResults(estimates);
}

}  // namespace qelora::mainsnotch
