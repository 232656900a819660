#pragma once

#include <QAbstractButton>
#include <QBoxLayout>
#include <QDialog>
#include <vector>

#include "registration/autolog/setup/recording_parameters.h"

namespace qelora::autolog {

/// Edits the `DataOption` bits.
class Write_Options : public QDialog {
 public:
  Write_Options(std::uint16_t options, QWidget* parent);

  /// Without the bits that it does not know.
  std::uint16_t Options() const;

 private:
  struct Choice {
    const char* text;
    std::uint16_t bit;  ///< 0 for "none of the others".
  };

  QWidget* NewChoices(const QString& title, std::initializer_list<Choice> choices, std::uint16_t options);
  void AddButton(QAbstractButton* button, std::uint16_t bit, bool is_checked, QBoxLayout& layout);

  std::vector<std::pair<QAbstractButton*, std::uint16_t>> buttons_;
};

}  // namespace qelora::autolog
