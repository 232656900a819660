#include "viewer/recbrowse/archive/archive_link.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "viewer/recbrowse/archive/refinement.h"
#include "viewer/recbrowse/data/formula.h"
#include "viewer/recbrowse/data/signal_table.h"

namespace qelora::recbrowse {
namespace {

constexpr std::chrono::milliseconds kMergeTime(200);

int PointsIn(double time_s, const SignalDescriptor& signal) {
  const double points = std::round(time_s / signal.PointInterval());
  return static_cast<int>(std::clamp<double>(points, -kMostArchiveSamples, kMostArchiveSamples));
}

}  // namespace

ArchiveLink::ArchiveLink(NetworkDataModule& source, ImportChoice choice, ResultData& data)
    : source_(source), choice_(std::move(choice)), data_(data) {
  merge_timer_.setSingleShot(true);
  merge_timer_.callOnTimeout(this, &ArchiveLink::DataChanged);
}

ArchiveLink::~ArchiveLink() {
  source_.EndOperation(*this);
  if (running_) emit Finished({}, false);
}

void ArchiveLink::StartArchiveImport() {
  RequestArchiveData(choice_.request, {});
}

void ArchiveLink::RefineArchiveData(RowRange selection, int cursor) {
  const double interval_s = shown_.PointInterval();
  const double start_s = selection.first * interval_s;
  const double span_s = selection.count * interval_s;
  // After a transfer that broke off the rows are only a part of the window. A graph without a curve selects it all.
  const bool selects = selection.count > 0 && shown_.duration_s > 0;
  const double from = selects ? start_s / shown_.duration_s : 0;
  const double to = selects ? (start_s + span_s) / shown_.duration_s : 1;
  RequestArchiveData(RefineRequest(shown_, choice_.channel, from, to),
                     {ShownStartS() + start_s, span_s, ShownStartS() + cursor * interval_s});
}

void ArchiveLink::UndoRefinements(int cursor) {
  RequestArchiveData(choice_.request, {.cursor_s = ShownStartS() + cursor * shown_.PointInterval()});
}

void ArchiveLink::Cancel() {
  if (!running_) return;
  emit Progressed({}, kOperationOver);
  EndArchiveOperation({}, true);
}

QString ArchiveLink::Title() const {
  return ImportTitle(answered_request_);
}

void ArchiveLink::RequestArchiveData(const SignalDescriptor& request, SelectionMarks marks) {
  Cancel();
  sent_request_ = request;
  marks_ = marks;
  running_ = true;
  answered_ = false;
  source_.RequestSignalParameters(choice_.server, request, *this);
  emit Started();
}

GraphFocus ArchiveLink::Focus() const {
  const auto row_of = [&](double time_s) { return PointsIn(time_s - ShownStartS(), shown_); };
  GraphFocus focus;
  if (marks_.start_s) focus.selection = RowRange{row_of(*marks_.start_s), PointsIn(marks_.span_s, shown_)};
  if (marks_.cursor_s) focus.cursor = row_of(*marks_.cursor_s);
  return focus;
}

void ArchiveLink::EndArchiveOperation(const QString& error, bool may_abandon) {
  source_.EndOperation(*this);
  merge_timer_.stop();
  running_ = false;
  if (answered_) {
    FillSignalAxis(data_, shown_, data_.Length(kSignalColumn));
    ComputeColumns();
    emit DataChanged();
  }
  emit Finished(error, may_abandon && data_.columns.empty());
}

void ArchiveLink::ComputeColumns() {
  for (const auto& [target, formula] : applied_formulas_) EvaluateFormula(formula, target, data_);
  std::erase_if(data_.columns, [this](const Column& column) {
    return column.number > kSignalColumn && !std::ranges::count(old_columns_, column.number, &Column::number);
  });
  for (const Column& old : old_columns_) {
    Column* column = data_.FindColumn(old.number);
    if (!column || !std::ranges::count(applied_formulas_, old.number, &AppliedFormula::target)) continue;
    column->name = old.name;
    column->unit = old.unit;
    column->formula = old.formula;
  }
  // Also those that had no data this time.
  data_.applied_formulas = applied_formulas_;
}

void ArchiveLink::SetProgress(const OperationStatus& status) {
  emit Progressed(status.text, status.percent);
  if (status.percent == kOperationOver) EndArchiveOperation({}, false);
}

void ArchiveLink::ReportError(const OperationError& error) {
  const QString preface = error.request_sent ? "" : "Не удалось запустить процесс получения данных\n";
  EndArchiveOperation(preface + error.text, !error.request_sent);
}

void ArchiveLink::OnSignalParameters(const ParamsReply& reply) {
  answered_ = true;
  answered_request_ = sent_request_;
  shown_ = reply.signal.value_or(sent_request_);
  old_columns_.clear();
  for (const Column& column : data_.columns) {
    old_columns_.push_back({column.number, column.name, column.unit, column.formula});
  }
  applied_formulas_ = data_.applied_formulas;
  data_ = PrepareSignalTable(shown_, "Импорт сигнала");
  data_.focus = Focus();
  if (reply.count > 0) return FillSignalAxis(data_, shown_, static_cast<int>(reply.count));
  if (!marks_.start_s) return EndArchiveOperation("Не найдено данных, удовлетворяющих запросу", false);
  // Rows without a value let the user move on from an empty stretch of the archive.
  data_.ObtainColumn(kSignalColumn).values.Edit().resize(PointsIn(shown_.duration_s, shown_), NAN);
}

void ArchiveLink::OnSamples(std::span<const float> block) {
  if (!answered_) OnSignalParameters({std::ssize(block), sent_request_});
  std::vector<float>& samples = data_.ObtainColumn(kSignalColumn).values.Edit();
  samples.insert(samples.end(), block.begin(), block.end());
  if (!merge_timer_.isActive()) merge_timer_.start(kMergeTime);
}

}  // namespace qelora::recbrowse
