// The shell's life, server and journal. Its settings and panel exchange are in dialog_qel_settings.cpp.

#include "frame/dialog_qel.h"

#include <QCloseEvent>
#include <QCoreApplication>
#include <QLayout>
#include <QMessageBox>
#include <QPushButton>
#include <utility>

#include "frame/file_access.h"
#include "platform/save_failure.h"
#include "server/pathctl/pathctl.h"

namespace qelora::frame {
namespace {

using dataport::CDataportCtrl;
using logviewctl::EventType;

constexpr int kFixedWidth = 492;
constexpr std::chrono::milliseconds kServerWatchPeriod{250};
constexpr std::chrono::milliseconds kStandInPeriod{20};

QString Text(logviewctl::LOCALSTRINGNUMBER number) {
  return logviewctl::CLogviewctlCtrl::LocalString(number);
}

}  // namespace

CDialog_QEL::CDialog_QEL(const ProgramInfo& info, qsizetype block_size)
    : QDialog(nullptr, Qt::Window),
      info_(info),
      block_rules_(info.identity ? info.identity : info.name, info.settings, block_size),
      panel_(this, std::bind_front(&CDialog_QEL::OnMessage, this)),
      port_(nullptr, {.host_window = panel_.OwnWindow()}) {
  setWindowTitle(info.title);
  AddReader(reader_);
  AddReader(multi_reader_);
  connect(this, &CDialog_QEL::ProblemReported, this, [this](uint message) { panel_.NotifyProblem(message); });
  if (info.panel_switch && QCoreApplication::arguments().mid(1).contains(info.panel_switch)) {
    start_mode_ = StartMode::kPanel;
  }
  AttachUnit();
  if (info.server.connect) ConnectServer();
  settings_path_ = block_rules_.FilePath(instance_number_);
  if (!IsOlder()) CheckFolders();
}

void CDialog_QEL::FinishInit() {
  if (closing_) return;
  if (!IsOlder()) ReportStart();
  // Else Enter would press the button that has the focus.
  for (QPushButton* button : findChildren<QPushButton*>()) {
    if (button->window() == this) button->setAutoDefault(false);
  }

  if (waiting_block_) {
    RunApply(*std::exchange(waiting_block_, std::nullopt), SettingsSource::kPanel);
  } else if (const std::optional<QByteArray> stored = UsesSettingsFile() ? LoadParameters() : std::nullopt) {
    RunApply(*stored, SettingsSource::kFile);
  } else {
    RunApply(DefaultBlock(), SettingsSource::kDefaults);
  }
  FitFixedWidth();
  initialised_ = true;
  if (info_.server.connect) server_watch_.start(kServerWatchPeriod);
}

void CDialog_QEL::RequestClose() {
  if (!std::exchange(closing_, true)) emit finished(Accepted);
}

void CDialog_QEL::Shutdown() {
  if (std::exchange(shut_down_, true)) return;
  closing_ = true;
  server_watch_.stop();
  readers_.Stop();
  if (initialised_) {
    OnClosing();
    // Without a list of channels the validator has wiped out the stored choice.
    const bool keep_settings = !info_.server.connect || channels_.Count() > 0;
    if (UsesSettingsFile() && keep_settings && !SaveParameters()) {
      ShowError(Text(logviewctl::CONFIG_FILE_NOT_AVAILABLE));
    }
  }
  hide();
  connection_.Disconnect();
  AnnounceEnd();
  unit_.Release();
}

bool CDialog_QEL::ReportMessage(const QString& text, EventType type, std::uint32_t event_id, int code) const {
  const QString prefix = info_.title + (info_.server.connect ? QString::asprintf(" №%02u. ", instance_number_) : ". ");
  const bool is_stored = logviewctl::CLogviewctlCtrl::AddMessage(
      type, event_id, prefix + text + (code != 0 ? logviewctl::ErrorCodeText(code) : QString()));
  if (type != EventType::kError && type != EventType::kWarning) return is_stored;
  emit ProblemReported(type == EventType::kError ? WM_PANEL_ERROR : WM_PANEL_WARNING, QPrivateSignal());
  return is_stored;
}

void CDialog_QEL::ReportError(const QString& text, std::uint32_t event_id, int code) const {
  ReportMessage(text, EventType::kError, event_id, code);
}

void CDialog_QEL::ShowError(const QString& text) {
  if (closed_by_user_ && !IsHosted()) closing_failures_ << text;
  if (IsHosted() || closing_) return ReportError(text, kFileEventId);
  QMessageBox::critical(this, info_.title, text);
}

void CDialog_QEL::ShowErrorLater(const QString& text) {
  QTimer::singleShot(0, this, [this, text] { ShowError(text); });
}

void CDialog_QEL::ShowSaveError(const QString& path) {
  ShowError(platform::SaveFailure(path));
}

void CDialog_QEL::setVisible(bool visible) {
  if (visible && IsHosted() && !shown_by_host_) return;
  const bool changes = visible != isVisible();
  QDialog::setVisible(visible);
  if (changes && IsOlder() && !closing_) {
    panel_.NotifyPanelWindow(this, visible ? WindowState::kOpened : WindowState::kClosed);
  }
}

void CDialog_QEL::AddReader(CCustomThreadDataport& reader) {
  readers_.Add(reader);
  connect(&reader, &CCustomThreadDataport::ServerLost, this, &CDialog_QEL::LoseServer);
  connect(&reader, &CCustomThreadDataport::ChannelsOutOfReach, this, [this] {
    ShowErrorLater(
        "Выбранные каналы нельзя обработать вместе: данные одного из них теряются раньше, чем приходят данные другого");
  });
}

int CDialog_QEL::Reconnect(const ServerUse& use) {
  const ReaderSet::Hold hold = HoldReaders();
  const int result = connection_.Connect(use);
  if (result != 0) ReportError(Text(logviewctl::SERVER_CONNECTION_ERROR), kServiceEventId, result);
  RefreshChannels();
  return result;
}

void CDialog_QEL::OnServerModify(int) {
  Reconfigure();
}

void CDialog_QEL::OnServerFileMode(int) {
  Reconfigure();
}

void CDialog_QEL::OnServerStartFile(int) {
  Reconfigure();
}

void CDialog_QEL::OnServerSetTime(float time_s) {
  readers_.SetTime(time_s);
}

void CDialog_QEL::OnServerLost() {
  ReportError(Text(logviewctl::NO_DATA_SERVER) + Text(logviewctl::PROGRAM_WILL_BE_CLOSED), kServerLostEventId);
  RequestClose();
}

bool CDialog_QEL::event(QEvent* event) {
  if (event->type() == QEvent::LayoutRequest) FitFixedWidth();
  return QDialog::event(event);
}

void CDialog_QEL::keyPressEvent(QKeyEvent* event) {
  if (event->key() != Qt::Key_Escape) return event->ignore();
  if (info_.escape == Escape::kOpensParameters) OpenParameters();
  if (info_.escape == Escape::kCloses) CloseForUser();
}

void CDialog_QEL::closeEvent(QCloseEvent* event) {
  event->accept();
  event->spontaneous() ? CloseForUser() : RequestClose();
}

void CDialog_QEL::CloseForUser() {
  closed_by_user_ = true;
  RequestClose();
}

void CDialog_QEL::AnnounceEnd() {
  if (!IsOlder()) {
    if (start_mode_ == StartMode::kPanel) panel_.NotifyProgramClosed();
    ReportMessage(Text(logviewctl::PROGRAM_FINISH_WORKING));
  } else if (info_.closing_notice == ClosingNotice::kWindowClosed) {
    panel_.NotifyPanelWindow(this, WindowState::kClosed);
  } else if (info_.closing_notice == ClosingNotice::kInstanceNumber) {
    panel_.NotifyPanelWindow(this, WindowState{number_from_panel_.value_or(instance_number_)});
  }
}

void CDialog_QEL::AttachUnit() {
  if (!unit_.Attach()) return;
  start_mode_ = StartMode::kHosted;
  connect(&unit_, &unit::CDUnit::CommandWaiting, this, &CDialog_QEL::ServeWaiting);
  connect(&unit_, &unit::CDUnit::CloseRequested, this, &CDialog_QEL::RequestClose);
  connect(&unit_, &unit::CDUnit::ShowRequested, this, [this](bool shown) {
    shown_by_host_ = shown;
    if (initialised_) setVisible(shown);
  });
}

void CDialog_QEL::ConnectServer() {
  connect(&port_, &CDataportCtrl::Alert, this, [this](const QString& caption, const QString& text) {
    if (!IsHosted()) QMessageBox::critical(nullptr, caption, text);
  });
  ForwardServerEvents();

  connect_result_ = connection_.Connect(info_.server);
  instance_number_ = port_.InstanceNumber();
  RefreshChannels();
  if (connect_result_ != 0) {
    ReportError(Text(logviewctl::SERVER_CONNECTION_ERROR), kServiceEventId, connect_result_);
    if (IsOlder()) RequestClose();
  } else if (info_.server.virtual_channels == 0 && channels_.Count() == 0) {
    ReportError(Text(logviewctl::WORKING_CHANNELS_MISSING));
    RequestClose();
  }
}

void CDialog_QEL::ForwardServerEvents() {
  const auto forward = [this]<typename Value>(void (CDataportCtrl::*signal)(Value), void (CDialog_QEL::*hook)(Value)) {
    connect(&port_, signal, this, [this, hook](Value value) {
      if (!initialised_ || !events_enabled_ || closing_) return;
      RefreshChannels();
      (this->*hook)(value);
    });
  };
  forward(&CDataportCtrl::Modify, &CDialog_QEL::OnServerModify);
  forward(&CDataportCtrl::FileMode, &CDialog_QEL::OnServerFileMode);
  forward(&CDataportCtrl::StartFile, &CDialog_QEL::OnServerStartFile);
  forward(&CDataportCtrl::SetTime, &CDialog_QEL::OnServerSetTime);

  connect(&server_watch_, &QTimer::timeout, this, &CDialog_QEL::WatchServer);
}

void CDialog_QEL::WatchServer() {
  // A program that the user has stopped must neither hold playback up nor look hung to the server's watchdog.
  const bool stands_in = reader_.MarkInUseIfPaused();
  server_watch_.setInterval(stands_in ? kStandInPeriod : kServerWatchPeriod);
  // Channel -1 marks no channel as being read.
  if (port_.NumFileUsed(-1) == dataport::UseCode::kServerLost || connection_.HasOtherServer()) LoseServer();
}

void CDialog_QEL::LoseServer() {
  if (!server_watch_.isActive() || closing_) return;
  server_watch_.stop();
  OnServerLost();
}

void CDialog_QEL::CheckFolders() const {
  using pathctl::CPathctlCtrl;
  const auto check = [this](const QString& path, logviewctl::LOCALSTRINGNUMBER complaint) {
    if (const int cause = CheckFileAccess(path)) ReportError(Text(complaint), kFileEventId, cause);
  };
  if (!settings_path_.isEmpty()) check(settings_path_, logviewctl::CONFIG_FILE_NOT_AVAILABLE);
  check(CPathctlCtrl::Pathctl(pathctl::kDirSignal) + "tmp.tmp", logviewctl::DIRSIGNAL_NOT_AVAILABLE);
  check(CPathctlCtrl::Pathctl(pathctl::kDirResult) + "tmp.tmp", logviewctl::DIRRESULT_NOT_AVAILABLE);
}

void CDialog_QEL::ReportStart() const {
  ReportMessage(Text(start_mode_ == StartMode::kHosted  ? logviewctl::PROGRAM_RUNNING_FROM_UNIT
                     : start_mode_ == StartMode::kPanel ? logviewctl::PROGRAM_RUNNING_FROM_PANEL
                                                        : logviewctl::PROGRAM_START_WORKING));
  if (info_.server.connect) ReportMessage(logviewctl::SamplingFrequencyText(port_.Frequency(0)));
}

void CDialog_QEL::FitFixedWidth() {
  if (info_.sizing != Sizing::kFixedWidth) return;
  const int wanted = hasHeightForWidth() ? heightForWidth(kFixedWidth) : sizeHint().height();
  setFixedSize(kFixedWidth, layout() ? wanted : height());
}

void CDialog_QEL::RefreshChannels() {
  // The last list outlives the server, so that the settings saved at the close still name their channels.
  ChannelList present = ChannelList::Read(port_);
  if (port_.QuanChan() < 0) return;
  KeepChosen(present);
  channels_ = std::move(present);
  reader_.CountIn(channels_);
  multi_reader_.CountIn(channels_);
}

}  // namespace qelora::frame
