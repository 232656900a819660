#include "analysis/windows/child_windows.h"

#include <algorithm>

#include "analysis/windows/function_window.h"
#include "analysis/windows/pass_through_window.h"
#include "analysis/windows/spectrogram_window.h"
#include "frame/dialog_qel.h"

namespace qelora::analysis {
namespace {

enum class Form { kFunction, kFlat, kRelief, kPassThrough, kProvided };

struct KindTraits {
  Form form;
  Quantity quantity;
};

KindTraits TraitsOf(WindowKind kind) {
  using enum WindowKind;
  static const std::map<WindowKind, KindTraits> kTraits{
      {kRealGraph, {Form::kFunction, Quantity::kReal}},
      {kImaginaryGraph, {Form::kFunction, Quantity::kImaginary}},
      {kPhaseGraph, {Form::kFunction, Quantity::kPhase}},
      {kCoherenceGraph, {Form::kFunction, Quantity::kCoherence}},
      {kResponseGraph, {Form::kFunction, Quantity::kResponse}},
      {kCepstrum, {Form::kFunction, Quantity::kCepstrum}},
      {kSpectrogram, {Form::kFlat, Quantity::kLevel}},
      {kRealSpectrogram, {Form::kFlat, Quantity::kReal}},
      {kImaginarySpectrogram, {Form::kFlat, Quantity::kImaginary}},
      {kCoherenceSpectrogram, {Form::kFlat, Quantity::kCoherence}},
      {kSpectrogram3D, {Form::kRelief, Quantity::kLevel}},
      {kRealSpectrogram3D, {Form::kRelief, Quantity::kReal}},
      {kImaginarySpectrogram3D, {Form::kRelief, Quantity::kImaginary}},
      {kCoherenceSpectrogram3D, {Form::kRelief, Quantity::kCoherence}},
      {kPassThrough, {Form::kPassThrough, Quantity::kLevel}},
      {kNyquist, {Form::kProvided, {}}},
      {kNyquist3D, {Form::kProvided, {}}},
  };
  return kTraits.at(kind);
}

unsigned BitOf(Quantity quantity) {
  return 1U << static_cast<int>(quantity);
}

/// The bit of the quantity that `Feed` hands to such a window, if any.
unsigned FedBit(WindowKind kind) {
  const KindTraits traits = TraitsOf(kind);
  return traits.form == Form::kProvided ? 0 : BitOf(traits.quantity);
}

}  // namespace

ChildWindows::ChildWindows(Analyser analyser, frame::CDialog_QEL& host, glchart::CGlchartCtrl& main_chart)
    : context_{analyser, host, main_chart} {
  connect(&host, &QDialog::finished, this, &ChildWindows::CloseAll);
  // One record after another has its channels at the same places, and often under the same names.
  connect(&host.port(), &dataport::CDataportCtrl::FileMode, this, &ChildWindows::ClearHistories);
}

ChildWindows::~ChildWindows() {
  CloseAll();
}

void ChildWindows::Provide(WindowKind kind, Factory factory) {
  factories_[kind] = std::move(factory);
}

void ChildWindows::Describe(const SpectrumInfo& info) {
  const SpectrumInfo earlier = std::exchange(context_.info, info);
  if (!info.Continues(earlier)) ClearHistories();
  for (const auto& [kind, window] : windows_) {
    if (window->IsOpen()) window->Retitle();
  }
}

void ChildWindows::ClearHistories() {
  RestartTime();
  for (const auto& [kind, window] : windows_) {
    if (window->IsOpen()) window->Reset();
  }
}

void ChildWindows::SetPreferences(const WindowPreferences& preferences) {
  const WindowPreferences earlier = std::exchange(context_.preferences, preferences);
  for (const auto& [kind, window] : windows_) {
    if (window->IsOpen()) window->FollowPreferences(earlier);
  }
}

void ChildWindows::SetOpen(WindowKind kind, bool open) {
  if (open == IsOpen(kind)) return;
  if (!open) return Find(kind)->Close();
  Obtain(kind).Open();
  RenewWanted();
}

bool ChildWindows::HasOpenSpectrogram() const {
  return std::ranges::any_of(windows_, [](const auto& entry) {
    const Form form = TraitsOf(entry.first).form;
    return entry.second->IsOpen() && (form == Form::kFlat || form == Form::kRelief);
  });
}

ChildWindow* ChildWindows::Find(WindowKind kind) const {
  const auto found = windows_.find(kind);
  return found != windows_.end() && found->second->IsOpen() ? found->second.get() : nullptr;
}

bool ChildWindows::Wants(Quantity quantity) const {
  return wanted_ & BitOf(quantity);
}

void ChildWindows::Feed(Quantity quantity, std::span<const float> values, Fed fed) {
  if (values.empty()) return;
  for (const auto& [kind, window] : windows_) {
    if (fed == Fed::kAgain && TraitsOf(kind).form != Form::kFunction) continue;
    if (window->IsOpen() && window->IsRunning() && FedBit(kind) == BitOf(quantity)) window->Feed(values);
  }
}

void ChildWindows::MoveTo(double end_s) {
  Skip(clock_.Take(end_s, context_.info.row_step_s).blank);
}

void ChildWindows::Skip(int results) {
  if (results <= 0) return;
  for (const auto& [kind, window] : windows_) {
    if (window->IsOpen() && window->IsRunning()) window->Skip(results);
  }
}

ChildWindow& ChildWindows::Obtain(WindowKind kind) {
  if (!windows_.contains(kind)) {
    std::unique_ptr<ChildWindow> window = Make(kind);
    connect(window.get(), &ChildWindow::Closed, this, &ChildWindows::RenewWanted);
    windows_[kind] = std::move(window);
  }
  return *windows_[kind];
}

std::unique_ptr<ChildWindow> ChildWindows::Make(WindowKind kind) {
  const auto [form, quantity] = TraitsOf(kind);
  switch (form) {
    case Form::kFunction: {
      auto window = std::make_unique<FunctionWindow>(context_, quantity);
      connect(window.get(), &FunctionWindow::OwnNoiseToggled, this, &ChildWindows::OwnNoiseToggled);
      return window;
    }
    case Form::kFlat:
      return std::make_unique<SpectrogramWindow>(context_, SpectrogramForm::kFlat, quantity);
    case Form::kRelief:
      return std::make_unique<SpectrogramWindow>(context_, SpectrogramForm::kRelief, quantity);
    case Form::kPassThrough:
      return std::make_unique<PassThroughWindow>(context_);
    case Form::kProvided:
      break;
  }
  return factories_.at(kind)(context_);
}

void ChildWindows::RenewWanted() {
  unsigned wanted = 0;
  for (const auto& [kind, window] : windows_) {
    if (window->IsOpen()) wanted |= FedBit(kind);
  }
  wanted_ = wanted;
}

void ChildWindows::CloseAll() {
  for (const auto& [kind, window] : windows_) window->Close();
}

}  // namespace qelora::analysis
