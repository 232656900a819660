#include "graphs/multiscope/main_dialog.h"

#include <QFileDialog>
#include <QHBoxLayout>
#include <QScreen>
#include <algorithm>

#include "frame/decade_text.h"
#include "graphs/multiscope/result_table.h"
#include "server/pathctl/pathctl.h"

namespace qelora::multiscope {
namespace {

using frame::SettingsSource;

constexpr graphs::ScopeWording kWording{.interval_decimals = 5,
                                        .fast_update = "0.1 сек",
                                        .slow_update = "1 сек",
                                        .update_hint = "Частота обновления экрана",
                                        .stop_hint = "Кнопка для запуска-остановки движения"};

QSize FirstSize(const QScreen& screen) {
  constexpr int kWidth = 960;
  const int room = screen.availableSize().height();
  for (const int height : {832, 680}) {
    if (room > height) return {kWidth, height};
  }
  return {kWidth, room};
}

}  // namespace

MainDialog::MainDialog()
    : ScopeDialog(kProgram, kWording, kTableStyle),
      screen_(new Screen(port())),
      side_(new SidePanel(port(), controls_)),
      sweep_reader_(port(), [this](graphs::Sweep sweep) { sweeps_.Post(std::move(sweep)); }) {
  AddReader(sweep_reader_);
  auto* row = new QHBoxLayout(this);
  row->setContentsMargins({});
  row->setSpacing(0);
  row->addWidget(screen_, 1);
  row->addWidget(side_);
  resize(FirstSize(*screen()));

  connect(screen_, &Screen::ChannelPicked, this,
          [this](int window, int channel) { Edit([&](Settings& s) { ChooseChannel(s, window, channel); }); });
  connect(screen_, &Screen::LevelMoved, this, [this](float level) { sweep_reader_.SetLevel(level); });
  connect(screen_, &Screen::CursorMoved, this, &MainDialog::ShowCursorTime);
  connect(side_, &SidePanel::Edited, this, [this](const SidePanel::Change& change) { Edit(change); });
  connect(side_, &SidePanel::AutoScaleRequested, screen_, &Screen::AutoScale);
  connect(side_, &SidePanel::ReadingSwitched, this, [this](bool on) { on ? OpenTable() : CloseTable(); });
}

void MainDialog::SetDefaults(Settings& settings) {
  if (start_mode() == frame::StartMode::kNormal) return;
  std::ranges::fill(settings.y_bottom, -1000);
  std::ranges::fill(settings.y_height, 2000);
}

void MainDialog::Validate(Settings& wanted) const {
  if (shows_table_) {
    wanted.combined = 0;
    wanted.window_count = std::min<int>(wanted.window_count, sweep_.traces.size());
  }
  const bool keeps_count = wanted.window_count == settings().window_count;
  multiscope::Validate(wanted, channels(), keeps_count ? kMostWindows : height() / graph_height_);
  wanted.interval_s = PlanSweeps(wanted, channels()).base.interval_s;
}

void MainDialog::OnApplyParameters(const Settings&, SettingsSource source) {
  const SweepPlan previous = std::exchange(plan_, PlanSweeps(settings(), channels()));
  if (plan_.sources != previous.sources || (plan_.base != previous.base && !plan_.sources.pulses)) sweeps_.Clear();
  const bool is_whole_block = source != SettingsSource::kProgram && source != SettingsSource::kServer;
  sweep_reader_.Start(plan_, is_whole_block);

  ShowTimeBase(frame::DecadeTexts(plan_.sources.full_rate_hz));
  side_->ShowSettings(settings(), channels().Count());
  screen_->Arrange(settings());
  if (shows_table_) return controls_.interval->ShowSeconds(sweep_.Length() / sweep_.rate_hz);

  screen_->ShowTimeBase(ShapeSweep(plan_.base, settings().ShownChannels()), IsApplyingInterval());
  screen_->ShowSweep(sweep_);
  if (is_whole_block) screen_->RestoreRanges(settings());
  for (int window = 0; window < kMostWindows; ++window) {
    if (HasNewScale(window) && window < settings().window_count) screen_->FitNext(window);
  }
}

void MainDialog::ShowSweep(const graphs::Sweep& sweep) {
  if (IsStopped() || shows_table_) return;
  if (plan_.sources.pulses) FollowPulseLength(sweep);
  const int shown = std::min<int>(sweep.traces.size(), settings().window_count);
  for (int window = 0; window < shown; ++window) {
    if (sweep.traces[window].samples.empty()) continue;
    KeepTrace(window, settings().channels[window], sweep.traces[window].samples);
  }
  screen_->ShowSweep(sweep_);
  // Only now, since in the combined view one graph holds all curves.
  for (int window = 0; window < shown; ++window) {
    if (!sweep.traces[window].IsMostlyMeasured()) continue;
    screen_->FitFirstRange(window, chosen().IsStandIn(window));
  }
  sweep_.end_s = sweep.end_s;
  ShowCursorTime();
}

void MainDialog::FollowPulseLength(const graphs::Sweep& sweep) {
  if (sweep.Length() == 0) return;
  // A record comes again after every change; the interval may be the user's by then.
  const std::pair pulse(settings().channel_ids[0], sweep.end_s);
  if (std::exchange(followed_pulse_, pulse) == pulse) return;
  const double duration_s = sweep.Length() / sweep.rate_hz;
  if (duration_s == settings().interval_s) return;
  Edit([&](Settings& s) { s.interval_s = duration_s; });
}

void MainDialog::ShowCursorTime() {
  const double before_end_s = (1 - screen_->CursorShare()) * sweep_.Length() / sweep_.rate_hz;
  TimeTexts texts = TimeTextsOf(sweep_.end_s - before_end_s, port().StartTimeByClock(settings().channels[0]));
  // A table counts from its own start, and does not tell when that was.
  if (shows_table_) texts = {.relative = texts.relative};
  side_->ShowTime(texts);
}

void MainDialog::OpenTable() {
  const QString path =
      QFileDialog::getOpenFileName(this, "Прочитать результаты из файла",
                                   pathctl::CPathctlCtrl::Pathctl(pathctl::kDirResult), frame::ResultDialog().filter);
  const int most_traces = std::min({kMostWindows, channels().Count(), height() / kNewGraphHeight});
  std::optional<graphs::Sweep> table = ParseTable(platform::ReadWholeFile(path).value_or(QByteArray()), most_traces);
  side_->ShowReading(table.has_value());
  if (!table) return;

  shows_table_ = true;
  sweep_ = std::move(*table);
  Edit([&](Settings& s) { SetWindowCount(s, sweep_.traces.size()); });
  screen_->ShowTable(sweep_);
  ShowCursorTime();
  setWindowTitle("Осциллограф - чтение из файла " + platform::BareName(path));
}

void MainDialog::CloseTable() {
  shows_table_ = false;
  sweep_ = {};
  side_->ShowReading(false);
  SetStopped(false);
  setWindowTitle(kProgram.title);
  Reconfigure();
}

void MainDialog::OnUnitEvent(const unit::UnitCommand& command) {
  const int last_window = settings().window_count - 1;
  const int value = command.Integer();
  switch (command.code) {
    case kSelectWindow:
      selected_window_ = std::clamp(value, 0, last_window);
      return;
    case kSetChannel:
      return Edit([&](Settings& s) { ChooseChannel(s, std::min(selected_window_, last_window), value); });
    case kSetUpdate:
      return Edit([&](Settings& s) { s.update_index = value; });
    case kSetLastWindow:
      return Edit([&](Settings& s) { SetWindowCount(s, std::min(value, kMostWindows) + 1); });
    case kSetCombined:
      return Edit([&](Settings& s) { s.combined = value; });
    case kSetBottom:
      return screen_->SetBottoms(command.value);
    case kSetHeight:
      return screen_->SetHeights(command.value);
    case kSetMarkers:
      return Edit([&](Settings& s) { s.point_markers = value != 0; });
    default:
      return ObeyScopeCommand(command, settings().window_count);
  }
}

void MainDialog::resizeEvent(QResizeEvent* event) {
  ScopeDialog::resizeEvent(event);
  if (settings().combined || height() / kKeptGraphHeight >= settings().window_count) return;
  const QScopedValueRollback keeping(graph_height_, kKeptGraphHeight);
  Edit([this](Settings& s) { s.window_count = height() / kKeptGraphHeight; });
}

}  // namespace qelora::multiscope
