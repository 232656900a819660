#pragma once

#include <QStringList>
#include <span>
#include <vector>

#include "analysis/syncaverage/description.h"
#include "frame/result_file.h"

/// The texts of the program's files: see docs/programs/syncaverage.md.
namespace qelora::syncaverage {

inline constexpr char kResultPrefix[] = "syncaverage_";

/// The levels of one order, an averaging interval apart.
struct OrderHistory {
  int order;
  std::vector<float> levels;
};

QString PeriodTable(const Description& measured, std::span<const float> period);
QString OrdersTable(const Description& measured, std::span<const float> levels);
/// Each history is as long as the section.
QString SectionTable(const Description& measured, std::span<const OrderHistory> histories);
QStringList SpectrogramComments(const Description& measured);

[[nodiscard]] bool WriteTable(const QString& path, const QString& table);

}  // namespace qelora::syncaverage
