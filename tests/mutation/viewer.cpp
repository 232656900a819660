#include "mutation/reader.h"
#include "platform/bytes.h"
#include "viewer/recbrowse/archive/refinement.h"
#include "viewer/recbrowse/data/formula.h"
#include "viewer/recbrowse/data/signal_table.h"
#include "viewer/recbrowse/view/results_view.h"

namespace qelora::test {
namespace {

/// Draws every tab.
bool ViewResults(std::optional<recbrowse::DocumentContents> contents) {
  if (!contents) return false;
  recbrowse::CRecbrowseView view(std::make_shared<recbrowse::CRecbrowseDoc>("", std::move(*contents)));
  view.resize(300, 250);
  for (int tab = 0; tab < view.count(); ++tab) {
    view.setCurrentIndex(tab);
    view.grab();
  }
  return !view.Document()->Data().columns.empty();
}

bool ViewResultFile(const QString& path) {
  return ViewResults(recbrowse::LoadDocument(path, [](int) {}));
}

QByteArray NumberTable() {
  return "title\r\n#TydeYData 1 #TypeXAxis 1 #TypeYAxis 2 #MathLX 1e+000 #MathDX 4 #MathLY 0 #MathDY 9 #ClrFon 255\r\n"
         "#ind 0 #ClrGrf 9 #LineWidth 2\r\nf\tlevel\r\nГц\tдБ(1.0 мкВ)\r\n0\t1,5\r\n1\t2\r\n2\t3e1\r\n3\t4\r\n4 5\r\n";
}

QByteArray DateTable() {
  return "t\ta\r\n\tV\r\n2011/03/05  14:07:09#250\t1\r\n05.03.11 14:07:10\t2\r\n14:07:11.5\t3\r\n";
}

bool ViewTable(const QByteArray& bytes) {
  return ViewResultFile(AsFile(bytes, "table.dtu"));
}

QByteArray ViewedHeader() {
  AsFile(QByteArray(400, 'x'), "viewed.ana");
  return "name\r\nFRQ 0,5\r\nFORMAT i2\r\nGAIN 2\r\nAVERMAX 1\r\nAVERTIME 60\r\nDATE 29-02-2024\r\nSTART "
         "1:02:03.456\r\n";
}

bool ViewSignal(const QByteArray& header) {
  return ViewResultFile(AsFile(header, "viewed.anp"));
}

recbrowse::ResultData SmallTable() {
  recbrowse::ResultData data;
  for (const int number : {0, 1}) data.ObtainColumn(number).values = recbrowse::Series<float>(recbrowse::Ramp{0, 1, 5});
  return data;
}

QByteArray ColumnFormula() {
  return "sqrt(<Y1>+1,5)*-max(<X>/<#>)";
}

bool ComputeColumn(const QByteArray& formula) {
  recbrowse::ResultData data = SmallTable();
  return recbrowse::EvaluateFormula(QString::fromUtf8(formula), 2, data);
}

/// The three formats of the clipboard, end to end.
QByteArray CopiedCells() {
  const auto copied = recbrowse::CopyCells(SmallTable(), {{0, 0}, {4, 1}});
  return copied->data("MY_INFO_STRUCT") + copied->data("FLOAT_DATA_FIRST_COLUMN") + copied->text().toUtf8();
}

bool PasteCopiedCells(const QByteArray& bytes) {
  QMimeData clipboard;
  clipboard.setData("MY_INFO_STRUCT", bytes.left(12));
  clipboard.setData("FLOAT_DATA_FIRST_COLUMN", bytes.mid(12, 20));
  clipboard.setText(QString::fromUtf8(bytes.mid(32)));
  recbrowse::ResultData data = SmallTable();
  recbrowse::PasteInterpolated(clipboard, {0, 2}, data);
  return data.ColumnLimit() > 2;
}

QByteArray ArchiveReplies() {
  const auto words = [](std::initializer_list<std::uint32_t> values) {
    return platform::BytesOf(values).toByteArray();
  };
  const QByteArray record =
      recbrowse::DataRequest({.channel_name = "a", .duration_s = 4, .averaging = 1, .aver_time_s = 2}).sliced(24);
  return words({344, 0x20aaaa02, 0, 1}) + record + words({352, 0x30aaaa03, 0, 0, 2, 0}) + record +
         words({24, 0x40aaaa04, 0, 2, 0, 0});
}

bool ReadArchiveReplies(const QByteArray& bytes) {
  recbrowse::ReplyStream stream;
  stream.Append(bytes);
  while (const std::optional<recbrowse::Reply> reply = stream.Next()) {
    if (std::holds_alternative<recbrowse::OversizedReply>(*reply)) return false;
    const auto* parameters = std::get_if<recbrowse::ParamsReply>(&*reply);
    if (!parameters || !parameters->signal) continue;
    const recbrowse::SignalDescriptor& signal = *parameters->signal;
    recbrowse::ImportTitle(recbrowse::RefineRequest(signal, signal, 0.1, 0.2));
    recbrowse::ResultData data = recbrowse::PrepareSignalTable(signal, "");
    recbrowse::FillSignalAxis(data, signal, 10);
    return ViewResults({{std::move(data)}});
  }
  return false;
}

constexpr Reader kViewerReaders[] = {
    {"NumberTable", NumberTable, ViewTable, 100},    {"DateTable", DateTable, ViewTable, 100},
    {"ViewedSignal", ViewedHeader, ViewSignal, 100}, {"Formula", ColumnFormula, ComputeColumn},
    {"Clipboard", CopiedCells, PasteCopiedCells},    {"ArchiveReplies", ArchiveReplies, ReadArchiveReplies, 100},
};
INSTANTIATE_TEST_SUITE_P(Viewer, Mutants, testing::ValuesIn(kViewerReaders), testing::PrintToStringParamName());

}  // namespace
}  // namespace qelora::test
