#include "simulator/gps_sentences.h"

#include <QDateTime>
#include <algorithm>
#include <cmath>
#include <numbers>
#include <random>

namespace qelora::simulator {
namespace {

/// As many as one GSA sentence can name.
constexpr int kMostInUse = 12;
constexpr int kSatellitesPerView = 4;

struct Constellation {
  const char* talker;
  int first_number;
  int in_view;
  int in_use;
};

int InUse(const GpsSpec& receiver, int in_view) {
  return receiver.fix ? std::min(in_view, kMostInUse) : 0;
}

/// A sum of waves that are too slow to see from one second to the next, each with a phase of its own.
class SlowNoise {
 public:
  explicit SlowNoise(std::uint32_t seed) : phases_(seed) {}

  /// The next of its independent values at that second; their mean square over time is 1.
  double ValueAt(std::time_t second) {
    constexpr int kPeriodsS[] = {53, 139, 367, 971, 2579};  // Their common period is longer than anybody looks.
    double sum = 0;
    for (const int period_s : kPeriodsS) {
      const double turns = static_cast<double>(second % period_s) / period_s + static_cast<double>(phases_()) * 0x1p-32;
      sum += std::sin(2 * std::numbers::pi * turns);
    }
    return sum * std::sqrt(2.0 / std::size(kPeriodsS));
  }

 private:
  std::mt19937 phases_;
};

/// The receiver with the position that it finds at that second.
GpsSpec Strayed(GpsSpec receiver, std::time_t second) {
  constexpr double kMetresPerDegree = 60 * 1852;
  SlowNoise noise(receiver.wander.seed);
  const double north_m = receiver.wander.rms_m * noise.ValueAt(second);
  const double east_m = receiver.wander.rms_m * noise.ValueAt(second);
  const double metres_per_longitude = kMetresPerDegree * std::cos(receiver.latitude_deg * std::numbers::pi / 180);
  receiver.latitude_deg = std::clamp(receiver.latitude_deg + north_m / kMetresPerDegree, -90.0, 90.0);
  receiver.longitude_deg = std::remainder(receiver.longitude_deg + east_m / metres_per_longitude, 360);
  receiver.altitude_m += receiver.wander.rms_m * noise.ValueAt(second);
  return receiver;
}

std::string Sentence(const QString& body) {
  std::uint8_t checksum = 0;
  for (const QChar character : body) checksum ^= character.cell();
  return QString('$' + body + QString::asprintf("*%02X\r\n", checksum)).toStdString();
}

/// Degrees, minutes with five decimals, and the letter of the hemisphere.
QString AngleFields(double degrees, int degree_digits, char positive, char negative) {
  constexpr long long kPerMinute = 100'000;
  constexpr long long kPerDegree = 60 * kPerMinute;
  const long long count = std::llround(std::abs(degrees) * kPerDegree);
  return QString::asprintf("%0*lld%02lld.%05lld,%c", degree_digits, count / kPerDegree, count % kPerDegree / kPerMinute,
                           count % kPerMinute, degrees < 0 ? negative : positive);
}

QString PositionFields(const GpsSpec& receiver) {
  if (!receiver.fix) return ",,,";
  return AngleFields(receiver.latitude_deg, 2, 'N', 'S') + ',' + AngleFields(receiver.longitude_deg, 3, 'E', 'W');
}

/// The satellites stand still, spread over the sky.
std::string ViewSentences(const Constellation& system) {
  const int sentences = std::max((system.in_view + kSatellitesPerView - 1) / kSatellitesPerView, 1);
  std::string text;
  for (int sentence = 0; sentence < sentences; ++sentence) {
    QString body = QString::asprintf("%sGSV,%d,%d,%02d", system.talker, sentences, sentence + 1, system.in_view);
    const int end = std::min((sentence + 1) * kSatellitesPerView, system.in_view);
    for (int index = sentence * kSatellitesPerView; index < end; ++index) {
      const int number = system.first_number + index;
      body += QString::asprintf(",%02d,%02d,%03d,%02d", number, 10 + number * 23 % 75, number * 137 % 360,
                                30 + number * 7 % 20);
    }
    text += Sentence(body);
  }
  return text;
}

std::string UseSentence(const QString& talker, const Constellation& system, bool fix) {
  QString body = talker + (fix ? "GSA,A,3" : "GSA,A,1");
  for (int index = 0; index < kMostInUse; ++index) {
    body += index < system.in_use ? QString::asprintf(",%02d", system.first_number + index) : ",";
  }
  return Sentence(body + (fix ? ",1.8,1.0,1.5" : ",,,"));
}

}  // namespace

std::string GpsSentences(const GpsSpec& resting, std::time_t second) {
  const GpsSpec receiver = Strayed(resting, second);
  const Constellation gps{"GP", 1, receiver.satellites, InUse(receiver, receiver.satellites)};
  const Constellation glonass{"GL", 65, receiver.glonass, InUse(receiver, receiver.glonass)};
  const bool combined = glonass.in_view > 0;
  const bool fix = receiver.fix;
  const QString talker = combined ? "GN" : "GP";
  const QDateTime utc = QDateTime::fromSecsSinceEpoch(second, Qt::UTC);
  const QString time = utc.toString("HHmmss.00");
  const QString position = PositionFields(receiver);
  const QString solution =
      fix ? QString::asprintf("1,%02d,1.0,%.2f,M,0.0,M", SatellitesInUse(receiver), receiver.altitude_m)
          : "0,00,,,M,,M";

  std::string text = Sentence(QString("%1GGA,%2,%3,%4,,").arg(talker, time, position, solution));
  text += ViewSentences(gps);
  if (combined) text += ViewSentences(glonass);
  text += UseSentence(talker, gps, fix);
  if (combined) text += UseSentence(talker, glonass, fix);
  text += Sentence(QString(fix ? "%1RMC,%2,A,%3,0.0,0.0,%4,,,A" : "%1RMC,%2,V,%3,,,%4,,,N")
                       .arg(talker, time, position, utc.toString("ddMMyy")));
  return text + Sentence(talker + (fix ? "VTG,0.0,T,,M,0.0,N,0.0,K,A" : "VTG,,T,,M,,N,,K,N"));
}

int SatellitesInUse(const GpsSpec& receiver) {
  return InUse(receiver, receiver.satellites) + InUse(receiver, receiver.glonass);
}

}  // namespace qelora::simulator
