// Which sinks the events of the SMTP service go to. A sink is due when its class is registered and its engine has a
// module: without one an engine refuses to start, and every mail would ask for it in vain. The library is
// `sink_bindings`. What fails raises an exception that tells why.
#pragma once

#include <string>
#include <string_view>

namespace setup {

// Binds each sink that is due. What an event is bound to already stays.
void BindSinks(const std::u16string& product_key);
bool AreSinksBound(const std::u16string& product_key);

// The program that binds and unbinds a single sink, and the names that it takes. Two of them are no events here.
constexpr char kBinderProgram[] = "sinkbinder";
constexpr const char* kSinkNames[] = {"inboundsink", "outsink", "smtpinboundrcpt", "smtpinbounddata",
                                      "smtpinboundbdat"};

// Its INI file has a section for each name, with the virtual server that the sink is for. There is only one.
std::string BinderFile();
constexpr char kInstanceKey[] = "Instance";
constexpr int kOnlyInstance = 1;
int InstanceOf(std::string_view name);

void AddSink(const std::u16string& product_key, std::string_view name);  // if it is due
void RemoveSink(const std::u16string& product_key, std::string_view name);

}  // namespace setup
