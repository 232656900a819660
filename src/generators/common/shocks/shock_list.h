#pragma once

#include <QDialog>

#include "generators/common/save_report.h"
#include "generators/common/shocks/series_facts.h"

class QCheckBox;
class QTableView;

namespace qelora::shaker {

struct ShockListStyle {
  QString caption;
  QString file_prefix;
  QString before_project = {};  ///< In the title of its files.
  int blank_paragraphs;         ///< In the document, above the rows.
  /// The table's lines before the equipment, for this title.
  QStringList (*table_lines)(const Series& series, const QString& title);
};

/// The table of the counted shocks. It makes the texts of only those rows that are in view.
class ShockList : public QDialog {
 public:
  ShockList(const ShockListStyle& style, const Series& series, QWidget* parent);

  /// Shows this series from now on, which outlives that use.
  void Reload(const Series& series);
  /// Its table has grown.
  void ShowNewRows();
  /// As the button does, but without asking for the name.
  bool SaveAs(const QString& path) { return SaveReportAs(*this, path, Writers()); }

 protected:
  void showEvent(QShowEvent* event) override;

 private:
  class Model;

  ReportWriters Writers() const;
  void WriteTable(formats::DtuWriter& table) const;
  void WriteDocument(formats::RtfWriter& document) const;
  QString Title() const { return style_.before_project + series_->facts.test.project; }
  QString LastShockMoment() const;

  const ShockListStyle style_;
  const Series* series_;
  Model* model_;
  QTableView* list_;
  QCheckBox* follows_;
};

}  // namespace qelora::shaker
