#pragma once

#include <thread>

#include "devices/devhub/converter/identity.h"

namespace qelora::devhub::converter {

/// Makes a module show itself while the server is stopped: it runs without sensor supplies, and on types 14 and 15 one
/// lit input goes to and fro. Its end puts the inputs and supplies back.
class blinker {
 public:
  explicit blinker(const Identity& identity);

  /// Gives a block that was read meanwhile the inputs and supplies that the module will get back.
  void PutBack(qxadc::DeviceInfoBlock& block) const;

 private:
  void Run(const std::stop_token& stop, int type) const;

  const OpenedModule module_;
  const std::optional<qxadc::DeviceInfoBlock> saved_;
  std::jthread thread_;
};

/// The input that is lit at a step: 0, 1, ... `inputs` - 1, and back.
int LitInput(int step, int inputs);

}  // namespace qelora::devhub::converter
