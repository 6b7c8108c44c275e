/*
 * Turns the embedded JSON files into a table of interfaces, and uses the resulting types to check
 * values and to make blank ones. On first use, the reader parses all files, then resolves each
 * type text into a shared `Type` whose members point to further types. Lookups split a wire name
 * at its last dot and search that table. Checking and blanking both walk the type graph
 * recursively, so a change to how a kind is represented must be made in both.
 */
#include "Protocol.h"

#include "ProtocolFiles.h"

#include <json/reader.h>
#include <json/writer.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <map>
#include <memory>
#include <stdexcept>

namespace sample {
namespace {

// Returns an object's keys in the order of the source text. jsoncpp itself sorts them.
std::vector<std::string> keysAsWritten(const Json::Value& object) {
    // A missing section arrives here as null, which has no member names, so it counts as empty.
    // The sort relies on the source offsets that the parser stores in each value.
    std::vector<std::string> keys = object.getMemberNames();
    std::sort(keys.begin(), keys.end(), [&](const std::string& left, const std::string& right) {
        return object[left].getOffsetStart() < object[right].getOffsetStart();
    });
    return keys;
}

// The result points into the vector, so it is valid only as long as the vector isn't changed.
template <class Named>
const Named* findNamed(const std::vector<Named>& all, const std::string& name) {
    const auto found = std::find_if(all.begin(), all.end(), [&](const Named& one) { return one.name == name; });
    return found == all.end() ? nullptr : &*found;
}

/// Reads the protocol files, and owns their types.
class Reader {
public:
    Reader() {
        Json::CharReaderBuilder builder;
        Json::CharReaderBuilder::strictMode(&builder.settings_);
        const std::unique_ptr<Json::CharReader> reader(builder.newCharReader());
        // All files are parsed before any is interpreted, because a type may refer to a file that
        // comes later.
        for (const auto& [file, text] : protocolFiles()) {
            std::string errors;
            if (!reader->parse(text.data(), text.data() + text.size(), &m_Files[file], &errors)) {
                throw std::runtime_error("protocol/" + file + ".json: " + errors);
            }
        }
        for (const auto& [file, content] : m_Files) {
            // The other files only supply types, which are read when something refers to them.
            if (content.isMember("interface")) {
                m_Interfaces.push_back(interface(file, content));
            }
        }
        // The types and interfaces have copied what they need, so the JSON can go.
        m_Files.clear();
    }

    const std::vector<Interface>& interfaces() const { return m_Interfaces; }

private:
    Interface interface(const std::string& file, const Json::Value& content) {
        Interface interface {
            content["interface"].asString(), content["served by"] == "application", {}, {}
        };
        for (const std::string& name : keysAsWritten(content["operations"])) {
            const Json::Value& operation = content["operations"][name];
            const Type* error = operation.isMember("error") ? type(file, operation["error"].asString()) : nullptr;
            interface.operations.push_back(
                {name, record(file, operation["args"]), record(file, operation["result"]), error});
        }
        for (const std::string& name : keysAsWritten(content["attributes"])) {
            interface.attributes.push_back({name, record(file, content["attributes"][name])});
        }
        return interface;
    }

    // Also builds variants, whose alternatives are written like members. The name stays empty for
    // arguments, results and statuses, which aren't entered in `m_Types`.
    Type record(const std::string& file, const Json::Value& members, const std::string& name = {},
                Type::Kind kind = Type::Record) {
        Type record{kind, name, 0, {}, {}};
        for (const std::string& member : keysAsWritten(members)) {
            record.members.push_back({member, type(file, members[member].asString())});
        }
        return record;
    }

