#pragma once

#include <QObject>
#include <QTimer>
#include <optional>

#include "viewer/recbrowse/archive/network_data_module.h"
#include "viewer/recbrowse/data/result_data.h"

namespace qelora::recbrowse {

/// What the import dialog has settled.
struct ImportChoice {
  int server = 0;
  SignalDescriptor channel;  ///< All that the archive has.
  SignalDescriptor request;
};

/// Ties a document's table to a channel of the archive: it asks for the data and writes what arrives.
class ArchiveLink : public QObject, private ProgressCallback {
  Q_OBJECT

 public:
  /// The module and the table outlive the link.
  ArchiveLink(NetworkDataModule& source, ImportChoice choice, ResultData& data);
  ~ArchiveLink() override;

  void StartArchiveImport();
  /// Asks again for the rows in view, finer or coarser.
  void RefineArchiveData(RowRange selection, int cursor);
  void UndoRefinements(int cursor);
  /// Ends a transfer at once. What has arrived stays.
  void Cancel();

  bool IsRefined() const { return answered_request_ != choice_.request; }
  QString Title() const;

 signals:
  void Started();
  void Progressed(const QString& text, int percent);
  /// Blocks that come in quick succession make one such signal.
  void DataChanged();
  /// `error` is empty when there was none. With `abandoned` the import has brought nothing, and its document is to
  /// close.
  void Finished(const QString& error, bool abandoned);

 private:
  /// In seconds from the start of the channel.
  struct SelectionMarks {
    std::optional<double> start_s = {};
    double span_s = 0;
    std::optional<double> cursor_s = {};
  };

  void RequestArchiveData(const SignalDescriptor& request, SelectionMarks marks);
  /// Seconds from the start of the channel to the first row.
  double ShownStartS() const { return static_cast<double>(shown_.start_time - choice_.channel.start_time); }
  GraphFocus Focus() const;
  void EndArchiveOperation(const QString& error, bool may_abandon);
  void ComputeColumns();

  void SetProgress(const OperationStatus& status) override;
  void ReportError(const OperationError& error) override;
  void OnSignalParameters(const ParamsReply& reply) override;
  void OnSamples(std::span<const float> block) override;

  NetworkDataModule& source_;
  const ImportChoice choice_;
  ResultData& data_;
  SignalDescriptor sent_request_;
  SignalDescriptor answered_request_ = choice_.request;
  SignalDescriptor shown_ = choice_.request;  ///< As the server has described it.
  SelectionMarks marks_;
  bool running_ = false;
  bool answered_ = false;  ///< The running operation has replaced the table.
  /// Those of the replaced table, without their values, and how they were computed.
  std::vector<Column> old_columns_;
  std::vector<AppliedFormula> applied_formulas_;
  QTimer merge_timer_;
};

}  // namespace qelora::recbrowse
