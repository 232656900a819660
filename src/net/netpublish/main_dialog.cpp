#include "net/netpublish/main_dialog.h"

#include <QAction>
#include <QGridLayout>
#include <QLabel>
#include <QPushButton>
#include <QScrollBar>

#include "frame/controls.h"
#include "frame/message_box.h"
#include "net/netpublish/parameters_dialog.h"
#include "platform/bytes.h"
#include "platform/files.h"
#include "platform/local_addresses.h"
#include "platform/machine.h"
#include "platform/program.h"
#include "platform/registry.h"
#include "platform/text.h"

namespace qelora::netpublish {
namespace {

using namespace std::chrono_literals;
using dataport::CDataportCtrl;
using dataport::UseCode;

constexpr auto kStatusPeriod = 500ms;
constexpr auto kTypingPause = 2s;
constexpr auto kListPause = 1s;
constexpr auto kLiveServerPeriod = 100ms;
/// Playback waits for every reader before each block.
constexpr auto kPlaybackServerPeriod = 1ms;
constexpr std::int64_t kMostUntoldLossMs = 100'000;
constexpr qint64 kLongestSettingsFile = 1 << 20;
/// The settings name only the place of the chosen address among those that were there.
constexpr char kAddressValue[] = "SenderAddress";

void CallAfterPause(QTimer& timer, std::chrono::milliseconds pause, const std::function<void()>& call) {
  timer.setSingleShot(true);
  timer.setInterval(pause);
  timer.callOnTimeout(call);
}

}  // namespace

CNetSenderDlg::CNetSenderDlg(const CommandLine& line) : LinkDialog(kProgram, line.start) {
  context_.log_level = line.log_level;
  context_.compresses = line.compresses;
  CreateControls();
  connect(&context_, &SenderContext::Logged, this, &CNetSenderDlg::ShowLog);
  connect(&context_, &SenderContext::Failed, this, &CNetSenderDlg::Quit);
  CallAfterPause(typing_pause_, kTypingPause, [this] { TakeDescription(); });
  CallAfterPause(list_pause_, kListPause, [this] { DescribeAgain(); });
  status_timer_.callOnTimeout(this, &CNetSenderDlg::OnStatusTimer);

  FollowServer();
  LoadSettings(line.description);
  context_.WriteLog(
      QString("Размеры пакетов: заголовок %1, данные %2\n").arg(net::kLongestChannelTable).arg(net::kLongestMessage),
      kReports);
  QTimer::singleShot(0, this, &CNetSenderDlg::StartNetwork);
}

void CNetSenderDlg::CreateControls() {
  using frame::Named;
  description_ = Named(new QLineEdit, "description", "Описание Передатчика сигналов");
  description_->setMaxLength(kLongestDescription);
  connect(description_, &QLineEdit::textEdited, &typing_pause_, qOverload<>(&QTimer::start));

  interfaces_ = Named(new QComboBox, "interfaces", "Выбор интерфейса для ожидания запроса приемников");
  auto* periods = Named(new QComboBox, "period", "Частота отсылки данных приемникам");
  for (const double period_s : {0.1, 0.2, 0.5, 1.0}) periods->addItem(QString::number(period_s) + " с", period_s);
  connect(periods, &QComboBox::currentIndexChanged, this,
          [this, periods] { context_.period_s = periods->currentData().toDouble(); });

  auto* parameters = Named(new QPushButton("Параметры"), "parameters", "Настройка передатчика сигналов");
  parameters->setAutoDefault(false);
  connect(parameters, &QPushButton::clicked, this, &CNetSenderDlg::OnParameters);
  packed_share_ = Named(new QProgressBar, "packed_share", "Уровень сжатия данных");
  log_box_ = Named(new QPlainTextEdit, "log", "События Передатчика сигналов");
  log_box_->setReadOnly(true);

  auto* quit = Named(new QAction("&Выход", this), "quit", "Выход из программы");
  quit->setShortcut(Qt::CTRL | Qt::Key_Q);
  connect(quit, &QAction::triggered, this, &CNetSenderDlg::CloseForUser);
  addAction(quit);
  setContextMenuPolicy(Qt::ActionsContextMenu);

  auto* grid = new QGridLayout(this);
  grid->addWidget(new QLabel("Описание"), 0, 0);
  grid->addWidget(description_, 0, 1, 1, 3);
  grid->addWidget(new QLabel("Источник"), 1, 0);
  grid->addWidget(interfaces_, 1, 1, 1, 2);
  grid->addWidget(parameters, 1, 3);
  grid->addWidget(new QLabel("Отсылать каждые"), 2, 0);
  grid->addWidget(periods, 2, 1);
  grid->addWidget(new QLabel("Степень сжатия"), 2, 2);
  grid->addWidget(packed_share_, 2, 3);
  grid->addWidget(log_box_, 3, 0, 1, 4);
  grid->setColumnStretch(3, 1);
  resize(492, 230);
}

void CNetSenderDlg::FollowServer() {
  const auto on_time_jump = [this] {
    ++context_.time_epoch;
    if (!port_.IsPlayed(0)) context_.selection.ForgetRecord();
    DescribeAgain();
  };
  connect(&port_, &CDataportCtrl::Modify, this, [this](int reason) {
    if (reason != server::kSignalChanged) list_pause_.start();
  });
  connect(&port_, &CDataportCtrl::FileMode, this, on_time_jump);
  connect(&port_, &CDataportCtrl::StartFile, this, on_time_jump);
  port_.SetHostWindow(OwnWindow());
  port_.Connect();
  time_zeros_ = port_.TimeZeros();
  server_timer_.callOnTimeout(this, &CNetSenderDlg::KeepServerGoing);
  server_timer_.start(kLiveServerPeriod);
}

void CNetSenderDlg::LoadSettings(const QString& description) {
  const std::optional<NetSenderSettings> stored = ParseSettings(ReadSettingsFile(kLongestSettingsFile));
  NetSenderSettings settings = stored.value_or(NetSenderSettings());
  platform::WriteField(settings.identity, platform::ProgramName());
  context_.selection.Load(settings.selected, settings.channels_at_start,
                          stored ? frame::LoadChannels(SettingsPath()) : std::vector<frame::StoredChannel>());
  if (!port_.IsPlayed(0)) settings.channels_at_start = port_.QuanChan();
  context_.SetSettings(settings);
  description_->setText(description.isEmpty() ? context_.Description() : description);
  TakeDescription();
}

QString CNetSenderDlg::Shutdown() {
  status_timer_.stop();
  server_timer_.stop();
  senders_.reset();
  detector_.reset();
  TakeDescription();
  context_.selection.ForgetRecord();
  context_.selection.MeetNewcomers();
  NetSenderSettings settings = context_.Settings();
  settings.selected = context_.selection.SelectedLive();
  return Leave(SettingsPath().isEmpty() || (frame::SaveChannels(SettingsPath(), context_.selection.Stored()) &&
                                            platform::ReplaceFile(SettingsPath(), platform::BytesOf(settings))));
}

void CNetSenderDlg::StartNetwork() {
  if (!SettingsPath().isEmpty())
    chosen_address_ = platform::RegistryKey(platform::Hive::kCurrentUser).Read(kAddressValue).value_or("");
  if (!ListInterfaces()) {
    if (!isVisible()) return Quit();
    const QString text = QString("Сетевые интерфейсы не обнаружены. %1 будет завершен.").arg(kProgram.title);
    QMessageBox* box = frame::NewMessageBox(QMessageBox::Warning, this, text);
    connect(box, &QDialog::finished, this, &CNetSenderDlg::Quit);
    return box->open();
  }
  if (chosen_address_.isEmpty() && interfaces_->count() > 1) {
    const int place = context_.Settings().interface_index;
    interfaces_->setCurrentIndex(std::clamp(place, 0, interfaces_->count() - 1));
    chosen_address_ = interfaces_->currentText();
    // Beyond the list it names an address that is away, and may be there at the next start.
    if (interfaces_->currentIndex() == place) StoreAddress(chosen_address_);
  }
  connect(interfaces_, &QComboBox::currentIndexChanged, this, &CNetSenderDlg::Listen);
  // The user may also mean the entry that only stands in for an address that is away.
  connect(interfaces_, &QComboBox::activated, this, &CNetSenderDlg::TakeInterface);

  if (description_->text().isEmpty()) {
    description_->setText(platform::ComputerName() + " ip:" + interfaces_->currentText());
    TakeDescription();
  }
  Listen();
  status_timer_.start(kStatusPeriod);
}

bool CNetSenderDlg::ListInterfaces() {
  std::vector<in_addr_t> present;
  for (const platform::LocalAddress& local : platform::LocalAddresses()) present.push_back(local.address.s_addr);
  if (present.empty() || std::exchange(listed_addresses_, present) == present) return false;

  const QSignalBlocker blocker(interfaces_);
  const QVariant used = interfaces_->currentData();
  interfaces_->clear();
  for (const in_addr_t address : present) interfaces_->addItem(platform::ToString({address}), address);
  // A lone address that was not chosen among others is all that there is, also when others come later.
  if (present.size() > 1) {
    interfaces_->insertItem(0, "Все адреса", INADDR_ANY);
  } else if (interfaces_->itemText(0) != chosen_address_) {
    interfaces_->setItemData(0, INADDR_ANY);
  }
  interfaces_->setEnabled(present.size() > 1);
  interfaces_->setCurrentIndex(std::max(interfaces_->findText(chosen_address_), 0));
  return interfaces_->currentData() != used;
}

void CNetSenderDlg::Listen() {
  const in_addr address{interfaces_->currentData().toUInt()};
  senders_.emplace(context_, address).StartSenders();
  detector_.emplace(context_, address);
}

void CNetSenderDlg::TakeInterface() {
  EditSettings([&](NetSenderSettings& settings) { settings.interface_index = interfaces_->currentIndex(); });
  chosen_address_ = interfaces_->currentText();
  StoreAddress(chosen_address_);
}

void CNetSenderDlg::StoreAddress(const QString& address) const {
  if (!SettingsPath().isEmpty()) platform::RegistryKey(platform::Hive::kCurrentUser).Write(kAddressValue, address);
}

void CNetSenderDlg::OnParameters() {
  auto* dialog = new CParam(port_, context_.Settings().selected, this);
  dialog->setAttribute(Qt::WA_DeleteOnClose);
  // A record may begin or end before the user confirms.
  const bool is_record = port_.IsPlayed(0);
  connect(dialog, &QDialog::accepted, this, [this, dialog, shown = ListedChannels(port_), is_record] {
    context_.selection.Select(dialog->Chosen(), shown, is_record);
    DescribeAgain();
  });
  dialog->open();
}

void CNetSenderDlg::OnStatusTimer() {
  if (ListInterfaces()) Listen();
  senders_->StartSenders();
  packed_share_->setValue(100 - context_.saved_percent);
  if (context_.lost_ms <= kMostUntoldLossMs) return;
  const QString text = QString(
                           "Ошибка: Потеряно %1 секунд данных каналов.\nТребуется расширение пропускной способности "
                           "сети или уменьшение числа каналов (частоты дискретизации).\n")
                           .arg(context_.lost_ms.exchange(0) / 1000);
  context_.WriteLog(text, kAlways);
  loss_journal_.Report(text);
}

void CNetSenderDlg::KeepServerGoing() {
  const bool is_playing = port_.IsFileGPS() != 0;
  // Playback reads only the channels that are marked, and a mark lasts for two blocks.
  if (is_playing && context_.receivers > 0) {
    const int round = context_.description_round;
    if (std::exchange(marked_round_, round) != round) marked_channels_ = context_.selection.Channels();
    for (const int channel : marked_channels_) port_.NumFileUsed(channel);
  }
  const int code = port_.NumFileUsed(0);
  if (code == UseCode::kServerLost || code == UseCode::kNotConnected) {
    if (isVisible()) qWarning("netpublish: сервер данных завершён, так как другие программы не запущены");
    has_lost_server_ = code == UseCode::kServerLost;
    return Quit();
  }
  // That may also be the time of another server, which has taken the place of a killed one unnoticed.
  if (const std::uint32_t zeros = port_.TimeZeros(); std::exchange(time_zeros_, zeros) != zeros) {
    ++context_.time_epoch;
    list_pause_.start();
  }
  const auto period = is_playing ? kPlaybackServerPeriod : kLiveServerPeriod;
  if (server_timer_.intervalAsDuration() != period) server_timer_.setInterval(period);
}

template <typename Change>
void CNetSenderDlg::EditSettings(Change change) {
  NetSenderSettings settings = context_.Settings();
  change(settings);
  context_.SetSettings(settings);
}

void CNetSenderDlg::TakeDescription() {
  EditSettings([&](NetSenderSettings& settings) { settings.SetDescription(description_->text()); });
}

void CNetSenderDlg::DescribeAgain() {
  context_.selection.MeetNewcomers();
  context_.lost_ms = 0;
  ++context_.description_round;
}

void CNetSenderDlg::ShowLog() {
  QScrollBar* bar = log_box_->verticalScrollBar();
  const int position = bar->value();
  const bool follows_end = position == bar->maximum();
  log_box_->setPlainText(context_.Log());
  if (follows_end) {
    log_box_->moveCursor(QTextCursor::End);
  } else {
    bar->setValue(position);
  }
}

QByteArray CNetSenderDlg::SettingsForPanel(std::int32_t panel_word) {
  EditSettings([&](NetSenderSettings& settings) { settings.panel_word = panel_word; });
  NetSenderSettings settings = context_.Settings();
  settings.selected = context_.selection.SelectedLive();
  return platform::BytesOf(settings).toByteArray();
}

void CNetSenderDlg::TakeFromPanel(const QByteArray& block) {
  const std::optional<NetSenderSettings> settings = ParseSettings(block);
  if (!settings) return;
  // The next start goes by the panel's place.
  if (settings->interface_index != context_.Settings().interface_index) StoreAddress({});
  context_.SetSettings(*settings);
  if (settings->selected != context_.selection.SelectedLive()) {
    context_.selection.SelectLive(settings->selected);
    DescribeAgain();
  }
  description_->setText(settings->Description());
}

std::int64_t CNetSenderDlg::OnMessage(const platform::Message& message) {
  if (message.id != WM_SENDER_OPTION) return 0;
  if (message.wparam == kLogLevelOption) context_.log_level = static_cast<int>(message.lparam);
  if (message.wparam == kCompressionOption) context_.compresses = message.lparam != 0;
  return 0;
}

}  // namespace qelora::netpublish
