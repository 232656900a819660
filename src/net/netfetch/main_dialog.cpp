#include "net/netfetch/main_dialog.h"

#include <QBoxLayout>
#include <QHeaderView>
#include <QKeyEvent>
#include <QMenu>

#include "frame/controls.h"
#include "frame/message_box.h"
#include "net/netfetch/settings.h"
#include "platform/files.h"
#include "platform/registry.h"
#include "platform/single_instance.h"

namespace qelora::netfetch {
namespace {

constexpr std::chrono::seconds kTickPeriod{1};
constexpr char kBytesUnit[] = " Байт";

Address DemoSenderAddress() {
  const std::optional<QString> text = platform::RegistryKey(platform::Hive::kCurrentUser).Read("DemoSender");
  const Address address = ParseAddress(text.value_or(""));
  return address == INADDR_NONE ? 0 : address;
}

}  // namespace

CNetClientDlg::CNetClientDlg(const CommandLine& line)
    : LinkDialog(kProgram, line.start), demo_sender_(DemoSenderAddress()) {
  CreateControls();
  FollowSenders();
  if (demo_sender_ != 0) senders_.AddOrUpdateFromAnnouncement({2500, 4, "Демо сервер Qelora в Интернет"}, demo_sender_);
  Search();
  for (const Address address : line.connect) senders_.AddSender(address, true);
  if (line.connect.empty()) AddListed(ReadSettingsFile(kLongestSettingsFile));

  if (const QStringList own = LocalAddressList(); !own.isEmpty())
    address_->setText(own.front().section('.', 0, 2) + '.');
  address_->setFocus(Qt::OtherFocusReason);
  since_tick_.start();
  timer_.callOnTimeout(this, &CNetClientDlg::OnTimer);
  timer_.start(kTickPeriod);
}

void CNetClientDlg::CreateControls() {
  using frame::Named;
  address_ = Named(new activex::AddressBox, "address", "Адрес сервера, которого нет в списке доступных");
  add_ = Named(new QPushButton("Добавить"), "add", "Добавить указанный сервер в список доступных");
  auto* refresh = Named(new QPushButton("Обновить"), "refresh", "Обновить список доступных серверов");
  for (QPushButton* button : {add_, refresh}) button->setAutoDefault(false);
  add_->setEnabled(false);
  connect(address_, &QLineEdit::textChanged, this, [this] { add_->setEnabled(CanAddTyped()); });
  connect(add_, &QPushButton::clicked, this, [this] { AddTyped(false); });
  connect(refresh, &QPushButton::clicked, this, &CNetClientDlg::Search);
  CreateList();
  rate_line_ = Named(new QLabel, "rate");
  volume_line_ = Named(new QLabel, "volume");
  ShowTotals(" 0 ", " 0 ");

  auto* top = new QHBoxLayout;
  top->addWidget(new QLabel("Новый адрес:"));
  top->addWidget(address_);
  top->addStretch();
  top->addWidget(add_);
  top->addWidget(refresh);
  auto* bottom = new QHBoxLayout;
  bottom->addWidget(rate_line_);
  bottom->addWidget(volume_line_);
  auto* layout = new QVBoxLayout(this);
  layout->addLayout(top);
  layout->addWidget(list_);
  layout->addLayout(bottom);
  resize(640, 300);
}

void CNetClientDlg::CreateList() {
  list_ = frame::Named(new QTableView, "senders");
  list_->setModel(&table_);
  list_->setSelectionBehavior(QAbstractItemView::SelectRows);
  list_->setSelectionMode(QAbstractItemView::SingleSelection);
  list_->setTabKeyNavigation(false);
  list_->setWordWrap(false);
  list_->verticalHeader()->hide();
  list_->verticalHeader()->setDefaultSectionSize(fontMetrics().height() + 6);
  QHeaderView* header = list_->horizontalHeader();
  header->setHighlightSections(false);
  list_->setSortingEnabled(true);
  list_->sortByColumn(SenderTable::kDescription, Qt::AscendingOrder);
  list_->resizeColumnsToContents();
  list_->setColumnWidth(SenderTable::kAddress, fontMetrics().horizontalAdvance("0255.255.255.2550"));
  header->setSectionResizeMode(SenderTable::kDescription, QHeaderView::Stretch);
  list_->setContextMenuPolicy(Qt::CustomContextMenu);
  connect(list_, &QWidget::customContextMenuRequested, this, &CNetClientDlg::ShowMenu);
}

void CNetClientDlg::FollowSenders() {
  const auto refresh = [this] { table_.Refresh(senders_.Senders()); };
  connect(&senders_, &ServerList::ListChanged, this, refresh);
  connect(&senders_, &ServerList::StatusChanged, this, [this, refresh](Address address) {
    refresh();
    log_window_->SetText(address, LogOf(address));
  });
  connect(&senders_, &ServerList::DataLost, this, [this](Address address, const QString& report) {
    log_window_->SetText(address, report);
    loss_journal_.Report(report);
  });
  connect(&senders_, &ServerList::Failed, this, &CNetClientDlg::Quit);
  connect(&table_, &SenderTable::SwitchRequested, this, &CNetClientDlg::Switch);
  connect(&announcements_, &QSocketNotifier::activated, this, &CNetClientDlg::OnAnnouncement);
}

QString CNetClientDlg::CloseReceiver() {
  timer_.stop();
  net::JournalInformation("Клиент Данных завершен. Получено " + net::FormatScaled(senders_.BytesReceived()) +
                          kBytesUnit);
  return Leave(SettingsPath().isEmpty() ||
               platform::ReplaceFile(SettingsPath(), WriteBlock(senders_.EnabledSenders())));
}

void CNetClientDlg::AddListed(const QByteArray& block) {
  for (const auto& [address, connects] : ReadBlock(block)) senders_.AddSender(address, connects);
}

Address CNetClientDlg::TypedAddress() const {
  return htonl(address_->AddressOrZeros());
}

bool CNetClientDlg::CanAddTyped() const {
  const std::uint32_t numbers = address_->AddressOrZeros();
  return numbers != INADDR_NONE && numbers >> 24 != 0 && (numbers & 0xFF) != 0 && !IsLocalAddress(TypedAddress());
}

void CNetClientDlg::AddTyped(bool connects) {
  if (IsLocalAddress(TypedAddress())) {
    const QString text = "Введите другой адрес: Приемник не может читать свои собственные данные.";
    frame::NewMessageBox(QMessageBox::Warning, this, text)->open();
  } else if (CanAddTyped()) {
    senders_.AddSender(TypedAddress(), connects);
  }
}

void CNetClientDlg::Search() {
  senders_.PurgeIdleSenders(demo_sender_);
  detector_.Broadcast(net::DetectorRequest(), net::kLinkPort);
}

void CNetClientDlg::OnAnnouncement() {
  const std::optional<platform::Datagram> answer = detector_.Receive();
  if (!answer || IsLocalAddress(answer->peer.s_addr)) return;
  if (const auto announcement = net::DecodeAnnouncement(answer->bytes)) {
    senders_.AddOrUpdateFromAnnouncement(*announcement, answer->peer.s_addr);
  }
}

void CNetClientDlg::Switch(Address address, bool on) {
  if (!on) return senders_.StopSender(address);
  if (address != demo_sender_) return senders_.StartSender(address);
  QMessageBox* question =
      frame::NewMessageBox(QMessageBox::Warning, this,
                           "Внимание!\nДанные будут скачиваться из сети Интернет в потоковом режиме!\nПродолжить?");
  question->setStandardButtons(QMessageBox::Yes | QMessageBox::No);
  connect(question->button(QMessageBox::Yes), &QAbstractButton::clicked, this,
          [this] { senders_.StartSender(demo_sender_); });
  question->open();
}

void CNetClientDlg::ShowMenu(const QPoint& point) {
  const QModelIndex cell = list_->indexAt(point);
  const Sender sender = cell.isValid() ? senders_.FindSender(table_.AddressAt(cell.row())) : nullptr;
  const Address address = sender ? sender->address : 0;
  const SenderState state = sender ? sender->State() : SenderState();
  auto* menu = new QMenu(this);
  menu->setAttribute(Qt::WA_DeleteOnClose);
  if (sender) {
    menu->addAction(state.is_enabled ? "Отключиться" : "Подключиться", this,
                    [=, this] { Switch(address, !state.is_enabled); });
    menu->addSeparator();
  }
  menu->addAction("Просмотр сообщений", this,
                  [=, this] { log_window_->ShowLog(address, state.description, LogOf(address)); });
  menu->popup(list_->viewport()->mapToGlobal(point));
}

QString CNetClientDlg::LogOf(Address address) const {
  const Sender sender = senders_.FindSender(address);
  return sender ? sender->GetLog() : senders_.CommonLog();
}

void CNetClientDlg::OnTimer() {
  if (!senders_.Tick()) return Quit();
  const double bytes = senders_.BytesReceived();
  const double bits = 8 * (bytes - std::exchange(bytes_at_tick_, bytes));
  const double seconds = static_cast<double>(std::max<qint64>(since_tick_.restart(), 1)) / 1000;
  if (bytes > 0) ShowTotals(net::FormatScaled(bits / seconds), net::FormatScaled(bytes));
  table_.Refresh(senders_.Senders());
}

void CNetClientDlg::ShowTotals(const QString& rate, const QString& volume) {
  rate_line_->setText("Скорость приема " + rate + " бит/сек");
  volume_line_->setText("Объем данных " + volume + kBytesUnit);
}

void CNetClientDlg::showEvent(QShowEvent* event) {
  LinkDialog::showEvent(event);
  // A dialog selects the text of its first field, and the first key would replace the network's numbers.
  QTimer::singleShot(0, address_, [this] { address_->end(false); });
}

void CNetClientDlg::closeEvent(QCloseEvent* event) {
  LinkDialog::closeEvent(event);
  if (event->spontaneous()) CloseForUser();
}

void CNetClientDlg::keyPressEvent(QKeyEvent* event) {
  if (event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter) return AddTyped(true);
  LinkDialog::keyPressEvent(event);
}

QByteArray CNetClientDlg::SettingsForPanel(std::int32_t /*panel_word*/) {
  return WriteBlock(senders_.EnabledSenders());
}

void CNetClientDlg::TakeFromPanel(const QByteArray& block) {
  AddListed(block);
}

std::int64_t CNetClientDlg::OnMessage(const platform::Message& message) {
  if (message.id == platform::RegisterWindowMessage(platform::kWriterOrReaderInstance)) return message.id;
  if (message.id != WM_RECEIVER_ADDRESS) return 0;
  const auto address = static_cast<Address>(message.wparam);
  if (message.lparam == 0) senders_.AddSender(address, true);
  if (message.lparam == 1) senders_.StopSender(address);
  return 0;
}

}  // namespace qelora::netfetch
