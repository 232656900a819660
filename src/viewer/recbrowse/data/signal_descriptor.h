#pragma once

#include <QString>
#include <cstdint>

namespace qelora::recbrowse {

/// The codes are also the bits of `SignalDescriptor::averaging`.
enum class Averaging : unsigned { kNone = 0, kMean = 1, kMsr = 2, kMax = 4, kMin = 8 };

/// One recorded channel, of a signal pair or of the archive.
struct SignalDescriptor {
  bool IsAveraged() const { return aver_time_s > 0 && averaging != 0; }
  /// The lowest of the flags that are set.
  Averaging AveragingCode() const { return Averaging{averaging & -averaging}; }
  QString AveragingName() const { return NameOf(AveragingCode()); }
  /// Seconds from one point to the next.
  double PointInterval() const { return IsAveraged() ? aver_time_s : 1 / frq_hz; }

  bool IsFloat() const { return format.startsWith('f', Qt::CaseInsensitive); }
  /// The width of a sample in 16-bit words.
  int SampleWords() const { return format.size() < 2 ? 1 : format[1].digitValue(); }

  static QString NameOf(Averaging averaging);

  bool operator==(const SignalDescriptor&) const = default;

  QString channel_name = {};
  QString convert = {};  ///< The unit.
  QString format = {};
  std::int64_t start_time = 0;  ///< Seconds since 1970.
  int start_microseconds = 0;
  double duration_s = 0;
  double frq_hz = 1;
  double scale = 1;  ///< An integer sample is count * `scale` + `dc`.
  double dc = 0;
  float gain = 1;
  float abs_volt = 1;
  float frh = 0;
  float max_level = 1;
  float sense = 1;
  float ampl = 1;
  float refer = 0;
  float afch = 0;
  QString correction = {};  ///< What the header of a file has there, but for 0.
  unsigned averaging = 0;
  double aver_time_s = 0;
};

/// The whole seconds of a time, cut to what a calendar can show, however wild it is.
std::int64_t WholeSeconds(double time_s);

/// "01:30:00": hours of the day only.
QString ClockText(double time_s);

}  // namespace qelora::recbrowse
