#pragma once

#include <qo/comm/InterfaceType.h>
#include <qo/iface/adaptor/jsonws/Message.h>

#include <cstddef>
#include <string>
#include <vector>

namespace qo::iface::adaptor::jsonws {

/// The wire's names for all lines of an interface's table, made once.
template <class Line>
std::vector<MessageAddress> addressesOf(const std::string& component, const comm::InterfaceType& type,
                                        const Line* lines, std::size_t count) {
    std::vector<MessageAddress> addresses;
    addresses.reserve(count);
    for (std::size_t index = 0; index < count; ++index) {
        addresses.push_back({component, std::string(type.name) + '.' + lines[index].name});
    }
    return addresses;
}

/// The names of those whose records have secret members. The type is a CalledInterface or a ServedInterface.
template <class Interface>
std::vector<std::string> secretNamesOf(const Interface& type, const std::vector<MessageAddress>& operations,
                                       const std::vector<MessageAddress>& attributes) {
    std::vector<std::string> names;
    for (std::size_t index = 0; index < operations.size(); ++index) {
        if (type.operations[index].secret) {
            names.push_back(operations[index].name);
        }
    }
    for (std::size_t index = 0; index < attributes.size(); ++index) {
        if (type.attributes[index].secret) {
            names.push_back(attributes[index].name);
        }
    }
    return names;
}

}  // namespace qo::iface::adaptor::jsonws
