#pragma once

#include "generators/common/recorder.h"
#include "generators/sweepshake/frequency_curves.h"

class QCheckBox;

namespace qelora::sweepshake {

shaker::RecorderStyle SweepRecorderStyle();

/// A profile, and what has been measured by it.
struct SweepResults {
  SweepResults(const SweepProfile& tested, std::span<const shaker::CHANNELINFO> rows)
      : profile(tested), curves(tested.bands, rows) {}

  SweepProfile profile;
  MeasuredCurves curves;
  QDateTime last_running = QDateTime::currentDateTime();
};

/// The result of a sweep over frequency: the profile with its limits, the channels, and the transfer function.
class CSweepReport : public shaker::ResultWindow {
 public:
  /// The results outlive the window's use.
  CSweepReport(const shaker::TestSource& source, const SweepResults& results, QWidget* parent);

 private:
  struct Ranges {
    double lowest_hz = 0;
    double highest_hz = 0;
    double lowest_g = 0;
    double highest_g = 0;
  };

  void Rebuild() override;
  void Refresh() override;
  void WriteTable(formats::DtuWriter& table) const override;
  QStringList TitleLines() const override;

  /// Shows the levels, and so much beside them.
  void FitHeight(const shaker::ExtraHeight& extra);
  Ranges ProfileRanges() const;
  QString FrequencyRangeText() const;
  QString AmplitudeRangeText() const;
  Curve ChannelCurve(std::size_t row) const;

  const SweepResults& results_;

  std::vector<QLabel*> lines_;
  shaker::CLegendItem* transfer_;
  QCheckBox* relative_;
  shaker::ExtraHeight shown_extra_;
};

}  // namespace qelora::sweepshake
