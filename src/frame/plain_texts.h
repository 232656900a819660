#pragma once

#include <QObject>

namespace qelora::frame {

/// Installed on the application, it shows the texts of all labels, message boxes and tool tips as they are. Qt would
/// take one such as "<img src=...>" for markup and read the file that it names, if need be without end; and the name of
/// a channel or a file may come from anybody.
class PlainTexts : public QObject {
 protected:
  bool eventFilter(QObject* watched, QEvent* event) override;
};

}  // namespace qelora::frame
