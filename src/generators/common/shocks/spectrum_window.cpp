#include "generators/common/shocks/spectrum_window.h"

#include <algorithm>
#include <cmath>

#include "dsp/statistics.h"

namespace qelora::shaker {
namespace {

constexpr Color kMeasuredSpectrumColor = 200;
/// Above and below the curves, in decades.
constexpr double kSpectrumMargin = 0.3;

}  // namespace

SpectrumWindow::SpectrumWindow(const Wording& wording, const TestSource& source, const Series& series, QWidget* parent)
    : SeriesWindow({.file_prefix = wording.file_prefix, .has_average = true}, source, series, parent),
      wording_(wording) {
  chart().SetOsc(0);
  chart().SetNarrowspec(1);
  chart().SetTypeLine(0);
  chart().FormatX(wording.x_format);
  chart().SetTextXAxis("Гц");
}

QString SpectrumWindow::Caption() const {
  return "Ударный спектр - " + facts().test.project.section('/', -1);
}

SpectrumWindow::Curve SpectrumWindow::MeasuredCurve() const {
  const ShockSpectra& spectra = results().spectra;
  return {IsAveraged() ? "Средний" : wording_.last_shock, kMeasuredSpectrumColor, 2,
          IsAveraged() ? spectra.average : spectra.last};
}

SpectrumWindow::Extent SpectrumWindow::ExtentOf(std::span<const float> spectrum) const {
  const std::vector<float>& frequencies = results().spectra.frequencies_hz;
  return {frequencies.front(), frequencies.back(), spectrum.front(), dsp::Maximum(spectrum).value};
}

void SpectrumWindow::Rebuild() {
  setWindowTitle(Caption());
  chart().SetTextYAxis(facts().unit);
  chart().SetNumber(1);
  has_axes_ = false;
}

QStringList SpectrumWindow::Draw() {
  if (!results().spectra.frequencies_hz.empty()) {
    const std::vector<Curve> curves = Curves();
    if (!has_axes_) SetAxes(static_cast<int>(curves.size()));
    for (int index = 0; const auto& [name, color, line_width, values] : curves) {
      DrawCurve(chart(), index++, {ReadOutFormat(name, "%.3f", facts().unit), color, line_width}, values);
    }
  }
  return PeakTexts() << QString::asprintf("Общее количество ударов: %d", facts().count)
                     << QString::asprintf("Прошедшее количество ударов: %d", results().status.shocks_done);
}

void SpectrumWindow::WriteTable(formats::DtuWriter& table) const {
  for (const QString& line : TableTitle()) table.AddLine(line);
  table.AddLine(PeakTexts().join("") + facts().CountText(results().status.shocks_done));
  table.AddLine(facts().EquipmentText());
  table.AddLine(MomentText(facts().moment));

  const std::vector<Curve> curves = Curves();
  formats::DtuReportHeader header{.narrowspec = 1, .type_x_axis = 1, .type_y_axis = 1};
  for (int index = 0; const Curve& curve : curves)
    header.curves.push_back({index++, TableColor(curve), curve.line_width});
  table.AddHeader(header);
  for (const QString& line : TableCaptions()) table.AddLine(line);
  const std::vector<float>& frequencies = results().spectra.frequencies_hz;
  for (std::size_t point = 0; point < frequencies.size(); ++point) {
    QString line = table.Cell(frequencies[point], wording_.value_format);
    for (const Curve& curve : curves) line += '\t' + table.Cell(curve.values[point], wording_.value_format);
    table.AddLine(line);
  }
}

QStringList SpectrumWindow::TitleLines() const {
  const QStringList peak = PeakTexts();
  return QStringList{facts().test_type + AveragedText(), Caption()} << series().DocumentLines(peak[0], peak[1]);
}

void SpectrumWindow::SetAxes(int curves) {
  const std::vector<float>& frequencies = results().spectra.frequencies_hz;
  chart().SetSize(static_cast<int>(frequencies.size()));
  chart().SetNumber(curves);
  chart().SetAltCoords(1);
  chart().SetTypeXAxis(1);
  chart().SetTypeYAxis(1);
  chart().AltC(frequencies);
  SetXRange(chart(), frequencies.front(), frequencies.back());

  const Extent view = View();
  if (!(view.lowest > 0)) return;
  if (view.highest_hz > view.lowest_hz) {
    // On this axis the points are evenly spaced, and the window is given as if their frequencies were so too.
    const auto place_of = [&](double hz) {
      const auto point = std::ranges::lower_bound(frequencies, hz) - frequencies.begin();
      const double share = static_cast<double>(point) / static_cast<double>(frequencies.size() - 1);
      return std::lerp<double>(frequencies.front(), frequencies.back(), share);
    };
    chart().ShowX(place_of(view.lowest_hz), place_of(view.highest_hz));
  }
  chart().SetMathly(std::log10(view.lowest) - kSpectrumMargin);
  chart().SetMathdy(std::log10(view.highest / view.lowest) + 2 * kSpectrumMargin);
  has_axes_ = true;
}

QStringList SpectrumWindow::PeakTexts() const {
  const dsp::Extremum peak = dsp::Maximum(MeasuredCurve().values);
  const float hz = peak.value > 0 ? results().spectra.frequencies_hz[peak.index] : 0;
  return {QString::asprintf("Максимальное ускорение: %.1f %s ", peak.value, qUtf8Printable(facts().unit)),
          QString::asprintf("Частота максимума %.1f Гц ", hz)};
}

}  // namespace qelora::shaker
