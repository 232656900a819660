#include "graphs/xytrace/main_dialog.h"

#include <QHBoxLayout>
#include <algorithm>
#include <chrono>
#include <cmath>
#include <limits>
#include <span>
#include <utility>

#include "frame/about_box.h"
#include "frame/controls.h"
#include "frame/message_box.h"
#include "frame/result_file.h"
#include "platform/files.h"
#include "server/pathctl/suite_files.h"

namespace qelora::xytrace {
namespace {

using frame::SettingsSource;

constexpr qsizetype kHeaderSize = sizeof(frame::AnsiHeader);
using Choices = std::array<ChosenChannels, 2>;
constexpr frame::ChannelFields kChannelFields[] = {{.indexes = offsetof(ChosenChannel, index),
                                                    .ids = offsetof(ChosenChannel, id),
                                                    .count = sizeof(Choices) / sizeof(ChosenChannel),
                                                    .stride = sizeof(ChosenChannel)}};

constexpr char kNoChannels[] = "Не найдены каналы данных";

QByteArray BlockOf(const QByteArray& text) {
  return QByteArray(kHeaderSize, '\0') + text;
}

}  // namespace

MainDialog::MainDialog(const platform::Clock& clock)
    : CDialog_QEL(kProgram, kHeaderSize),
      following_(kChannelFields),
      meters_{MeterSlot(clock), MeterSlot(clock)},
      clock_(clock),
      pairing_(clock) {
  settings_.end_colour = activex::PlainColor(activex::kButtonFace);
  auto* layout = new QHBoxLayout(this);
  layout->setContentsMargins({});
  layout->addWidget(frame::Named(plot_, "plot"), 1);
  layout->addWidget(controls_);
  resize(sizeHint());  // Qt would take no more than two thirds of a small screen.
  frame::AddAboutBox(*this, "О проекте xytrace", "\"XY Плоттер\" версия 1.0.0.0");
  controls_->ShowRunning(false);
  ConnectControls();
  for (const Axis axis : kAxes) {
    connect(&meters_[axis], &MeterSlot::Reading, this, [this, axis](float value) { TakeReading(axis, value); });
    connect(&meters_[axis], &MeterSlot::Ended, this, &MainDialog::CloseAfterMeter);
  }
  // Only the meters read. The shell stands in for a reader that never starts, so that playback does not wait for it.
  reader().Prepare({});
  if (IsClosing() && !IsHosted()) ExplainFailedStart();
}

void MainDialog::ConnectControls() {
  connect(controls_, &CControlsDlg::LookChanged, this, [this] { plot_->ApplyLook(settings_); });
  connect(controls_, &CControlsDlg::SpeedChanged, this, &MainDialog::PrepareRun);
  connect(controls_, &CControlsDlg::InstrumentChanged, this, [this](Axis axis) {
    StartInstrument(axis);
    FollowChannels();
  });
  connect(controls_, &CControlsDlg::ChannelPicked, this, &MainDialog::PickChannel);
  connect(controls_, &CControlsDlg::StartPressed, this, [this] { SetRunning(true); });
  connect(controls_, &CControlsDlg::StopPressed, this, [this] { SetRunning(false); });
  connect(controls_, &CControlsDlg::SavePressed, this, &MainDialog::AskAndSave);
  connect(controls_, &CControlsDlg::ExitPressed, this, &MainDialog::CloseForUser);
}

void MainDialog::ExplainFailedStart() {
  const char* text = ConnectResult() == 0 ? kNoChannels : "Ошибка соединения с сервером данных Qel.";
  if (ConnectResult() <= dataport::ConnectCode::kNoRings) {
    text = "Критическая ошибка Qel сервера данных:\nДля продолжения работы рекомендуется перезапустить систему.";
  }
  QMessageBox::critical(nullptr, kProgram.title, text);
}

// Settings ------------------------------------------------------------------------------------------------------------

QByteArray MainDialog::DefaultBlock() {
  return BlockOf({});
}

QByteArray MainDialog::CollectBlock() {
  return BlockOf(SettingsText());
}

void MainDialog::ApplyBlock(const QByteArray& block, SettingsSource source) {
  if (source == SettingsSource::kServer) return FollowChannels();
  const int speed_before = settings_.speed;
  const Choices chosen_before = chosen_;
  plot_->CollectRanges(settings_);
  if (!ReadSettings(block.mid(kHeaderSize), settings_) && IsInitialised()) return;
  controls_->ShowSettings();
  plot_->ApplyLook(settings_);
  for (const Axis axis : kAxes) {
    for (const int place : {0, 1}) {
      const QString& name = settings_.sources[axis].channel_names[place];
      const std::optional<int> found = FindChannel(channels(), name);
      chosen_[axis][place] = {found.value_or(0)};
      // A record's channel of that name is another one.
      awaited_[axis][place] = found && !channels()[*found].from_record ? QString() : name;
    }
  }
  following_.Take(chosen_, channels(), SettingsSource::kPanel);
  FollowChannels();
  for (const Axis axis : kAxes) {
    const SourceInstrument& instrument = settings_.sources[axis].Instrument();
    if (meters_[axis].running() && meters_[axis].running() != &instrument) StartInstrument(axis);
  }
  const bool has_same_channels = std::ranges::all_of(
      kAxes, [&](Axis axis) { return std::ranges::equal(Measured(chosen_, axis), Measured(chosen_before, axis)); });
  // A curve cannot hold points of two speeds or channels, and the stored view needs the limits that go with it.
  if (!IsInitialised() || settings_.speed != speed_before || !has_same_channels) {
    ClearCurve();
    for (const Axis axis : kAxes) BeginGap(axis);
  }
  plot_->ShowRanges(settings_);
}

std::optional<QByteArray> MainDialog::LoadParameters() {
  constexpr qint64 kLongestFile = 65'535;
  const std::optional<QByteArray> text = platform::ReadWholeFile(SettingsPath(), kLongestFile);
  return text ? std::optional(BlockOf(*text)) : std::nullopt;
}

bool MainDialog::SaveParameters() {
  return platform::ReplaceFile(SettingsPath(), SettingsText());
}

QString MainDialog::SettingsPath() const {
  return pathctl::ConfigPath(QString::asprintf(kProgram.settings.file_pattern, InstanceNumber()));
}

QByteArray MainDialog::SettingsText() {
  plot_->CollectRanges(settings_);
  return WriteSettings(settings_);
}

void MainDialog::OnServerModify(int) {
  if (channels().Count() > 0) return Reconfigure();
  SetEventsEnabled(false);
  ShowError(kNoChannels);
  CloseForUser();
}

void MainDialog::OnClosing() {
  controls_->TakeTime();
  hide();
  for (MeterSlot& meter : meters_) meter.Stop();
}

// The meters ----------------------------------------------------------------------------------------------------------

void MainDialog::ChooseAwaited() {
  const bool has_finished_curve = !is_running_ && plot_->CurNumPoints() > 0;
  for (const Axis axis : kAxes) {
    for (const int place : {0, 1}) {
      const QString& name = awaited_[axis][place];
      const auto index = name.isEmpty() ? -1 : static_cast<int>(channels().Names().indexOf(name));
      const bool is_measured = place < settings_.sources[axis].Instrument().channel_count;
      // A finished curve is the stand-in's, and may still be saved: the next start turns to the channel.
      if (index < 0 || channels()[index].from_record || (is_measured && has_finished_curve)) continue;
      chosen_[axis][place] = {index};
      following_.Take(chosen_, channels(), SettingsSource::kProgram);
      awaited_[axis][place].clear();
      if (!is_measured) continue;
      BeginGap(axis);
      if (plot_->CurNumPoints() > 0) ClearCurve();  // That was the stand-in's curve.
    }
  }
}

void MainDialog::FollowChannels() {
  following_.Place(chosen_, channels());
  ChooseAwaited();
  following_.Place(chosen_, channels());
  for (const Axis axis : kAxes) {
    const Source& source = settings_.sources[axis];
    for (ChosenChannel& channel : chosen_[axis]) {
      channel.number = channels()[channel.index].number;
      channel.is_listed = !channels()[channel.index].has_left;
    }
    if (meters_[axis].running() == &source.Instrument()) meters_[axis].Tell(chosen_[axis], settings_.speed);
    DescribeSource(axis);
    if (!HasSignal(axis)) BeginGap(axis);
  }
  NameMeasured();
  controls_->ShowChannels(channels(), chosen_);
}

void MainDialog::NameMeasured() {
  for (const Axis axis : kAxes) {
    Source& source = settings_.sources[axis];
    for (int place = 0; place < source.Instrument().channel_count; ++place) {
      const frame::ChannelInfo& channel = channels()[chosen_[axis][place].index];
      const bool is_choice = !channel.from_record && !channel.has_left && !channel.is_demonstration;
      if (awaited_[axis][place].isEmpty() && is_choice) source.channel_names[place] = channel.name;
    }
  }
}

std::span<const ChosenChannel> MainDialog::Measured(const Choices& chosen, Axis axis) const {
  return std::span(chosen[axis]).first(settings_.sources[axis].Instrument().channel_count);
}

bool MainDialog::HasSignal(Axis axis) const {
  const frame::ChannelInfo& first = channels()[chosen_[axis][0].index];
  return plot_->GoesOn(axis, settings_.sources[axis].Instrument(), first) &&
         std::ranges::all_of(Measured(chosen_, axis),
                             [&](const ChosenChannel& channel) { return channels()[channel.index].HasSignal(); });
}

void MainDialog::PickChannel(Axis axis, int place, int channel) {
  if (!channels()[channel].from_record) {
    settings_.sources[axis].channel_names[place] = channels()[channel].name;
    awaited_[axis][place].clear();
  }
  const ChosenChannel before = chosen_[axis][place];
  chosen_[axis][place] = {channel};
  following_.Take(chosen_, channels(), SettingsSource::kProgram);
  FollowChannels();
  if (chosen_[axis][place] == before) return;
  BeginGap(axis);
  EnsureInstruments();
  if (plot_->CurNumPoints() > 0) PrepareRun();  // The curve would pass for that of the new channel.
}

void MainDialog::StartInstrument(Axis axis) {
  const SourceInstrument& instrument = settings_.sources[axis].Instrument();
  BeginGap(axis);
  if (plot_->CurNumPoints() > 0) ClearCurve();  // The curve would pass for that of the new meter.
  if (!meters_[axis].Start(instrument, chosen_[axis], settings_.speed)) {
    ShowErrorLater("Ошибка подключения виртуального прибора");
  }
}

void MainDialog::EnsureInstruments() {
  for (const Axis axis : kAxes) {
    if (!meters_[axis].running()) StartInstrument(axis);
  }
}

void MainDialog::CloseAfterMeter() {
  constexpr char kText[] = "One of the programs closed";
  if (std::exchange(has_lost_meter_, true) || IsClosing()) return;
  if (IsHosted()) {
    ReportError(kText);
    return RequestClose();
  }
  QMessageBox* const box = frame::NewMessageBox(QMessageBox::Warning, this, kText);
  box->setWindowTitle(kProgram.name);
  connect(box, &QDialog::finished, this, &MainDialog::CloseForUser);
  box->open();
}

// Plotting ------------------------------------------------------------------------------------------------------------

void MainDialog::DescribeSource(Axis axis) {
  const ChosenChannels& chosen = chosen_[axis];
  plot_->SetSource(axis, settings_.sources[axis].Instrument(), channels()[chosen[0].index],
                   channels()[chosen[1].index]);
}

std::optional<Axis> MainDialog::SlowAxis() const {
  for (const Axis axis : kAxes) {
    const float rate_hz = channels()[chosen_[axis][0].index].rate_hz;
    if (rate_hz > 0 && rate_hz < settings_.sources[axis].Instrument().fast_from_hz) return axis;
  }
  return std::nullopt;
}

void MainDialog::ClearCurve() {
  plot_->PrepareRun(settings_, settings_.speed == kSlow || SlowAxis() ? 1 : 0.1);
  for (const Axis axis : kAxes) DescribeSource(axis);
}

void MainDialog::PrepareRun() {
  controls_->TakeTime();
  FollowChannels();
  EnsureInstruments();
  if (!meters_[kX].running() && !meters_[kY].running()) return;
  pairing_.Restart();
  ClearCurve();
}

void MainDialog::SetRunning(bool is_running) {
  is_running_ = is_running;
  if (is_running) PrepareRun();
  controls_->ShowRunning(is_running);
}

void MainDialog::TakeReading(Axis axis, float value) {
  if (!is_running_ || !HasSignal(axis)) return;
  if (!std::isfinite(value)) return BeginGap(axis);  // The modules have paused, and the meter has no samples.
  if (const auto point = pairing_.Take(axis, value, SlowAxis())) {
    if (plot_->CurNumPoints() == 0) ClearCurve();  // Another channel may have been chosen since the start.
    PlotGap();
    plot_->PutNewPoint((*point)[kX], (*point)[kY]);
  }
  controls_->ShowReading(axis, value);
}

void MainDialog::BeginGap(Axis axis) {
  controls_->ClearReading(axis);
  pairing_.Restart();  // The other meter reads on.
  has_gap_ = true;
}

void MainDialog::PlotGap() {
  constexpr float kNone = std::numeric_limits<float>::quiet_NaN();
  const platform::Clock::SteadyTime now = clock_.Now();
  const std::chrono::duration<double> since_last = now - std::exchange(last_point_time_, now);
  if (!std::exchange(has_gap_, false) || plot_->CurNumPoints() == 0) return;
  const double steps = std::min<double>(std::round(since_last.count() / plot_->DeltaT()), Settings::kMostPoints);
  for (int i = 1; i < static_cast<int>(steps); ++i) plot_->PutNewPoint(kNone, kNone);
}

void MainDialog::AskAndSave() {
  if (plot_->CurNumPoints() == 0) return ShowError(frame::kNoResultToSaveText);
  const std::optional<QString> path = frame::AskResultPath(
      this,
      {.prefix = "xytrace_", .title = "Запись Результатов", .filter = "Файлы результатов (*.dtu);;Все файлы (*)"});
  if (path && !plot_->Save(*path)) ShowSaveError(*path);
}

}  // namespace qelora::xytrace
