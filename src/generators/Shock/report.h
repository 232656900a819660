#pragma once

#include "generators/Shock/shock_chart.h"
#include "generators/common/shocks/shock_list.h"
#include "generators/common/shocks/spectrum_window.h"

/// The windows of a classical shock test's results.
namespace qelora::shock {

shaker::ShockListStyle ListStyle();

/// The last shock or the mean of all in the tolerance band, and the same of the ticked sensors.
class CReport : public shaker::SeriesReport {
 public:
  /// The series and the shock outlive the window's use.
  CReport(const shaker::TestSource& source, const shaker::Series& series, const RequiredShock& required,
          QWidget* parent);

  /// Writes the table of the last shock into the folder of results, if the profile asks for that one.
  void Autosave();

 private:
  void Rebuild() override;
  QStringList Draw() override;
  void WriteTable(formats::DtuWriter& table) const override { WriteShock(table, IsAveraged()); }

  void WriteShock(formats::DtuWriter& table, bool averaged) const;
  /// Of all rows in use.
  std::vector<SensorCurve> Sensors(bool averaged) const;

  const RequiredShock& required_;
};

/// The measured spectrum against that of the required pulse.
class CShockResponse : public shaker::SpectrumWindow {
 public:
  CShockResponse(const shaker::TestSource& source, const shaker::Series& series, QWidget* parent);

 private:
  std::vector<Curve> Curves() const override;
  Extent View() const override { return ExtentOf(results().spectra.profile); }
  QStringList TableTitle() const override;
  QStringList TableCaptions() const override;
  shaker::Color TableColor(const Curve& curve) const override;
};

}  // namespace qelora::shock
