#pragma once

class QLineEdit;

namespace qelora::activex {

enum class Sign { kAny, kPositive };

/// Has the box keep to numbers, in every notation that `platform::ParseNumber` reads. Whatever is typed stands until
/// the entry ends, since the rest of it would be another number without a refused key. An entry that is none then gives
/// way to the text from before it.
void RestrictToNumber(QLineEdit* box, Sign sign = Sign::kAny);

}  // namespace qelora::activex
