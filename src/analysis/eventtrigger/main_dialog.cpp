#include "analysis/eventtrigger/main_dialog.h"

#include <QApplication>
#include <QBoxLayout>
#include <QCheckBox>
#include <QPushButton>
#include <QScopedValueRollback>
#include <algorithm>
#include <utility>

#include "activex/levelbar/levelbar_ctrl.h"
#include "analysis/common/input_channel.h"
#include "analysis/common/side_column.h"
#include "analysis/eventtrigger/changes.h"
#include "analysis/eventtrigger/parameters_dialog.h"
#include "platform/numbers.h"
#include "server/pathctl/suite_files.h"

namespace qelora::eventtrigger {
namespace {

constexpr std::uint32_t kBadRateEventId = 0xC0020004;
constexpr std::uint32_t kFileWrittenEventId = 0x200D8;
constexpr std::uint32_t kFileFailedEventId = 0xC0020014;

}  // namespace

CEventsDetectionDlg::CEventsDetectionDlg()
    : Instrument(kProgram),
      list_(new EventList(
          pathctl::ConfigPath(QString::asprintf("eventtrigger%02d.log", InstanceNumber())),
          [this](const QString& path) { ReportError("Не удалось записать файл " + path, frame::kFileEventId); })) {
  constexpr QSize kFirstSize{900, 680};
  constexpr int kChartShare = 3;
  auto* grid = new QGridLayout(this);
  grid->setContentsMargins({});
  grid->setSpacing(0);
  grid->addWidget(charts_, 0, 0);
  grid->addWidget(NewSideColumn(), 0, 1);
  grid->addWidget(frame::Named(list_, "events"), 1, 0, 1, 2);
  list_->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Ignored);
  charts_->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Ignored);
  grid->setRowStretch(0, kChartShare);
  grid->setRowStretch(1, 1);
  resize(kFirstSize);

  list_->Append(FirstRow(QDateTime::currentDateTime()));
  Validate(active_);
  if (!IsClosing() && !analysis::HasFastChannel(channels())) {
    RefuseSignal();
    RequestClose();
  }
}

QWidget* CEventsDetectionDlg::NewSideColumn() {
  using frame::Named;
  auto* parameters = Named(new QPushButton("Параметры"), "parameters", "Настройка параметров");
  start_stop_ = Named(new QPushButton("Старт"), "start_stop", "Остановка и запуск детектора");
  pause_ = Named(new QPushButton("Пауза"), "pause", "Остановка графиков; детектор продолжает работать");
  auto_scale_ = Named(new QCheckBox("Автомас."), "auto_scale", "Автомасштабирование");
  countdown_ = Named(analysis::NewReadout(), "countdown", "Время до готовности детектора, сек");
  for (int c = 0; c < kVectorComponents; ++c)
    levels_[c] = Named(new activex::CLevelbarCtrl, QString("level_") + "xyz"[c]);

  connect(parameters, &QPushButton::clicked, this, &CEventsDetectionDlg::OpenParameters);
  connect(start_stop_, &QPushButton::clicked, this, &CEventsDetectionDlg::ToggleMeasurement);
  connect(pause_, &QPushButton::clicked, this, [this] { SetFrozen(!frozen_); });
  connect(auto_scale_, &QCheckBox::clicked, this,
          [this](bool on) { EditWithoutApply([on](Settings& s) { s.auto_scale = on; }); });

  auto* column = new QWidget;
  analysis::LayOutSideColumn(
      *column, {parameters, start_stop_, pause_, auto_scale_, levels_[0], levels_[1], levels_[2], countdown_});
  return column;
}

// Settings ------------------------------------------------------------------------------------------------------------

void CEventsDetectionDlg::Validate(Settings& wanted) const {
  eventtrigger::Validate(wanted, channels());
  wanted.header.word = InstanceNumber();
}

void CEventsDetectionDlg::OnApplyParameters(const Settings&, frame::SettingsSource source) {
  using enum frame::SettingsSource;
  if (may_go_on_ && CanGoOn()) {
    active_.channels = settings().channels;
    RenewNames();
    charts_->Label(settings(), channels());
    return ReportToHost();
  }

  StopMeasurement();
  if (source != kProgram && source != kServer) charts_->JudgeLevels(settings());
  list_->KeepLog(settings().keeps_log);
  if (!IsInitialised()) list_->WriteLogLine({});
  const frame::ChannelInfo& signal = channels()[settings().channels[0]];
  if (!signal.own && !IsUsable(signal)) {
    RefuseSignal();
    if (source == kServer) {  // The user has chosen nothing, and the former indexes are those of another list.
      active_.channels = settings().channels;
      active_.channel_ids = settings().channel_ids;
      awaits_signal_ = true;
    }
    if (IsInitialised()) EditWithoutApply([this](Settings& s) { s = active_; });
    return ShowSettings();
  }

  if (settings().publishes != detection_channel_.has_value()) {
    Reconnect({.virtual_channels = settings().publishes});
    EditWithoutApply([](Settings&) {});  // The channels may have moved.
  }
  for (const QString& entry : DescribeChanges(active_, settings())) ReportMessage(entry);
  active_ = settings();
  ShowSettings();
  StartMeasurement();
}

