#include <qo/iface/adaptor/jsonws/Codec.h>

#include <algorithm>
#include <cstring>
#include <limits>
#include <string_view>

namespace qo::iface::adaptor::jsonws::detail {
namespace {

template <class T>
bool readUnsigned(const Json::Value& source, T& target) {
    if (!source.isUInt()) {
        return false;
    }
    const Json::UInt number = source.asUInt();
    target = static_cast<T>(number);
    return number <= std::numeric_limits<T>::max();
}

}  // namespace

void write(Json::Value& target, bool value) {
    target = Json::Value(value);
}
void write(Json::Value& target, std::int32_t value) {
    target = Json::Value(Json::Int{value});
}
void write(Json::Value& target, std::uint32_t value) {
    target = Json::Value(Json::UInt{value});
}
void write(Json::Value& target, std::int64_t value) {
    target = Json::Value(Json::Int64{value});
}
void write(Json::Value& target, std::uint64_t value) {
    target = Json::Value(Json::UInt64{value});
}
void write(Json::Value& target, double value) {
    target = Json::Value(value);
}
void write(Json::Value& target, const std::string& value) {
    target = Json::Value(value);
}

void write(Json::Value& target, const std::vector<std::uint8_t>& value) {
    Json::Value array(Json::arrayValue);
    for (const std::uint8_t byte : value) {
        array.append(Json::Value(Json::Int{byte}));
    }
    target = std::move(array);
}

void write(Json::Value& target, const Enumerator* table, std::size_t size, std::int32_t number) {
    const Enumerator* const end = table + size;
    const Enumerator* const found =
        std::find_if(table, end, [number](const Enumerator& one) { return one.number() == number; });
    // The names are constants, so the value needs no copy of them.
    target = Json::Value(Json::StaticString(found == end ? "" : found->name().data()));
}

bool read(const Json::Value& source, bool& target) {
    if (!source.isBool()) {
        return false;
    }
    target = source.asBool();
    return true;
}

bool read(const Json::Value& source, std::uint8_t& target) {
    return readUnsigned(source, target);
}
bool read(const Json::Value& source, std::uint16_t& target) {
    return readUnsigned(source, target);
}
bool read(const Json::Value& source, std::uint32_t& target) {
    return readUnsigned(source, target);
}

bool read(const Json::Value& source, std::int16_t& target) {
    std::int32_t number = 0;
    if (!read(source, number) || number < std::numeric_limits<std::int16_t>::min() ||
        number > std::numeric_limits<std::int16_t>::max()) {
        return false;
    }
    target = static_cast<std::int16_t>(number);
    return true;
}

bool read(const Json::Value& source, std::int32_t& target) {
    if (!source.isInt()) {
        return false;
    }
    target = source.asInt();
    return true;
}

bool read(const Json::Value& source, std::int64_t& target) {
    if (!source.isInt64()) {
        return false;
    }
    target = source.asInt64();
    return true;
}

bool read(const Json::Value& source, std::uint64_t& target) {
    if (!source.isUInt64()) {
        return false;
    }
    target = source.asUInt64();
    return true;
}

bool read(const Json::Value& source, float& target) {
    if (!source.isDouble()) {
        return false;
    }
    target = source.asFloat();
    return true;
}

bool read(const Json::Value& source, double& target) {
    if (!source.isDouble()) {
        return false;
    }
    target = source.asDouble();
    return true;
}

bool read(const Json::Value& source, std::string& target) {
    const char* begin = nullptr;
    const char* end = nullptr;
    if (!source.isString() || !source.getString(&begin, &end)) {
        return false;
    }
    target.assign(begin, end);
    return true;
}

bool read(const Json::Value& source, std::vector<std::uint8_t>& target) {
    target.clear();
    if (!source.isArray()) {
        return false;
    }
    target.reserve(source.size());
    for (const Json::Value& item : source) {
        std::uint8_t byte = 0;
        if (!read(item, byte)) {
            return false;
        }
        target.push_back(byte);
    }
    return true;
}

const Enumerator* read(const Json::Value& source, const Enumerator* table, std::size_t size) {
    const char* begin = nullptr;
    const char* end = nullptr;
    if (!source.isString() || !source.getString(&begin, &end)) {
        return nullptr;
    }
    const std::string_view name(begin, static_cast<std::size_t>(end - begin));
    const Enumerator* const found =
        std::find_if(table, table + size, [name](const Enumerator& one) { return one.name() == name; });
    return found == table + size ? nullptr : found;
}

Json::Value& makeMember(Json::Value& object, const char* name) {
    return object[Json::StaticString(name)];
}

const Json::Value& findMember(const Json::Value& object, const char* name) {
    const Json::Value* const found = object.find(name, name + std::strlen(name));
    return found == nullptr ? Json::Value::nullSingleton() : *found;
}

}  // namespace qo::iface::adaptor::jsonws::detail
