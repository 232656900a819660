#pragma once

#include <QString>
#include <functional>

class QLineEdit;

namespace qelora::activex {

enum class Sign { kAny, kPositive };

using EntryRule = std::function<bool(const QString& text)>;

/// Any notation that `platform::ParseNumber` reads.
bool IsNumber(const QString& text);

/// Has the box keep to texts that fit. Whatever is typed stands until the entry ends, since the rest of it would be
/// another value without a refused key. An entry that does not fit then gives way to the text from before it.
void RestrictEntry(QLineEdit* box, EntryRule fits);
void RestrictToNumber(QLineEdit* box, Sign sign = Sign::kAny);

/// For a box whose owner brings the former value back: only lets `WillGiveWay` know what fits.
void ExpectEntry(QLineEdit* box, EntryRule fits = IsNumber);

/// Whether what is typed in the box would give way to its former value if the entry ended now.
bool WillGiveWay(const QLineEdit& box);

}  // namespace qelora::activex
