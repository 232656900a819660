#include "viewer/recbrowse/archive/conversation.h"

#include <algorithm>
#include <cerrno>
#include <utility>

namespace qelora::recbrowse {
namespace {

constexpr std::chrono::seconds kAnswerTime(5);
constexpr char kDoneText[] = "Готово";
constexpr char kReceivingText[] = "Получение данных";

QString WinsockErrorText(int error) {
  const auto [number, name] = platform::ToSocketError(error);
  return (name ? QString(name) : QString("Code %1").arg(number)) + ": " + qt_error_string(error);
}

QString FailureText(int error) {
  return "Ошибка: " + WinsockErrorText(error);
}

}  // namespace

Conversation::Conversation(ArchiveServer server, std::optional<platform::TcpSocket>& connection,
                           std::function<void(OperationReport)> report, std::stop_token stop)
    : server_(std::move(server)),
      kept_connection_(connection),
      report_(std::move(report)),
      stop_(std::move(stop)),
      socket_(std::exchange(connection, std::nullopt)) {}

void Conversation::RequestServerInfo(int server_index) {
  Report(OperationStatus{"Соединение с сервером " + server_.name, 1});
  if (ConnectToServer() != 0) return Report(OperationError{"Не удалось соединиться с сервером", false});
  Report(OperationStatus{"Отсылка запроса", 10});
  if (SendRequest(InfoRequest(server_index)) != 0) return Report(OperationError{"Ошибка отсылки запроса", false});
  const platform::Deadline deadline = platform::DeadlineIn(kAnswerTime);
  while (std::optional<Reply> reply = NextReply(deadline)) {
    if (auto* list = std::get_if<InfoReply>(&*reply)) {
      Report(std::move(*list));
      return Report(OperationStatus{kDoneText, kOperationOver});
    }
  }
  if (!failed_) Fail(ETIMEDOUT);
}

void Conversation::RequestSignal(const SignalDescriptor& request) {
  if (const int error = ConnectToServer()) {
    return Report(
        OperationError{"Не удалось соединиться с сервером " + server_.name + '\n' + FailureText(error), false});
  }
  if (const int error = SendRequest(DataRequest(request))) {
    return Report(OperationError{"Не удалось послать запрос: " + WinsockErrorText(error), false});
  }
  Report(OperationStatus{"Получение параметров сигнала", 1});
  while (std::optional<Reply> reply = NextReply(platform::kNoDeadline)) {
    if (auto* parameters = std::get_if<ParamsReply>(&*reply); parameters && !TakeParameters(*parameters)) break;
    if (auto* block = std::get_if<DataReply>(&*reply); block && !TakeBlock(std::move(*block))) break;
  }
}

int Conversation::ConnectToServer() {
  // Whatever waits on an idle connection is a hang-up, or bytes that would pass for the next reply.
  if (socket_ && !server_.HasProxy() && socket_->PeerAddress().s_addr == server_.address.s_addr &&
      !socket_->HasInput() && socket_->Send(ProbeMessage(), stop_)) {
    return 0;
  }
  socket_.reset();
  socket_ = platform::TcpSocket::Connect(server_.HasProxy() ? server_.proxy : server_.address, kArchivePort,
                                         platform::DeadlineIn(kAnswerTime), stop_);
  return socket_ ? 0 : errno;
}

int Conversation::SendRequest(const QByteArray& request) {
  return socket_->Send(server_.HasProxy() ? WrapForProxy(request, server_.address) : request, stop_) ? 0 : errno;
}

std::optional<Reply> Conversation::NextReply(platform::Deadline deadline) {
  while (!stop_.stop_requested() && !failed_ && std::chrono::steady_clock::now() < deadline) {
    if (std::optional<Reply> reply = replies_.Next()) {
      if (!std::holds_alternative<OversizedReply>(*reply)) return reply;
      Fail(EMSGSIZE);
    } else if (const auto [size, error] = socket_->Receive(scratch_, deadline, stop_); size > 0) {
      replies_.Append({scratch_.data(), static_cast<qsizetype>(size)});
    } else if (std::chrono::steady_clock::now() < deadline) {
      Fail(error != 0 ? error : ENOTCONN);
    }
  }
  return std::nullopt;
}

bool Conversation::TakeParameters(ParamsReply reply) {
  Report(OperationStatus{kReceivingText, 10});
  if (reply.count > kMostArchiveSamples || (reply.count > 0 && !reply.signal)) {
    Fail(reply.signal ? EMSGSIZE : EINVAL);
    return false;
  }
  expected_samples_ = reply.count;
  received_samples_ = 0;
  Report(std::move(reply));
  if (expected_samples_ > 0) return true;
  kept_connection_ = std::move(socket_);
  Report(OperationStatus{"Данных не найдено", kOperationOver});
  return false;
}

bool Conversation::TakeBlock(DataReply reply) {
  if (reply.samples.empty()) return true;
  received_samples_ += std::ssize(reply.samples);
  Report(std::move(reply));
  // A block that nothing has announced is a whole transfer.
  if (received_samples_ < expected_samples_) {
    Report(OperationStatus{kReceivingText, static_cast<int>(received_samples_ * 100 / expected_samples_)});
    return true;
  }
  kept_connection_ = std::move(socket_);
  Report(OperationStatus{kDoneText, kOperationOver});
  return false;
}

void Conversation::Report(OperationReport report) {
  if (!stop_.stop_requested()) report_(std::move(report));
}

void Conversation::Fail(int error) {
  failed_ = true;
  Report(OperationError{FailureText(error)});
}

}  // namespace qelora::recbrowse
