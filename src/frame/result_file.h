#pragma once

#include <QDateTime>
#include <QString>
#include <functional>
#include <optional>

class QWidget;

/// What the instruments' result files have in common. Write one with `platform::WriteTextFile`, and pass a failure to
/// `CDialog_QEL::ShowSaveError`.
namespace qelora::frame {

/// For who saves before the first result.
inline constexpr char kNoResultToSaveText[] = "Записывать нечего: результата ещё нет";

struct ResultDialog {
  /// The dialog proposes this, the next free number in the result folder, and the extension.
  QString prefix;
  QString extension = ".dtu";
  QString title = "Записать результаты в файл";
  QString filter = "Файл результатов (*.dtu);;Все файлы (*)";
  /// For a dialog that offers several kinds of file: all share one series of numbers, and the proposal has no
  /// extension.
  bool numbers_any_extension = false;
  /// The proposed number is filled up with zeros to so many digits.
  int fewest_digits = 1;
};

/// Asks where to save, in the result folder, and before overwriting. Empty when the user cancels.
std::optional<QString> AskResultPath(QWidget* parent, const ResultDialog& options);
/// The same without waiting: `save` is called unless the user cancels.
void OpenResultDialog(QWidget* parent, const ResultDialog& options, const std::function<void(const QString&)>& save);

struct ResultHeader {
  QString title;
  QString channel;
  QString comment;
  QString details;  ///< the range, the resolution and the like
  QDateTime time = QDateTime::currentDateTime();
};

/// The six lines, each with its "\n", with which a result file begins: the four texts, the date and the time.
/// A line break inside a text becomes a blank, because readers count these lines.
QString HeaderLines(const ResultHeader& header);

/// A row of captions or units, without its end. A tab or a line break inside one becomes a blank.
QString ColumnLine(QStringList captions);

/// The date and time lines, without their ends, for files whose header is arranged differently.
QString DateLine(const QDateTime& time);
QString TimeLine(const QDateTime& time);

}  // namespace qelora::frame
