// A second user of a module. It takes one command a line and answers each with its status:
//   module TYPE NUMBER        names the module, which at first is number 0 of type 15
//   netopen ADDRESS PORT      opens its Ethernet link
//   bthopen, bthclose         opens or closes its Bluetooth slot
//   zeros WORDS               answers with the count of zeros among the first words of the ADC ring
//   open, exclusive, start    the calls of those names
//   play                      starts the DAC, and then the ADC
//   lines WORD                makes the digital lines outputs, and sets them
//   sine PERIOD PEAK          fills the DAC ring with a sine, in frames and counts
//   attenuate FACTOR          sets the attenuator of output 0
//   clock                     asks the module for its time, by a raw command
//   end                       is not answered: the user ends in order

#include <algorithm>
#include <cmath>
#include <iostream>
#include <numbers>
#include <string>

#include "qxadc/qxadc.h"

namespace {

using namespace qelora::qxadc;

int type = 15;
int dsp = 0;

double ReadNumber() {
  double number = 0;
  std::cin >> number;
  return number;
}

int WriteSine() {
  const double period = ReadNumber();
  const double peak = ReadNumber();
  std::int16_t* ring = nullptr;
  int words = 0;
  const int status = QxGetBufferDAC(type, dsp, &ring, &words);
  for (int n = 0; n < words; ++n) ring[n] = std::lround(peak * std::sin(2 * std::numbers::pi * n / period));
  return status == kOk ? QxRemBufferDAC(type, dsp, &ring) : status;
}

int CountZeros() {
  std::int16_t* ring = nullptr;
  int words = 0;
  if (QxGetBufferADC(type, dsp, &ring, &words) != kOk) return -1;
  return static_cast<int>(std::count(ring, ring + std::min(words, static_cast<int>(ReadNumber())), 0));
}

int OpenEthernetLink() {
  std::string address;
  int port = 0;
  std::cin >> address >> port;
  return QxnetOpen(type, dsp, 60'000, 10'000, address.c_str(), port);
}

int ReadClock() {
  CardCommand command{CommandCode::kGetClock};
  int size = sizeof command;
  const int status = QxSendCommand(type, dsp, &command, &size);
  return status == kOk ? QxReceiveCommand(type, dsp, &command, &size) : status;
}

int Perform(const std::string& command) {
  double factor = 0;
  if (command == "module") return std::cin >> type >> dsp ? kOk : kBadArgument;
  if (command == "netopen") return OpenEthernetLink();
  if (command == "bthopen") return QxbthOpen(type, dsp, 30'000, 10'000, kBthOpen);
  if (command == "bthclose") return QxbthClose(type, dsp, 0);
  if (command == "zeros") return CountZeros();
  if (command == "open") return QxOpen(type, dsp);
  if (command == "exclusive") return QxExclusive1Open(type, dsp);
  if (command == "start") return AdcStart(type, dsp);
  if (command == "play") return AdcStartDac(type, dsp) | AdcStart(type, dsp);
  if (command == "lines") return QxSetDigOutEnable(type, dsp, 0xFF) | QxSetDigOutput(type, dsp, ReadNumber());
  if (command == "sine") return WriteSine();
  if (command == "attenuate") return QxSetAttenDAC(type, dsp, 0, ReadNumber(), &factor);
  if (command == "clock") return ReadClock();
  return kBadArgument;
}

}  // namespace

int main() {
  for (std::string command; std::cin >> command && command != "end";) std::cout << Perform(command) << std::endl;
}
