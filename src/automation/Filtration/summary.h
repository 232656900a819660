#pragma once

#include <QStringList>

#include "automation/Filtration/stages.h"

/// The names of the stages.
namespace qelora::filtration {

inline constexpr char kLowPassName[] = "ФНЧ";
inline constexpr char kHighPassName[] = "ФВЧ";
inline constexpr char kEnvelopeName[] = "Огиб.";

/// In the order of `dsp::WeightingKind`.
QStringList WeightingNames();
/// Without zeros after the last digit that counts: "31.5".
QString FormatTrimmed(double value);

/// One entry for each stage that is on, such as "ФНЧ(1000.00)".
QStringList DescribeStages(const Stages& stages);
/// The stages that are on in `wanted`, but not in `running`.
Stages StagesLeftOut(Stages wanted, const Stages& running);

}  // namespace qelora::filtration
