#include "generators/shockburst/main_window.h"

#include "generators/shockburst/burst_law.h"
#include "generators/shockburst/project_file.h"

namespace qelora::shockburst {
namespace {

constexpr char kTestName[] = "ВиброУдар";
constexpr int kProfileClause = 26;
constexpr float kNarrowestBandHz = 10;

shaker::Program BurstProgram() {
  shaker::Program program = shaker::ShockProgramOf(kTestName, "shockburst", ".qbz");
  program.settings_file = "shockburst1.cfg";
  program.projects.examples = {"Example_QBZ_1.qbz", "Example_QBZ_2.qbz", "Example_QBZ_3.qbz", "Example_QBZ_4.qbz"};
  program.clause_prefix = "п. 7.4.";
  program.clauses = {.lagging_generator = 39,
                     .lost_link = 29,
                     .unreadable_profile = 36,
                     .outdated_profile = 37,
                     .unwritable_profile = 38};
  program.server_error.advice.clear();
  program.server_error.clause = 35;
  return program;
}

}  // namespace

CShockburstDlg::CShockburstDlg()
    : ShockWindow(BurstProgram(),
                  {"Максимальная скорость (мм/с)", "Максимальное перемещение (мм)", "Максимальное напряжение (мВ)"}),
      editor_(new CShockburstEditor(shaker(), channels(), this)) {
  const auto is_complete = [this] {
    const BURSTPROFILE& profile = editor_->Profile();
    return profile.amplitude > 0 && profile.duration_ms > 0 && ControlChannel();
  };
  AddWindows(editor_, is_complete, kProfileClause, new CShockburstResponse(*this, series(), tested_, this),
             new CReport(*this, series(), tested_, this), ListStyle());
}

std::optional<shaker::ProfileError> CShockburstDlg::LoadProfile(const QString& path) {
  const auto read = ReadProject(path, editor_->Profile());
  if (const auto* error = std::get_if<shaker::ProfileError>(&read)) return *error;
  const auto& project = std::get<Project>(read);
  editor_->Load(project.profile, project.unit);
  OnProfileChanged();
  return std::nullopt;
}

bool CShockburstDlg::SaveProfile(const QString& path) const {
  return shockburst::WriteProject(path, {editor_->Profile(), editor_->unit()});
}

std::optional<shaker::JournalEntry> CShockburstDlg::CheckTest() const {
  const BURSTPROFILE& profile = editor_->Profile();
  if (profile.high_hz - profile.low_hz < kNarrowestBandHz) {
    return shaker::JournalEntry{"Полоса пропускания меньше 10 Гц!", shaker::kRefusalColor, 40};
  }
  if (const std::optional<QString> reason = CheckFrequencies(profile, shaker())) {
    return shaker::JournalEntry{*reason, shaker::kRefusalColor, kProfileClause};
  }
  const bool can_run = CanRun(FitToShaker(profile, shaker()), InputRate());
  return can_run ? ShockWindow::CheckTest() : shaker::NoProfileEntry(kProfileClause);
}

std::unique_ptr<shaker::ControlLaw> CShockburstDlg::BeginTest(const shaker::LawContext& context) {
  return std::make_unique<BurstLaw>(context, BeginSeries(), editor_->Profile());
}

QStringList CShockburstDlg::SetupLines() const {
  const BURSTPROFILE& p = tested_.profile;
  return {QString::asprintf("cc=%d", p.control_id),
          QString::asprintf("a=%s\tt=%.1f\ttp=%.1f\tt1=%.2f\tt2=%.2f\tn=%d",
                            qUtf8Printable(shaker::AccelerationText(p.amplitude)), p.duration_ms, p.period_ms,
                            p.rise_ms, p.fall_ms, p.count)};
}

std::vector<shaker::CHANNELINFO> CShockburstDlg::TestRows() const {
  for (shaker::CHANNELINFO& sensor : channels().WorkingRows()) {
    sensor.role = shaker::Role::kControl;
    if (sensor.id == editor_->Profile().control_id) return {sensor};
  }
  return {};
}

QStringList CShockburstDlg::MissingControls() const {
  const int control = editor_->Profile().control_id;
  return control == 0 || ControlChannel() ? QStringList() : QStringList(channels().NameOf(control));
}

QString CShockburstDlg::TestName() const {
  const QStringList tags{"", " (синтез ударного спектра)", " (имитация СПВ)"};
  return kTestName + tags[static_cast<int>(editor_->Profile().mode)];
}

shaker::SeriesFacts CShockburstDlg::Describe(const QString& device) const {
  const BURSTPROFILE& profile = editor_->Profile();
  return {.test_type = "Тип испытаний: виброудар ",
          .count_label = "Количество ударов",
          .total_time_label = "Суммарное время испытаний:",
          .device_text = "Прибор: " + device,
          .duration_text = QString::asprintf("Длительность удара %.1f мс", profile.duration_ms),
          .edges_text = QString::asprintf(", нарастания %.1f мс, спада %.1f мс.", profile.rise_ms, profile.fall_ms),
          .amplitude = profile.amplitude,
          .count = profile.count,
          .period_s = profile.PeriodSeconds()};
}

shaker::PeakMotion CShockburstDlg::LeastMotion(const QString& unit) const {
  return shockburst::LeastMotion(FitToShaker(editor_->Profile(), shaker()), unit);
}

QString CShockburstDlg::ProfileText() const {
  const BURSTPROFILE& p = editor_->Profile();
  return kTestName + QString(" : амплитуда %1 %2").arg(shaker::AccelerationText(p.amplitude), editor_->unit()) +
         QString::asprintf(", длит-ть %.1f мс (%.1f мс - %.1f мс), кол-во %d", p.duration_ms, p.rise_ms, p.fall_ms,
                           p.count);
}

CShockburstDlg::Band CShockburstDlg::ResponseBand() const {
  return {kNoiseLowHz, kNoiseHighHz, "Частота %.6f Гц"};
}

void CShockburstDlg::SetUpShockChart() {
  tested_.SetUpChart(chart(), series().facts.unit);
  chart().ShowX(0, tested_.profile.duration_ms);
}

}  // namespace qelora::shockburst
