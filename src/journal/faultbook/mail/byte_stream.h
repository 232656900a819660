#pragma once

#include <QByteArray>

namespace qelora::faultbook {

/// A connection as the mail protocol sees it. Both calls block, and throw `MailError`.
class LByteStream {
 public:
  virtual ~LByteStream() = default;

  /// At least one byte and at most `most_bytes`.
  virtual QByteArray ReadSome(qsizetype most_bytes) = 0;
  virtual void WriteAll(const QByteArray& bytes) = 0;
};

}  // namespace qelora::faultbook
