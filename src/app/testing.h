#pragma once

#include <gtest/gtest.h>

#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <string>
#include <thread>
#include <vector>

#include "config/ini_file_config_db.h"
#include "config/testing.h"
#include "host/process.h"
#include "host/testing.h"

// An installation of the agent in a folder of its own. Programs there see no other.
class Installation : public testing::Test {
protected:
    // The program is installed as the agent's.
    explicit Installation(const std::string& program = host::builtFile("harlen-client"),
                          const std::string& folder = "agent")
        : m_folder(folder) {
        std::filesystem::create_directories(path(folder));
        install(program, "harlen-client");
        install(host::builtFile("harlen-installer"), "harlen-installer");
        install(host::builtFile("harlen-ui.so"), "harlen-ui.so");
        m_settings.setValue("appdata", path("data"));
        m_settings.setValue("msi_product_code", "{A-B}");
        write("products.json", R"({"{A-B}": {"remove": [")" + path("remove") + R"("]}})");
        writeProgram("remove", "echo \"$@\" >" + path("part") + "; mv " + path("part") + " " +
                                   path("removed"));
    }

    std::string path(const std::string& name) const { return m_machine.path() + name; }
    void write(const std::string& name, const std::string& content) const {
        std::ofstream(path(name)) << content;
    }
    void writeProgram(const std::string& name, const std::string& script) const {
        write(name, "#!/bin/sh\n" + script + "\n");
        std::filesystem::permissions(path(name), std::filesystem::perms::owner_all);
    }
    // As soon as there is one.
    std::string read(const std::string& name) const {
        for (int i = 0; i < 3000 && !std::filesystem::exists(path(name)); ++i)
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        std::ostringstream text;
        text << std::ifstream(path(name)).rdbuf();
        return text.str();
    }

    // Starts the agent's program. The text is all that it wrote.
    host::Output run(const std::vector<std::string>& arguments) const {
        std::vector<std::string> command = {"sh", "-c", "exec \"$0\" \"$@\" 2>&1",
                                            path(m_folder + "/harlen-client")};
        command.insert(command.end(), arguments.begin(), arguments.end());
        return *host::run(command);
    }

    const std::string m_folder;
    // The programs are large, and /tmp may be in memory, where links to them can't be made.
    const int m_onDisk = setenv("TMPDIR", "/var/tmp", 0);
    host::TestHost m_machine;
    TestSite m_site{{"COMPANY", "Acme"}, {"PRODUCT", "tolvane"}};
    CINIFileConfigDB m_settings{path(m_folder + "/settings.ini")};  // the installation's

private:
    void install(const std::string& program, const std::string& name) const {
        std::error_code error;
        std::filesystem::create_hard_link(program, path(m_folder + "/" + name), error);
        if (error)
            std::filesystem::copy_file(program, path(m_folder + "/" + name));
    }
};
