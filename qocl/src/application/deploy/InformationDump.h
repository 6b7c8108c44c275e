#pragma once

namespace qo::app::deploy {

/// The manager type whose creation makes a full dump.
constexpr const char* logFactoriesName = "LogFactories";

/// Logs every manager type of this process with what it needs and offers, which takes an instance of each one for a
/// moment. Types that run without an agent are only asked when `full` is set.
void dumpInformation(bool full);

}  // namespace qo::app::deploy
