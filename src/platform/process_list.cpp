#include "platform/process_list.h"

#include "host/process.h"

std::vector<int> listProcesses() {
    return host::processes();
}
std::vector<int> listChildProcesses(int process) {
    return host::childrenOf(process);
}

std::string getProcessImagePath(int process) {
    auto program = host::programOf(process);
    return program ? *std::move(program) : "";
}
