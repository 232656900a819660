#include "graphs/stripchart/main_dialog.h"

#include <QDir>
#include <QFileInfo>
#include <QHBoxLayout>

#include "frame/about_box.h"
#include "frame/controls.h"
#include "frame/result_file.h"
#include "frame/spin_box.h"
#include "graphs/common/column_controls.h"
#include "graphs/stripchart/parameters_dialog.h"
#include "platform/text.h"
#include "server/pathctl/pathctl.h"

namespace qelora::stripchart {
namespace {

using frame::SettingsSource;

/// It shows any time, but its arrows stay within 0 to 100.
class PositionBox : public frame::SpinBox<QDoubleSpinBox> {
 public:
  PositionBox() {
    setLocale(QLocale::c());
    setDecimals(1);
    setRange(-1e9, 1e9);
    setMinimumWidth(1);
  }

  void stepBy(int steps) override { setValue(std::clamp(std::trunc(value()) + steps, 0.0, 100.0)); }
};

/// Above the result folder of the present session, so that a log outlasts it.
QString LogFolder() {
  return QFileInfo(QDir::cleanPath(pathctl::CPathctlCtrl::Pathctl(pathctl::kDirResult))).path() + '/';
}

}  // namespace

MainDialog::MainDialog(const platform::Clock& clock)
    : Instrument(kProgram),
      recording_(LogFolder(), clock),
      row_reader_(port(), [this, dates = PointDates(clock)](IntervalPoints points) mutable {
        const auto age = std::chrono::duration_cast<SteadyClock::duration>(std::chrono::duration<double>(points.age_s));
        points_.Post({{dates.Next(points.age_s), std::move(points.values)}, SteadyClock::now() - age});
      }) {
  constexpr std::chrono::seconds kModifyDelay{1};
  auto* layout = new QHBoxLayout(this);
  layout->setContentsMargins({});
  layout->setSpacing(0);
  layout->addWidget(frame::Named(chart_, "chart"), 1);
  layout->addWidget(frame::Named(table_, "values"));
  layout->addWidget(NewControls());
  resize(492, 280);
  frame::AddAboutBox(*this, "О программе", kProgram.title + QString("\nstripchart, версия 1.0"));

  connect(&recording_, &Recording::HistoryChanged, this, &MainDialog::ShowHistory);
  connect(&recording_, &Recording::LogRenamed, this, &MainDialog::KeepLogName);
  connect(&recording_, &Recording::WriteFailed, this, &MainDialog::ReportFailedWrite);
  modify_delay_.setSingleShot(true);
  modify_delay_.setInterval(kModifyDelay);
  modify_delay_.callOnTimeout(this, &MainDialog::Reconfigure);
  export_timer_.callOnTimeout(this, &MainDialog::Export);
  AddReader(row_reader_);
}

QWidget* MainDialog::NewControls() {
  QList<QWidget*> controls;
  const auto add_button = [&](const char* name, const char* text, const char* hint, auto action) {
    auto* button = frame::Named(new QPushButton(text), name, hint);
    connect(button, &QPushButton::clicked, this, action);
    controls << button;
    return button;
  };
  add_button("parameters", "Параметры", "Диалог настроек программы", [this] { OpenParameters(); });
  stop_ = add_button("stop", "Стоп", "Включить запись данных", [this] { SetDrawing(!IsDrawing()); });
  add_button("save", "Запись", "Запись данных в файл", [this] { AskAndSave(); });
  add_button("table", "Таблица", "Отображение таблицы текущих значений",
             [this] { Edit([](Settings& s) { s.table_shown = !s.table_shown; }); });
  add_button("reset", "Сброс", "", [this] {
    reset_ = SteadyClock::now();
    recording_.Reset();
  });

  position_ = new PositionBox;
  connect(relative_, &QCheckBox::clicked, this, [this](bool on) { Edit([&](Settings& s) { s.relative_time = on; }); });
  connect(shift_, &QCheckBox::clicked, this, [this](bool on) { Edit([&](Settings& s) { s.axis_shift = on; }); });
  connect(position_, &QDoubleSpinBox::valueChanged, this, [this](double position) {
    if (settings().axis_shift) Edit([&](Settings& s) { s.axis_position = static_cast<float>(position); });
  });
  controls << frame::Named(relative_, "relative", "Относительное или календарное время")
           << frame::Named(shift_, "shift") << frame::Named(position_, "position");
  return graphs::NewControlColumn(controls);
}

// Settings ------------------------------------------------------------------------------------------------------------

void MainDialog::Validate(Settings& settings) const {
  const Rows asked = settings.rows;
  stripchart::Validate(settings, channels(), measured_);
  // The server's demonstration stands in for modules that are still to come, and is nobody's choice.
  for (int row = 0; row < settings.rows.count; ++row) {
    const frame::ChannelInfo& channel = channels()[settings.rows.channels[row]];
    std::int32_t& id = settings.rows.channel_ids[row];
    if (channel.is_demonstration && id == channel.id) id = asked.channel_ids[row];
  }
}

void MainDialog::CollectSettings(Settings& settings) {
  chart_->InWindPtr(settings.graph);
  if (settings.Scrolls()) settings.axis_position = static_cast<float>(recording_.Elapsed());
}

void MainDialog::TakeChannels(Settings& settings) {
  const Rows& rows = settings.rows;
  for (int row = 0; row < kMostRows; ++row) measured_[row].Take(rows.channels[row], rows.channel_ids[row]);
}

void MainDialog::NameChannels(Settings& settings) const {
  Rows& rows = settings.rows;
  for (int row = 0; row < rows.count; ++row) {
    measured_[row].Name(rows.channels[row], rows.channel_ids[row], channels());
  }
}

void MainDialog::OnApplyParameters(const Settings& previous, SettingsSource source) {
  constexpr double kExportsPerBlock = 2.5;
  Settings completed = settings();
  for (int row = 0; row < completed.rows.count; ++row) {
    measured_[row].Follow(completed.rows.channels[row], completed.rows.channel_ids[row], channels());
  }
  const frame::ChannelList known = known_.Complete(completed, channels(), measured_);
  // Points that wait were measured with the old rows.
  row_reader_.HandOverLost(completed, known);
  points_.Flush();
  recording_.Configure(completed, known);
  chart_->Configure(completed, known, source == SettingsSource::kFile || source == SettingsSource::kPanel);
  table_->Configure(completed, known);
  // The window makes room for the table, which would leave none for the chart.
  const bool needs_room = settings().table_shown && !previous.table_shown && width() < 2 * table_->width();
  if (needs_room) resize(width() + table_->width(), height());
  table_->setVisible(settings().table_shown);

  relative_->setChecked(settings().relative_time);
  shift_->setChecked(settings().axis_shift);
  shift_->setEnabled(settings().relative_time);
  position_->setEnabled(settings().relative_time && settings().axis_shift);
  if (static_cast<float>(position_->value()) != settings().axis_position) position_->setValue(settings().axis_position);
  FollowTime();

  row_reader_.Start(completed, known);
  const auto export_ms = static_cast<int>(1000 * BlockSeconds(settings().IntervalSeconds()) / kExportsPerBlock);
  if (IsHosted() && export_ms != export_timer_.interval()) export_timer_.start(export_ms);
}

void MainDialog::OpenParameters() {
  Settings opened = CollectedSettings();
  const frame::ChannelList known = known_.Complete(opened, channels(), measured_);
  ParametersDialog dialog(
      opened, known, [this](int channel) { return port().IsInService(channel); }, this);
  if (dialog.exec() != Accepted) return;
  Settings wanted = dialog.settings();
  RefreshChannels();
  // The list may have shifted since the user saw it, or a record begun.
  for (int row = 0; row < wanted.rows.count; ++row) measured_[row].Choose(wanted.rows.channels[row], known);
  EditWithoutApply([&](Settings& s) { s.rows = wanted.rows; });
  wanted.rows = settings().rows;
  // The log may have begun another week meanwhile.
  std::ranges::copy(settings().date_suffix, wanted.date_suffix);
  RequestApply(wanted);
}

void MainDialog::KeepLogName(const LogName& name) {
  EditWithoutApply([&](Settings& s) {
    platform::WriteField(s.file_base, name.base);
    platform::WriteField(s.date_suffix, name.week);
  });
}

// The server and the unit host ----------------------------------------------------------------------------------------

void MainDialog::OnServerModify(int) {
  for (frame::AwaitedChannel& channel : measured_) channel.NoteTwins(channels());
  // Changes come in bursts, in the middle of which a row's channel may be missing.
  modify_delay_.start();
}

void MainDialog::StartAnew() {
  row_reader_.ForgetIntervals();
  Reconfigure();
}

void MainDialog::OnUnitEvent(const unit::UnitCommand& command) {
  const Command code{command.code};
  if (code == Command::kStop || code == Command::kStart) return SetDrawing(code == Command::kStart);
  Settings wanted = CollectedSettings();
  if (remote_.Obey(command, wanted)) RequestApply(wanted);
}

void MainDialog::Export() {
  if (!IsDrawing()) return;
  const std::vector<float> values = remote_.Export(settings(), recording_.history());
  if (!values.empty()) unit().SendResults(values);
}

void MainDialog::OnClosing() {
  row_reader_.HandOverRest();
  points_.Flush();
  recording_.Finish();
}

// Recording -----------------------------------------------------------------------------------------------------------

void MainDialog::SetDrawing(bool is_drawing) {
  if (is_drawing != IsDrawing()) switched_.push_back(SteadyClock::now());
  stop_->setText(is_drawing ? "Стоп" : "Старт");
}

bool MainDialog::IsDrawing(SteadyClock::time_point at) const {
  return (std::ranges::upper_bound(switched_, at) - switched_.begin()) % 2 == 0;
}

void MainDialog::Record(const MeasuredPoint& measured) {
  // A point that waited for a late row may be from before a stop, a start or a reset.
  if (!IsDrawing(measured.at)) return;
  if (measured.at < reset_) return recording_.AppendToLogOnly(measured.point);
  recording_.Append(measured.point);
  table_->ShowValues(measured.point.values);
}

void MainDialog::ShowHistory() {
  chart_->Refresh();
  FollowTime();
}

void MainDialog::FollowTime() {
  if (!settings().Scrolls()) return;
  chart_->ScrollTo(recording_.Elapsed());
  position_->setValue(recording_.Elapsed());
}

void MainDialog::AskAndSave() {
  if (recording_.history().Filled() == 0) return ShowError(frame::kNoResultToSaveText);
  const std::optional<QString> path = frame::AskResultPath(
      this, {.prefix = "plot_", .filter = "Файлы данных (*.dtu);;Все файлы (*)", .fewest_digits = 3});
  if (path) recording_.SaveSnapshot(*path, !settings().relative_time);
}

void MainDialog::ReportFailedWrite(const QString& path) {
  if (IsClosing()) return ShowSaveError(path);
  // Not from inside the delivery of results, which would stand still while the box is open.
  QTimer::singleShot(0, this, [this, path] { ShowSaveError(path); });
}

}  // namespace qelora::stripchart
