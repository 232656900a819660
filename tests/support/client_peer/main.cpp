// A client in a process of its own. It obeys one command for each line of its input and answers with one line.

#include <QCoreApplication>
#include <QTextStream>
#include <numeric>
#include <vector>

#include "output_writer.h"
#include "platform/bytes.h"
#include "platform/files.h"
#include "qxadc/client.h"
#include "server/dataport/dataport.h"
#include "server/logviewctl/logviewctl.h"
#include "server/pathctl/pathctl.h"

namespace qelora::test {
namespace {

constexpr float kRampRateHz = 1000;

/// Publishes the numbers 0, 1, 2... as channel 0 in blocks of `size`.
int PublishRamp(dataport::CDataportCtrl& port, const QString& name, int blocks, int size) {
  int code = port.ConnectVrtCh(1);
  if (code == 0) code = port.VrtChnInfo(0, name, "mV", kRampRateHz, 1e6f, 1, 1);
  std::vector<float> block(size);
  for (int done = 0; done < blocks && code == 0; ++done) {
    std::iota(block.begin(), block.end(), static_cast<float>(done * size));
    code = port.PutData(0, dataport::TimeOfSample((done + 1) * size, kRampRateHz), block);
  }
  return code;
}

std::vector<float> ReadMillivolts(const QString& path) {
  return platform::VectorFromBytes<float>(platform::ReadWholeFile(path).value());
}

QString Obey(dataport::CDataportCtrl& port, const QStringList& words) {
  const QString& command = words.front();
  const auto number = [&](int index) { return words.value(index).toInt(); };
  if (command == "connect") return QString::number(port.Connect());
  if (command == "instance") return QString::number(port.InstanceNumber());
  if (command == "heat") qxadc::client::LeaveNothingOn();
  if (command == "heat" || command == "line") return QString::number(port.SetBitDigOutput(0, number(1)));
  if (command == "dac") return QString::number(port.ConnectDac(number(1)));
  if (command == "queue") {  // output, file of float32 millivolts, lead in seconds; answers when they begin
    const auto start_s = QueueSignal(port, number(1), ReadMillivolts(words.value(2)), words.value(3).toDouble());
    return start_s ? QString::number(*start_s, 'f', 9) : "refused";
  }
  if (command == "repeat") RepeatSignal(port, number(1), ReadMillivolts(words.value(2)), words.value(3));
  if (command == "ramp") return QString::number(PublishRamp(port, words.value(1), number(2), number(3)));
  if (command == "times") return QString::asprintf("%f %f", port.WorkingTime(), port.StartTimeByClock());
  if (command == "path") return pathctl::CPathctlCtrl::Pathctl(words.value(1));
  if (command == "journal") {
    for (int entry = 0; entry < number(2); ++entry) {
      logviewctl::CLogviewctlCtrl::AddMessage(logviewctl::EventType::kInformation, logviewctl::kInformationEventId,
                                              words.value(1) + ' ' + QString::number(entry));
    }
    return "0";
  }
  return "unknown command";
}

}  // namespace
}  // namespace qelora::test

int main(int argc, char** argv) {
  const QCoreApplication application(argc, argv);
  qelora::dataport::CDataportCtrl port;
  QTextStream input(stdin);
  QTextStream output(stdout);
  for (QString line; input.readLineInto(&line) && line != "quit";)
    output << qelora::test::Obey(port, line.split(' ')) << Qt::endl;
}
