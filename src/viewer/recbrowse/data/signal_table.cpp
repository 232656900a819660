#include "viewer/recbrowse/data/signal_table.h"

#include <QDateTime>
#include <cmath>

#include "platform/numbers.h"
#include "platform/ole_date.h"

namespace qelora::recbrowse {
namespace {

constexpr double kLongestWithoutDatesS = 3601;
constexpr double kSecondsPerDay = 86400;
constexpr int kMicrosecondsPerSecond = 1'000'000;

QString MomentText(std::int64_t time, int microseconds, QStringView format = u"dd-MM-yyyy HH:mm:ss") {
  return QDateTime::fromSecsSinceEpoch(time).toString(format) + QString::asprintf(".%06d", microseconds);
}

QString EndText(const SignalDescriptor& signal) {
  double whole_s = 0;
  const double fraction_s = std::modf(signal.duration_s, &whole_s);
  const int microseconds = signal.start_microseconds + qRound(fraction_s * kMicrosecondsPerSecond);
  return MomentText(signal.start_time + WholeSeconds(whole_s) + microseconds / kMicrosecondsPerSecond,
                    microseconds % kMicrosecondsPerSecond);
}

void AppendSignalInfoLines(QStringList& lines, const SignalDescriptor& signal) {
  using platform::FormatNumber;
  lines << "Начало: " + MomentText(signal.start_time, signal.start_microseconds) << "Конец: " + EndText(signal)
        << FormatNumber(u"Время записи: %fс", signal.duration_s) << FormatNumber(u"Частота: %fГц", signal.frq_hz);
  if (signal.frq_hz <= 1) lines.back() += QString(" (1 точка на %1)").arg(ClockText(std::round(1 / signal.frq_hz)));
  if (signal.IsAveraged()) {
    lines << FormatNumber(u"Время усреднения: %fс", signal.aver_time_s) << "Тип усреднения: " + signal.AveragingName();
  }
  lines << QString("Формат: %1 по %2 байт").arg(signal.IsFloat() ? "дробный" : "целый").arg(2 * signal.SampleWords())
        << FormatNumber(u"Постоянный сдвиг: %f", signal.dc) << FormatNumber(u"Мультипликатор: %f", signal.scale)
        << FormatNumber(u"Усиление: %f", signal.gain) << FormatNumber(u"вес младшего разряда АЦП: %f", signal.abs_volt)
        << FormatNumber(u"частота среза фильтра верхних частот: %f", signal.frh)
        << FormatNumber(u"максимально возможное значение АЦП: %f", signal.max_level)
        << FormatNumber(u"чувствительность АЦП: %f", signal.sense)
        << FormatNumber(u"коэффициент усиления промежуточного усилителя: %f", signal.ampl)
        << FormatNumber(u"пороговая величина для расчета дБ: %f", signal.refer)
        << "файл поправок АЧХ измерительного тракта: " +
               (signal.correction.isEmpty() ? FormatNumber(u"%f", signal.afch) : signal.correction);
}

}  // namespace

ResultData PrepareSignalTable(const SignalDescriptor& signal, const QString& origin) {
  ResultData data;
  if (signal.frq_hz < 1 || signal.duration_s > kLongestWithoutDatesS) {
    data.x_axis_type = XAxisType::kDates;
    data.x_name = "Время";
  } else {
    const QString start = MomentText(signal.start_time, signal.start_microseconds, u" d.MM.yyyy H:mm:ss");
    data.columns.push_back({.number = kXColumn, .name = start + " + ", .unit = "с"});
    data.graph.type_line = 1;
  }
  data.columns.push_back({.number = kSignalColumn, .name = signal.channel_name, .unit = signal.convert});
  data.info_lines << origin;
  AppendSignalInfoLines(data.info_lines, signal);
  return data;
}

void FillSignalAxis(ResultData& data, const SignalDescriptor& signal, int count) {
  if (data.HasDates()) {
    const double fraction_s = static_cast<double>(signal.start_microseconds) / kMicrosecondsPerSecond;
    const double start =
        platform::ToOleDate(QDateTime::fromSecsSinceEpoch(signal.start_time)) + fraction_s / kSecondsPerDay;
    data.x_dates = Series<double>(Ramp{start, signal.PointInterval() / kSecondsPerDay, count});
  } else {
    data.ObtainColumn(kXColumn).values = Series<float>(Ramp{0, signal.PointInterval(), count});
  }
}

}  // namespace qelora::recbrowse
