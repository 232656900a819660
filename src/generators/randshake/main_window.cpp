#include "generators/randshake/main_window.h"

#include <algorithm>

#include "dsp/arithmetic.h"
#include "generators/randshake/density_chart.h"
#include "platform/numbers.h"

namespace qelora::randshake {
namespace {

constexpr int kProfileClause = 26;
constexpr int kScheduleClause = 27;
/// A slower channel gives an analyser too short a block; the echo reads 0 Hz while its module is gone.
constexpr double kLeastRateHz = 512;
constexpr int kMainProfileCurves = 4;
constexpr shaker::Color kPresentTargetColor = 0x00C800;

shaker::Program RandomProgram() {
  return {
      .test_name = "Широкополосная случайная вибрация",
      .description = "Программа управления вибростендами по заданной спектральной плотности.",
      .log_file = "randshake.log",
      .settings_file = "randshake.cfg",
      .projects = {.extension = ".rsx",
                   .filter = "Файл диапазонов (*.rsx);;Все файлы (*)",
                   .open_title = "Выбор файла диапазонов",
                   .save_title = "Выбор файла диапазонов",
                   .examples = {"example_RSX_1.rsx", "example_RSX_2.rsx", "example_RSX_3.rsx", "example_RSX_4.rsx"}},
      .clause_prefix = "п. 5.4.",
      .clauses = {.log_file = 0, .unreadable_profile = 37, .outdated_profile = 38, .unwritable_profile = 39},
      .server_error = {.color = 0x5050E6, .clause = 35},
      .rate_failure_color = shaker::kRefusalColor,
      .lag_is_server_error = true,
      .rate_ratio = 4};
}

}  // namespace

CRandshakeDlg::CRandshakeDlg()
    : MainWindow(RandomProgram()),
      editor_(new CRSXEditor(profile_, shaker(), this)),
      schedule_(new CRSXSchedule(profile_, this)),
      report_(new CRSXReport(*this, results_, this)) {
  AddChannelStep({});
  AddEditorStep(editor_, {.picture = "profile",
                          .tool_tip = "Профиль испытания",
                          .menu_text = "Профиль виброиспытаний",
                          .open = [this] { editor_->LoadTables(rate_hz_); },
                          .is_ready = [this] { return profile_.points.size() >= 2; },
                          .refusal = {"Не задан профиль испытаний!", shaker::kRefusalColor, kProfileClause},
                          .has_edits = [this] { return editor_->HasEdits(); }});
  AddEditorStep(schedule_, {.picture = "schedule",
                            .tool_tip = "Расписание виброиспытаний",
                            .menu_text = "Расписание виброиспытаний",
                            .open = [this] { schedule_->LoadSchedule(); },
                            .is_ready = [this] { return !profile_.stages.empty(); },
                            .refusal = {"Не задано расписание испытаний!", shaker::kRefusalColor, kScheduleClause},
                            .has_edits = [this] { return schedule_->HasEdits(); }});
  connect(editor_, &QDialog::accepted, this, &CRandshakeDlg::BuildTargetPsd);
  connect(schedule_, &QDialog::accepted, this, &CRandshakeDlg::BuildTargetPsd);
  AddResultWindow(report_, "report", "Отчёт");
  AddResultWindow(new shaker::CMultiAutolog(RandomRecorderStyle(), *this, recording_, this), "autolog",
                  "Самописец сигналов");
  BuildIndicators();
  SetUpDensityChart(chart(), "Частота %.6f Гц");
}

std::optional<shaker::ProfileError> CRandshakeDlg::LoadProfile(const QString& path) {
  const auto read = ReadProject(path, CurrentProject());
  if (const auto* error = std::get_if<shaker::ProfileError>(&read)) return *error;
  const auto& project = std::get<Project>(read);

  profile_ = project.profile;
  channels().Load(project.channels);
  channels().LoadStrategy(project.strategy);
  transfer_.min->SetValue(static_cast<float>(project.min_transfer_g_v));
  transfer_.max->SetValue(static_cast<float>(project.max_transfer_g_v));
  ShowTimes(0, 0);
  BuildTargetPsd();
  editor_->LoadTables(rate_hz_);
  schedule_->LoadSchedule();
  return std::nullopt;
}

bool CRandshakeDlg::SaveProfile(const QString& path) const {
  return randshake::WriteProject(path, CurrentProject());
}

std::optional<shaker::JournalEntry> CRandshakeDlg::CheckTest() const {
  const std::optional<QString> reason = CheckForStart(FittedProfile(), shaker(), rate_hz_);
  if (!reason) return std::nullopt;
  return shaker::JournalEntry{*reason, shaker::kRefusalColor, kProfileClause};
}

std::unique_ptr<shaker::ControlLaw> CRandshakeDlg::BeginTest(const shaker::LawContext& context) {
  UpdateAnalysers();
  const RandomProfile profile = FittedProfile();
  results_ = {profile, rate_hz_};
  recording_ = {};
  allowed_peaks_ = static_cast<int>(peaks_left_->Value());
  for (Lamp* field : {peak_limit_, peaks_left_}) field->setEnabled(false);
  ShowTimes(0, TotalTime(profile_.stages));
  const RandomSetup setup{.shaker = shaker(),
                          .rows = ResultRows(),
                          .strategy = channels().strategy(),
                          .profile = profile,
                          .allowed_peaks = allowed_peaks_,
                          .peak_limit_g = peak_limit_->Value(),
                          .live = CurrentLiveSettings()};
  return std::make_unique<RandomLaw>(context, setup, analysers_, Receiver(&CRandshakeDlg::ShowProgress));
}

QStringList CRandshakeDlg::SetupLines() const {
  using platform::FormatNumbers;
  QStringList lines;
  for (const shaker::CHANNELINFO& row : ResultRows()) {
    if (row.role == shaker::Role::kCommonControl) continue;
    lines << QString::asprintf("%d\tid=0\ts=%s\tc=%d\t", static_cast<int>(lines.size()), qUtf8Printable(row.name),
                               static_cast<int>(row.role)) +
                 FormatNumbers(u"%.4g\t", {row.sensitivity}) + row.unit;
  }
  for (const auto& [hz, density, upper_db, lower_db] : profile_.points) {
    lines << FormatNumbers(u"f=%.1f\td=%f\td1=%.1f\td2=%.1f", {hz, density, upper_db, lower_db});
  }
  for (const auto& [first_hz, second_hz, amplitude_g, rate] : profile_.tones) {
    lines << FormatNumbers(u"f1=%.1f\tf2=%.1f\ta=%.1f\ts=%.1f", {first_hz, second_hz, amplitude_g, rate});
  }
  for (const auto& [duration_s, percent, is_smooth] : profile_.stages) {
    lines << FormatNumbers(u"t=%.0f\tp=%.1f\tr=", {duration_s, percent}) + (is_smooth ? '1' : '0');
  }
  return lines;
}

bool CRandshakeDlg::HasTestedProfile() const {
  const Target& tested = results_.target;
  return target_.spacing_hz == tested.spacing_hz && target_.curves.density == tested.curves.density;
}

void CRandshakeDlg::OnTestEnded() {
  for (Lamp* field : {peak_limit_, peaks_left_}) field->setEnabled(true);
  peaks_left_->SetValue(static_cast<float>(allowed_peaks_));
}

void CRandshakeDlg::OnIdle() {
  UpdateAnalysers();
  LimitChartZoom();
}

Project CRandshakeDlg::CurrentProject() const {
  return {.profile = profile_,
          .channels = channels().ProjectChannels<Project::Channel>(),
          .strategy = static_cast<int>(channels().strategy()),
          .min_transfer_g_v = transfer_.min->Value(),
          .max_transfer_g_v = transfer_.max->Value()};
}

RandomProfile CRandshakeDlg::FittedProfile() const {
  RandomProfile fitted = profile_;
  FitToRate(fitted, rate_hz_);
  return fitted;
}

void CRandshakeDlg::UpdateAnalysers() {
  std::set<shaker::ChannelId> wanted;
  if (port()) {
    const double rate_hz = port()->Rate(port()->Echo());
    if (rate_hz >= kLeastRateHz && std::exchange(rate_hz_, rate_hz) != rate_hz) BuildTargetPsd();
    wanted.insert(port()->Echo());
    for (const shaker::CHANNELINFO& row : TestRows()) {
      if (row.IsSensor()) wanted.insert(row.id);
    }
  }
  analysers_.Serve(wanted, FittedProfile().lines);
}

void CRandshakeDlg::BuildTargetPsd() {
  const RandomProfile profile = FittedProfile();
  averages_->SetMin(static_cast<float>(LeastAverages(profile.lines, rate_hz_)));
  averages_->SetValue(static_cast<float>(profile.averages));
  target_ = {profile, rate_hz_};
  full_rms_->SetValue(static_cast<float>(target_.preview.rms_g));
  ShowBand(chart(), target_, profile, kMainProfileCurves);
  LimitChartZoom();
  DrawCurves();
  // The report keeps a test together with the profile that it was run by.
  if (HasTestResults()) return;
  results_ = {profile, rate_hz_};
  report_->Reload();
}

void CRandshakeDlg::ShowProgress(const RandomProgress& progress) {
  results_.latest = progress;
  results_.last_running = QDateTime::currentDateTime();
  if (progress.second) recording_.Add(*progress.second);
  ShowStatus(progress.status);
  LimitChartZoom();
  DrawCurves();
}

void CRandshakeDlg::DrawCurves() {
  const bool shows_test = HasTestResults() && HasTestedProfile();
  const std::vector<shaker::CHANNELINFO> rows = shows_test ? ResultRows() : std::vector<shaker::CHANNELINFO>();
  const auto count = kMainProfileCurves + static_cast<int>(std::ranges::count_if(rows, &shaker::CHANNELINFO::IsUsed));
  if (chart().Number() != count) chart().SetNumber(count);

  const std::span<const float> full = target_.Band(target_.curves.density);
  std::vector<float> present(full.begin(), full.end());
  if (shows_test) dsp::Scale(present, static_cast<float>(results_.latest.status.level));
  DrawTolerances(chart(), 0, target_.Band(target_.curves.upper), target_.Band(target_.curves.lower));
  shaker::DrawCurve(chart(), 2, {"Эквилизация %.6f g^2/Гц", kPresentTargetColor}, present);
  DrawTarget(chart(), 3, full);
  int index = kMainProfileCurves;
  for (std::size_t row = 0; row < rows.size(); ++row) {
    if (!rows[row].IsUsed()) continue;
    shaker::DrawCurve(chart(), index++, {shaker::ReadOutFormat(rows[row].name, "%0.6f"), rows[row].color, 1},
                      target_.Band(results_.Density(row)));
  }
}

void CRandshakeDlg::LimitChartZoom() {
  LimitZoom(chart(), profile_.points,
            [](double highest, bool is_linear) { return highest * (is_linear ? 10'000 : 1000); });
}

}  // namespace qelora::randshake
