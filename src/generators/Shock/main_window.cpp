#include "generators/Shock/main_window.h"

#include "generators/Shock/project_file.h"
#include "generators/Shock/shock_law.h"

namespace qelora::shock {
namespace {

constexpr int kProfileClause = 25;

shaker::Program ShockProgram() {
  shaker::Program program = shaker::ShockProgramOf("Классический удар", "Shock", ".shk");
  program.settings_file = "Shock.cfg";
  program.projects.examples = {"example_SHK_1.shk"};
  program.projects.copies_examples = false;
  program.clause_prefix = "п. 6.4.";
  program.clauses = {.no_analyser = 18,
                     .output_rate = 19,
                     .input_rate = 20,
                     .no_generator = 21,
                     .no_shaker = 22,
                     .no_sensors = 23,
                     .no_control_channel = 25,
                     .log_file = 35,
                     .lagging_generator = 39,
                     .lost_link = 28,
                     .unreadable_profile = 35,
                     .outdated_profile = 36,
                     .unwritable_profile = 37};
  program.wording.already_running = "Виброиспытания уже идут";
  program.server_error.clause = 34;
  return program;
}

}  // namespace

CShockDlg::CShockDlg()
    : ShockWindow(ShockProgram(), {"Измеренная пик. скорость (мм/с)", "Измеренное пик. перемещение (мм)",
                                   "Измеренное пик. напряжение (мВ)"}),
      editor_(new CShockEditor(shaker(), this)),
      report_(new CReport(*this, series(), tested_, this)) {
  shaker::CVibroChan* channel_dialog = AddChannelStep(
      {.has_strategy = false, .offers_observing = false, .device_caption = "Устройство", .unavailable = "Недоступен"});
  connect(channel_dialog, &shaker::CVibroChan::ControlChosen, this, &CShockDlg::ShowUnit);
  // "Отменить" too has the channels in force journalled.
  connect(channel_dialog, &shaker::CVibroChan::Reverted, channel_dialog, &QDialog::accepted);
  connect(channel_dialog, &QDialog::finished, this, [this] {
    if (const auto control = ControlChannel()) ShowUnit(control->unit);
  });
  AddWindows(
      editor_, [this] { return IsComplete(editor_->Profile()); }, kProfileClause,
      new CShockResponse(*this, series(), this), report_, ListStyle());
}

std::optional<shaker::JournalEntry> CShockDlg::CheckTest() const {
  if (CanRun(editor_->Profile(), InputRate())) return ShockWindow::CheckTest();
  return shaker::JournalEntry{"Длительность удара не подходит к частоте дискретизации!", shaker::kRefusalColor,
                              kProfileClause};
}

std::optional<shaker::ProfileError> CShockDlg::LoadProfile(const QString& path) {
  const auto read = ReadProject(path, editor_->Profile());
  if (const auto* error = std::get_if<shaker::ProfileError>(&read)) return *error;
  const auto& project = std::get<Project>(read);
  channels().Load(project.channels);
  editor_->Load(project.profile,
                project.unit.isEmpty() ? ControlChannel().value_or(shaker::CHANNELINFO()).unit : project.unit);
  OnProfileChanged();
  return std::nullopt;
}

bool CShockDlg::SaveProfile(const QString& path) const {
  Project project{.profile = editor_->Profile(),
                  .channels = channels().ProjectChannels<Project::Channel>(),
                  .unit = editor_->unit()};
  for (const auto& [id, role] : project.channels) {
    if (role == static_cast<int>(shaker::Role::kControl)) project.control_id = id;
  }
  return shock::WriteProject(path, project);
}

std::unique_ptr<shaker::ControlLaw> CShockDlg::BeginTest(const shaker::LawContext& context) {
  return std::make_unique<ShockLaw>(context, BeginSeries(), editor_->Profile());
}

QStringList CShockDlg::SetupLines() const {
  const SHOCKPROFILE& p = tested_.profile;
  return {QString::asprintf("cc=%d", ControlChannel()->id),
          QString::asprintf("a=%s\td=%.1f\td1=%.2f\td2=%.2f\tn=%d\tnm=%d\tt=%d\td=%d\tpp=%d\tss=%d",
                            qUtf8Printable(shaker::AccelerationText(p.amplitude)), p.duration_ms, p.rise_ms, p.fall_ms,
                            p.shock_count, p.shocks_per_minute, static_cast<int>(p.type), static_cast<int>(p.direction),
                            p.compensation, p.seismic)};
}

shaker::PeakMotion CShockDlg::LeastMotion(const QString& unit) const {
  const SHOCKPROFILE& profile = editor_->Profile();
  shaker::PeakMotion motion = RequiredMotion(profile, unit);
  // A suspended table may take far less, which the preliminary shocks tell. Only they must not go too far by
  // themselves.
  if (profile.compensation && profile.preliminary) {
    motion.displacement_mm *= profile.preliminary_amplitude / profile.amplitude;
  }
  return motion;
}

shaker::SeriesFacts CShockDlg::Describe(const QString& device) const {
  const SHOCKPROFILE& profile = editor_->Profile();
  return {.test_type = "Тип испытаний: классический удар",
          .count_label = "Колличество ударов",
          .total_time_label = "Общее время испытаний:",
          .device_text = "Прибор: QEL " + device + ' ',
          .duration_text = QString::asprintf("Длительность удара %.1f мс ", profile.duration_ms),
          .amplitude = profile.amplitude,
          .count = profile.shock_count,
          .period_s = profile.PeriodSeconds()};
}

void CShockDlg::SetUpShockChart() {
  shock::SetUpShockChart(chart(), tested_, std::ranges::count_if(ResultRows(), &shaker::CHANNELINFO::IsUsed),
                         series().facts.unit);
}

void CShockDlg::DrawShock() {
  const shaker::SeriesResults& results = series().results;
  DrawShockCurves(chart(), tested_, SensorCurves(ResultRows(), results, false), results.control.last,
                  series().facts.unit);
}

}  // namespace qelora::shock
