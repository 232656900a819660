#pragma once

#include <QWidget>
#include <cstdint>
#include <optional>
#include <vector>

class QCheckBox;

namespace qelora::devhub {

/// Numbered check boxes for the lines of a port, under a caption whose own box tells whether all, some or none are set.
/// A click on that sets all lines, unless all are set. The boxes are named `name` and `name` + " 1" and so on.
class CCheckGroupBox : public QWidget {
  Q_OBJECT

 public:
  CCheckGroupBox(const QString& name, const QString& caption, int lines);

  std::uint32_t Flags() const;
  /// Without flags the boxes stay as they are.
  void SetFlags(std::optional<std::uint32_t> flags);

 signals:
  /// The user has switched the lines of the mask.
  void Clicked(std::uint32_t mask);

 private:
  std::uint32_t AllLines() const;

  QCheckBox* const caption_;
  std::vector<QCheckBox*> boxes_;
};

}  // namespace qelora::devhub
