#include <qo/base/config/Section.h>
#include <qo/base/log/Context.h>
#include <qo/base/strings/Text.h>

#include <iterator>
#include <mutex>
#include <ostream>

namespace qo::base::config {

struct Section::Content {
    explicit Content(std::string name) : name(std::move(name)) {}

    const std::string name;
    std::mutex mutex;  // guards the map; never held while logging
    Values values;
};

Section::Section(std::string name) : m_Content(std::make_shared<Content>(std::move(name))) {}

const std::string& Section::getName() const {
    return m_Content->name;
}

bool Section::hasKey(std::string_view key) const {
    const std::lock_guard lock(m_Content->mutex);
    return m_Content->values.count(key) != 0;
}

Value Section::getValue(std::string_view key) const {
    const std::lock_guard lock(m_Content->mutex);
    const auto found = m_Content->values.find(key);
    return found != m_Content->values.end() ? found->second : Value(std::vector<std::string>());
}

Section::Values Section::getValues() const {
    const std::lock_guard lock(m_Content->mutex);
    return m_Content->values;
}

std::size_t Section::getValueCount() const {
    const std::lock_guard lock(m_Content->mutex);
    return m_Content->values.size();
}

std::pair<std::string, Value> Section::getValueAt(std::size_t index) const {
    const std::lock_guard lock(m_Content->mutex);
    if (index >= m_Content->values.size()) {
        return {};
    }
    return *std::next(m_Content->values.begin(), static_cast<std::ptrdiff_t>(index));
}

std::string Section::getString(std::string_view key, std::string_view defaultValue) const {
    return getValue(key).getString(0, defaultValue);
}

bool Section::getBool(std::string_view key, bool defaultValue) const {
    return getValue(key).getBool(0, defaultValue);
}

std::uint16_t Section::getUInt16(std::string_view key, std::uint16_t defaultValue) const {
    return getValue(key).getUInt16(0, defaultValue);
}

std::int32_t Section::getInt(std::string_view key, std::int32_t defaultValue) const {
    return getValue(key).getInt(0, defaultValue);
}

std::uint32_t Section::getUInt(std::string_view key, std::uint32_t defaultValue) const {
    return getValue(key).getUInt(0, defaultValue);
}

std::int64_t Section::getInt64(std::string_view key, std::int64_t defaultValue) const {
    return getValue(key).getInt64(0, defaultValue);
}

std::uint64_t Section::getUInt64(std::string_view key, std::uint64_t defaultValue) const {
    return getValue(key).getUInt64(0, defaultValue);
}

std::uint32_t Section::getHex(std::string_view key, std::uint32_t defaultValue) const {
    return getValue(key).getHex(0, defaultValue);
}

float Section::getFloat(std::string_view key, float defaultValue) const {
    return getValue(key).getFloat(0, defaultValue);
}

double Section::getDouble(std::string_view key, double defaultValue) const {
    return getValue(key).getDouble(0, defaultValue);
}

Color Section::getColor(std::string_view key, Color defaultValue) const {
    return getValue(key).getColor(0, defaultValue);
}

void Section::set(std::string_view key, std::string text, bool overwrite) {
    const std::string name(key);
    const Value value({text});
    std::unique_lock lock(m_Content->mutex);
    const auto [entry, isNew] = m_Content->values.try_emplace(name, value);
    if (isNew) {
        return;
    }
    const Value previous = overwrite ? std::exchange(entry->second, value) : Value();
    lock.unlock();
    if (overwrite) {
        log::contextOf<Section>().debug("Key '%s': overwrite %s with {\"%s\"}", name.c_str(),
                                        previous.toString().c_str(), text.c_str());
    } else {
        log::contextOf<Section>().debug("Key '%s': not set with {\"%s\"}", name.c_str(), text.c_str());
    }
}

void Section::append(std::string_view key, std::string text) {
    const std::lock_guard lock(m_Content->mutex);
    m_Content->values.try_emplace(std::string(key), std::vector<std::string>()).first->second.append(std::move(text));
}

void Section::dump() const {
    const std::string name = getName().substr(0, 1024);  // the log cuts there too, but formats all of it for each key
    const Values values = getValues();
    log::contextOf<Section>().debug("Section %s contains %zu values", name.c_str(), values.size());
    for (const auto& [key, value] : values) {
        log::contextOf<Section>().debug("%s.%s = %s", name.c_str(), key.c_str(), value.toString().c_str());
    }
}

void Section::writeTo(std::ostream& stream, bool skipIncludeKeys) const {
    stream << '[' << getName() << "]\n";
    for (const auto& [key, value] : getValues()) {
        if (!skipIncludeKeys || !isIncludeKey(key)) {
            value.writeTo(stream, key);
        }
    }
}

bool Section::isIncludeKey(std::string_view key) const {
    return (key == "config" || key == "include" || key == "bincfg") &&
           strings::equals(getName(), "main", strings::Case::insensitive);
}

}  // namespace qo::base::config
