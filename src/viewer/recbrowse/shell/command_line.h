#pragma once

#include <QStringList>

namespace qelora::recbrowse {

struct CommandLine {
  enum class Action {
    kOpen,   ///< The files, or a new document when there are none.
    kPrint,  ///< The first file.
    kNothing,
  };

  Action action = Action::kOpen;
  QStringList files = {};
  QString printer = {};  ///< Empty for the default one.

  bool operator==(const CommandLine&) const = default;
};

/// `arguments` are those after the program's name. Only a whole word is a switch, since paths begin with "/" too.
CommandLine ParseCommandLine(const QStringList& arguments);

/// Prints the report of a file without a window. A printer that ends in ".pdf" is a file to write. Returns what went
/// wrong, or an empty text.
QString PrintFile(const QString& path, const QString& printer_name);

}  // namespace qelora::recbrowse
