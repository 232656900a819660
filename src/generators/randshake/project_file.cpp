#include "generators/randshake/project_file.h"

#include <array>
#include <cmath>

#include "platform/numbers.h"
#include "platform/saturated.h"

namespace qelora::randshake {
namespace {

using platform::Saturated;

constexpr shaker::ProfileFormat kProjectFormat{
    .program = "randshake", .version = 3, .sections = {"PROFILE", "SINUSES", "SCHEDULE", "CHANNEL"}};

std::array<double, 4> FieldsOf(const QString& line) {
  const std::vector<double> numbers = platform::LeadingNumbers(line);
  std::array<double, 4> fields{};
  for (std::size_t index = 0; index < std::min(numbers.size(), fields.size()); ++index) {
    if (std::isfinite(static_cast<float>(numbers[index]))) fields[index] = numbers[index];
  }
  return fields;
}

PSDPOINT ReadProfileLine(const QString& line) {
  const auto [hz, density, upper_db, lower_db] = FieldsOf(line);
  return {hz, density, upper_db, lower_db};
}

SINUSINFO ReadSinusLine(const QString& line) {
  const auto [first_hz, second_hz, amplitude_g, rate] = FieldsOf(line);
  return {first_hz, second_hz, amplitude_g, rate};
}

STAGEINFO ReadStageLine(const QString& line) {
  const std::array fields = FieldsOf(line);
  return {fields[0], fields[1], Saturated<int>(fields[2]) != 0};
}

Project::Channel ReadChannelLine(const QString& line) {
  const std::array fields = FieldsOf(line);
  return {Saturated<int>(fields[0]), Saturated<int>(fields[1])};
}

template <typename Row>
std::vector<Row> ReadRows(const QStringList& lines, Row (*read)(const QString&)) {
  std::vector<Row> rows;
  for (const QString& line : lines) rows.push_back(read(line));
  return rows;
}

/// It begins a new profile: the other tables and the strategy are cleared.
void ReadProfileSection(const QStringList& lines, Project& project) {
  RandomProfile& profile = project.profile;
  profile.is_logarithmic = lines.value(0).startsWith("log", Qt::CaseInsensitive);
  if (const int count = Saturated<int>(FieldsOf(lines.value(1))[0]); count > 0) profile.lines = count;
  profile.points = ReadRows(lines.mid(2, kMostRows), ReadProfileLine);
  profile.tones.clear();
  profile.stages.clear();
  project.strategy = 0;
}

}  // namespace

std::variant<Project, shaker::ProfileError> ReadProject(const QString& path, Project project) {
  const auto read = shaker::ReadProfileSections(path, kProjectFormat);
  if (const auto* error = std::get_if<shaker::ProfileError>(&read)) return *error;
  const auto& sections = std::get<shaker::ProfileSections>(read);

  RandomProfile& profile = project.profile;
  if (sections.contains("PROFILE")) ReadProfileSection(sections["PROFILE"], project);
  if (const QStringList tones = sections["SINUSES"].mid(0, kMostRows); !tones.isEmpty()) {
    profile.tones = ReadRows(tones, ReadSinusLine);
  }
  if (const QStringList stages = sections["SCHEDULE"].mid(0, kMostRows); !stages.isEmpty()) {
    profile.stages = ReadRows(stages, ReadStageLine);
  }
  TidyTables(profile);
  project.channels = ReadRows(sections["CHANNEL"], ReadChannelLine);
  if (const QStringList control = sections["CONTROL"]; !control.isEmpty()) {
    project.strategy = Saturated<int>(FieldsOf(control.back())[0]);
  }
  const QStringList window = sections["MAINWND"];
  if (!window.isEmpty()) profile.averages = Saturated<int>(FieldsOf(window[0])[0]);
  if (window.size() > 1) {
    const std::array bounds = FieldsOf(window[1]);
    project.min_transfer_g_v = bounds[0];
    project.max_transfer_g_v = bounds[1];
  }
  return project;
}

bool WriteProject(const QString& path, const Project& project) {
  using platform::FormatNumbers;
  const RandomProfile& profile = project.profile;
  QStringList points{profile.is_logarithmic ? "LOG" : "LIN", QString::number(profile.lines)};
  for (const auto& [hz, density, upper_db, lower_db] : profile.points) {
    points << FormatNumbers(u"%f\t%e\t%f\t%f", {hz, density, upper_db, lower_db});
  }
  QStringList tones;
  for (const auto& [first_hz, second_hz, amplitude_g, rate] : profile.tones) {
    tones << FormatNumbers(u"%f\t%f\t%f\t%f", {first_hz, second_hz, amplitude_g, rate});
  }
  QStringList channels;
  for (const auto& [id, role] : project.channels) channels << QString::asprintf("%i\t%i", id, role);
  QStringList stages;
  for (const auto& [duration_s, percent, is_smooth] : profile.stages) {
    stages << FormatNumbers(u"%f\t%f\t", {duration_s, percent}) + (is_smooth ? '1' : '0');
  }

  shaker::ProfileWriter writer(kProjectFormat);
  writer.AddSection("PROFILE", points);
  writer.AddSection("SINUSES", tones);
  writer.AddSection("CHANNEL", channels);
  writer.AddSection("CONTROL", {QString::number(project.strategy)});
  writer.AddSection("SCHEDULE", stages);
  writer.AddSection("MAINWND", {QString::number(profile.averages),
                                FormatNumbers(u"%f\t%f", {project.min_transfer_g_v, project.max_transfer_g_v})});
  return writer.Save(path);
}

}  // namespace qelora::randshake
