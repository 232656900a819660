#include "viewer/recbrowse/data/formula.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <limits>
#include <variant>

#include "dsp/arithmetic.h"
#include "dsp/vectorised.h"
#include "platform/huge_pages.h"
#include "platform/numbers.h"
#include "viewer/recbrowse/data/formula_tokens.h"

namespace qelora::recbrowse {
namespace {

struct Constant {
  float value;
};
struct ColumnOperand {
  int number;
};
enum class Operator : char { kAdd = '+', kSubtract = '-', kMultiply = '*', kDivide = '/' };

/// A node of a formula's tree.
struct Term {
  std::variant<Constant, ColumnOperand, Operator, Function> action;
  std::vector<Term> operands = {};
};

/// Recursive descent. The formula's length bounds the depth.
class FormulaParser {
 public:
  explicit FormulaParser(const QString& formula) : tokens_(SplitFormula(formula)) {
    // Stray signs are passed over, but for one that would change the meaning.
    std::erase_if(tokens_, [](const Token& token) {
      return token.kind == TokenKind::kBlank || (token.kind == TokenKind::kUnknownSign && token.text != "^");
    });
  }

  std::optional<Term> Parse() {
    Term sum = Sum();
    return failed_ || next_ < tokens_.size() ? std::nullopt : std::optional(std::move(sum));
  }

  /// The numbers of the columns that it names.
  const std::vector<int>& Columns() const { return columns_; }

 private:
  /// The next token, if it is one of the signs; else 0.
  char Take(QStringView signs) {
    if (next_ == tokens_.size() || !signs.contains(tokens_[next_].text.front())) return 0;
    return tokens_[next_++].text.front().toLatin1();
  }

  Term Fail() {
    failed_ = true;
    return {Constant{0}};
  }

  Term Chain(QStringView signs, Term (FormulaParser::*operand)()) {
    Term left = (this->*operand)();
    while (const char sign = Take(signs)) left = {Operator{sign}, {std::move(left), (this->*operand)()}};
    return left;
  }

  Term Sum() { return Chain(u"+-", &FormulaParser::Product); }
  Term Product() { return Chain(u"*/", &FormulaParser::Factor); }

  Term Bracketed() {
    if (!Take(u"(")) return Fail();
    Term inner = Sum();
    return Take(u")") ? inner : Fail();
  }

  Term Factor() {
    if (const char sign = Take(u"+-")) return {Operator{sign}, {{Constant{0}}, Factor()}};
    if (next_ == tokens_.size()) return Fail();
    if (tokens_[next_].kind == TokenKind::kBracket) return Bracketed();
    switch (const Token& token = tokens_[next_++]; token.kind) {
      case TokenKind::kNumber: {
        const std::optional<double> number = platform::ParseNumber(token.text);
        return number ? Term{Constant{static_cast<float>(*number)}} : Fail();
      }
      case TokenKind::kColumn:
        columns_.push_back(token.code);
        return {ColumnOperand{token.code}};
      case TokenKind::kFunction:
        return {Function{token.code}, {Bracketed()}};
      case TokenKind::kUnknownName:
        return Bracketed();
      default:
        return Fail();
    }
  }

  std::vector<Token> tokens_;
  std::size_t next_ = 0;
  std::vector<int> columns_;
  bool failed_ = false;
};

/// 0 when a column is missing or empty. Without any, constants go along X and row numbers along the longest column.
int FormulaPointCount(std::vector<int> columns, const ResultData& data) {
  if (columns.empty()) return data.Length(kXColumn);
  std::erase(columns, kRowNumbers);
  int count = data.LongestColumn();
  for (const int number : columns) count = std::min(count, data.FindColumn(number) ? data.Length(number) : 0);
  return count;
}

/// Works in stretches that stay in the processor's cache, so a long column is passed over once whatever the formula.
class CCalculation {
 public:
  static constexpr int kStretchRows = 1024;
  using Stretch = std::array<float, kStretchRows>;

  CCalculation(const ResultData& data, int count) : data_(data), count_(count) {}

