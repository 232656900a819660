#include "net/netpublish/senders.h"

#include <algorithm>

#include "net/common/texts.h"
#include "net/netpublish/session.h"
#include "platform/waiting.h"

namespace qelora::netpublish {
namespace {

/// Receivers give up as soon.
constexpr std::chrono::seconds kLongestOutage{60};
/// After an accept that failed, as for want of descriptors.
constexpr std::chrono::milliseconds kAcceptPause{10};

QString ListenFailureText(const platform::TcpListener& listener) {
  const int number = platform::ToSocketError(listener.Error()).number;
  if (listener.Descriptor() < 0) return QString("Не удалось инициализировать сеть: %1").arg(number);
  if (listener.IsBound()) return QString("Ошибка подключения к сети %1").arg(number);
  return QString("Не удалось подключиться к сети: %1.\nВозможно, сервер уже запущен.").arg(number);
}

QString WaitingText(int slot) {
  return QString("Ожидание приемника номер %1").arg(slot);
}

}  // namespace

platform::Occupant Senders::Slot::PresentOccupant() const {
  if (IsFree()) return {};
  platform::Occupant present = occupant;
  const auto connection = socket.lock();
  present.is_silent = connection && connection->IsPeerSilent();
  return present;
}

Senders::~Senders() {
  door_ = {};
  for (Slot& slot : slots_) slot.thread.request_stop();
}

void Senders::StartSenders() {
  if (door_.joinable()) return;
  // Receivers that all come back at once must not have to knock twice.
  const int error = listener_.emplace(net::kLinkPort, kSlots, address_).Error();
  if (error != 0) {
    if (std::exchange(last_error_, error) != error) context_.WriteLog(ListenFailureText(*listener_), kAlways);
    return listener_.reset();
  }
  for (int slot = 0; slot < kSlots; ++slot) context_.WriteLog(WaitingText(slot), kDetails);
  door_ = std::jthread([this](const std::stop_token& stop) { Accept(stop); });
}

void Senders::Accept(const std::stop_token& stop) {
  while (platform::WaitForEvents(listener_->Descriptor(), POLLIN, platform::kNoDeadline, stop)) {
    if (std::optional<platform::TcpSocket> socket = listener_->Accept()) {
      Guard([&] { Admit(std::move(*socket)); });
    } else {
      platform::SleepUnlessStopped(kAcceptPause, stop);
    }
  }
}

void Senders::Admit(platform::TcpSocket socket) {
  std::array<platform::Occupant, kSlots> occupants;
  std::ranges::transform(slots_, occupants.begin(), &Slot::PresentOccupant);
  const in_addr peer = socket.PeerAddress();
  const std::optional<int> place = platform::SlotFor(peer.s_addr, occupants);
  if (!place) return context_.WriteLog("Нет места для приемника " + platform::ToString(peer), kDetails);

  Slot& slot = slots_[*place];
  slot.thread = {};
  slot.is_done = false;
  slot.occupant = {peer.s_addr, ++arrivals_};
  socket.LimitOutage(kLongestOutage);
  const auto shared_socket = std::make_shared<const platform::TcpSocket>(std::move(socket));
  slot.socket = shared_socket;
  slot.thread = std::jthread([this, &slot, number = *place, shared_socket](const std::stop_token& stop) {
    Guard([&] { Session(context_, number, *shared_socket, stop).Run(); });
    context_.WriteLog(WaitingText(number), kDetails);
    slot.is_done = true;
  });
}

void Senders::Guard(const std::function<void()>& work) const {
  const auto report = [&](const QString& text) {
    net::JournalException(text);
    context_.WriteLog(text, kAlways);
  };
  try {
    work();
  } catch (const std::bad_alloc&) {
    report("Недостаточно памяти для выполнения операции");
    emit context_.Failed();
  } catch (const std::exception& error) {
    report(QString("Ошибка в Передатчике сигналов: ") + error.what());
  } catch (...) {
    report("Неизвестная ошибка в Передатчике сигналов\n");
  }
}

}  // namespace qelora::netpublish
