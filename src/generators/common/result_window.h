#pragma once

#include <QDialog>
#include <QTimer>
#include <chrono>

#include "generators/common/curves.h"
#include "generators/common/legend.h"
#include "generators/common/report_texts.h"
#include "generators/common/save_report.h"

class QLabel;
class QVBoxLayout;

namespace qelora::shaker {

struct RecordedTest {
  TestFacts facts;
  std::vector<CHANNELINFO> rows;
};

/// What the windows of results ask of the main window.
class TestSource {
 public:
  virtual TestFacts Facts() const = 0;
  /// The rows of the test whose results there are; before the first test, those that are set up.
  virtual std::vector<CHANNELINFO> ResultRows() const = 0;
  /// The recorder keeps its test until another starts, whichever project is opened in between.
  virtual RecordedTest Recorded() const { return {Facts(), ResultRows()}; }
  virtual bool IsRunning() const = 0;

 protected:
  ~TestSource() = default;
};

/// The frame of a report or a recorder: a chart, and beside it text lines, the legend, further controls and
/// "Сохранить отчёт". It works only while it is shown.
class ResultWindow : public QDialog {
 public:
  /// Rebuilds it if it is shown: the test or its profile is another now.
  void Reload();
  /// As the button does, but without asking for the name.
  bool SaveAs(const QString& path) { return SaveReportAs(*this, path, Writers()); }

 protected:
  ResultWindow(const TestSource& source, const QString& file_prefix, std::chrono::milliseconds refresh_period,
               QWidget* parent);

  /// What the legend shows.
  virtual std::vector<CHANNELINFO> Rows() const { return source_.ResultRows(); }
  /// Sets up the chart, after the legend has been given the test's rows.
  virtual void Rebuild() = 0;
  /// Draws the curves.
  virtual void Refresh() = 0;
  virtual void WriteTable(formats::DtuWriter& table) const = 0;
  /// What stands above the chart in the document.
  virtual QStringList TitleLines() const = 0;

  QLabel* AddTextLine(const QString& name);
  void AddAboveLegend(QWidget* control);
  void AddBelowLegend(QWidget* control);

  const TestSource& source() const { return source_; }
  glchart::CGlchartCtrl& chart() const { return *chart_; }
  Legend& legend() const { return *legend_; }

  void showEvent(QShowEvent* event) override;
  void hideEvent(QHideEvent* event) override;

 private:
  ReportWriters Writers();

  const TestSource& source_;
  glchart::CGlchartCtrl* chart_;
  Legend* legend_;
  QVBoxLayout* side_;
  QTimer timer_;
};

}  // namespace qelora::shaker
