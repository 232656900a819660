#include "recording/reader/settings.h"

#include "platform/text.h"
#include "server/shared/server_info.h"

namespace qelora::reader {

void Validate(ReaderSettings& settings) {
  platform::TerminateField(settings.folder);
  if (settings.folder[0] != '/') std::ranges::fill(settings.folder, 0);
  settings.real_time = settings.real_time != 0;
  settings.continuous = settings.continuous != 0;
  if (settings.graph_channel < 0 || settings.graph_channel >= server::kMaxChannels) settings.graph_channel = 0;
}

}  // namespace qelora::reader
