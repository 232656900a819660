#pragma once

#include <QString>
#include <string>

namespace qelora::platform {

/// How the suite's tables hold a number, whatever its unit: with six decimals as "%f" has them, and more where those
/// would keep fewer than six significant digits.
void AppendDecimal(std::string& text, double value);
QString DecimalText(double value);

}  // namespace qelora::platform
