#pragma once

// The .anp header of a recorded channel. See docs/formats/signal-files.md.

#include <QByteArray>
#include <QDateTime>
#include <QString>
#include <optional>
#include <utility>
#include <vector>

#include "formats/signal_samples.h"
#include "platform/key_value_file.h"

namespace qelora::formats {

/// What a count of an integer sample stands for. A term that is 0 counts as 1.
double UnitsPerCount(double volts_per_count, double gain, double sense, double amplification);

/// A header as it was found. It refuses nothing and fills in little: each program has its own defaults and demands.
/// Keys count only at the start of a line or of a field of the CHANNEL line, and their case does not matter.
class SignalHeader {
 public:
  /// Empty when the file cannot be read.
  static std::optional<SignalHeader> Read(const QString& path);

  explicit SignalHeader(const QByteArray& bytes);

  /// The first line, by `OneLine`.
  const QString& Name() const { return name_; }

  /// A key's value, by `OneLine`; an empty text for a key without a value, such as COMMENT.
  std::optional<QString> Text(const QString& key) const;

  /// The number that a key's value begins with, if a float can hold it. A comma is taken for the point.
  std::optional<double> Number(const QString& key) const;

  /// The same, with `fallback` in place of a missing number or 0.
  double NonZero(const QString& key, double fallback) const;

  /// By the calibration keys.
  double UnitsPerCount() const;

  /// By FORMAT, int16 without it, and the calibration keys. Empty for a format that cannot be read.
  std::optional<SampleCoding> Coding() const;

  /// The path of the frequency-response correction file, by AFCH; empty for none.
  QString Correction() const;

  /// The local time of the first sample, by DATE and START.
  std::optional<QDateTime> Start() const;

  /// The fraction of START's second, of which `Start` holds only the milliseconds.
  int StartMicroseconds() const;

 private:
  explicit SignalHeader(const QStringList& lines);

  QString name_;
  platform::KeyValueFile values_;
};

/// The bytes of a header file: a line with the name, and one for each key with its value, which must fit on it.
QByteArray EncodeSignalHeader(const QString& name, const std::vector<std::pair<const char*, QString>>& values);

/// What a recorder knows about a channel of float32 samples.
struct SignalDescription {
  QString name;
  QString unit;
  double rate_hz = 0;
  QDateTime start;
  float min_level = 0;
  float max_level = 0;
  float sense = 0;  ///< 0 is written as 1.
  float reference = 0;
  QString correction = {};  ///< Path of the frequency-response correction file; empty for none.
  float dc = 0;
  int channel = 0;  ///< In the server's list, from 1.
  int device_type = 0;
  int device_number = 0;
  int serial = 0;
  QString group_name;
};

/// The bytes of the header file.
QByteArray FormatSignalHeader(const SignalDescription& signal);

}  // namespace qelora::formats
