#pragma once

#include <QString>
#include <array>
#include <vector>

/// The pieces of a column formula, for the evaluator and for the editor's colours.
namespace qelora::recbrowse {

inline constexpr int kLongestFormula = 200;

enum class Function { kLn, kLg, kExp, kSqr, kSqrt, kSin, kCos, kMin, kMax };

/// In the order of `Function`, as the menu writes them. A formula may have any letter case.
inline constexpr std::array kFunctionNames{"Ln", "Lg", "Exp", "Sqr", "Sqrt", "Sin", "Cos", "Min", "Max"};

/// The column number of "<#>", which counts the rows from 1.
inline constexpr int kRowNumbers = -1;

enum class TokenKind {
  kNumber,
  kColumn,
  kFunction,
  kOperator,
  kBracket,
  kBlank,
  kUnknownName,
  kUnknownColumn,
  kUnknownSign,
};

struct Token {
  TokenKind kind;
  int start;
  QString text;
  int code = 0;  ///< The column's number, or the `Function`.
};

std::vector<Token> SplitFormula(const QString& formula);

/// "<X>", "<Y1>" or "<#>".
QString ColumnReference(int number);

}  // namespace qelora::recbrowse
