#pragma once

// The scanner's wire formats. See docs/formats/scanner-protocol.md.

#include <QByteArray>
#include <QString>
#include <cstdint>

namespace qelora::sigsweep {

inline constexpr std::uint16_t kScannerPort = 100;
inline constexpr int kLongestCommandBytes = 4 << 20;

/// Leaves room for data that grow when packed, below what the int32 of a reply can announce.
inline constexpr std::int64_t kLongestPayloadBytes = 2040 << 20;

/// A reply that is no block: it stands where a block's length would.
enum class Status : std::int32_t { kNothing = 0, kNoConnection = -1, kUnreachable = -2 };

struct Block {
  QByteArray packed;
  std::int64_t payload_bytes = 0;
};

/// UTF-16 up to the first NUL.
inline QString DecodeCommand(QByteArrayView bytes) {
  const QStringView text(reinterpret_cast<const char16_t*>(bytes.data()), bytes.size() / 2);
  const qsizetype end = text.indexOf(QChar::Null);
  return (end < 0 ? text : text.first(end)).toString();
}

}  // namespace qelora::sigsweep
