// The Ethernet modules of a rig file, outside any host: for another network namespace, say.
//   wire_peer FILE    prints "ready" when they listen, and runs until its input ends

#include <QCoreApplication>
#include <iostream>
#include <list>

#include "platform/files.h"
#include "simulator/rig_file.h"
#include "simulator/wire/ethernet_device.h"

int main(int argc, char** argv) {
  using namespace qelora;
  const QCoreApplication application(argc, argv);
  const auto text = platform::ReadWholeFile(QCoreApplication::arguments().value(1), 1 << 20);
  std::list<simulator::EthernetDevice> devices;
  for (const simulator::ModuleSpec& spec : simulator::ParseRig(text.value_or(QByteArray()))) {
    if (spec.hardware.wire && spec.hardware.wire->bus == simulator::Bus::kEthernet) devices.emplace_back(spec);
  }
  std::cout << "ready" << std::endl;
  std::cin.ignore(std::numeric_limits<std::streamsize>::max());
}
