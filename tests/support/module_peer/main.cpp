// A second user of module 0 of type 15. It takes one command a line and answers each with its status:
//   open, exclusive, start    the calls of those names
//   sine PERIOD PEAK          fills the DAC ring with a sine, in frames and counts
//   attenuate FACTOR          sets the attenuator of output 0

#include <cmath>
#include <iostream>
#include <numbers>
#include <string>

#include "qxadc/qxadc.h"

namespace {

using namespace qelora::qxadc;

constexpr int kType = 15;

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
  const int status = QxGetBufferDAC(kType, 0, &ring, &words);
  for (int n = 0; n < words; ++n) ring[n] = std::lround(peak * std::sin(2 * std::numbers::pi * n / period));
  return status == kOk ? QxRemBufferDAC(kType, 0, &ring) : status;
}

int Perform(const std::string& command) {
  double factor = 0;
  if (command == "open") return QxOpen(kType, 0);
  if (command == "exclusive") return QxExclusive1Open(kType, 0);
  if (command == "start") return AdcStart(kType, 0);
  if (command == "sine") return WriteSine();
  if (command == "attenuate") return QxSetAttenDAC(kType, 0, 0, ReadNumber(), &factor);
  return kBadArgument;
}

}  // namespace

int main() {
  for (std::string command; std::cin >> command;) std::cout << Perform(command) << std::endl;
}
