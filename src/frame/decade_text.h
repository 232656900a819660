#pragma once

#include <QString>
#include <QStringList>

namespace qelora::frame {

/// A sampling rate in the unit that suits it, from "МГц" down to "мкГц": "50.0 кГц", "500.00 Гц", "50.000 мГц".
QString RateText(double rate_hz);

/// The entries of a list of decades: the rate, a tenth of it, and so on. None unless the rate is above zero.
QStringList DecadeTexts(double rate_hz, int decades = 5);

}  // namespace qelora::frame
