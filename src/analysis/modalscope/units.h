#pragma once

#include <QString>

/// The units of integrals and ratios. Seconds are a Latin "c" here.
namespace qelora::modalscope {

inline constexpr char kSeconds[] = "c";

QString MultiplyUnit(QString unit, const QString& factor);
QString DivideUnit(QString numerator, const QString& denominator);

}  // namespace qelora::modalscope
