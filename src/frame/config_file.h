#pragma once

#include <QString>

class QWidget;

/// Files that settings refer to by a bare name. They always lie in the configuration folder, whichever folder the user
/// has looked into; `pathctl::ConfigPath` gives their paths.
namespace qelora::frame {

struct ConfigFileKind {
  const char* title;
  const char* filter;
  const char* suffix;  ///< without its point
};

/// A bare name; empty when the user cancels.
QString AskConfigFileToOpen(QWidget* parent, const ConfigFileKind& kind);
/// The same, once the user has agreed to create or replace the file of that name in the configuration folder.
QString AskConfigFileToSave(QWidget* parent, const ConfigFileKind& kind);

/// A question with OK and Cancel, of which the second is the default.
bool Confirm(QWidget* parent, const QString& title, const QString& question);

}  // namespace qelora::frame
