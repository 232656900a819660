#include "generators/Shock/project_file.h"

#include <algorithm>

#include "generators/common/control/channel_setup.h"

namespace qelora::shock {
namespace {

constexpr shaker::ProfileFormat kProjectFormat{.program = "Shock", .version = 2, .sections = {"PROFILE", "CHANNEL"}};

}  // namespace

std::variant<Project, shaker::ProfileError> ReadProject(const QString& path, const SHOCKPROFILE& current) {
  using shaker::ScanFields;
  const auto read = shaker::ReadProfileSections(path, kProjectFormat);
  if (const auto* error = std::get_if<shaker::ProfileError>(&read)) return *error;
  const auto& sections = std::get<shaker::ProfileSections>(read);

  Project project{current};
  SHOCKPROFILE& p = project.profile;
  const QStringList lines = sections["PROFILE"];
  ScanFields(lines.value(0), p.amplitude, p.duration_ms, p.rise_ms, p.fall_ms);
  ScanFields(lines.value(1), p.shock_count, p.shocks_per_minute, p.compensation, p.seismic);
  int type = -1;
  int direction = -1;
  ScanFields(lines.value(2), type, direction);
  if (type >= 0 && type <= static_cast<int>(PulseType::kTrapezoid)) p.type = PulseType{type};
  if (direction == 0 || direction == 1) p.direction = Direction{direction};
  ScanFields(lines.value(3), project.control_id);
  ScanFields(lines.value(4), p.noise_mv, p.noise_duration_s);
  ScanFields(lines.value(5), p.preliminary, p.preliminary_amplitude);
  project.unit = shaker::ReadUnit(lines.value(6));

  for (const QString& line : sections["CHANNEL"]) {
    Project::Channel& channel = project.channels.emplace_back();
    ScanFields(line, channel.id, channel.role);
  }
  constexpr int kControl = static_cast<int>(shaker::Role::kControl);
  const bool names_control = std::ranges::any_of(project.channels, [](auto& row) { return row.role == kControl; });
  if (!names_control && project.control_id != 0) project.channels.push_back({project.control_id, kControl});
  return project;
}

bool WriteProject(const QString& path, const Project& project) {
  const SHOCKPROFILE& p = project.profile;
  QStringList channels;
  for (const auto& [id, role] : project.channels) channels << QString::asprintf("%d %d", id, role);
  QStringList profile{QString::asprintf("%f %f %f %f", p.amplitude, p.duration_ms, p.rise_ms, p.fall_ms),
                      QString::asprintf("%d %d %d %d", p.shock_count, p.shocks_per_minute, p.compensation, p.seismic),
                      QString::asprintf("%d %d", static_cast<int>(p.type), static_cast<int>(p.direction)),
                      QString::number(project.control_id),
                      QString::asprintf("%f %f", p.noise_mv, p.noise_duration_s),
                      QString::asprintf("%d %f", p.preliminary, p.preliminary_amplitude)};
  if (!project.unit.isEmpty()) profile << project.unit;
  shaker::ProfileWriter writer(kProjectFormat);
  writer.AddSection("PROFILE", profile);
  writer.AddSection("CHANNEL", channels);
  return writer.Save(path);
}

}  // namespace qelora::shock
