#include "recording/reader/record.h"

#include <QDir>
#include <QRegularExpression>
#include <algorithm>
#include <limits>

#include "formats/folder_list.h"
#include "formats/signal_folder.h"
#include "formats/signal_header.h"
#include "recording/common/local_time.h"
#include "server/shared/server_info.h"

namespace qelora::reader {
namespace {

constexpr qsizetype kLongestName = 299;

/// Such pairs are left by a recording that was stopped before its first block. One that runs, on another computer too,
/// may be about to fill them.
void DeleteEmptyPairs(QDir folder) {
  static const QRegularExpression kListedSamples(R"(^sig(?!0000)(0\d{3}|1000)\.ana$)",
                                                 QRegularExpression::CaseInsensitiveOption);
  for (const QFileInfo& samples : folder.entryInfoList(QDir::Files | QDir::Readable)) {
    if (!kListedSamples.match(samples.fileName()).hasMatch() || samples.size() != 0) continue;
    const auto file = formats::SampleFile::Open(samples.filePath(), {});
    if (!file || file->IsBeingWritten()) continue;
    if (!folder.remove(samples.fileName())) continue;
    for (const QString& header : folder.entryList({samples.baseName() + ".anp"}, QDir::Files)) folder.remove(header);
  }
}

RecordedChannel Describe(const formats::SignalPair& pair, const formats::SignalHeader& header) {
  RecordedChannel channel{
      .name = header.Name().left(kLongestName),
      .start = header.Text("DATE").value_or("") + ' ' + header.Text("START").value_or(""),
      .samples_path = pair.samples_path,
      .rate_hz = static_cast<float>(header.Number("FRQ").value_or(0)),
  };
  const auto coding = header.Coding();
  if (!coding || channel.rate_hz <= 0) return channel;
  channel.coding = *coding;
  if (const auto file = formats::SampleFile::Open(pair.samples_path, *coding)) {
    channel.duration_s = std::min<double>(static_cast<double>(file->Count()) / channel.rate_hz, INT32_MAX);
  }
  return channel;
}

}  // namespace

Record ListRecord(const QString& folder) {
  Record record;
  if (folder.isEmpty()) return record;  // QDir would take it for the working folder.
  DeleteEmptyPairs(folder);
  for (const formats::SignalPair& pair : formats::ListSignalPairs(folder)) {
    if (std::ssize(record) == server::kMaxChannels) break;
    if (const auto header = formats::SignalHeader::Read(pair.header_path)) record.push_back(Describe(pair, *header));
  }
  return record;
}

double DurationS(const Record& record) {
  if (record.empty()) return 0;
  if (record.front().duration_s > 0) return record.front().duration_s;
  return std::ranges::max(record, {}, &RecordedChannel::duration_s).duration_s;
}

std::int64_t RecordStartTime(const QString& folder) {
  const QFileInfoList headers = QDir(folder).entryInfoList({"*.anp"}, QDir::Files);
  const auto header = headers.empty() ? std::nullopt : formats::SignalHeader::Read(headers.front().filePath());
  if (!header) return 0;
  const std::optional<QDateTime> start = header->Start();
  if (!start) return std::numeric_limits<std::int64_t>::max();
  // A header is written as its record begins.
  return recording::MomentOfLocalTime(start->date(), start->time(), headers.front().lastModified());
}

std::optional<QString> NextRecord(const QString& folder, std::int64_t start_time) {
  std::optional<QString> next;
  std::int64_t next_start = 0;
  for (const QFileInfo& entry : QDir(QDir::cleanPath(folder + "/..")).entryInfoList(QDir::Dirs | QDir::Hidden)) {
    const std::int64_t start = RecordStartTime(entry.filePath());
    if (start <= start_time || (next && start >= next_start)) continue;
    next = FolderOf(entry.filePath());
    next_start = start;
  }
  return next;
}

QString FolderOf(const QString& path) {
  const QFileInfo info(path);
  return formats::WithSlash(QDir::cleanPath(info.isFile() ? info.path() : path));
}

}  // namespace qelora::reader
