#pragma once

#include <netinet/in.h>

#include <QString>
#include <optional>
#include <vector>

#include "viewer/recbrowse/data/signal_descriptor.h"

namespace qelora::recbrowse {

/// Where the viewer keeps its settings in the user's registry.
inline constexpr char kProfileKey[] = "Software\\QEL\\recbrowse\\";

struct ArchiveServer {
  bool HasProxy() const { return proxy.s_addr != 0; }

  QString name;
  in_addr address{};
  in_addr proxy{};
  std::vector<SignalDescriptor> channels = {};  ///< As last listed.
  bool was_asked = false;                       ///< For its channels, since the program's start.
};

/// "10.0.0.5", or "10.0.0.5<10.0.0.1" for a server behind that proxy; ">" serves too. The text is also the name.
std::optional<ArchiveServer> ParseServer(const QString& text);

std::vector<ArchiveServer> LoadServerList();

/// Of more than ten servers, those that were asked for their channels and listed none are left out.
void SaveServerList(const std::vector<ArchiveServer>& servers);

}  // namespace qelora::recbrowse
