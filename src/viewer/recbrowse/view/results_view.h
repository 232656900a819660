#pragma once

#include <QTabWidget>
#include <memory>

#include "viewer/recbrowse/document.h"
#include "viewer/recbrowse/view/graph_page.h"
#include "viewer/recbrowse/view/spectrogram_page.h"
#include "viewer/recbrowse/view/statistics_page.h"
#include "viewer/recbrowse/view/table_page.h"

namespace qelora::recbrowse {

/// One window of a document: its graph or spectrogram, its table and its statistics.
class CRecbrowseView : public QTabWidget {
  Q_OBJECT

 public:
  enum Tab { kGraphTab, kTableTab, kStatisticsTab };

  /// The document ends with its last view.
  explicit CRecbrowseView(std::shared_ptr<CRecbrowseDoc> document);
  ~CRecbrowseView() override;

  const std::shared_ptr<CRecbrowseDoc>& Document() const { return document_; }
  /// Null for a table.
  const activex::SpectrogramView* Spectrogram() const { return spectrogram_ ? &spectrogram_->Plot() : nullptr; }

  /// Of the graph or the spectrogram, whichever tab is shown.
  QImage Picture() const;
  /// The information lines, or a spectrogram's comments.
  QStringList Description() const;

  /// Stores what is being typed into a cell.
  void CommitEdits() { table_->CommitEdits(); }
  /// Asks the archive again for what the graph shows. Only for an import.
  void Refine();
  /// And for what it was first asked for.
  void UndoRefinements();

 private:
  void OnTabChanged(int tab);
  void OnValuesChanged();
  void ComputeStatistics();

  std::shared_ptr<CRecbrowseDoc> document_;
  /// One of the two is null.
  SpectrogramPage* spectrogram_;
  GraphPage* graph_;
  TablePage* table_;
  StatisticsPage* statistics_ = new StatisticsPage;
  int shown_tab_ = kGraphTab;
};

}  // namespace qelora::recbrowse