    /// Returns the type that `text` refers to within `file`.
    const Type* type(const std::string& file, const std::string& text) {
        // The forms are tried in turn: basic type, "bytes", list, map, and finally a defined name.
        // Lists and maps call this function again for their parts.
        static const std::map<std::string, std::pair<Type::Kind, int>> basics{
            {"bool", {Type::Bool, 0}},        {"string", {Type::String, 0}},   {"float", {Type::Real, 32}},
            {"double", {Type::Real, 64}},     {"int16", {Type::Signed, 16}},   {"int32", {Type::Signed, 32}},
            {"int64", {Type::Signed, 64}},    {"uint8", {Type::Unsigned, 8}},  {"uint16", {Type::Unsigned, 16}},
            {"uint32", {Type::Unsigned, 32}}, {"uint64", {Type::Unsigned, 64}}};
        const auto between = [&](std::size_t begin, std::size_t end) {
            return type(file, text.substr(begin, end - begin));
        };

        if (const auto basic = basics.find(text); basic != basics.end()) {
            return keep({basic->second.first, text, basic->second.second, {}, {}});
        }
        if (text == "bytes") {
            // Both spellings thus yield the same `Type` object.
            return type(file, "list<uint8>");
        }
        if (text.rfind("list<", 0) == 0) {
            const Type* element = between(5, text.size() - 1);
            // The name is rebuilt from the element's full name. In the file InfoTypes,
            // "list<Image>" becomes "list<InfoTypes::Image>", so equal short names from different
            // files can't be confused.
            return keep({Type::List, "list<" + element->name + '>', 0, {{"element", element}}, {}});
        }
        if (text.rfind("map<", 0) == 0) {
            // In "map<string, list<uint8>>" the comma is at 10, so the key is characters 4 to 9,
            // "string", and the value starts at 12 and stops before the last '>', "list<uint8>".
            // The first comma ends the key, so a key can't be a map itself.
            const std::size_t comma = text.find(", ");
            const Type* key = between(4, comma);
            const Type* value = between(comma + 2, text.size() - 1);
            const std::string name = "map<" + key->name + ", " + value->name + '>';
            return keep({Type::Map, name, 0, {{"key", key}, {"value", value}}, {}});
        }
        // A name without "::" belongs to the file that mentions it.
        const std::size_t colons = text.find("::");
        const Type* defined = colons == std::string::npos
                                  ? definedType(file, text)
                                  : definedType(text.substr(0, colons), text.substr(colons + 2));
        if (!defined) {
            throw std::runtime_error("protocol/" + file + ".json: there is no type '" + text + "'");
        }
        return defined;
    }

    /// Returns null if the file defines no such type.
    const Type* definedType(const std::string& file, const std::string& name) {
        // Types are kept under their full name, so each definition is converted once. It is kept
        // only after its members are resolved, so a definition must not contain itself, not even
        // through a list.
        const std::string fullName = file + "::" + name;
        if (const auto known = m_Types.find(fullName); known != m_Types.end()) {
            return &known->second;
        }
        if (m_Files.count(file) == 0) {
            return nullptr;
        }
        const Json::Value& content = m_Files.at(file);
        if (content["records"].isMember(name)) {
            return keep(record(file, content["records"][name], fullName));
        }
        if (content["variants"].isMember(name)) {
            return keep(record(file, content["variants"][name], fullName, Type::Variant));
        }
        Type enumeration{Type::Enumeration, fullName, 0, {}, {}};
        for (const Json::Value& enumerator : content["enumerations"][name]) {
            enumeration.enumerators.push_back(enumerator.asString());
        }
        // An enumeration without enumerators counts as undefined. `blank` depends on this when it
        // takes the first one.
        return enumeration.enumerators.empty() ? nullptr : keep(enumeration);
    }

    // Map nodes don't move when others are added, so the pointers stay valid. A name that is
    // already present keeps its first object, which lets a pointer serve as the type's identity.
    const Type* keep(const Type& type) { return &m_Types.try_emplace(type.name, type).first->second; }

    std::map<std::string, Json::Value> m_Files;
    std::map<std::string, Type> m_Types;
    std::vector<Interface> m_Interfaces;
};

/// Collects the protocol violations in a value.
class Checker {
public:
    explicit Checker(std::string place) : m_Place(std::move(place)) {}

    // Looks inside a value only if its outer shape fits, so a wrong value gives one complaint
    // instead of one for each missing part. The quoted JSON is cut to 80 characters.
    void check(const Type& type, const Json::Value& value) {
        if (!fits(type, value)) {
            Json::StreamWriterBuilder writer;
            writer["indentation"] = "";
            complain(Json::writeString(writer, value).substr(0, 80) + " is not a valid " +
                     (type.name.empty() ? "record" : type.name));
        } else if (type.kind == Type::List || type.kind == Type::Map) {
            checkElements(type, value);
        } else if (type.kind == Type::Record || type.kind == Type::Variant) {
            checkMembers(type, value);
        }
    }

    // Can be called only on an expiring checker, since it moves the list out.
    std::vector<std::string> complaints() && { return std::move(m_Complaints); }

private:
    /// Returns whether the value matches the type, without checking its elements or members.
    static bool fits(const Type& type, const Json::Value& value) {
        // jsoncpp's isInt64 also accepts a real number such as 3.0, so the stored type is examined
        // as well.
        const bool isWhole = value.type() == Json::intValue || value.type() == Json::uintValue;
        const auto largest = [&](auto widest) {
            // Shifts the 64-bit maximum down to the type's width: for int16, by 48 to 32767, which
            // makes the minimum -32768; for uint8, by 56 to 255.
            return std::numeric_limits<decltype(widest)>::max() >> (64 - type.bits);
        };
        switch (type.kind) {
            case Type::Bool:
                return value.isBool();
            case Type::Signed:
                return isWhole && value.isInt64() && value.asInt64() <= largest(Json::Int64{}) &&
                       value.asInt64() >= -largest(Json::Int64{}) - 1;
            case Type::Unsigned:
                return isWhole && value.isUInt64() && value.asUInt64() <= largest(Json::UInt64{});
            case Type::Real:
                // Whole numbers pass too, because isDouble accepts them. Something like 1e39 fits
                // a double but is too large for a float.
                return value.isDouble() &&
                       (type.bits == 64 || std::abs(value.asDouble()) <= std::numeric_limits<float>::max());
            case Type::String:
                return value.isString();
            case Type::List:
                return value.isArray();
            case Type::Map:
                // A map travels as an array of [key, value] pairs, so its keys needn't be strings.
                // `checkElements` relies on the pair size checked here.
                return value.isArray() && std::all_of(value.begin(), value.end(), [](const Json::Value& pair) {
                           return pair.isArray() && pair.size() == 2;
                       });
            case Type::Record:
                // Null stands for a record without members, which is also what `blank` returns for
                // one.
                return value.isObject() || (value.isNull() && type.members.empty());
            case Type::Enumeration:
                return value.isString() &&
                       std::count(type.enumerators.begin(), type.enumerators.end(), value.asString()) != 0;
            case Type::Variant:
                // Only the number of keys is checked here; `checkMembers` finds out whether the
                // key is a known alternative.
                return value.isObject() && value.size() == 1;
        }
        return false;
    }