void CEventsDetectionDlg::RefuseSignal() {
  ReportError(
      "Заданы сигналы с некорректрными частотами дискретизации (разные или менее 100 Гц). Задайте правильные сигналы",
      kBadRateEventId);
}

void CEventsDetectionDlg::ShowSettings() {
  charts_->SetUp(settings(), channels(),
                 port().StartTimeByClock(settings().channels[0]) + port().CurrentTime(settings().channels[0]));
  auto_scale_->setChecked(settings().auto_scale);
  for (int c = 0; c < kVectorComponents; ++c) {
    if (HasNewScale(c)) charts_->FitNext(c);
    levels_[c]->setVisible(c < settings().components);
    levels_[c]->setToolTip(ComponentName(settings(), c));
  }
  ReportToHost();
}

void CEventsDetectionDlg::ReportToHost() {
  for (const auto& [kind, value] : ReportOf(settings())) unit().SendResult(value, kind);
}

void CEventsDetectionDlg::OpenParameters() {
  const auto [present, shown] = ShownSettings();
  Param dialog(present, shown, chosen(), port(), this);
  if (dialog.exec() == Accepted) RequestApply(dialog.settings(), dialog.channels(), dialog.chosen());
}

// The server and the unit host ----------------------------------------------------------------------------------------

void CEventsDetectionDlg::OnServerModify(int) {
  const QScopedValueRollback may_go_on(may_go_on_, true);
  Reconfigure();
}

bool CEventsDetectionDlg::CanGoOn() {
  if (awaits_signal_) return false;
  if (!running_) return true;  // "Старт" takes up whatever has changed.
  // The reader itself waits for a channel that has left the list.
  if (std::ranges::any_of(Signal(), [this](int channel) { return channels()[channel].own; })) return true;
  return SignalRefs() == signal_ && !HasClockGoneBack();
}

std::vector<frame::SignalRef> CEventsDetectionDlg::SignalRefs() const {
  std::vector<frame::SignalRef> refs;
  for (const int channel : Signal()) refs.push_back(channels()[channel].Signal());
  return refs;
}

void CEventsDetectionDlg::RenewNames() {
  for (qsizetype c = 0; c < writer_.names.size(); ++c) {
    const frame::ChannelInfo& channel = channels()[settings().channels[c]];
    if (!channel.own) writer_.names[c] = channel.name;
  }
}

bool CEventsDetectionDlg::HasClockGoneBack() {
  constexpr double kUsualStepBackS = 2;  // Some meters publish their last second anew.
  const frame::ReaderSet::Hold hold = HoldReaders();
  const double now_s = port().CurrentTime(settings().channels[0]);  // Negative for one that has left the list.
  return worker_ && now_s >= 0 && now_s < worker_->EndSeconds() - kUsualStepBackS;
}

void CEventsDetectionDlg::OnServerStartFile(int start) {
  if (start == 0) reader().SyncTime();
}

void CEventsDetectionDlg::OnUnitEvent(const unit::UnitCommand& command) {
  if (const std::optional<Settings> wanted = pending_.Take(command, CollectedSettings())) RequestApply(*wanted);
}

void CEventsDetectionDlg::OnClosing() {
  StopMeasurement();
  analyses_.Finish();
  file_thread_.WaitUntilDone();
  files_.Flush();
}

// Running -------------------------------------------------------------------------------------------------------------

