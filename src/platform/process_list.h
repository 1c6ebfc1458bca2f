#pragma once

#include <string>
#include <vector>

std::vector<int> listProcesses();
std::vector<int> listChildProcesses(int process);

// The path of the program that a process runs. Empty when it is gone or another user's.
std::string getProcessImagePath(int process);
