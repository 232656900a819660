#include "recording/sigsweep/dispatcher.h"

#include <QFile>
#include <algorithm>

#include "formats/folder_list.h"
#include "platform/bytes.h"
#include "platform/file_lock.h"
#include "platform/text.h"
#include "recording/sigsweep/payloads.h"

namespace qelora::sigsweep {
namespace {

constexpr QStringView kProxy = u"Proxy:";

/// What follows the prefix, if the text begins with it.
std::optional<QString> After(QStringView prefix, const QString& text) {
  return text.startsWith(prefix) ? std::optional(text.mid(prefix.size())) : std::nullopt;
}

/// An empty payload has no reply.
void Reply(Client& client, const std::optional<Block>& block) {
  if (!block) {
    client.Send(Status::kNothing);
  } else if (block->payload_bytes > 0) {
    client.Send(*block);
  }
}

enum class WhenLocked { kSend, kRefuse };

void SendFileCompressed(Client& client, const QString& path, WhenLocked when_locked) {
  QFile file(path);
  const bool is_readable =
      file.open(QIODevice::ReadOnly) &&
      (when_locked == WhenLocked::kSend || !platform::IsByteLocked(file.handle(), platform::kWholeFile));
  Reply(client, is_readable ? PackFile(file, client.Dismissed()) : std::nullopt);
}

}  // namespace

void Dispatcher::DispatchScannerCommand(const std::shared_ptr<Client>& client, const QString& command) {
  if (command == "GetScannerFile") {
    events_.LogLine("Запрос GetScannerFile");
    SendFileCompressed(*client, list_path_, WhenLocked::kSend);  // It is only ever replaced whole.
  } else if (const auto folder = After(u"GetFolderPreview_", command)) {
    events_.LogLine("Запрос GetFolderPreview");
    StartPreview(*client, *folder);
  } else if (command == "GetNextFile" && next_index_ != 0) {
    SendNextPreview(*client);
  } else if (const auto path = After(u"GetFile_", command)) {
    events_.LogLine("Запрос GetFile");
    SendSignalAsFloat(*client, *path);
  } else if (command == "ResetAllNew") {
    events_.LogLine(command);
    client->Send(Status::kNothing);
    Unmark({});
  } else if (command == "0") {
    previews_.clear();
    client->Send(Status::kNothing);
  } else if (const auto order = After(kProxy, command)) {
    events_.LogLine(command);
    forwarder_.ForwardCommand(client, order->section('_', 0, 0), order->section('_', 1));
  } else if (command == "ClearDataBaseFile") {
    events_.LogLine("Удаление файла БД - " + command);
    std::ignore = formats::RemoveFolderList(list_path_);
  } else if (const qsizetype at = command.indexOf(kProxy); at >= 0) {
    events_.LogLine("Перенаправление сообщения Proxy - " + command);
    forwarder_.ForwardCommand(client, command.mid(at + kProxy.size()), command.left(at));
  } else {
    SendNamedFile(*client, command);
  }
}

void Dispatcher::StartPreview(Client& client, const QString& marked_folder) {
  const QString folder = formats::WithSlash(After(formats::kNewMark, marked_folder).value_or(marked_folder));
  previews_.clear();
  next_index_ = 0;
  const ServedFolders served(list_path_);
  if (!served.IsListed(folder)) return client.Send(Status::kNothing);
  previews_ = BuildPreviewRecords(folder, served, client.Dismissed());
  SendNextPreview(client);
  Unmark(folder);
}

void Dispatcher::SendNextPreview(Client& client) {
  if (next_index_ >= previews_.size()) return client.Send(Status::kNothing);
  client.Send(PackBytes(platform::BytesOf(previews_[next_index_++].record)));
}

void Dispatcher::SendSignalAsFloat(Client& client, const QString& path) {
  // The client knows a channel by the texts of its record, which may have been cut.
  const auto preview = std::ranges::find_if(previews_, [&](const Preview& entry) {
    return path == entry.samples_path ||
           path == platform::ReadField(entry.record.folder) + platform::ReadField(entry.record.file_name);
  });
  if (preview == previews_.end()) return;
  auto samples = OpenSamples(*preview, ServedFolders(list_path_));
  Reply(client, samples ? PackSamples(*samples, client.Dismissed()) : std::nullopt);
}

void Dispatcher::SendNamedFile(Client& client, const QString& path) {
  const ServedFolders served(list_path_);
  // Outside the list the answer must not tell what exists: every path is refused, and every bare word is ignored.
  if (!path.contains('/') || served.Lacks(path)) return;
  events_.LogLine("Запрос файла " + path);
  const std::optional<ServedFile> file = served.Open(path);
  if (!file) return client.Send(Status::kNothing);
  SendFileCompressed(client, file->Path(), WhenLocked::kRefuse);
}

void Dispatcher::Unmark(const QString& folder) {
  // A list that cannot be rewritten keeps its marks, and the folders only look new for longer.
  std::ignore = formats::UpdateFolderList(list_path_, [&](formats::FolderList& list) {
    for (formats::ListedFolder& entry : list) {
      if (entry.is_new && (folder.isEmpty() || entry.path == folder)) entry.is_new = false;
    }
  });
}

}  // namespace qelora::sigsweep
