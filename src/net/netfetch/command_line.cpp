#include "net/netfetch/command_line.h"

namespace qelora::netfetch {

CommandLine ParseCommandLine(const QStringList& arguments) {
  CommandLine line{net::ParseStartOptions(arguments)};
  for (const QString& argument : arguments) {
    const std::optional<QString> name = net::SwitchOf(argument);
    const QString text = name.value_or(argument);
    if (!text.isEmpty() && text.front().isDigit())
      (name ? line.disconnect : line.connect).push_back(ParseAddress(text));
  }
  return line;
}

}  // namespace qelora::netfetch
