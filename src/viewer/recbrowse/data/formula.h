#pragma once

#include <QString>

#include "viewer/recbrowse/data/result_data.h"

namespace qelora::recbrowse {

/// Computes a formula in single precision into the column `target`, which is made if need be. It gives as many rows as
/// the shortest column that it names, and later rows of the target stay. False, and nothing has changed, for a formula
/// that cannot be computed.
bool EvaluateFormula(const QString& formula, int target, ResultData& data);

}  // namespace qelora::recbrowse
