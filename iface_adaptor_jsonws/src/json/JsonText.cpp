/*
 * Writes a jsoncpp value as compact JSON text, without the line feed FastWriter would append.
 */
#include <qo/iface/adaptor/jsonws/JsonText.h>

#include <json/writer.h>

namespace qo::iface::adaptor::jsonws {

JsonText JsonText::of(const Json::Value& value) {
    Json::FastWriter writer;
    writer.omitEndingLineFeed();
    return JsonText(writer.write(value));
}

}  // namespace qo::iface::adaptor::jsonws
