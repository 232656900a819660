#include "generators/common/control/test_log.h"

#include <algorithm>
#include <cstdio>

#include "platform/files.h"

namespace qelora::shaker {
namespace {

constexpr qint64 kMostLogBytes = 4 << 20;

QByteArray EncodedLog(const QString& text) {
  return platform::EncodeTextFile(text, platform::TextEncoding::kUtf8);
}

}  // namespace

bool TestLog::Open(const QString& path) {
  file_.setFileName(path);
  if (file_.size() > kMostLogBytes) {
    const QString retired = QString(path).insert(path.lastIndexOf('.'), ".old");
    std::rename(QFile::encodeName(path), QFile::encodeName(retired));
  }
  return file_.open(QIODevice::Append | QIODevice::Unbuffered);
}

void TestLog::AddRow(const QDate& date, const QString& time, const QString& test_time, const QString& text) {
  AddLines({date.toString("yyyy/MM/dd ") + time + '\t' + test_time + '\t' + text});
}

void TestLog::AddLines(const QStringList& lines) {
  if (!file_.isOpen() || lines.isEmpty()) return;
  const qsizetype byte_order_mark = EncodedLog({}).size();
  const bool begins_file = file_.size() == 0 && IsWhole();
  unwritten_ += EncodedLog(lines.join('\n') + '\n').mid(begins_file ? 0 : byte_order_mark);
  WriteRest();
}

void TestLog::WriteRest() {
  if (!IsWhole()) unwritten_.remove(0, std::max<qint64>(0, file_.write(unwritten_)));
}

}  // namespace qelora::shaker
