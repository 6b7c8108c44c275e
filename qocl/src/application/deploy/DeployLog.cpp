#include "DeployLog.h"

#include <atomic>
#include <cstdint>

namespace qo::app::deploy {

namespace {

NDeployLog::ResourceKind kindOf(manager::Kind kind) {
    return static_cast<NDeployLog::ResourceKind>(static_cast<int>(kind) + 1);
}

void describe(const std::vector<Role>& roles, google::protobuf::RepeatedPtrField<NDeployLog::Role>* records) {
    for (const Role& role : roles) {
        NDeployLog::Role* record = records->Add();
        record->set_pattern(role.interfacePattern);
        record->set_rolename(role.name);
        record->set_taste(role.taste);
    }
}

void describe(const manager::Desire& desire, const std::string& name, NDeployLog::Resource* record) {
    record->set_kind(kindOf(desire.kind));
    record->set_name(name);
    record->set_required(desire.required);
}

void describeWiring(const DeployInfo& info, NDeployLog::Deployable* record) {
    record->set_created(true);
    record->set_assigned(info.assigned);
    record->set_wiretime(info.wiringTime.count());
    for (const manager::Conjunction& offer : info.published) {
        NDeployLog::Resource* published = record->add_published();
        published->set_kind(kindOf(offer.getKind()));
        published->set_name(offer.getRole());
    }
    for (const manager::Desire& desire : info.desires) {
        describe(desire, desire.resolvedName, record->add_desires());
    }
    auto provider = info.providers.begin();
    for (const manager::Conjunction& conjunction : info.wired) {
        NDeployLog::Resource* wired = record->add_wired();
        wired->set_kind(kindOf(conjunction.getKind()));
        wired->set_name(conjunction.getName());
        wired->set_provider(*provider++);
    }
    for (const manager::Desire& desire : info.missing) {
        describe(desire, desire.name, record->add_missing());
    }
}

void describe(const DeployInfo& info, NDeployLog::Deployable* record) {
    record->set_name(info.name);
    if (info.alias != info.name) {
        record->set_alias(info.alias);
    }
    if (!info.serviceAgent.empty()) {
        record->set_serviceagent(info.serviceAgent);
    }
    if (info.startupDelay.count() != 0) {
        record->set_startupdelay(static_cast<std::uint32_t>(info.startupDelay.count()));
    }
    if (info.optional) {
        record->set_optional(true);
    }
    if (info.instance) {
        describeWiring(info, record);
    }
    if (info.ambiguityCount != 0) {
        record->set_ambiguities(info.ambiguityCount);
    }
    describe(info.exportRoles, record->mutable_exportroles());
    describe(info.importRoles, record->mutable_importroles());
}

}  // namespace

NDeployLog::DeployLog makeDeployLog(const std::string& scriptName, const std::vector<DeployInfo>& infos, bool success) {
    static std::atomic<std::uint32_t> starts{0};
    NDeployLog::DeployLog log;
    log.set_deploycount(++starts);
    log.set_scriptname(scriptName);
    log.set_success(success);
    for (const DeployInfo& info : infos) {
        describe(info, log.add_deployables());
    }
    return log;
}

}  // namespace qo::app::deploy
