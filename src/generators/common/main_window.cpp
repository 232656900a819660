#include "generators/common/main_window.h"

#include <QMouseEvent>
#include <algorithm>

#include "activex/knobctl/knobctl_ctrl.h"
#include "frame/application.h"
#include "frame/message_box.h"
#include "generators/common/control/motion.h"
#include "platform/named_mutex.h"
#include "platform/program.h"
#include "platform/save_failure.h"
#include "server/logviewctl/logviewctl.h"
#include "server/pathctl/suite_files.h"

namespace qelora::shaker {
namespace {

constexpr char kGeneratorMutex[] = "QelPanel_GENERATOR";
constexpr std::chrono::milliseconds kTickPeriod{200};
constexpr QKeyCombination kEmergencyKey = Qt::CTRL | Qt::Key_Space;

QString WarningOf(platform::UrgentKey::Limit limit) {
  using enum platform::UrgentKey::Limit;
  switch (limit) {
    case kNone:
      return {};
    case kShared:
      return "Ctrl+Пробел использует и другая программа: испытания остановятся, но ответит и она";
    case kBusyWindow:
      return "Ctrl+Пробел не остановит испытания, пока окно зависло или открыт список другой программы";
    case kOwnWindows:
      return "Ctrl+Пробел останавливает испытания только из окон этой программы";
  }
  return {};
}

}  // namespace

MainWindow::MainWindow(const Program& program) : program_(program), journal_(program.clause_prefix) {
  BuildMenus();
  BuildLayout();
  const Clauses& clauses = program_.clauses;
  AddSetupStep({.picture = "shaker",
                .tool_tip = "Параметры вибростенда",
                .menu_text = program_.wording.shaker_editor,
                .open = [this] { Launch("shakerprofile"); },
                .is_ready = [this] { return shaker_.voltage_v > 0; },
                .refusal = {"Отсутствуют параметры вибростенда!", kRefusalColor, clauses.no_shaker}});
  AddSetupStep({.picture = "parameter",
                .tool_tip = "Файл параметров",
                .menu_text = program_.wording.device_manager,
                .open = [this] { Launch("devhub"); },
                .is_ready = [this] { return HasAccelerationChannel(); },
                .refusal = {"Отсутствуют каналы, измеряющие ускорение!", kRefusalColor, clauses.no_sensors}});
  connect(&tick_, &QTimer::timeout, this, &MainWindow::Tick);
}

void MainWindow::FinishInit() {
  const QString log_path = pathctl::ConfigPath(program_.log_file);
  if (!journal_.log().Open(log_path)) {
    AddJournalEntry({"Ошибка! Невозможно открыть файл логов " + log_path, kFaultColor, program_.clauses.log_file});
  }
  ListenForEmergencyKey();
  qApp->installEventFilter(this);
  ConnectGenerator();
  ReadShaker();
  RefreshSensors();
  RestoreProject();
  tick_.start(kTickPeriod);
  Tick();
}

void MainWindow::Shutdown() {
  if (std::exchange(is_closed_, true)) return;
  tick_.stop();
  DismissQuestion();
  host_.StopAtOnce();
  emergency_key_.reset();
  host_.Remove();
  host_.SetPort(nullptr);
  deliveries_.Clear();
  if (!WriteSettings()) {
    // The window is about to go, and the test log lies in the same folder.
    logviewctl::CLogviewctlCtrl::AddMessage(logviewctl::EventType::kError, logviewctl::kErrorEventId,
                                            platform::SaveFailure(pathctl::ConfigPath(program_.settings_file)));
  }
  for (QDialog* window : findChildren<QDialog*>()) window->hide();
  if (program_.published_channels > 0) publisher_.DisconnectVrtCh();
  generator_.Release();
  connection_.Disconnect();
}

void MainWindow::AddJournalEntry(const JournalEntry& entry) {
  journal_.Add(entry, current_time_->Value());
}

TestFacts MainWindow::Facts() const {
  TestFacts facts = HasTestResults() ? test_.facts : TestFacts{project_, module_text_, shaker_.name};
  facts.elapsed_s = elapsed_s_;
  facts.total_s = total_s_;
  return facts;
}

std::vector<CHANNELINFO> MainWindow::ResultRows() const {
  return HasTestResults() ? test_.rows : TestRows();
}

CVibroChan* MainWindow::AddChannelStep(const ChannelDialogStyle& style) {
  channel_dialog_ = new CVibroChan(style, channels_, generator_, this);
  connect(channel_dialog_, &CVibroChan::GeneratorChosen, this, &MainWindow::SwitchGenerator);
  connect(channel_dialog_, &QDialog::accepted, this, &MainWindow::JournalChannels);
  const auto complain = [this] {
    if (data_.QuanChan() < 1) frame::NewMessageBox(QMessageBox::NoIcon, channel_dialog_, "Включите каналы АЦП")->open();
  };
  const auto has_control = [this] {
    return generator_.Held() && std::ranges::count(TestRows(), Role::kControl, &CHANNELINFO::role) > 0;
  };
  AddEditorStep(channel_dialog_,
                {.picture = "control",
                 .tool_tip = "Параметры контроля",
                 .menu_text = program_.wording.channel_dialog,
                 .open = complain,
                 .is_ready = has_control,
                 .refusal = {program_.wording.no_control_channel, kRefusalColor, program_.clauses.no_control_channel},
                 .has_edits = [this] { return channels_.HasEdits(); }});
  return channel_dialog_;
}

void MainWindow::ShowTimes(double elapsed_s, double total_s, bool counts_down) {
  elapsed_s_ = elapsed_s;
  total_s_ = total_s;
  current_time_->SetValue(DurationText(counts_down ? total_s - elapsed_s : elapsed_s));
  total_time_->SetValue(DurationText(total_s));
}

void MainWindow::ShowTitle() {
  setWindowTitle(generator_.Held()
                     ? TestName() + ". " + TestFacts{.module = module_text_}.DeviceText() + ". Проект " + project_
                     : program_.test_name +
                           ". Отсутствует прибор: анализатор Kalda. Пожалуста, подключите прибор и "
                           "перезапустите программу.");
}

void MainWindow::closeEvent(QCloseEvent* event) {
  Shutdown();
  QMainWindow::closeEvent(event);
}

bool MainWindow::eventFilter(QObject* watched, QEvent* event) {
  // What comes to a window goes on to its controls.
  if (event->isInputEvent() && watched->isWindowType()) stops_before_input_ = host_.Stops();
  if (IsRunning()) KeepStopWithinReach(watched, event);
  return QMainWindow::eventFilter(watched, event);
}

/// Neither a dialog, nor an open list or menu, nor the pipette for colours may keep the user from "Стоп".
void MainWindow::KeepStopWithinReach(QObject* watched, QEvent* event) {
  if (event->type() == QEvent::Show) {
    if (auto* dialog = qobject_cast<QDialog*>(watched)) dialog->setWindowModality(Qt::NonModal);
  } else if (event->type() == QEvent::MouseButtonPress && watched->isWindowType()) {
    // They take the click for themselves, or a refused entry in them does before they get it.
    const bool is_taken = QApplication::activePopupWidget() || QWidget::mouseGrabber();
    const QPoint place = static_cast<QMouseEvent*>(event)->globalPosition().toPoint();
    if (is_taken && QApplication::widgetAt(place) == stop_button_) StopTest();
  }
}

/// After "Стоп" a sweep plays on until its fade; after this key nothing does.
void MainWindow::ListenForEmergencyKey() {
  emergency_key_ = std::make_unique<platform::UrgentKey>(
      this, kEmergencyKey, [this] { host_.StopAtOnce(); }, [this] { CatchUp(); });
  const QString warning = WarningOf(emergency_key_->limit());
  if (!warning.isEmpty()) AddJournalEntry({warning, kWarningColor});
}

void MainWindow::ConnectGenerator() {
  const bool is_connected = connection_.Connect({.dac_channel = -1}) >= 0;
  awaits_modules_ = is_connected && IsRecordOpen();
  if (!awaits_modules_) return FindGenerator();
  AddJournalEntry({"Воспроизводится запись! Генератор подключится, когда её закроют", kWarningColor});
  ShowTitle();
}

void MainWindow::FindGenerator() {
  generator_.TakeChosen();
  if (const std::optional<GENERATORINFO>& held = generator_.Held()) {
    AddJournalEntry(
        {QString::asprintf("Подключен генератор %d. Прибор %s", held->dac_channel, qUtf8Printable(held->device))});
  } else {
    const ChannelId chosen = Generator::Chosen();
    const bool is_any_there = !generator_.List().empty();
    QString text = "Анализатор Kalda не подключен!";
    if (chosen != 0) {
      text = QString("Выбранный генератор (прибор %1) занят другой программой или не подключен!")
                 .arg(ModuleSerial(chosen));
    } else if (is_any_there) {
      text = "Генератор занят другой программой или не имеет аттенюатора!";
    }
    AddJournalEntry({text, kFaultColor, program_.clauses.no_analyser});
    if (is_any_there && !channel_dialog_) {
      // Only one of the shaker programs runs at a time.
      AddJournalEntry({"Закройте shockburst и выберите другой в \"Параметры контроля\" sweepshake"});
    }
  }
  SetUpGenerator();
}

void MainWindow::NoteRateChange(Generator::RateChange change, const QString& success, const JournalEntry& failure) {
  if (change == Generator::RateChange::kMade) AddJournalEntry({success});
  if (change == Generator::RateChange::kFailed) AddJournalEntry(failure);
}

void MainWindow::SwitchGenerator(const std::optional<GENERATORINFO>& output) {
  host_.SetPort(nullptr);
  output ? generator_.Take(*output) : generator_.Release();
  generator_.Choose();
  SetUpGenerator();
}

void MainWindow::SetRates(const Rates& rates) {
  NoteRateChange(generator_.SetOutputRate(rates.output_hz),
                 "Частота дискретизации генератора установлена " + RateText(rates.output_hz),
                 OutputRateFailure(rates.output_hz));
  NoteRateChange(generator_.SetInputRate(rates.input_hz),
                 "Частота дискретизации измерительных каналов установлена " + RateText(rates.input_hz),
                 InputRateFailure(rates.input_hz));
}

void MainWindow::SetUpGenerator() {
  SetRates();
  if (generator_.Held()) {
    if (program_.published_channels > 0) publisher_.ConnectVrtCh(program_.published_channels);
    host_.SetPort(std::make_unique<ServerPort>(data_, publisher_, *generator_.Held()));
  }
  module_text_ = generator_.ModuleText();
  ShowTitle();
}

void MainWindow::Tick() {
  // Channel -1 marks no channel as being read.
  if (data_.InstanceNumber() > 0 &&
      (data_.NumFileUsed(-1) == dataport::UseCode::kServerLost || connection_.HasOtherServer())) {
    return LoseServer();
  }
  // The server's watchdog counts any data call. Beside a paused law, or while the generator is away, no other may come.
  for (dataport::CDataportCtrl* connection : {&data_, &publisher_}) connection->CurrentSample(0);
  if (IsRunning()) return;
  if (awaits_modules_ && !IsRecordOpen()) {
    awaits_modules_ = false;
    FindGenerator();
  }
  PollChildProcesses();
  RefreshSensors();
  ShowSigns();
  OnIdle();
}

void MainWindow::RefreshSensors() {
  if (IsRecordOpen()) return;  // They come back after it.
  const std::vector<CHANNELINFO> before = channels_.WorkingRows();
  channels_.SetSensors(ListSensors(data_));
  if (channel_dialog_ && channels_.WorkingRows() != before) channel_dialog_->FillChannelTable();
}

bool MainWindow::HasAccelerationChannel() const {
  for (int channel = 0; channel < data_.QuanChan(); ++channel) {
    if (IsAccelerationUnit(data_.Conversion(channel))) return true;
  }
  return false;
}

void MainWindow::ReadShaker() {
  const std::optional<SHAKERINFO> read = ReadShakerInUse();
  shaker_ = read.value_or(SHAKERINFO());
  if (read) AddJournalEntry({ShakerJournalText(shaker_)});
}

void MainWindow::Launch(const QString& program) {
  if (const std::optional<qint64> child = platform::StartDetached(pathctl::InstalledProgram(program))) {
    children_.push_back(*child);
  }
}

void MainWindow::PollChildProcesses() {
  if (std::erase_if(children_, std::not_fn(platform::IsProcessRunning)) > 0) ReadShaker();
}

void MainWindow::JournalChannels() {
  const std::optional<GENERATORINFO>& held = generator_.Held();
  QString text = held ? QString::asprintf("Генератор %d - %s.", held->dac_channel, qUtf8Printable(held->device))
                      : "Генератор выключен.";
  text += program_.wording.after_generator;
  QStringList names;
  for (const CHANNELINFO& row : TestRows()) {
    if (row.role == Role::kControl) names << row.name + ' ';
  }
  if (names.isEmpty()) {
    text += "Контрольный канал отсутствует";
  } else {
    text += (names.size() == 1 ? "Контрольный канал " : "Контрольные каналы ") + names.join("");
  }
  AddJournalEntry({text});
}

void MainWindow::LoseServer() {
  constexpr int kCode = dataport::UseCode::kServerNotRunning;
  AddJournalEntry(program_.server_error.Entry(kCode));
  Shutdown();
  journal_.AddToLog(ServerErrorStyle::Text(kCode));
  close();
}

int RunProgram(int argc, char** argv, const std::function<std::unique_ptr<MainWindow>()>& make_window) {
  frame::Application application(argc, argv);
  const std::optional<platform::NamedMutex> mutex = platform::NamedMutex::TryLock(kGeneratorMutex);
  if (!mutex) return 0;
  std::unique_ptr<MainWindow> window;
  try {
    window = make_window();
  } catch (const std::runtime_error& error) {  // The server's shared block cannot be had.
    qCritical() << error.what();
    return EXIT_FAILURE;
  }
  window->FinishInit();
  // It may have lost its server already.
  const int code = window->IsClosed() ? 0 : application.Run(*window);
  window->Shutdown();
  return code;
}

}  // namespace qelora::shaker
