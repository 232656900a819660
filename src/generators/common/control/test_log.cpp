#include "generators/common/control/test_log.h"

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
  if (file_.size() > kMostLogBytes) file_.remove();
  return file_.open(QIODevice::Append | QIODevice::Unbuffered);
}

void TestLog::AddRow(const QDate& date, const QString& time, const QString& test_time, const QString& text) {
  AddLines({date.toString("yyyy/MM/dd ") + time + '\t' + test_time + '\t' + text});
}

void TestLog::AddLines(const QStringList& lines) {
  if (!file_.isOpen() || lines.isEmpty()) return;
  const qsizetype byte_order_mark = EncodedLog({}).size();
  file_.write(EncodedLog(lines.join('\n') + '\n').mid(file_.size() > 0 ? byte_order_mark : 0));
}

}  // namespace qelora::shaker