    void checkElements(const Type& type, const Json::Value& array) {
        for (Json::ArrayIndex index = 0; index < array.size(); ++index) {
            const std::string step = '[' + std::to_string(index) + ']';
            if (type.kind == Type::List) {
                checkPart(step, *type.members[0].type, array[index]);
            } else {
                checkPart(step + ".key", *type.members[0].type, array[index][0]);
                checkPart(step + ".value", *type.members[1].type, array[index][1]);
            }
        }
    }

    void checkMembers(const Type& type, const Json::Value& object) {
        for (const Member& member : type.members) {
            if (object.isMember(member.name)) {
                checkPart('.' + member.name, *member.type, object[member.name]);
            } else if (type.kind == Type::Record) {
                // A variant holds a single alternative, so the absence of the others is no
                // complaint.
                complain("'" + member.name + "' is missing");
            }
        }
        for (const std::string& key : object.getMemberNames()) {
            if (!findNamed(type.members, key)) {
                complain("'" + key + "' is unknown");
            }
        }
    }

    // Extends the path for the nested check and then cuts it back, so that the next sibling starts
    // from the same place. Element 2 of a list at "args.points" is reported as "args.points[2]".
    void checkPart(const std::string& step, const Type& type, const Json::Value& value) {
        m_Place += step;
        check(type, value);
        m_Place.resize(m_Place.size() - step.size());
    }

    void complain(const std::string& text) { m_Complaints.push_back(m_Place + ": " + text); }

    std::string m_Place;
    std::vector<std::string> m_Complaints;
};

}  // namespace

const std::vector<Interface>& protocol() {
    // The language makes concurrent first calls wait for one reader. If reading throws, the next
    // call tries again.
    static const auto* const reader = new Reader;  // never destroyed: a business logic may be a static object itself
    return reader->interfaces();
}

const Interface* findInterface(const std::string& name) {
    return findNamed(protocol(), name);
}

const Operation* findOperation(const std::string& method) {
    const Interface* interface = findInterface(interfaceOf(method));
    return interface ? findNamed(interface->operations, memberOf(method)) : nullptr;
}

const Attribute* findAttribute(const std::string& signal) {
    const Interface* interface = findInterface(interfaceOf(signal));
    return interface ? findNamed(interface->attributes, memberOf(signal)) : nullptr;
}

std::string interfaceOf(const std::string& name) {
    // "com.corvane.navigation.Lifecycle.Stop" gives everything before ".Stop", and `memberOf`
    // gives "Stop". Without a dot, both return the whole name: here npos means up to the end, and
    // there npos + 1 wraps to 0.
    return name.substr(0, name.rfind('.'));
}

std::string memberOf(const std::string& name) {
    return name.substr(name.rfind('.') + 1);
}

std::vector<std::string> check(const Type& type, const Json::Value& value, const std::string& place) {
    Checker checker(place);
    checker.check(type, value);
    return std::move(checker).complaints();
}

Json::Value blank(const Type& type) {
    // Starts as null and becomes an object with the first member assigned, so a record without
    // members stays null.
    Json::Value object;
    switch (type.kind) {
        case Type::Bool:
            return false;
        case Type::Signed:
        case Type::Unsigned:
        case Type::Real:
            // An integer zero serves for real numbers as well, since `check` accepts it.
            return 0;
        case Type::String:
            return "";
        case Type::List:
        case Type::Map:
            return Json::arrayValue;
        case Type::Enumeration:
            return type.enumerators.front();
        case Type::Variant:
            object[type.members.front().name] = blank(*type.members.front().type);
            break;
        case Type::Record:
            for (const Member& member : type.members) {
                object[member.name] = blank(*member.type);
            }
            break;
    }
    return object;
}

}  // namespace sample
