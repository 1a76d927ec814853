#include "didu/testkit/older/shared_secrets.h"

#include <fstream>
#include <map>
#include <sstream>
#include <stdexcept>

namespace
{

std::map<std::string, std::string> ReadValues(const std::string &path)
{
    std::map<std::string, std::string> values;
    std::ifstream file(path);
    for (std::string line; std::getline(file, line);) {
        std::istringstream words(line);
        std::string name, equals, value;
        if (words >> name >> equals >> value && equals == "=")
            values[name] = value;
    }
    return values;
}

SharedSecrets Read(const std::string &path)
{
    const std::map<std::string, std::string> values = ReadValues(path);
    const auto value = [&](const char *name) {
        const auto found = values.find(name);
        if (found == values.end())
            throw std::runtime_error(path + " has no " + name);
        return FromHex(found->second);
    };
    return {value("pin_proof_block"), value("pin_transport_key"), value("key_transport_key"),
            value("device_key")};
}

} // namespace

std::string ExampleSecretsFile()
{
    return DIDU_EXAMPLE_SECRETS;
}

const SharedSecrets &ExampleSecrets()
{
    static const SharedSecrets secrets = Read(ExampleSecretsFile());
    return secrets;
}
