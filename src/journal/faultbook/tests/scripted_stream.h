#pragma once

#include "journal/faultbook/mail/byte_stream.h"
#include "journal/faultbook/mail/mail_error.h"

namespace qelora::faultbook {

/// Gives its replies one byte at a time, and then hangs up.
struct ScriptedStream : LByteStream {
  QByteArray ReadSome(qsizetype) override {
    if (position == replies.size()) throw MailError::kClosedByPeer;
    return replies.mid(position++, 1);
  }
  void WriteAll(const QByteArray& bytes) override { commands += bytes.first(4) + ' '; }

  QByteArray replies;
  qsizetype position = 0;
  QByteArray commands;
};

}  // namespace qelora::faultbook
