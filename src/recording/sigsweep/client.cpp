#include "recording/sigsweep/client.h"

#include "platform/bytes.h"

namespace qelora::sigsweep {

void Client::Send(Status status) {
  if (!dismissed_.stop_requested() && !socket_.Send(platform::BytesOf(status), Dismissed())) socket_.Shutdown();
}

void Client::Send(const Block& block) {
  if (dismissed_.stop_requested()) return;
  const auto length = static_cast<std::int32_t>(block.packed.size());
  events_.LogLine(
      QString("Отправляем файл %1 байт, в сжатом виде данные %2 байт ").arg(block.payload_bytes).arg(length));
  if (socket_.Send(platform::BytesOf(length), Dismissed(), true) && socket_.Send(block.packed, Dismissed())) {
    events_.LogLine("Пересылка завершена");
  } else {
    events_.LogLine("Ошибка сокета SOCKET_ERROR");
    socket_.Shutdown();  // Whatever followed would be taken for the rest of the block.
  }
}

void Client::SayFarewell() {
  socket_.Send(platform::BytesOf(Status::kNothing), Dismissed());
}

}  // namespace qelora::sigsweep
