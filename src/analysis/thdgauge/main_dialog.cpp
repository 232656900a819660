#include "analysis/thdgauge/main_dialog.h"

#include <QBoxLayout>
#include <QLabel>
#include <algorithm>
#include <cmath>
#include <utility>

#include "analysis/common/input_channel.h"
#include "analysis/common/side_column.h"
#include "analysis/common/validation.h"
#include "analysis/thdgauge/parameters_dialog.h"
#include "dsp/statistics.h"
#include "frame/remote_fields.h"
#include "frame/result_file.h"
#include "platform/files.h"
#include "platform/text.h"

namespace qelora::thdgauge {
namespace {

using analysis::NewButton;
using frame::Named;
using frame::SettingsSource;

const frame::RemoteFields<Settings> kRemoteFields{
    {0, &Settings::channel},
    {1, [](const unit::UnitCommand& command, Settings& s) { s.decibels = command.Integer() > 0; }},
    {2, &Settings::decade},
    {3, [](const unit::UnitCommand& command, Settings& s) { s.interval_s = std::clamp(command.value, 0.1, 10.0); }},
};
constexpr int kSaveCommand = 4;
constexpr int kHoldCommand = 127;
constexpr int kRunCommand = 255;

/// A quarter of the channel's smallest step, as a share of its full scale.
double ThresholdOf(const frame::ChannelInfo& channel) {
  return channel.max_level > 0 ? 0.25 * channel.min_level / channel.max_level : 0;
}

}  // namespace

MainDialog::MainDialog() : Instrument(kProgram) {
  auto* results = new QWidget;
  auto* row = new QHBoxLayout(results);
  row->setContentsMargins({});
  row->addWidget(graphs_, 1);
  row->addWidget(table_);
  analysis::LayOutAnalyser(*this, results, NewSideColumn());

  connect(&polar_, &PolarWindow::Closed, this, [this] {
    if (!IsClosing()) EditWithoutApply([](Settings& settings) { settings.polar = false; });
  });
}

QWidget* MainDialog::NewSideColumn() {
  stop_->setCheckable(true);
  connect(stop_, &QPushButton::clicked, this, [this] { SetHolding(true); });
  connect(decibels_, &QCheckBox::toggled, this, [this](bool on) { Edit([on](Settings& s) { s.decibels = on; }); });
  const auto ask_and_save = [this] {
    if (std::isnan(shown_.coefficient)) return ShowError(frame::kNoResultToSaveText);
    if (const std::optional<QString> path = frame::AskResultPath(this, {.prefix = "thdgauge_"})) Save(*path);
  };

  auto* side = new QWidget;
  analysis::LayOutSideColumn(
      *side, {NewButton("parameters", "Параметры", [this] { OpenParameters(); }), new QLabel("Интервал, с"), interval_,
              NewButton("apply_interval", "Применить", [this] { ApplyInterval(); }),
              NewButton(
                  "auto_scale", "Автомас.", [this] { graphs_->AutoScale(shown_); }, "Автомасштабирование"),
              NewButton(
                  "start", "Старт", [this] { SetHolding(false); }, "Начать отображение сигнала"),
              Named(stop_, "stop", "Остановка изображения"),
              NewButton("save", "Запись", ask_and_save, "Запись результатов в файл"),
              analysis::NewInputLevelBar([this] { return port().CurLevel(settings().channel); },
                                         "Интегральный уровень сигнала"),
              Named(decibels_, "decibels")});
  return side;
}

void MainDialog::Validate(Settings& wanted) const {
  thdgauge::Validate(wanted, channels());
}

void MainDialog::OnApplyParameters(const Settings&, SettingsSource source) {
  setWindowTitle(QString(kProgram.title) + " - " + channel().Title() + ' ');
  published_.DescribeAsResultOf(
      channel(), {.title = "КНИ", .unit = settings().decibels ? "дБ" : "%%", .max_level = 100, .min_level = 0.0001f});
  // The program's own channel stands for one that has left the list. The reader waits for that, and the results stay.
  const bool is_waiting = meter_ && channel().own;
  if (!is_waiting) {
    if (IsOtherChannel()) ForgetResults();
    shown_facts_.channel = channel().Title();
    if (!meter_ || WantedSubject() != measured_) StartMeasuring();
  }

  decibels_->setChecked(settings().decibels);
  if (source != SettingsSource::kServer || !interval_->isModified())
    interval_->ShowValue(settings().interval_s, "%.3f");
  std::isnan(shown_.coefficient) ? NoteMeasuredChannel() : table_->Show(shown_, settings().decibels);

  if (!is_waiting) DescribeGraphs();
  if (HasNewScale(0)) graphs_->FitNext();
  if (source == SettingsSource::kFile || source == SettingsSource::kPanel) graphs_->RestoreView(settings());
  settings().polar ? polar_.Open() : polar_.Close();
}

void MainDialog::DescribeGraphs() {
  // A result stays on screen until there is another one, which may have more points.
  const bool has_result = !std::isnan(shown_.coefficient);
  const int points = has_result ? static_cast<int>(shown_.signal_period.size()) : meter_->PeriodPoints();
  const PeriodTexts texts(points, channel(), -channel().middle);
  graphs_->Describe(texts, windowTitle());
  polar_.Describe(texts);
}

MainDialog::Subject MainDialog::WantedSubject() const {
  return {channel().Ref(),        channel().name,    channel().rate_hz,
          ThresholdOf(channel()), settings().decade, settings().interval_s};
}

void MainDialog::StartMeasuring() {
  const frame::ReadPlan plan = PlanFor(settings(), channel().rate_hz);
  const frame::BlockShape shape = reader().Prepare(plan);
  if (shape.length < plan.length) EditWithoutApply([&](Settings& s) { s.interval_s = shape.length / shape.rate_hz; });
  reader().SetPollInterval(analysis::PollIntervalFor(shape.step_s, port().IsFileGPS()));
  measured_ = WantedSubject();
  meter_.emplace(shape.length, shape.rate_hz, measured_.threshold);
  results_.Clear();
  reader().Start([this](const frame::Block& block) { Measure(block); });
}

bool MainDialog::IsOtherChannel() const {
  return channels().Locate(measured_.channel) != settings().channel ||
         (channel().is_result && channel().name != measured_.name);
}

void MainDialog::ForgetResults() {
  results_.Clear();
  last_coefficient_ = kNoResult;
  shown_ = {.coefficient = kNoResult};
  constexpr float kBlank = std::numeric_limits<float>::quiet_NaN();
  table_->Clear();
  graphs_->Show({.signal_period = {kBlank}, .distortion_period = {kBlank}});
  polar_.Show({.signal_period = {0}, .distortion_period = {0}});
}

void MainDialog::OpenParameters() {
  const auto [present, shown] = ShownSettings();
  ParametersDialog dialog(present, shown, this);
  if (dialog.exec() != Accepted) return;
  Settings wanted = CollectedSettings();
  dialog.WriteTo(wanted);
  RequestApply(wanted, shown);
}

void MainDialog::ApplyInterval() {
  SetHolding(false);
  Edit([this](Settings& settings) { settings.interval_s = interval_->Value(); });
  graphs_->FollowSignalGraph();
}

void MainDialog::SetHolding(bool holding) {
  holding_ = holding;
  stop_->setChecked(holding);
}

void MainDialog::OnServerModify(int reason) {
  Reconfigure();
  // Only playback moves the clock.
  if (reason == server::kRebuiltBySeek) reader().SyncTime();
}

void MainDialog::OnServerFileMode(int) {
  const frame::CCustomQelThread::Hold hold(reader());
  // Another program's result is the same channel in a record, but of other signals.
  ForgetResults();
  OnServerModify(server::kRebuiltBySeek);
}

void MainDialog::OnServerStartFile(int) {
  SetHolding(false);
  OnServerModify(server::kRebuiltBySeek);
}

void MainDialog::OnUnitEvent(const unit::UnitCommand& command) {
  Settings wanted = CollectedSettings();
  if (kRemoteFields.Write(command, wanted)) RequestApply(wanted);
  if (command.code == kSaveCommand) Save(command.text);
  if (command.code == kHoldCommand || command.code == kRunCommand) SetHolding(command.code == kHoldCommand);
}

void MainDialog::Measure(const frame::Block& block) {
  if (!holding_) {
    if (!dsp::AllFinite(block.samples.front())) return;
    Distortion result = meter_->Measure(block.samples.front());
    last_coefficient_ = result.coefficient;
    results_.Post(std::move(result));
  }
  // The value stands for its whole interval, and at least for the second since the one before it.
  constexpr double kMostPublishedSamples = 400'000;
  const double full_rate_hz = static_cast<double>(block.shape.step) / block.shape.step_s;
  const std::int64_t interval = std::llround(std::min(settings().interval_s * full_rate_hz, kMostPublishedSamples));
  published_.PutConstant(block.end_s, std::max(block.shape.step, interval),
                         static_cast<float>(ShownLevel(last_coefficient_, settings().decibels)));
}

void MainDialog::Show(const Distortion& result) {
  shown_ = result;
  NoteMeasuredChannel();
  if (!channel().own) DescribeGraphs();
  table_->Show(result, settings().decibels);
  graphs_->Show(result);
  polar_.Show(result);
  const float answer[] = {static_cast<float>(result.FundamentalHz()),
                          static_cast<float>(ShownLevel(result.coefficient, settings().decibels))};
  unit().SendResults(answer);
}

void MainDialog::NoteMeasuredChannel() {
  if (channel().own) return;
  shown_facts_ = {.channel = channel().name, .unit = channel().unit, .interval_s = settings().interval_s};
}

void MainDialog::Save(const QString& path) {
  if (std::isnan(shown_.coefficient)) return ShowError(frame::kNoResultToSaveText);
  ReportFacts facts = shown_facts_;
  facts.description = platform::ReadField(settings().description);
  facts.decibels = settings().decibels;
  facts.time = QDateTime::currentDateTime();
  if (!platform::WriteTextFile(path, ReportText(shown_, facts), platform::TextEncoding::kUtf8)) ShowSaveError(path);
}

}  // namespace qelora::thdgauge
