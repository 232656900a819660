#include <QCoreApplication>
#include <QEventLoop>
#include <QFile>
#include <QScrollBar>
#include <cmath>

#include "support/home.h"
#include "support/process.h"
#include "support/speed_target.h"
#include "viewer/recbrowse/data/cell_exchange.h"
#include "viewer/recbrowse/data/formula.h"
#include "viewer/recbrowse/tests/archive_peer.h"
#include "viewer/recbrowse/view/results_view.h"

namespace qelora::recbrowse {
namespace {

/// An hour at 25 kHz. Returns the path of its 360 MB of samples.
QString HourOfSamples() {
  test::WriteFile(test::ScratchPath("hour.anp"), "hour\nFRQ 25000\nFORMAT f2\n");
  const QString path = test::ScratchPath("hour.ana");
  test::RunPython("import sys, numpy as np\nnp.tile(np.sin(np.arange(1e6, dtype='<f4') / 4), 90).tofile(sys.argv[1])",
                  {path});
  return path;
}

std::unique_ptr<CRecbrowseView> Show(std::shared_ptr<CRecbrowseDoc> document) {
  auto view = std::make_unique<CRecbrowseView>(std::move(document));
  view->resize(1100, 650);
  view->show();
  view->grab();
  return view;
}

std::unique_ptr<CRecbrowseView> Show(const QString& path) {
  return Show(std::make_shared<CRecbrowseDoc>(path, LoadDocument(path, [](int) {}).value()));
}

double ScrollStepMs(QScrollBar& bar, QWidget& view) {
  bar.setValue(bar.maximum() / 2);
  return 1000 * bench::Seconds([&] {
           bar.setValue((bar.value() + bar.singleStep()) % bar.maximum());
           view.grab();
         });
}

/// The best of five runs of a statement, after a set-up that finds the argument in `path`.
double NumpySeconds(const QString& set_up, const QString& statement, const QString& path = {}) {
  return test::PythonNumbers(
             "import sys, timeit, numpy as np\npath = sys.argv[3]\nexec(sys.argv[1])\n"
             "print(min(timeit.repeat(sys.argv[2], number=1, globals=globals())))",
             {set_up, statement, path})
      .at(0);
}

const bench::SpeedTarget kOpenHour("recbrowse: an hour at 25 kHz shown / a plain read of it", 4, [] {
  const QString path = HourOfSamples();
  std::vector<char> buffer(1 << 20);
  return bench::Ratio([&] { Show(path); },
                      [&] {
                        QFile file(path);
                        if (!file.open(QIODevice::ReadOnly | QIODevice::Unbuffered))
                          throw std::runtime_error("no samples");
                        while (file.read(buffer.data(), std::ssize(buffer)) > 0) continue;
                      });
});

const bench::SpeedTarget kHourMemory("recbrowse: memory beyond the 360 MB of that hour, MB", 120, [] {
  const QString path = HourOfSamples();
  const auto view = Show(path);
  view->setCurrentIndex(CRecbrowseView::kStatisticsTab);
  return test::ResidentMegabytes(QCoreApplication::applicationPid()) - 360e6 / (1 << 20);
});

const bench::SpeedTarget kGraphStep("recbrowse: a scroll step of its graph, painted, ms", 8, [] {
  const auto view = Show(HourOfSamples());
  return ScrollStepMs(*view->findChild<QScrollBar*>("graph_scroll"), *view);
});

const bench::SpeedTarget kTableStep("recbrowse: a scroll step of its table, painted, ms", 8, [] {
  const auto view = Show(HourOfSamples());
  view->setCurrentIndex(CRecbrowseView::kTableTab);
  return ScrollStepMs(*view->findChild<CellGrid*>("table")->verticalScrollBar(), *view);
});

const bench::SpeedTarget kHourStatistics("recbrowse: its statistics, s", 0.2, [] {
  const auto view = Show(HourOfSamples());
  return bench::Seconds([&] {
    view->setCurrentIndex(CRecbrowseView::kGraphTab);
    view->setCurrentIndex(CRecbrowseView::kStatisticsTab);
  });
});

const bench::SpeedTarget kTableLoad("recbrowse: a .dtu of a million rows by four / numpy.loadtxt", 1, [] {
  const QString path = test::ScratchPath("million.dtu");
  const double numpy_s =
      NumpySeconds("np.savetxt(path, np.random.rand(1000000, 4) * 100, '%f', '\\t')", "np.loadtxt(path)", path);
  return bench::Seconds([&] { LoadDocument(path, [](int) {}).value(); }) / numpy_s;
});

const bench::SpeedTarget kFormula("recbrowse: three operations over 10 million rows / numpy", 2, [] {
  ResultData data;
  for (const int number : {1, 2}) data.ObtainColumn(number).values.Edit().assign(10'000'000, 1.5f);
  const double own_s = bench::Seconds([&] {
    if (!EvaluateFormula("(<Y1>+<Y2>)*<Y1>-2", 3, data)) throw std::runtime_error("not computed");
    data.RemoveColumn(3);
  });
  return own_s / NumpySeconds("a = np.full(10000000, 1.5, 'f4'); b = a.copy()", "(a + b) * a - 2");
});

ResultData MillionRows() {
  ResultData data;
  std::vector<float>& values = data.ObtainColumn(1).values.Edit();
  for (int row = 0; row < 1'000'000; ++row) values.push_back(100 * std::sin(0.1f * static_cast<float>(row)));
  return data;
}

std::unique_ptr<QMimeData> CopyAll(const ResultData& data) {
  return CopyCells(data, {{0, 1}, {999'999, 1}}, [](int) { return true; });
}

const bench::SpeedTarget kCopy("recbrowse: copying a million rows, s", 0.12, [] {
  const ResultData data = MillionRows();
  return bench::Seconds([&] { CopyAll(data); });
});

const bench::SpeedTarget kPaste("recbrowse: pasting a million rows, s", 0.32, [] {
  const std::unique_ptr<QMimeData> copied = CopyAll(MillionRows());
  return bench::Seconds([&] {
    ResultData data;
    PasteCells(*copied, {0, 1}, data);
    if (data.Length(1) != 1'000'000) throw std::runtime_error("rows are missing");
  });
});

const bench::SpeedTarget kImport("recbrowse: an import of 500,000 points in blocks of 100, s", 0.25, [] {
  // The port is fixed, so the address is this process's own.
  const qint64 process = QCoreApplication::applicationPid();
  const QString address = QString("127.%1.%2.%3").arg(1 + (process >> 16)).arg(process >> 8 & 0xFF).arg(process & 0xFF);
  const ArchivePeer peer(address);
  NetworkDataModule source;
  const SignalDescriptor channel{
      .channel_name = "dense", .start_time = 1'700'000'000, .duration_s = 500, .frq_hz = 1000};
  const auto view = Show(std::make_shared<CRecbrowseDoc>("import"));
  ArchiveLink& link = view->Document()->LinkToArchive(source, {source.AddServer(address).value(), channel, channel});
  QEventLoop transfer;
  QObject::connect(&link, &ArchiveLink::Finished, &transfer, &QEventLoop::quit);
  return bench::Seconds([&] {
    link.StartArchiveImport();
    transfer.exec();
    view->grab();
    if (view->Document()->Data().Length(1) != 500'000) throw std::runtime_error("the import is short");
  });
});

}  // namespace
}  // namespace qelora::recbrowse
