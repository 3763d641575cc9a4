#include "base/json/value.hpp"

namespace zorv::json {

namespace {

const Value null_value;
const Array no_elements;
const Object no_members;

} // namespace

std::optional<bool> Value::boolean() const {
    const auto* value = std::get_if<bool>(&data_);
    return value ? std::optional(*value) : std::nullopt;
}

std::optional<u64> Value::whole() const {
    const auto* value = std::get_if<u64>(&data_);
    return value ? std::optional(*value) : std::nullopt;
}

std::optional<f64> Value::number() const {
    if (const auto* value = std::get_if<f64>(&data_)) return *value;
    if (const auto* value = std::get_if<u64>(&data_)) return static_cast<f64>(*value);
    if (const auto* value = std::get_if<i64>(&data_)) return static_cast<f64>(*value);
    return {};
}

std::optional<std::string_view> Value::text() const {
    const auto* value = std::get_if<std::string>(&data_);
    return value ? std::optional<std::string_view>(*value) : std::nullopt;
}

const Array& Value::array() const {
    const auto* value = std::get_if<Array>(&data_);
    return value ? *value : no_elements;
}

const Object& Value::object() const {
    const auto* value = std::get_if<Object>(&data_);
    return value ? *value : no_members;
}

const Value* Value::find(std::string_view key) const {
    const Object& members = object();
    const auto member = members.find(key);
    return member == members.end() ? nullptr : &member->second;
}

const Value& Value::operator[](std::string_view key) const {
    const Value* member = find(key);
    return member ? *member : null_value;
}

const Value& Value::operator[](std::size_t index) const {
    const Array& elements = array();
    return index < elements.size() ? elements[index] : null_value;
}

Object& Value::make_object() {
    if (!std::holds_alternative<Object>(data_)) data_ = Object{};
    return std::get<Object>(data_);
}

} // namespace zorv::json
