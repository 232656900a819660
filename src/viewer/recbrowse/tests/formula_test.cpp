#include "viewer/recbrowse/data/formula.h"

#include <gmock/gmock.h>

#include "support/process.h"

namespace qelora::recbrowse {
namespace {

/// X of 3000 rows, Y1 of 2500 and Y2 of 2100: several stretches, and a part of one.
ResultData ThreeColumns() {
  ResultData data;
  data.ObtainColumn(0).values = Series<float>(Ramp{0, 0.001, 3000});
  for (int row = 0; row < 2500; ++row) data.ObtainColumn(1).values.Set(row, 1 + row / 512.0f);
  for (int row = 0; row < 2100; ++row) data.ObtainColumn(2).values.Set(row, 9 - row / 256.0f);
  return data;
}

TEST(Formula, AgreesWithNumpy) {
  const std::pair<QString, QString> cases[] = {{"sqrt(<Y1>+<Y2>)", "sqrt(a + b)"},
                                               {"<y1> - <Y2> - 1,5", "a - b - 1.5"},
                                               {"-<Y1>/<Y2>/.5*-2", "-a / b / .5 * -2"},
                                               {"Ln(<Y1>)+LG(<Y2>)*exp(-<X>)", "log(a) + log10(b) * exp(-x)"},
                                               {"sin(<Y1>)*(2+<X>)-cos(sqr(<Y2>))", "sin(a) * (2 + x) - cos(b * b)"},
                                               {"(<Y1>-min(<Y1>))/max(<Y2>*<#>)", "(a - a.min()) / (b * n).max()"},
                                               {"=foo(<Y2>)", "b"},
                                               {QString("(<Y1>+1)/(").repeated(10) + "<Y2>" + QString(10, ')'),
                                                QString("(a + 1) / (").repeated(10) + 'b' + QString(10, ')')}};
  QStringList expressions;
  for (const auto& [formula, expression] : cases) expressions << expression;
  const std::vector<double> expected = test::PythonNumbers(R"(
import sys
from numpy import *
n = arange(1, 2101); x = (n - 1) / 1000; a = 1 + (n - 1) / 512; b = 9 - (n - 1) / 256
for expression in sys.argv[1:]: print(*eval(expression)))",
                                                           expressions);
  ASSERT_EQ(expected.size(), 2100 * std::size(cases));
  for (std::size_t next = 0; const auto& [formula, expression] : cases) {
    ResultData data = ThreeColumns();
    ASSERT_TRUE(EvaluateFormula(formula, 5, data)) << formula.toStdString();
    ASSERT_EQ(data.Length(5), 2100);
    for (const float value : data.FindColumn(5)->values.Stored()) {
      ASSERT_NEAR(value, expected[next], 1e-5 * std::max(1.0, std::abs(expected[next]))) << formula.toStdString();
      ++next;
    }
  }
}

TEST(Formula, GivesAsManyRowsAsItsOperandsHave) {
  ResultData data = ThreeColumns();
  ASSERT_TRUE(EvaluateFormula("5", 3, data) && EvaluateFormula("<#>", 4, data));
  EXPECT_THAT(data.FindColumn(3)->values.Stored(), testing::AllOf(testing::SizeIs(3000), testing::Each(5)));
  EXPECT_EQ(data.FindColumn(4)->values[2999], 3000);
  ASSERT_TRUE(EvaluateFormula("<Y4>/max(<Y4>)+0*<Y2>", 4, data));
  EXPECT_THAT(data.FindColumn(4)->values.Stored().subspan(2099, 2), testing::ElementsAre(1, 2101));
}

TEST(Formula, WhatCannotBeComputedChangesNothing) {
  for (const char* formula :
       {"", "(<Y1>", ")<Y1>(", "<Y1>^2", "<Y1>+", "<Y1> 2", "<Y7>", "<Y200>", "<Y1", "1e5", "1.2.3", "sin 1"}) {
    ResultData data = ThreeColumns();
    EXPECT_FALSE(EvaluateFormula(formula, 1, data) || EvaluateFormula(formula, 3, data)) << formula;
    EXPECT_EQ(data.ColumnLimit(), 3);
    EXPECT_EQ(data.FindColumn(1)->values[512], 2);
  }
}

}  // namespace
}  // namespace qelora::recbrowse
