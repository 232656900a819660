#pragma once

#include <QByteArray>
#include <QDateTime>

namespace qelora::synchronization {

/// A whole sentence with this text between "$" and "*".
inline QByteArray Nmea(const QByteArray& body) {
  char sum = 0;
  for (const char byte : body) sum ^= byte;
  return '$' + body + '*' + QByteArray(1, sum).toHex().toUpper() + "\r\n";
}

/// One second of a receiver that sees no satellite.
inline QByteArray SecondWithoutFix(std::int64_t time_s) {
  const QDateTime utc = QDateTime::fromSecsSinceEpoch(time_s, Qt::UTC);
  const QByteArray time = utc.toString("HHmmss").toLatin1();
  return Nmea("GPGGA," + time + ",,,,,0,00,,,M,,M,,") +
         Nmea("GPRMC," + time + ",V,,,,,,," + utc.toString("ddMMyy").toLatin1() + ",,");
}

/// One second of a receiver that sees three satellites and uses two.
inline QByteArray ReceiverSecond(std::int64_t time_s) {
  const QDateTime utc = QDateTime::fromSecsSinceEpoch(time_s, Qt::UTC);
  const QByteArray time = utc.toString("HHmmss").toLatin1();
  return Nmea("GPGGA," + time + ",0030.000,S,07059.999,W,1,02,1.0,20.0,M,0.0,M,,") +
         Nmea("GPGSV,1,1,03,12,40,083,46,05,17,308,41,30,07,344,") + Nmea("GPGSA,A,3,05,12,,,,,,,,,,,2.5,1.3,2.1") +
         Nmea("GPRMC," + time + ",A,0030.000,S,07059.999,W,0.0,0.0," + utc.toString("ddMMyy").toLatin1() + ",,");
}

}  // namespace qelora::synchronization
