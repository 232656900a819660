#include "net/netpublish/senders.h"

#include "net/common/texts.h"
#include "net/netpublish/session.h"
#include "platform/waiting.h"

namespace qelora::netpublish {
namespace {

constexpr int kSlots = 10;
/// After an accept that failed, as it does for all slots but one at each connection.
constexpr std::chrono::milliseconds kAcceptPause{10};

QString ListenFailureText(const platform::TcpListener& listener) {
  const int number = platform::ToSocketError(listener.Error()).number;
  if (listener.Descriptor() < 0) return QString("Не удалось инициализировать сеть: %1").arg(number);
  if (listener.IsBound()) return QString("Ошибка подключения к сети %1").arg(number);
  return QString("Не удалось подключиться к сети: %1.\nВозможно, сервер уже запущен.").arg(number);
}

}  // namespace

Senders::~Senders() {
  for (std::jthread& slot : slots_) slot.request_stop();
}

void Senders::StartSenders() {
  if (!slots_.empty()) return;
  // Receivers that all come back at once must not have to knock twice.
  const int error = listener_.emplace(net::kLinkPort, kSlots, address_).Error();
  if (error != 0) {
    if (std::exchange(last_error_, error) != error) context_.WriteLog(ListenFailureText(*listener_), kAlways);
    return listener_.reset();
  }
  for (int slot = 0; slot < kSlots; ++slot) {
    slots_.emplace_back([this, slot](const std::stop_token& stop) { SenderThreadProc(stop, slot); });
  }
}

void Senders::SenderThreadProc(const std::stop_token& stop, int slot) const {
  const auto report = [&](const QString& text) {
    net::JournalException(text);
    context_.WriteLog(text, kAlways);
  };
  try {
    SenderThread(stop, slot);
  } catch (const std::bad_alloc&) {
    report("Недостаточно памяти для выполнения операции");
    emit context_.Failed();
  } catch (const std::exception& error) {
    report(QString("Ошибка в Передатчике сигналов: ") + error.what());
  } catch (...) {
    report("Неизвестная ошибка в Передатчике сигналов\n");
  }
}

void Senders::SenderThread(const std::stop_token& stop, int slot) const {
  while (!stop.stop_requested()) {
    context_.WriteLog(QString("Ожидание приемника номер %1").arg(slot), kDetails);
    std::optional<platform::TcpSocket> socket;
    while (!(socket = listener_->Accept())) {
      if (!platform::SleepUnlessStopped(kAcceptPause, stop)) return;
      platform::WaitForEvents(listener_->Descriptor(), POLLIN, platform::kNoDeadline, stop);
    }
    Session(context_, slot, std::move(*socket), stop).Run();
  }
}

}  // namespace qelora::netpublish
