#include "mutation/reader.h"
#include "platform/bytes.h"
#include "viewer/recbrowse/archive/import_request.h"
#include "viewer/recbrowse/archive/protocol.h"
#include "viewer/recbrowse/archive/refinement.h"
#include "viewer/recbrowse/data/formula.h"
#include "viewer/recbrowse/data/signal_table.h"
#include "viewer/recbrowse/view/results_view.h"

namespace qelora::test {
namespace {

/// Draws every tab, and cuts a spectrogram in every way.
bool ViewResults(std::optional<recbrowse::DocumentContents> contents) {
  if (!contents) return false;
  recbrowse::CRecbrowseView view(std::make_shared<recbrowse::CRecbrowseDoc>("", std::move(*contents)));
  view.resize(300, 250);
  for (int tab = 0; tab < view.count(); ++tab) {
    view.setCurrentIndex(tab);
    view.grab();
  }
  const activex::SpectrogramView* plot = view.Spectrogram();
  if (!plot) return !view.Document()->Data().columns.empty();
  using namespace recbrowse;
  for (const auto cut : {SliceAtX, SliceAtY, AverageOverX, AverageOverY}) cut(*plot);
  return plot->Rows() > 0;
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

constexpr int kSampleCount = 40;

QByteArray ViewedSamples() {
  AsFile("name\r\nFORMAT f2\r\n", "floats.anp");
  return platform::BytesOf(std::vector<float>(kSampleCount, 1)).toByteArray();
}

/// Any bytes are samples, but only some are all of them.
bool ViewSamples(const QByteArray& samples) {
  const auto contents = recbrowse::LoadDocument(AsFile(samples, "floats.ana"), [](int) {});
  return ViewResults(contents) && contents->table.Length(1) == kSampleCount;
}

template <bool kHasTable>
QByteArray SpectrogramFile() {
  formats::Spectrogram spectrogram;
  spectrogram.readout_format = "%.1f %g %5.2f";
  spectrogram.x_last = 100;
  if (kHasTable) spectrogram.x_table = {1, 10, 100};
  spectrogram.columns = 3;
  spectrogram.cells = {0, 0.2, 0.4, 0.6, 0.8, 1};
  const QString path = ScratchPath("sample");
  EXPECT_TRUE(formats::WriteSpectrogram(path, spectrogram));
  return ReadFile(path);
}

bool ViewSpectrogram(const QByteArray& bytes) {
  return ViewResultFile(AsFile(bytes, "map.gru"));
}

recbrowse::ResultData SmallTable(bool has_dates = false) {
  constexpr recbrowse::Ramp kRamp{0, 1, 5};
  recbrowse::ResultData data;
  data.ObtainColumn(1).values = recbrowse::Series<float>(kRamp);
  if (has_dates) {
    data.x_axis_type = recbrowse::XAxisType::kDates;
    data.x_dates = recbrowse::Series<double>(kRamp);
  } else {
    data.ObtainColumn(0).values = recbrowse::Series<float>(kRamp);
  }
  return data;
}

QByteArray ColumnFormula() {
  return "sqrt(<Y1>+1,5)*-max(<X>/<#>)";
}

bool ComputeColumn(const QByteArray& formula) {
  recbrowse::ResultData data = SmallTable();
  return recbrowse::EvaluateFormula(QString::fromUtf8(formula), 2, data);
}

template <bool kHasDates>
constexpr const char* kFirstColumnFormat = kHasDates ? "DATE_DATA_FIRST_COLUMN" : "FLOAT_DATA_FIRST_COLUMN";

/// The three formats of the clipboard, end to end.
template <bool kHasDates>
QByteArray CopiedCells() {
  const auto copied = recbrowse::CopyCells(SmallTable(kHasDates), {{0, 0}, {4, 1}}, [](int) { return true; });
  return copied->data("MY_INFO_STRUCT") + copied->data(kFirstColumnFormat<kHasDates>) + copied->text().toUtf8();
}

template <bool kHasDates>
bool PasteCopiedCells(const QByteArray& bytes) {
  constexpr int kInfoSize = 12;
  constexpr int kFirstColumnSize = 5 * (kHasDates ? sizeof(double) : sizeof(float));
  QMimeData clipboard;
  clipboard.setData("MY_INFO_STRUCT", bytes.left(kInfoSize));
  clipboard.setData(kFirstColumnFormat<kHasDates>, bytes.mid(kInfoSize, kFirstColumnSize));
  clipboard.setText(QString::fromUtf8(bytes.mid(kInfoSize + kFirstColumnSize)));
  recbrowse::ResultData data = SmallTable(kHasDates);
  recbrowse::PasteInterpolated(clipboard, {0, 2}, data);
  const bool is_pasted = data.ColumnLimit() > 2;
  recbrowse::PasteCells(clipboard, {0, 0}, data);
  return is_pasted;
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
    if (const auto* list = std::get_if<recbrowse::InfoReply>(&*reply); list && list->channels) {
      for (recbrowse::SignalDescriptor channel : *list->channels) {
        recbrowse::ProposeInterval(recbrowse::StandardIntervals(), channel, 0);
        recbrowse::LimitRequest(channel, channel.start_time - 1, channel.duration_s);
      }
    }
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
    {"NumberTable", NumberTable, ViewTable, 100},
    {"DateTable", DateTable, ViewTable, 100},
    {"ViewedSignal", ViewedHeader, ViewSignal, 100},
    {"ViewedSamples", ViewedSamples, ViewSamples, 100},
    {"Spectrogram", SpectrogramFile<false>, ViewSpectrogram},
    {"SpectrogramWithTable", SpectrogramFile<true>, ViewSpectrogram},
    {"Formula", ColumnFormula, ComputeColumn},
    {"Clipboard", CopiedCells<false>, PasteCopiedCells<false>},
    {"ClipboardWithDates", CopiedCells<true>, PasteCopiedCells<true>},
    {"ArchiveReplies", ArchiveReplies, ReadArchiveReplies, 100},
};
INSTANTIATE_TEST_SUITE_P(Viewer, Mutants, testing::ValuesIn(kViewerReaders), testing::PrintToStringParamName());

}  // namespace
}  // namespace qelora::test