void CEventsDetectionDlg::StartMeasurement() {
  const Settings& s = settings();
  auto next = std::make_unique<Worker>(s);
  const std::vector<int> signal(Signal().begin(), Signal().end());
  if (is_on_record_ != channels().IsRecord()) {
    is_on_record_ = !is_on_record_;
    std::swap(worker_, live_worker_);
    std::swap(signal_, live_signal_);
  }
  if (!is_on_record_) live_worker_.reset();
  if (const auto earlier = std::exchange(signal_, SignalRefs()); worker_ && signal_ == earlier) {
    next->ContinueMonitoringOf(*worker_);
  }
  worker_ = std::move(next);

  writer_ = {.band = s.band, .rate_hz = s.rate_hz};
  for (const int channel : signal) {
    writer_.names << channels()[channel].name;
    writer_.units << channels()[channel].unit;
  }
  detection_channel_.reset();
  if (s.publishes) detection_channel_.emplace(port(), InstanceNumber(), s.rate_hz, channels()[s.channels[0]].number);

  awaits_signal_ = false;
  running_ = true;
  start_stop_->setText("Стоп");
  ShowProgress(worker_->WarmUpSeconds());
  reader().SetPollInterval(std::chrono::milliseconds(s.poll_ms));
  reader().Start({.channels = signal, .step = s.block}, [this](frame::Block& block) { ProcessDataBlock(block); });
}

void CEventsDetectionDlg::StopMeasurement() {
  reader().Pause();
  running_ = false;
  start_stop_->setText("Старт");
  curves_.Clear();
  progress_.Clear();
  if (worker_) HandOver(worker_->Finish());
  events_.Flush();
}

void CEventsDetectionDlg::ToggleMeasurement() {
  if (running_) {
    StopMeasurement();
  } else {
    SetFrozen(false);
    Reconfigure();
    if (!running_) return;
  }
  list_->Append(SwitchRow(QDateTime::currentDateTime(), running_));
}

void CEventsDetectionDlg::SetFrozen(bool frozen) {
  frozen_ = frozen;
  setWindowTitle(frozen ? QString(kProgram.title) + " - " + pause_->text() : kProgram.title);
}

void CEventsDetectionDlg::ProcessDataBlock(frame::Block& block) {
  // The server's notice of a new rate is on its way, and brings a new worker.
  if (block.shape.rate_hz != writer_.rate_hz) return;
  const double start_s = port().StartTimeByClock(block.channels.front());
  if (reader().RepeatIfShifted()) return;
  // The clocks of its channels may have drifted apart, and a jump in one of them is no event.
  if (!block.continues) HandOver(worker_->Finish());
  Results results = worker_->Process(block.samples, block.end, start_s);
  progress_.Post(worker_->WarmUpSeconds());
  if (detection_channel_) detection_channel_->Put(block.end - block.shape.length, results.detection);
  HandOver(std::move(results));
}

void CEventsDetectionDlg::HandOver(Results results) {
  for (EventNotice& notice : results.events) events_.Post(std::move(notice));
  file_thread_.Add(writer_, std::move(results.files));
  if (results.curves) curves_.Post(std::move(*results.curves));
}

void CEventsDetectionDlg::OnFileDone(const WriteOutcome& outcome) {
  if (outcome.kind == WriteOutcome::Kind::kWritten) {
    const QString text = "Записан dtu-файл " + outcome.path;
    ReportMessage(text, logviewctl::EventType::kInformation, kFileWrittenEventId);
    return files_.Post(RemarkRow(QDateTime::currentDateTime(), text));
  }
  const char* cause =
      outcome.kind == WriteOutcome::Kind::kNotCreated ? ". Файл не создан" : ". Файл не удалось закрыть";
  ReportError(QString("Ошибка при записи dtu-файла") + cause, kFileFailedEventId);
  files_.Post(std::nullopt);
}

// Results -------------------------------------------------------------------------------------------------------------

void CEventsDetectionDlg::ShowEvent(const EventNotice& notice) {
  if (notice.is_start) SetFrozen(false);
  unit().SendResult(notice.is_start ? 1 : 0, kEventState);
  if (!notice.HasRecord()) return list_->Append(RowOf(notice));

  EventRecord record = notice.record;
  record.number = ++analysed_events_;
  list_->Append(RowOf(notice), record.number);
  analyses_.Submit(std::move(record));
}

void CEventsDetectionDlg::ShowCurves(const Curves& curves) {
  if (!frozen_) charts_->Show(curves, settings().auto_scale);
}

void CEventsDetectionDlg::ShowProgress(double warm_up_s) {
  countdown_->setVisible(warm_up_s > 0);
  if (warm_up_s > 0) countdown_->setText(platform::FormatNumber(u"%.1f", warm_up_s));
  for (int c = 0; c < settings().components; ++c) levels_[c]->SetLevel(port().CurLevel(settings().channels[c]));
}

void CEventsDetectionDlg::ShowFile(const std::optional<EventRow>& row) {
  if (!row) return QApplication::beep();
  events_.Flush();  // The event comes before its file.
  list_->Append(*row);
}

}  // namespace qelora::eventtrigger
