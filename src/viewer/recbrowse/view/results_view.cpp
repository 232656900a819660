#include "viewer/recbrowse/view/results_view.h"

#include <utility>

namespace qelora::recbrowse {

CRecbrowseView::CRecbrowseView(std::shared_ptr<CRecbrowseDoc> document)
    : document_(std::move(document)),
      spectrogram_(document_->Spectrogram() ? new SpectrogramPage(*document_->Spectrogram()) : nullptr),
      graph_(spectrogram_ ? nullptr : new GraphPage(document_->Data())),
      table_(new TablePage(*document_, Spectrogram())) {
  addTab(graph_ ? static_cast<QWidget*>(graph_) : spectrogram_, "График");
  addTab(table_, "Таблица");
  addTab(statistics_, "Статистика");
  connect(this, &QTabWidget::currentChanged, this, &CRecbrowseView::OnTabChanged);
  connect(statistics_, &StatisticsPage::RefreshRequested, this, &CRecbrowseView::ComputeStatistics);
  if (!graph_) return;
  connect(document_.get(), &CRecbrowseDoc::ValuesChanged, this, &CRecbrowseView::OnValuesChanged);
  connect(document_.get(), &CRecbrowseDoc::TextsChanged, this, [this] {
    graph_->LabelCurves();
    if (shown_tab_ == kStatisticsTab) ComputeStatistics();
  });
}

// The pages refer to the document, so they go first.
CRecbrowseView::~CRecbrowseView() {
  disconnect(this, &QTabWidget::currentChanged, this, nullptr);
  delete table_;
  delete graph_;
}

QImage CRecbrowseView::Picture() const {
  return graph_ ? graph_->Chart().grab().toImage() : spectrogram_->Picture();
}

QStringList CRecbrowseView::Description() const {
  const formats::Spectrogram* spectrogram = document_->Spectrogram();
  if (spectrogram) return {spectrogram->comments.begin(), spectrogram->comments.end()};
  QStringList lines = document_->Data().info_lines;
  for (QString& line : lines) line = line.trimmed();
  return lines;
}

void CRecbrowseView::Refine() {
  document_->Archive()->RefineArchiveData(graph_->VisibleRows(), graph_->CursorRow());
}

void CRecbrowseView::UndoRefinements() {
  document_->Archive()->UndoRefinements(graph_->CursorRow());
}

/// The graph's cursor and the table's first row follow each other.
void CRecbrowseView::OnTabChanged(int tab) {
  const int left_tab = std::exchange(shown_tab_, tab);
  table_->CommitEdits();
  if (graph_ && graph_->HasCurves()) {
    if (left_tab == kGraphTab) table_->ShowRow(graph_->CursorRow());
    if (tab == kGraphTab) graph_->SetCursorRow(table_->FirstRow());
  }
  if (tab == kStatisticsTab) ComputeStatistics();
}

void CRecbrowseView::OnValuesChanged() {
  graph_->RebuildGraph();
  if (shown_tab_ == kStatisticsTab) ComputeStatistics();
}

void CRecbrowseView::ComputeStatistics() {
  statistics_->Compute(document_->Data(), graph_ ? graph_->VisibleRows() : RowRange());
}

}  // namespace qelora::recbrowse
