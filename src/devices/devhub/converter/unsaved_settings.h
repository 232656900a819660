#pragma once

#include <map>
#include <span>
#include <utility>
#include <vector>

#include "formats/devices_config.h"
#include "qxadc/qxadc.h"
#include "server/shared/server_info.h"

namespace qelora::devhub::converter {

/// What the user has changed of modules' inputs and rates since devices.cfg was last saved. It acts at once, but
/// whenever the server looks for modules, it gives each what the file says.
class UnsavedSettings {
 public:
  using Block = qxadc::DeviceInfoBlock;

  void Add(int type, int serial, const Block& before, const Block& after);
  /// For each change of the server's modules: gives back the edits that it undid, and spares what others have switched.
  void GiveBack(const server::ServerInfoS& info, std::span<const formats::DeviceConfig> file);
  bool IsEmpty() const { return modules_.empty(); }
  void Clear() { modules_.clear(); }

 private:
  struct Edit {
    Block before;
    Block after;
  };
  struct Module {
    std::vector<Edit> edits;
    bool is_there = true;
  };

  static void Repeat(const Edit& edit, Block& block);

  std::map<std::pair<int, int>, Module> modules_;  ///< By type and serial number.
};

}  // namespace qelora::devhub::converter
