#pragma once

#include <QString>
#include <concepts>
#include <string>

#include "viewer/recbrowse/data/result_data.h"

/// Numbers and dates as files, the clipboard and the grids have them.
namespace qelora::recbrowse {

/// Six decimals, and more where those would keep fewer than six significant digits.
void AppendNumber(std::string& text, double value);

/// The same for a file, where NaN is the charts' missing value.
void AppendFileNumber(std::string& text, double value);

/// Six decimals, and more where the same number would not be read back.
template <std::floating_point Value>
void AppendExactNumber(std::string& text, Value value);

/// The shortest decimal number that the float is the nearest one to: 0.1 and not 0.100000001.
double ShortestDecimal(float value);

/// What the table and the clipboard show of a row that there is. X reads as it stands in the file.
double ShownValue(const Column& column, int row);

/// As `AppendNumber` has it, for a cell of a grid: with an exponent where the text would not fit.
QString CellNumber(double value);

/// "2011/03/05  14:07:09": the second in which the OLE date lies. Each field of a date that is none reads -1.
void AppendDate(std::string& text, double date);

/// "2011/03/05  14:07:09:250".
QString CellDate(double date);

}  // namespace qelora::recbrowse
