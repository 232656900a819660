#include "generators/Shock/report.h"

#include <QFileInfo>

#include "frame/message_box.h"
#include "server/pathctl/pathctl.h"

namespace qelora::shock {
namespace {

constexpr shaker::Color kProfileSpectrumColor = 0x008880;
constexpr shaker::Color kProfileSpectrumTableColor = 0x408880;

QString TitleLine(const QString& title) {
  return "Классический удар. " + title + '.';
}

QString ShockLine(const shaker::Series& series) {
  const shaker::SeriesFacts& facts = series.facts;
  return facts.AmplitudeText() + facts.duration_text + facts.CountText(series.results.status.shocks_done);
}

}  // namespace

shaker::ShockListStyle ListStyle() {
  return {.caption = "Таблица зарегистрированных ударов",
          .file_prefix = "csautolog",
          .blank_paragraphs = 3,
          .table_lines = [](const shaker::Series& series, const QString& title) -> QStringList {
            return {TitleLine(title), ShockLine(series)};
          }};
}

CReport::CReport(const shaker::TestSource& source, const shaker::Series& series, const RequiredShock& required,
                 QWidget* parent)
    : SeriesReport({.file_prefix = "classicshock", .has_average = true, .has_legend = true}, source, series, parent),
      required_(required) {}

void CReport::Autosave() {
  const SHOCKPROFILE& profile = required_.profile;
  const int done = results().status.shocks_done;
  if (!profile.autosave || profile.save_every_nth <= 0 || done % profile.save_every_nth != 0) return;
  formats::DtuWriter table;
  WriteShock(table, false);
  const QString stem = QFileInfo(facts().test.project).completeBaseName() + QString::asprintf("_%05d", done);
  const QString folder = pathctl::CPathctlCtrl::Pathctl(pathctl::kDirResult);
  // An earlier test on this profile keeps its tables.
  const QString name = QFileInfo::exists(folder + stem + ".dtu")
                           ? pathctl::CPathctlCtrl::GetNextFileInDir(folder, stem + '_', ".dtu")
                           : stem + ".dtu";
  // One box tells of a full disk, however many shocks follow.
  if (!table.Save(folder + name) && !findChild<QMessageBox*>()) {
    frame::NewMessageBox(QMessageBox::Warning, this, "Ошибка сохранения в файл!")->show();
  }
}

void CReport::Rebuild() {
  setWindowTitle(facts().test.ReportTitle());
  SetUpShockChart(chart(), required_, legend().Entries().size(), facts().unit);
}

QStringList CReport::Draw() {
  std::vector<SensorCurve> sensors = Sensors(IsAveraged());
  sensors.resize(legend().Entries().size());
  for (std::size_t place = 0; place < sensors.size(); ++place) {
    if (!legend().Entries()[place].item->IsTicked()) sensors[place].values = {};
  }
  DrawShockCurves(chart(), required_, sensors, results().control.Choose(IsAveraged()), facts().unit);
  return FactLines();
}

void CReport::WriteShock(formats::DtuWriter& table, bool averaged) const {
  table.AddLine(TitleLine(facts().test.ReportTitle()) + (averaged ? AveragedText() : QString()));
  table.AddLine(ShockLine(series()));
  table.AddLine(facts().EquipmentText() + ' ' + shaker::MomentText(facts().moment));

  std::vector<formats::DtuCurve> curves;
  std::vector<std::span<const float>> columns;
  QString names = "Время";
  QString units = "мс";
  const auto add = [&](const SensorCurve& curve, int width) {
    curves.push_back({static_cast<int>(curves.size()), curve.color, width});
    columns.push_back(curve.values);
    names += '\t' + curve.name;
    units += '\t' + curve.unit;
  };
  add({"Допуск (+)", facts().unit, kToleranceColor, required_.band.upper}, 1);
  add({"Допуск (-)", facts().unit, kToleranceColor, required_.band.lower}, 1);
  for (const SensorCurve& sensor : Sensors(averaged)) add(sensor, 2);
  add({"Удар  ", facts().unit, kShockColor, results().control.Choose(averaged)}, 2);
  AddKeys(table, curves);
  table.AddLine(names);
  table.AddLine(units);
  AddRows(table, -std::ssize(required_.pulse) / 2, required_.pulse.size(), u"%.2f", u"%.3f", columns);
}

std::vector<SensorCurve> CReport::Sensors(bool averaged) const {
  std::vector<SensorCurve> sensors = SensorCurves(source().ResultRows(), results(), averaged);
  // The legend is filled only once the window has been shown.
  for (std::size_t place = 0; place < std::min(sensors.size(), legend().Entries().size()); ++place) {
    sensors[place].color = legend().Entries()[place].item->CurveColor();
  }
  return sensors;
}

CShockResponse::CShockResponse(const shaker::TestSource& source, const shaker::Series& series, QWidget* parent)
    : SpectrumWindow({.file_prefix = "csshockresponse",
                      .x_format = "Частота %.2f Гц",
                      .value_format = "%.2f",
                      .last_shock = "Текущий"},
                     source, series, parent) {}

std::vector<CShockResponse::Curve> CShockResponse::Curves() const {
  return {{"Профиль", kProfileSpectrumColor, 1, results().spectra.profile}, MeasuredCurve()};
}

QStringList CShockResponse::TableTitle() const {
  return {TitleLine(Caption()) + AveragedText()};
}

QStringList CShockResponse::TableCaptions() const {
  return {"Частота\tПрофиль\tСпектр", QString("Гц\t%1\t%1").arg(facts().unit)};
}

shaker::Color CShockResponse::TableColor(const Curve& curve) const {
  return curve.color == kProfileSpectrumColor ? kProfileSpectrumTableColor : curve.color;
}

}  // namespace qelora::shock
