#pragma once

#include <modbus/modbus.h>

#include <QByteArrayList>
#include <QString>
#include <atomic>
#include <chrono>
#include <functional>
#include <memory>
#include <mutex>
#include <thread>

#include "support/serial/pseudo_terminal.h"

namespace qelora::test {

/// A stock MODBUS RTU slave at the far end of a pseudo-terminal, with 100 addresses in each of its four tables.
class ModbusSlave {
 public:
  explicit ModbusSlave(int node);

  const QString& Device() const { return line_.Device(); }

  /// Into the holding and the input registers alike.
  void Put(int first_register, QByteArrayView bytes);
  /// Changes its tables between two requests.
  void Edit(const std::function<void(modbus_mapping_t&)>& change);
  int Register(int number);

  /// All that it has answered, in hexadecimal.
  QByteArrayList Requests();

  // How the master has set the line up.
  int Baud() const;
  bool HasTwoStopBits() const;

  std::atomic<bool> is_silent = false;
  std::atomic<std::chrono::milliseconds> time_to_answer = std::chrono::milliseconds(0);

 private:
  void Serve(const std::stop_token& stop);

  PseudoTerminal line_;
  std::unique_ptr<modbus_t, decltype(&modbus_free)> context_;
  std::unique_ptr<modbus_mapping_t, decltype(&modbus_mapping_free)> tables_;
  std::mutex mutex_;
  QByteArrayList requests_;
  std::jthread thread_;
};

}  // namespace qelora::test
