#include "measurements/scalereader/settings.h"

#include "platform/files.h"
#include "server/pathctl/suite_files.h"

namespace qelora::scalereader {
namespace {

constexpr int kKeptWords[] = {0, 1, 6, 8};

}  // namespace

QString RecordFilePath() {
  return pathctl::ConfigPath("scalereader.cfg");
}

Record LoadRecordFile() {
  const QByteArray bytes = platform::ReadWholeFile(RecordFilePath()).value_or(QByteArray());
  Record record{};
  if (bytes.size() < qsizetype{sizeof(Record)}) return record;
  const auto stored = frame::FromBytes<Record>(bytes);
  for (const int word : kKeptWords) record[word] = stored[word];
  return record;
}

bool SaveRecordFile(const Record& record) {
  return platform::ReplaceFile(RecordFilePath(), frame::ToBytes(record));
}

}  // namespace qelora::scalereader
