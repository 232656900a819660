#include "net/netpublish/command_line.h"

#include "platform/numbers.h"

namespace qelora::netpublish {

CommandLine ParseCommandLine(const QStringList& arguments) {
  constexpr int kVerboseLevel = 3;
  CommandLine line{net::ParseStartOptions(arguments)};
  bool expects_level = false;
  for (const QString& argument : arguments) {
    const std::optional<QString> name = net::SwitchOf(argument);
    if (name == "v") {
      line.log_level = kVerboseLevel;
    } else if (name == "z" || name == "z+" || name == "z-") {
      line.compresses = name != "z-";
    } else if (!name && expects_level) {
      line.log_level = static_cast<int>(platform::LeadingInteger(argument).value_or(0));
    } else if (!name && line.description.isEmpty()) {
      line.description = argument;
    }
    expects_level = name == "v";
  }
  return line;
}

}  // namespace qelora::netpublish
