#pragma once

#include <map>
#include <utility>
#include <vector>

#include "devices/devhub/converter/identity.h"

namespace qelora::devhub::converter {

/// What the user has changed of modules' inputs, rates and clocks since devices.cfg was last saved. It acts at once,
/// but whenever the server looks for modules or the file changes, it gives each what that says.
class UnsavedSettings {
 public:
  using Block = qxadc::DeviceInfoBlock;

  void Add(int type, int serial, const Block& before, const Block& after);
  /// After that it gives back the edits that this undid, and spares what others have switched. Returns whether there
  /// were any.
  bool GiveBack(const server::ServerInfoS& info);
  /// Those of modules that are there are in the file now. One that is away may have been left with a page still open.
  void ForgetPresent(const server::ServerInfoS& info);
  /// For one that is cancelled while its module is away.
  void ReturnTo(const UnsavedSettings& earlier) { edits_ = earlier.edits_; }

 private:
  struct Edit {
    Block before;
    Block after;
  };

  static void Repeat(const Edit& edit, Block& block);

  std::map<std::pair<int, int>, Edit> edits_;  ///< By type and serial number.
  std::vector<Identity> modules_;              ///< The server's at the last call of `GiveBack`.
};

}  // namespace qelora::devhub::converter
