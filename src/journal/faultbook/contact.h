#pragma once

#include <QString>
#include <array>

namespace qelora::faultbook {

/// The fields of the user's business card, in the order of the form, the report and the contact file.
inline constexpr std::array kContactLabels = {
    "Название организации:", "Контактное лицо:", "Электронная почта:", "Контактный телефон:"};
inline constexpr int kMostContactCharacters = 299;

using Contact = std::array<QString, kContactLabels.size()>;

/// Empty fields when the contact file is missing, of another size or another program's.
Contact ReadContactFile();

/// A failure is noted in the journal.
void WriteContactFile(const Contact& contact);

}  // namespace qelora::faultbook
