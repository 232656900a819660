#include "generators/shockburst/project_file.h"

#include <tuple>

namespace qelora::shockburst {
namespace {

constexpr shaker::ProfileFormat kProjectFormat{
    .program = "shockburst", .version = 3, .sections = {"PROFILE", "DISPERSION", "SRS", "DENSITY"}};

const char* SectionOf(Mode mode) {
  return std::array{"DISPERSION", "SRS", "DENSITY"}[static_cast<int>(mode)];
}

/// Up to the first line that is no valid row.
template <typename Row>
void ReadTable(const QStringList& lines, std::vector<Row>& table) {
  table.clear();
  for (const QString& line : lines.mid(0, kMostTableRows)) {
    Row& row = table.emplace_back();
    for (const auto column : Row::kColumns) row.*column = -1;
    std::apply([&](auto... columns) { shaker::ScanFields(line, row.*columns...); }, Row::kColumns);
  }
  table = ValidRows(table);
}

template <typename Row>
QStringList TableLines(const std::vector<Row>& table) {
  QStringList lines;
  for (const Row& row : table) {
    QStringList fields;
    for (const auto column : Row::kColumns) fields << QString::number(row.*column, 'f', 6);
    if (IsValid(row)) lines << fields.join('\t');
  }
  return lines;
}

}  // namespace

std::variant<Project, shaker::ProfileError> ReadProject(const QString& path, const BURSTPROFILE& current) {
  using shaker::ScanFields;
  const auto read = shaker::ReadProfileSections(path, kProjectFormat);
  if (const auto* error = std::get_if<shaker::ProfileError>(&read)) return *error;
  const auto& sections = std::get<shaker::ProfileSections>(read);

  BURSTPROFILE p = current;
  const QStringList lines = sections["PROFILE"];
  ScanFields(lines.value(0), p.duration_ms, p.period_ms, p.rise_ms, p.fall_ms);
  ScanFields(lines.value(1), p.amplitude, p.low_hz, p.high_hz, p.count);
  ScanFields(lines.value(2), p.control_id);
  int mode_number = -1;
  ScanFields(lines.value(3), mode_number);
  ScanFields(lines.value(4), p.noise_mv, p.noise_duration_s);
  for (const Mode mode : {Mode::kDispersion, Mode::kSrs, Mode::kDensity}) {
    if (mode_number == static_cast<int>(mode)) p.mode = mode;
    WithTable(p, mode, [&](auto& table) { ReadTable(sections[SectionOf(mode)], table); });
  }
  return Project{p, shaker::ReadUnit(lines.value(5))};
}

bool WriteProject(const QString& path, const Project& project) {
  const BURSTPROFILE& p = project.profile;
  QStringList profile{QString::asprintf("%f\t%f\t%f\t%f", p.duration_ms, p.period_ms, p.rise_ms, p.fall_ms),
                      QString::asprintf("%f\t%f\t%f\t%d", p.amplitude, p.low_hz, p.high_hz, p.count),
                      QString::number(p.control_id), QString::number(static_cast<int>(p.mode)),
                      QString::asprintf("%f\t%f", p.noise_mv, p.noise_duration_s)};
  if (!project.unit.isEmpty()) profile << project.unit;
  shaker::ProfileWriter writer(kProjectFormat);
  writer.AddSection("PROFILE", profile);
  WithTable(p, p.mode, [&](const auto& table) { writer.AddSection(SectionOf(p.mode), TableLines(table)); });
  return writer.Save(path);
}

}  // namespace qelora::shockburst
