#pragma once

#include "generators/common/control/recording.h"
#include "generators/common/result_window.h"

class QCheckBox;
class QPushButton;

namespace qelora::shaker {

struct RecorderStyle {
  QString file_prefix;
  bool has_frequency = false;
  QString level_suffix;  ///< After a channel's name in the table.
  QString relative_time_format;
  /// The whole test stays in view until the user has zoomed in by more than so many points.
  int follow_margin;
  /// Whether the time axis just counts the points. A view of a part of it then moves on with a running test.
  bool counts_points = false;
  /// The lines of the table and of the document that stand before the equipment and the date.
  QStringList (*table_lines)(const TestFacts&);
  QStringList (*document_lines)(const TestFacts&);
};

/// "Самописец сигналов": the levels of the test's channels, second by second.
class CMultiAutolog : public ResultWindow {
 public:
  /// The recording outlives the window's use.
  CMultiAutolog(const RecorderStyle& style, const TestSource& source, const Recording& recording, QWidget* parent);

 private:
  struct Curve {
    const CLegendItem* item;
    std::span<const float> values;
    bool is_frequency;
  };

  std::vector<CHANNELINFO> Rows() const override { return source().Recorded().rows; }
  void Rebuild() override;
  void Refresh() override;
  void WriteTable(formats::DtuWriter& table) const override;
  QStringList TitleLines() const override;

  std::vector<Curve> Curves() const;
  void ShowWholeTest(bool whole);
  void SetTimeAxis(std::size_t first, std::size_t size);

  const RecorderStyle style_;
  const Recording& recording_;
  bool shows_whole_test_ = false;
  bool resets_view_ = true;

  CLegendItem* frequency_ = nullptr;
  QCheckBox* relative_;
  QPushButton* last_points_;
  QPushButton* whole_test_;
};

}  // namespace qelora::shaker
