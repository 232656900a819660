#pragma once

#include <QDateTime>

/// An OLE date counts days from 30 December 1899 on the wall clock, with the time of day as its fraction.
namespace qelora::platform {

/// The date and time as they read, whatever their zone.
double ToOleDate(const QDateTime& time);

/// To the nearest millisecond. Invalid outside the years 100 to 9999. Ask for `Qt::UTC` to get fields that no change
/// to summer time disturbs.
QDateTime FromOleDate(double date, Qt::TimeSpec zone = Qt::LocalTime);

}  // namespace qelora::platform
