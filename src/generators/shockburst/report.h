#pragma once

#include "generators/common/shocks/shock_list.h"
#include "generators/common/shocks/spectrum_window.h"
#include "generators/shockburst/profile.h"

/// The results of a test with bursts.
namespace qelora::shockburst {

shaker::ShockListStyle ListStyle();

/// A profile, with its envelope over one period at the inputs' rate.
struct RequiredBurst {
  RequiredBurst(const BURSTPROFILE& tested, double rate_hz);

  void SetUpChart(glchart::CGlchartCtrl& chart, const QString& unit) const;
  /// The envelope, and the record within it.
  void Draw(glchart::CGlchartCtrl& chart, std::span<const float> record, const QString& unit) const;

  BURSTPROFILE profile;
  std::vector<float> upper;
  std::vector<float> lower;
};

// The series and the burst outlive the windows' use.

class CReport : public shaker::SeriesReport {
 public:
  CReport(const shaker::TestSource& source, const shaker::Series& series, const RequiredBurst& required,
          QWidget* parent);

 private:
  void Rebuild() override;
  QStringList Draw() override;
  void WriteTable(formats::DtuWriter& table) const override;

  const RequiredBurst& required_;
};

/// The measured spectrum and, where the profile gives one, the required spectrum with lines 3 dB to either side.
class CShockburstResponse : public shaker::SpectrumWindow {
 public:
  CShockburstResponse(const shaker::TestSource& source, const shaker::Series& series, const RequiredBurst& required,
                      QWidget* parent);

 private:
  std::vector<Curve> Curves() const override;
  Extent View() const override;
  QStringList TableTitle() const override;
  QStringList TableCaptions() const override;

  bool HasTarget() const { return profile_.mode == Mode::kSrs; }

  const BURSTPROFILE& profile_;
};

}  // namespace qelora::shockburst
