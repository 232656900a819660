#include "automation/Filtration/plan.h"

#include "automation/Filtration/units.h"

namespace qelora::filtration {
namespace {

using Plans = std::vector<std::optional<FilterPlan>>;

/// Plans the filters upstream first.
const FilterPlan& PlanOf(int filter, const Settings& settings, const frame::ChannelList& channels, Plans& plans) {
  if (plans[filter]) return *plans[filter];
  const FilterRecord& record = settings.filters[filter];
  FilterPlan& plan = plans[filter].emplace();
  const std::optional<int> root = RootChannel(settings, filter, channels);
  if (!root) {
    plan.source_name = "нет источника";
    plan.design = {record.stages, channels[channels.FindOwn(filter).value_or(-1)].rate_hz};
    return plan;
  }

  plan.upstream = Upstream(settings, filter, channels);
  const frame::ChannelInfo& listed = channels[record.channel];
  const frame::ChannelDescription source =
      plan.upstream ? PlanOf(*plan.upstream, settings, channels, plans).output
                    : frame::ChannelDescription{listed.name,      listed.unit,      listed.rate_hz, listed.max_level,
                                                listed.min_level, listed.reference, listed.number};
  const Product product = ApplyUnitRules(IsSlow(source.rate_hz) ? Mode::kLinear : record.stages.mode, source);
  plan.source = {record.channel, listed.Ref(), source.rate_hz};
  plan.source_name = source.name;
  plan.root_channel = *root;
  plan.design = {record.stages, source.rate_hz, product.unit_class};
  plan.output = product.description;
  plan.output.name = record.Name();
  return plan;
}

}  // namespace

std::vector<FilterPlan> PlanFilters(const Settings& settings, const frame::ChannelList& channels) {
  Plans known(kMostFilters);
  std::vector<FilterPlan> plans;
  for (int filter = 0; filter < settings.filter_count; ++filter) {
    plans.push_back(PlanOf(filter, settings, channels, known));
  }
  return plans;
}

}  // namespace qelora::filtration
