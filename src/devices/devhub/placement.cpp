#include "devices/devhub/placement.h"

#include "platform/registry.h"

namespace qelora::devhub {
namespace {

/// Calls `visit(value name, member)` for all that is stored.
void VisitPlacement(Placement& placement, auto visit) {
  visit("CX", placement.size.rwidth());
  visit("CY", placement.size.rheight());
  visit("Maximized", placement.maximized);
  visit("Detailed", placement.detailed);
  visit("Autosave", placement.autosave);
}

platform::RegistryKey PlacementKey() {
  return platform::RegistryKey(platform::Hive::kCurrentUser, QString(platform::kSuiteKey) + "\\devhub");
}

}  // namespace

Placement LoadPlacement() {
  Placement placement;
  VisitPlacement(placement, [key = PlacementKey()](const char* name, auto& value) {
    bool is_number = false;
    const int stored = key.Read(name).value_or("").toInt(&is_number);
    if (is_number) value = stored;
  });
  return placement;
}

void SavePlacement(const Placement& placement) {
  Placement saved = placement;
  VisitPlacement(saved,
                 [key = PlacementKey()](const char* name, int value) { key.Write(name, QString::number(value)); });
}

}  // namespace qelora::devhub
