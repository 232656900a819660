#include <QAction>

#include "generators/randshake/main_window.h"

namespace qelora::randshake {

void CRandshakeDlg::BuildIndicators() {
  constexpr shaker::IndicatorFormat kAcceleration{.positions = 6};
  constexpr shaker::IndicatorFormat kTwoDecimals{.positions = 6, .decimals = 2, .max = 9999.99f};
  shaker::IndicatorGroup* process = AddIndicatorGroup("Индикаторы процесса");
  full_rms_ = process->AddIndicator("Требуемое СКЗ ускорения (g)", "full_rms", kAcceleration);
  required_rms_ = process->AddIndicator("Эквилизованное СКЗ ускорения (g)", "level_rms", kAcceleration);
  control_rms_ = process->AddIndicator("Текущее СКЗ ускорение (g)", "control_rms", kAcceleration);
  peak_ = process->AddIndicator("Пик. значение ускорения (g)", "peak", kAcceleration);
  voltage_ = process->AddIndicator("Напряжение генератора (мВ)", "voltage", kTwoDecimals);
  averages_ =
      process->AddField("Количество усреднений", "averages", {.positions = 4, .decimals = 0, .min = 1, .max = 9999}, 1);
  connect(averages_, &Lamp::Modify, this, [this](float averages) {
    profile_.averages = static_cast<int>(averages);
    TellLiveSettings();
  });

  shaker::IndicatorGroup* overloads = AddIndicatorGroup("Счётчик перегрузок");
  peak_limit_ = overloads->AddField("Максимальные пиковые знач. (g)", "peak_limit",
                                    {.positions = 4, .decimals = 1, .max = 900}, 0);
  peaks_left_ = overloads->AddField("Кол-во пиковых значений (ост)", "peaks_left",
                                    {.positions = 4, .decimals = 0, .max = 1000}, 0);

  transfer_ = AddTransferFields(
      {.title = "Коэффициент передачи (g/B)", .menu_text = "Коэффициент передачи", .format = kTwoDecimals},
      [this] { TellLiveSettings(); });
  BuildLevelGroup();
}

void CRandshakeDlg::BuildLevelGroup() {
  shaker::IndicatorGroup* group = AddIndicatorGroup("Эквилизация");
  level_percent_ =
      group->AddField("Коэффициент эквилизации (%)", "level_percent", {.positions = 4, .decimals = 1, .max = 100}, 100);
  level_db_ = group->AddField("Коэффициент эквилизации (дБ)", "level_db",
                              {.positions = 3, .decimals = 1, .min = kLeastLevelDb, .max = 0}, 0);
  manual_level_ = AddViewToggle("Эквилизация", group, false);
  const auto set_level = [this](double level) {
    ShowLevel(level);
    TellLiveSettings();
  };
  connect(level_percent_, &Lamp::Modify, this, [set_level](float percent) { set_level(percent / 100.0); });
  connect(level_db_, &Lamp::Modify, this, [set_level](float decibels) { set_level(LevelShare(decibels)); });
  connect(manual_level_, &QAction::toggled, this, &CRandshakeDlg::TellLiveSettings);
}

void CRandshakeDlg::ShowLevel(double level) {
  level_ = level;
  level_percent_->SetValue(static_cast<float>(100 * level));
  level_db_->SetValue(static_cast<float>(LevelDecibels(level)));
}

void CRandshakeDlg::ShowStatus(const RandomStatus& status) {
  const std::pair<Lamp*, double> values[] = {
      {required_rms_, status.required_g}, {control_rms_, status.control_g}, {peak_, status.peak_g},
      {voltage_, status.drive_peak_mv},   {peaks_left_, status.peaks_left}, {transfer_.value, status.transfer_g_v}};
  for (const auto& [lamp, value] : values) lamp->SetValue(static_cast<float>(value));
  if (!manual_level_->isChecked()) ShowLevel(status.level);
  ShowTimes(status.elapsed_s, TotalTime(profile_.stages));
}

LiveSettings CRandshakeDlg::CurrentLiveSettings() const {
  return {.averages = FittedProfile().averages,
          .transfer = transfer_.Watch(),
          .manual_level = manual_level_->isChecked() ? std::optional(level_) : std::nullopt};
}

void CRandshakeDlg::TellLiveSettings() {
  TellLaw<RandomLaw>([live = CurrentLiveSettings()](RandomLaw& law) { law.SetLiveSettings(live); });
}

}  // namespace qelora::randshake
