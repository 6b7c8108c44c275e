#include <qo/base/config/Section.h>

namespace qo::base::config {

const Value& Section::find(std::string_view key) const {
    static const Value empty;
    if (!m_Values) {
        return empty;
    }
    const auto found = m_Values->find(key);
    return found == m_Values->end() ? empty : found->second;
}

bool Section::hasKey(std::string_view key) const {
    return m_Values && m_Values->find(key) != m_Values->end();
}

std::string Section::getString(std::string_view key, std::string_view defaultValue) const {
    return find(key).getString(0, defaultValue);
}

bool Section::getBool(std::string_view key, bool defaultValue) const {
    return find(key).getBool(0, defaultValue);
}

std::int32_t Section::getInt(std::string_view key, std::int32_t defaultValue) const {
    return find(key).getInt(0, defaultValue);
}

std::uint32_t Section::getUInt(std::string_view key, std::uint32_t defaultValue) const {
    return find(key).getUInt(0, defaultValue);
}

std::uint16_t Section::getUInt16(std::string_view key, std::uint16_t defaultValue) const {
    return find(key).getUInt16(0, defaultValue);
}

std::uint32_t Section::getHex(std::string_view key, std::uint32_t defaultValue) const {
    return find(key).getHex(0, defaultValue);
}

}  // namespace qo::base::config
