#include "support/modbus_slave/modbus_slave.h"

#include <asm/termbits.h>
#include <sys/ioctl.h>

#include <cstring>

namespace qelora::test {
namespace {

constexpr int kAddresses = 100;

termios2 LineSettings(const platform::FileDescriptor& line) {
  termios2 settings{};
  ::ioctl(line.Get(), TCGETS2, &settings);
  return settings;
}

}  // namespace

ModbusSlave::ModbusSlave(int node)
    : context_(modbus_new_rtu("unused", 2400, 'N', 8, 1), &modbus_free),
      tables_(modbus_mapping_new(kAddresses, kAddresses, kAddresses, kAddresses), &modbus_mapping_free) {
  modbus_set_slave(context_.get(), node);
  modbus_set_socket(context_.get(), line_.far_end().Get());
  // After a request for another node it waits this long for that node's reply, and swallows whatever comes.
  modbus_set_response_timeout(context_.get(), 0, 2000);
  modbus_set_indication_timeout(context_.get(), 0, 20'000);
  // Else one that was held up never finds the beginning of a request again.
  modbus_set_error_recovery(context_.get(), MODBUS_ERROR_RECOVERY_PROTOCOL);
  thread_ = std::jthread(std::bind_front(&ModbusSlave::Serve, this));
}

void ModbusSlave::Put(int first_register, QByteArrayView bytes) {
  Edit([&](modbus_mapping_t& tables) {
    std::memcpy(tables.tab_registers + first_register, bytes.data(), bytes.size());
    std::memcpy(tables.tab_input_registers + first_register, bytes.data(), bytes.size());
  });
}

void ModbusSlave::Edit(const std::function<void(modbus_mapping_t&)>& change) {
  const std::lock_guard lock(mutex_);
  change(*tables_);
}

int ModbusSlave::Register(int number) {
  const std::lock_guard lock(mutex_);
  return tables_->tab_registers[number];
}

QByteArrayList ModbusSlave::Requests() {
  const std::lock_guard lock(mutex_);
  return requests_;
}

int ModbusSlave::Baud() const {
  return static_cast<int>(LineSettings(line_.near_end()).c_ospeed);
}

bool ModbusSlave::HasTwoStopBits() const {
  return (LineSettings(line_.near_end()).c_cflag & CSTOPB) != 0;
}

void ModbusSlave::Serve(const std::stop_token& stop) {
  for (std::uint8_t request[MODBUS_RTU_MAX_ADU_LENGTH]; !stop.stop_requested();) {
    const int size = modbus_receive(context_.get(), request);
    if (size <= 0 || is_silent) continue;
    std::this_thread::sleep_for(time_to_answer.load());
    const std::lock_guard lock(mutex_);
    requests_ << QByteArrayView(request, size).toByteArray().toHex(' ');
    modbus_reply(context_.get(), request, size, tables_.get());
  }
}

}  // namespace qelora::test
