#include "recording/sigsweep/forwarder.h"

#include <QScopeGuard>
#include <QtEndian>

#include "formats/compressor.h"
#include "platform/bytes.h"
#include "platform/icmp_echo.h"

namespace qelora::sigsweep {
namespace {

constexpr int kLongestHost = 255;
constexpr std::chrono::seconds kConnectTimeout{20};
constexpr std::chrono::seconds kLongestSilence{30};  ///< Inside a reply.
constexpr int kLongestRelayBytes = 1 << 30;          ///< Packed or not.
constexpr qsizetype kRelayPieceBytes = 1 << 16;

/// Without the right to send an echo, the attempt to connect decides.
bool IsHostReachable(in_addr address, const std::stop_token& stop) {
  return platform::IcmpEcho(address, {}, stop).status != platform::EchoStatus::kNoAnswer;
}

/// Fewer bytes than `size` when the connection ends or falls silent.
QByteArray ReceiveExactly(const platform::TcpSocket& socket, qsizetype size, const std::stop_token& stop) {
  QByteArray bytes(size, Qt::Uninitialized);
  std::span<char> rest(bytes.data(), size);
  while (!rest.empty()) {
    const std::size_t received = socket.Receive(rest, platform::DeadlineIn(kLongestSilence), stop).size;
    if (received == 0) break;
    rest = rest.subspan(received);
  }
  bytes.chop(std::ssize(rest));
  return bytes;
}

/// Empty unless the block is sound and within the bound.
std::optional<int> PayloadSize(const QByteArray& packed) {
  using formats::Compressor;
  int size = 0;
  const int result = formats::ZipCompressor().uncompress(nullptr, &size, packed.data(), packed.size());
  if ((result != Compressor::kOk && result != Compressor::kTooSmall) || size > kLongestRelayBytes) return std::nullopt;
  return size;
}

}  // namespace

ScannerCall CallScanner(const QString& host, const std::stop_token& stop) {
  const auto address = host.size() <= kLongestHost ? platform::ResolveHost(host) : std::nullopt;
  if (!address || !IsHostReachable(*address, stop)) return Status::kUnreachable;
  auto scanner = platform::TcpSocket::Connect(*address, kScannerPort, platform::DeadlineIn(kConnectTimeout), stop);
  if (!scanner) return Status::kNoConnection;
  return std::move(*scanner);
}

Forwarder::~Forwarder() {
  if (pending_) pending_->scanner.Send(platform::BytesOf(Status::kNothing), closing_);
}

void Forwarder::ForwardCommand(const std::shared_ptr<Client>& client, const QString& host, const QString& command) {
  pending_.reset();
  ScannerCall call = call_(host, closing_);
  if (const Status* failure = std::get_if<Status>(&call)) {
    client->Send(*failure);
    events_.LogLine(*failure == Status::kUnreachable ? "Удаленная машина недоступна"
                                                     : "Не удалось установить соединение");
    return;
  }
  pending_ = Exchange{client, std::get<platform::TcpSocket>(std::move(call))};
  // A scanner that has hung up shows in the wait for its reply.
  pending_->scanner.Send(platform::BytesOf(command), closing_);
}

void Forwarder::AwaitReply(std::stop_token interrupt) {
  if (!pending_) return;
  if (pending_->client->Dismissed().stop_requested()) return pending_.reset();
  if (!platform::WaitForEvents(pending_->scanner.Descriptor(), POLLIN, platform::kNoDeadline, interrupt)) return;
  Relay(*std::exchange(pending_, std::nullopt));
}

void Forwarder::Relay(const Exchange& exchange) {
  Client& client = *exchange.client;
  const QByteArray head = ReceiveExactly(exchange.scanner, sizeof(std::int32_t), client.Dismissed());
  const bool is_whole = head.size() == sizeof(std::int32_t);
  const int length = is_whole ? qFromLittleEndian<std::int32_t>(head.data()) : 0;
  if (head.isEmpty() || (is_whole && length == 0)) {
    events_.LogLine("Запрашиваемый файл отсутствует");
    client.Send(Status::kNothing);
    events_.LogLine("Файл базы данных отсутствует");
  } else if (length < 0) {
    client.Send(static_cast<Status>(length));
  } else if (const std::optional<Block> block = is_whole ? Download(exchange, length) : std::nullopt) {
    client.Send(*block);
  } else {
    events_.LogLine("Ответ удаленной машины поврежден или слишком велик");
    client.Send(Status::kNoConnection);
  }
}

std::optional<Block> Forwarder::Download(const Exchange& exchange, int length) {
  if (length > kLongestRelayBytes) return std::nullopt;
  emit events_.DownloadStarted();
  const auto end = qScopeGuard([this] { emit events_.DownloadEnded(); });
  QByteArray packed;  // Grows with what comes, not with what was announced.
  for (int shown = -1; packed.size() < length;) {
    const qsizetype wanted = std::min(kRelayPieceBytes, length - packed.size());
    const QByteArray piece = ReceiveExactly(exchange.scanner, wanted, exchange.client->Dismissed());
    if (piece.size() < wanted) return std::nullopt;
    packed += piece;
    const int percent = static_cast<int>(packed.size() * 100 / length);
    if (std::exchange(shown, percent) != percent) emit events_.DownloadProgressed(percent);
  }
  const std::optional<int> size = PayloadSize(packed);
  if (!size) return std::nullopt;
  return Block{std::move(packed), *size};
}

}  // namespace qelora::sigsweep
