#include "viewer/recbrowse/archive/network_data_module.h"

#include <algorithm>
#include <utility>

namespace qelora::recbrowse {

std::optional<int> NetworkDataModule::AddServer(const QString& text) {
  const std::optional<ArchiveServer> added = ParseServer(text);
  if (!added) return std::nullopt;
  const auto index = std::ranges::find_if(servers_,
                                          [&](const ArchiveServer& server) {
                                            return server.address.s_addr == added->address.s_addr &&
                                                   server.proxy.s_addr == added->proxy.s_addr;
                                          }) -
                     servers_.begin();
  if (index == std::ssize(servers_)) servers_.push_back(*added);
  return static_cast<int>(index);
}

void NetworkDataModule::RequestServerInfo(int server, ProgressCallback& callback) {
  servers_.at(server).was_asked = true;
  BeginOperation(server, callback, [server](Conversation& conversation) { conversation.RequestServerInfo(server); });
}

void NetworkDataModule::RequestSignalParameters(int server, const SignalDescriptor& request,
                                                ProgressCallback& callback) {
  BeginOperation(server, callback, [request](Conversation& conversation) { conversation.RequestSignal(request); });
}

void NetworkDataModule::EndOperation(const ProgressCallback& callback) {
  if (current_ == &callback) StopOperation();
}

void NetworkDataModule::BeginOperation(int server, ProgressCallback& callback,
                                       std::function<void(Conversation&)> talk) {
  ProgressCallback* replaced = current_;
  StopOperation();
  if (replaced && replaced != &callback) replaced->ReportError({"Отменено следующей операцией"});
  current_ = &callback;
  receive_thread_ = std::jthread([this, entry = servers_.at(server), talk](std::stop_token stop) {
    Conversation conversation(
        entry, connection_, [this](OperationReport report) { reports_.Post(std::move(report)); }, stop);
    talk(conversation);
  });
}

void NetworkDataModule::StopOperation() {
  receive_thread_ = {};
  reports_.Clear();
  current_ = nullptr;
}

void NetworkDataModule::Deliver(const OperationReport& report) {
  ProgressCallback& callback = *current_;
  if (const auto* status = std::get_if<OperationStatus>(&report)) {
    if (status->percent == kOperationOver) StopOperation();
    callback.SetProgress(*status);
  } else if (const auto* error = std::get_if<OperationError>(&report)) {
    StopOperation();
    callback.ReportError(*error);
  } else if (const auto* list = std::get_if<InfoReply>(&report)) {
    if (list->channels && list->server_index < servers_.size()) servers_[list->server_index].channels = *list->channels;
  } else if (const auto* parameters = std::get_if<ParamsReply>(&report)) {
    callback.OnSignalParameters(*parameters);
  } else {
    callback.OnSamples(std::get<DataReply>(report).samples);
  }
}

}  // namespace qelora::recbrowse
