#pragma once

#include <gtest/gtest.h>

#include <QString>
#include <QTest>
#include <cmath>
#include <functional>
#include <optional>

namespace qelora::test {

/// Types the text in place of what the box holds, key by key in any script. The entry does not end.
inline void Retype(QWidget& box, const QString& text) {
  box.setFocus();
  QTest::keyClick(&box, Qt::Key_A, Qt::ControlModifier);
  QTest::keyClick(&box, Qt::Key_Delete);
  for (const QChar c : text) QTest::sendKeyEvent(QTest::Click, &box, Qt::Key(c.toUpper().unicode()), QString(c), {});
}

/// Has every notation of a number typed into a box. `enter` types a text, ends the entry and returns the number that
/// the program then has: all of what was typed, or for what is no number the one from before. Numbers outside the
/// limits are left out.
inline void ExpectTypedNumbers(double lowest, double highest, const std::function<double(const QString&)>& enter) {
  const struct {
    const char* text;
    std::optional<double> number;
  } cases[] = {{"0,25", 0.25},
               {"2e-1", 0.2},
               {"2,5", 2.5},
               {"12.5", 12.5},
               {"1,25E+1", 12.5},
               {"1 234", 1234},
               {"1\u00A0234,5", 1234.5},
               {"7e", std::nullopt},
               {"1 2", std::nullopt},
               {"1,234.5", std::nullopt},
               {"1/8", std::nullopt},
               {"12x3", std::nullopt},
               {"10 мс", std::nullopt},
               {"", std::nullopt}};
  for (const auto& [text, number] : cases) {
    if (number && (*number < lowest || *number > highest)) continue;
    const double before = enter("20");
    const double expected = number.value_or(before);
    EXPECT_NEAR(enter(text), expected, 1e-6 * std::abs(expected)) << '"' << text << '"';
  }
  EXPECT_NE(enter("-5"), 5);
}

}  // namespace qelora::test