  /// Hands over all rows of a term in order, each stretch with its first row.
  void Run(const Term& term, const std::function<void(int, std::span<const float>)>& take) const {
    Stretch values;
    for (int first = 0; first < count_; first += kStretchRows) {
      Calculate(term, first, values);
      take(first, std::span(values).first(std::min(kStretchRows, count_ - first)));
    }
  }

  /// Replaces each minimum and maximum by its value: they need all rows before any row can be computed.
  void ResolveExtremes(Term& term) const {
    for (Term& operand : term.operands) ResolveExtremes(operand);
    const Function* function = std::get_if<Function>(&term.action);
    if (!function || (*function != Function::kMin && *function != Function::kMax)) return;
    const bool smallest = *function == Function::kMin;
    float extreme = std::numeric_limits<float>::quiet_NaN();
    Run(term.operands[0], [&](int, std::span<const float> values) {
      for (const float value : values) {
        if (std::isnan(extreme) || (smallest ? value < extreme : value > extreme)) extreme = value;
      }
    });
    term = {Constant{extreme}};
  }

 private:
  void Calculate(const Term& term, int first, Stretch& out) const {
    if (!term.operands.empty()) Calculate(term.operands[0], first, out);
    if (const auto* constant = std::get_if<Constant>(&term.action)) {
      out.fill(constant->value);
    } else if (const auto* column = std::get_if<ColumnOperand>(&term.action)) {
      (column->number == kRowNumbers ? row_numbers_ : data_.FindColumn(column->number)->values).Read(first, out);
    } else if (const auto* function = std::get_if<Function>(&term.action)) {
      Apply(*function, out);
    } else {
      Stretch right;
      Calculate(term.operands[1], first, right);
      Combine(std::get<Operator>(term.action), out, right);
    }
  }

  QELORA_VECTORISED static void Combine(Operator sign, Stretch& __restrict left, const Stretch& __restrict right) {
    const auto each = [&](auto operation) {
      for (int i = 0; i < kStretchRows; ++i) left[i] = operation(left[i], right[i]);
    };
    switch (sign) {
      case Operator::kAdd:
        return each(std::plus());
      case Operator::kSubtract:
        return each(std::minus());
      case Operator::kMultiply:
        return each(std::multiplies());
      case Operator::kDivide:
        return each(std::divides());
    }
  }

  static void Apply(Function function, Stretch& values) {
    const auto each = [&](auto operation) { std::ranges::transform(values, values.begin(), operation); };
    switch (function) {
      case Function::kLn:
        return each([](float x) { return std::log(x); });
      case Function::kLg:
        return each([](float x) { return std::log10(x); });
      case Function::kExp:
        return each([](float x) { return std::exp(x); });
      case Function::kSqr:
        return dsp::Square(values);
      case Function::kSqrt:
        return dsp::SquareRoot(std::span<float>(values));
      case Function::kSin:
        return each([](float x) { return std::sin(x); });
      case Function::kCos:
        return each([](float x) { return std::cos(x); });
      case Function::kMin:
      case Function::kMax:
        return;
    }
  }

  const ResultData& data_;
  const int count_;
  const Series<float> row_numbers_{Ramp{1, 1, count_}};
};

}  // namespace

bool EvaluateFormula(const QString& formula, int target, ResultData& data) {
  if (formula.size() > kLongestFormula || data.IsDateColumn(target)) return false;
  FormulaParser parser(formula);
  std::optional<Term> term = parser.Parse();
  const int count = term ? FormulaPointCount(parser.Columns(), data) : 0;
  if (count == 0) return false;

  const CCalculation calculation(data, count);
  calculation.ResolveExtremes(*term);
  // A row depends on no other row by now, so the target may be among the operands.
  std::vector<float>& result = data.ObtainColumn(target).values.Edit();
  const std::jthread clearing = platform::ReserveInHugePages(result, count);
  calculation.Run(*term, [&](int first, std::span<const float> values) {
    const std::span<const float> over = values.first(std::min(values.size(), result.size() - first));
    std::ranges::copy(over, result.begin() + first);
    result.insert(result.end(), over.end(), values.end());
  });
  data.applied_formulas.push_back({target, formula});
  return true;
}

}  // namespace qelora::recbrowse
