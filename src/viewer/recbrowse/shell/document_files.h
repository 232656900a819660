#pragma once

#include <QStringList>
#include <memory>

#include "viewer/recbrowse/view/results_view.h"

/// Opening and saving documents, with the dialogs and messages of it.
namespace qelora::recbrowse {

/// Empty when the user cancels.
QString AskOpenPath(QWidget* parent);

/// Null, and the user is told, for a file that cannot be read.
std::shared_ptr<CRecbrowseDoc> OpenDocumentFile(QWidget* parent, const QString& path);

enum class SaveName { kOwn, kAsked };

/// A document whose file is of another kind, such as a signal, or holds more than the table, or that has none, is saved
/// under a name that is asked for. False when the user cancels, and after a failure, of which the user is told.
bool SaveDocumentFile(CRecbrowseView& view, SaveName name);

/// Offers to save what was edited. False when the user would rather keep the document open.
bool MayDiscard(CRecbrowseView& view);

/// The last four that were opened or saved, the newest first.
QStringList RecentFiles();

}  // namespace qelora::recbrowse
