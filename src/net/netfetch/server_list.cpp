#include "net/netfetch/server_list.h"

#include <algorithm>

#include "net/netfetch/connection.h"
#include "server/shared/ring_layout.h"

namespace qelora::netfetch {
namespace {

/// So many exceptions are told one by one, and one more for each `kBytesPerError` that arrive.
constexpr int kErrorBudget = 10;
constexpr double kBytesPerError = 8 << 20;
/// Each has a channel at least.
constexpr int kMostDiscovered = server::kMaxChannels;

QString LossReport(const ServerConnectionInfo& sender) {
  return QString(
             "Ошибка: Потеряны данные каналов передатчика %1 (адрес %2).\nТребуется расширение пропускной способности "
             "сети или уменьшение числа передаваемых каналов (частоты дискретизации).\n")
      .arg(sender.State().description, Bracketed(sender.address));
}

}  // namespace

ServerList::ServerList(std::uint32_t host_window)
    : error_budget_(kErrorBudget), publisher_(host_window, [this] {
        std::vector<std::shared_ptr<Feed>> feeds;
        for (const Sender& sender : Senders()) feeds.push_back(sender->feed);
        return feeds;
      }) {}

ServerList::~ServerList() {
  for (auto& [address, thread] : threads_) thread.request_stop();
}

std::vector<Sender> ServerList::Senders() const {
  const std::lock_guard lock(mutex_);
  return senders_;
}

Sender ServerList::FindSender(Address address) const {
  const std::lock_guard lock(mutex_);
  const auto found = std::ranges::find(senders_, address, &ServerConnectionInfo::address);
  return found == senders_.end() ? nullptr : *found;
}

std::vector<Address> ServerList::EnabledSenders() const {
  std::vector<Address> addresses;
  for (const Sender& sender : Senders()) {
    if (sender->State().is_enabled) addresses.push_back(sender->address);
  }
  return addresses;
}

Sender ServerList::FindOrAdd(Address address) {
  if (const Sender known = FindSender(address)) return known;
  const net::Notice notice(this, [this, address] { emit StatusChanged(address); });
  const std::lock_guard lock(mutex_);
  return senders_.emplace_back(std::make_shared<ServerConnectionInfo>(address, [notice] { notice.Raise(); }));
}

bool ServerList::WasOnlyDiscovered(const ServerConnectionInfo& sender) const {
  return !threads_.contains(sender.address) && sender.State().has_answered;
}

void ServerList::AddSender(Address address, bool connects) {
  if (address == 0) return;
  FindOrAdd(address);
  if (connects) StartSender(address);
  emit ListChanged();
}

void ServerList::AddOrUpdateFromAnnouncement(const net::SenderAnnouncement& announcement, Address address) {
  const auto is_discovered = [this](const Sender& sender) { return WasOnlyDiscovered(*sender); };
  if (!FindSender(address) && std::ranges::count_if(Senders(), is_discovered) >= kMostDiscovered) return;
  FindOrAdd(address)->UpdateFromAnnouncement(announcement);
  list_notice_.Raise();
}

void ServerList::PurgeIdleSenders(Address spared) {
  {
    const std::lock_guard lock(mutex_);
    std::erase_if(senders_,
                  [&](const Sender& sender) { return sender->address != spared && WasOnlyDiscovered(*sender); });
  }
  emit ListChanged();
}

void ServerList::StartSender(Address address) {
  const Sender sender = FindSender(address);
  if (!sender || sender->State().is_enabled) return;
  sender->SetEnabled(true);
  threads_[address] = std::jthread([this, sender](const std::stop_token& stop) { RunThread(*sender, stop); });
  emit ListChanged();
}

void ServerList::StopSender(Address address) {
  const Sender sender = FindSender(address);
  if (!sender) return;
  if (threads_.contains(address)) threads_[address] = {};
  sender->feed->CutOff(false);
  sender->SetEnabled(false);
  sender->SetStatusText({}, Status::kSwitchedOff);
  emit ListChanged();
}

double ServerList::BytesReceived() const {
  double bytes = 0;
  for (const Sender& sender : Senders()) bytes += sender->State().bytes_received;
  return bytes;
}

bool ServerList::Tick() {
  if (const double bytes = BytesReceived(); error_budget_ < kErrorBudget && bytes > bytes_at_refill_ + kBytesPerError) {
    ++error_budget_;
    bytes_at_refill_ = bytes;
  }
  for (const Sender& sender : Senders()) {
    sender->TakeRateSample();
    if (sender->feed->TakeLoss()) emit DataLost(sender->address, LossReport(*sender));
  }
  return publisher_.KeepAlive();
}

QString ServerList::CommonLog() const {
  const std::lock_guard lock(mutex_);
  return common_log_.Text();
}

void ServerList::RunThread(ServerConnectionInfo& sender, const std::stop_token& stop) {
  try {
    return ClientDataThread(sender, publisher_, stop);
  } catch (const std::bad_alloc&) {
    net::JournalException("Недостсточно памяти для выполнения операции");
    emit Failed();
  } catch (const std::exception& error) {
    ReportClientError(QString("Ошибка в Клиенте Данных: ") + error.what());
  } catch (...) {
    ReportClientError("Неизвестная ошибка в Клиенте Данных");
  }
  sender.SetConnected(false);
  sender.SetStatusText({}, Status::kError);
}

void ServerList::ReportClientError(const QString& text) {
  net::JournalException(text);
  {
    const std::lock_guard lock(mutex_);
    common_log_.AppendLogLine(--error_budget_ > 0 ? text : "Слишком много ошибок. Клиент данных завершен.");
  }
  emit StatusChanged(0);
}

}  // namespace qelora::netfetch
