#pragma once

#include <algorithm>

#include "server/shared/server_info.h"

namespace qelora::dataport {

/// The records behind one entry of the list. The indexes that link them come from other processes, so they are held
/// within their arrays.
class ChannelView {
 public:
  ChannelView(server::ServerInfoS& info, int channel) : info_(info), channel_(channel) {}

  server::ChanEntryS& entry() const { return info_.ChanEntry[channel_]; }
  server::ChanParamS& parameters() const { return At(info_.ChanParam, entry().ParamIndex); }
  server::FileChanS& file() const { return info_.FileChan[channel_]; }
  server::ModuleS& adc_module() const { return At(info_.Module, entry().ModuleIndex); }
  server::ModuleS& dac_module() const { return At(info_.ModuleDac, entry().ModuleIndex); }

  bool Is(server::ChannelKind kind) const { return entry().Kind == kind; }
  /// Its facts come from a played file's header.
  bool IsPlayed() const { return server::ListsRecord(info_) && !server::IsPublished(entry().Kind); }
  /// Its full scale is kept in a module's counts.
  bool IsLive() const { return !server::ListsRecord(info_) && !server::IsPublished(entry().Kind); }

 private:
  template <typename Record, std::size_t kCount>
  static Record& At(std::array<Record, kCount>& records, int index) {
    return records[std::clamp<int>(index, 0, kCount - 1)];
  }

  server::ServerInfoS& info_;
  int channel_;
};

}  // namespace qelora::dataport
