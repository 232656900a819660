#include "generators/sweepshake/project_file.h"

#include <algorithm>
#include <cmath>

#include "platform/numbers.h"
#include "platform/saturated.h"

namespace qelora::sweepshake {
namespace {

using platform::Saturated;

constexpr shaker::ProfileFormat kProjectFormat{
    .program = "sweepshake", .version = 3, .sections = {"DIAP"}, .needs_version_line = true};
constexpr std::size_t kBandFields = 11;

/// Empty unless the line begins with so many finite numbers.
std::optional<std::vector<double>> Fields(const QString& line, std::size_t count) {
  std::vector<double> numbers = platform::LeadingNumbers(line);
  if (numbers.size() < count) return std::nullopt;
  numbers.resize(count);
  const auto is_finite = [](double number) { return std::isfinite(static_cast<float>(number)); };
  return std::ranges::all_of(numbers, is_finite) ? std::optional(numbers) : std::nullopt;
}

std::optional<int> WholeField(const QString& line) {
  const auto fields = Fields(line, 1);
  return fields ? std::optional(Saturated<int>(fields->front())) : std::nullopt;
}

SweepProfileBand BandOf(const std::vector<double>& fields) {
  return {.frequency_hz = fields[0],
          .amplitude_g = fields[1],
          .duration_s = fields[2],
          .level_law = LevelLaw{Saturated<int>(fields[3])},
          .frequency_law = FrequencyLaw{Saturated<int>(fields[4])},
          .given = Quantity{Saturated<int>(fields[6])},
          .limits = {fields[7], fields[8], fields[9], fields[10]},
          .reserved = Saturated<int>(fields[5])};
}

QString CodeField(auto code) {
  return QString::asprintf("%6i", static_cast<int>(code));
}

QString BandLine(const SweepProfileBand& band) {
  using platform::FormatNumber;
  const Limits& limits = band.limits;
  return shaker::JoinFields({FormatNumber(u"%8g", band.frequency_hz), FormatNumber(u"%10g", band.amplitude_g),
                             FormatNumber(u"%10g", band.duration_s), CodeField(band.level_law),
                             CodeField(band.frequency_law), CodeField(band.reserved), CodeField(band.given),
                             FormatNumber(u"%6g", limits.lower_critical), FormatNumber(u"%6g", limits.lower_normal),
                             FormatNumber(u"%6g", limits.upper_normal), FormatNumber(u"%6g", limits.upper_critical)});
}

}  // namespace

std::variant<Project, shaker::ProfileError> ReadProject(const QString& path) {
  const auto read = shaker::ReadProfileSections(path, kProjectFormat);
  if (const auto* error = std::get_if<shaker::ProfileError>(&read)) return *error;
  const auto& sections = std::get<shaker::ProfileSections>(read);

  Project project;
  for (const QString& line : sections["DIAP"]) {
    const auto fields = Fields(line, kBandFields);
    if (!fields) return shaker::ProfileError::kUnreadable;
    project.bands.push_back(BandOf(*fields));
  }
  for (const QString& line : sections["CHAN"]) {
    if (const auto f = Fields(line, 3)) {
      project.channels.push_back({Saturated<int>((*f)[0]), Saturated<int>((*f)[1]), Saturated<int>((*f)[2])});
    }
  }
  project.strategy = WholeField(sections["CONTROL"].value(0));
  project.passes = WholeField(sections["DRIVES"].value(0));
  const std::optional<int> direction = WholeField(sections["DRIVES"].value(1));
  if (direction >= 0 && direction <= static_cast<int>(Direction::kThereAndBack))
    project.direction = Direction{*direction};
  if (const auto bounds = Fields(sections["MAINWND"].value(0), 2))
    project.transfer_bounds = {(*bounds)[0], (*bounds)[1]};
  return project;
}

bool WriteProject(const QString& path, const Project& project) {
  QStringList bands;
  for (const SweepProfileBand& band : project.bands) bands << BandLine(band);
  QStringList channels;
  for (const auto& [id, role, method] : project.channels) {
    channels << shaker::JoinFields({QString::number(id), CodeField(role), CodeField(method)});
  }
  const auto direction = static_cast<int>(project.direction.value_or(Direction::kForward));
  QStringList bounds;
  if (const auto& both = project.transfer_bounds)
    bounds << platform::FormatNumbers(u"%f\t%f", {both->first, both->second});

  shaker::ProfileWriter writer(kProjectFormat);
  writer.AddSection("DIAP", bands);
  writer.AddSection("CHAN", channels);
  writer.AddSection("CONTROL", {QString::number(project.strategy.value_or(0))});
  writer.AddSection("DRIVES", {QString::number(project.passes.value_or(1)), QString::number(direction)});
  writer.AddSection("MAINWND", bounds);
  return writer.Save(path);
}

}  // namespace qelora::sweepshake
