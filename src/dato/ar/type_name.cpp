#include "dato/ar/type_name.h"

#include <boost/algorithm/string/erase.hpp>
#include <boost/algorithm/string/replace.hpp>
#include <boost/core/demangle.hpp>

std::string cppTypeName(const std::type_info& type) {
    static const auto& stringName =
        *new std::string(boost::core::demangle(typeid(std::string).name()));

    std::string name = boost::core::demangle(type.name());
    boost::algorithm::replace_all(name, stringName, "std::string");
    boost::algorithm::erase_all(name, " ");
    return name;
}
