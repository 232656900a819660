#pragma once

#include <QDateTime>

namespace qelora::recording {

/// The moment, in seconds since 1970, that a date and time on a local clock stood for. In the hour that the end of
/// summer time repeats, there are two: it is the one nearer to `about`.
qint64 MomentOfLocalTime(QDate date, QTime time, const QDateTime& about);

}  // namespace qelora::recording
