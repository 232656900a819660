#include "net/netpublish/detector.h"

#include "platform/network.h"
#include "server/logviewctl/logviewctl.h"

namespace qelora::netpublish {

Detector::Detector(SenderContext& context, in_addr address) : context_(context), address_(address) {
  if (socket_.Error() != 0) {
    ReportFailure(logviewctl::kErrorEventId, socket_.Error(), "Ошибка инициализации");
    return;
  }
  notifier_.emplace(socket_.Descriptor(), QSocketNotifier::Read);
  QObject::connect(&*notifier_, &QSocketNotifier::activated, [this] { Answer(); });
}

void Detector::Answer() {
  constexpr std::uint32_t kDetectorEventId = 0xC0020008;
  const std::optional<platform::Datagram> request = socket_.Receive();
  // An answer without a description looks like a request, so two senders could keep each other busy for ever.
  if (!request || !net::IsDetectorRequest(request->bytes) || request->peer_port == net::kLinkPort) return;
  const int error =
      socket_.Send({net::EncodeAnnouncement(context_.Announcement()), request->peer, request->peer_port}, address_);
  if (error != 0) ReportFailure(kDetectorEventId, error, platform::ToSocketError(error).name);
}

void Detector::ReportFailure(std::uint32_t event_id, int error, const QString& reason) {
  if (std::exchange(last_error_, error) == error) return;
  const QString text = QString("Внимание. Автоматическое обнаружение сервера клиентами отключено.\nОшибка %1 %2")
                           .arg(platform::ToSocketError(error).number)
                           .arg(reason);
  context_.WriteLog(text, kDetails);
  logviewctl::CLogviewctlCtrl::AddMessage(logviewctl::EventType::kError, event_id, text);
}

}  // namespace qelora::netpublish
