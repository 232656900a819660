#pragma once

#include <QString>

/// The shaker files and example profiles that come with the suite.
namespace qelora::shaker {

QString TemplatePath(const QString& name);

/// Copies a template into the folder of settings, unless a file of that name is there, which may be the user's work.
/// False when there is none afterwards.
bool CopyTemplate(const QString& name);

/// Whether the program runs on the example rig. Only there may the templates stand in for the user's own shaker and
/// profile: no real shaker is ever driven by limits that nobody chose.
bool IsExampleRun();

}  // namespace qelora::shaker
