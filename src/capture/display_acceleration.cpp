#include "capture/display_acceleration.h"

#include <mutex>
#include <stdexcept>
#include <string>

#include "config/registry_config_db.h"
#include "log/log.h"
#include "text/strings.h"

namespace nspw {

namespace {

constexpr auto levelKey = "Acceleration.Level";
constexpr auto oldLevelKey = "Acceleration.Level.Old";
constexpr int lowest = 5;

CRegistryConfigDB openMachineKey(std::string_view path) {
    return {host::Hive::LocalMachine, path, CRegistryConfigDB::Writable};
}

std::string runOnceName(const std::string& device) {
    return "Olvane Hardware Acceleration Restore [" + device + "]";
}

std::string restoreCommand(const std::string& adapter, int level) {
    if (level == 0)
        return "reg.exe delete HKLM\\" + adapter + " /v " + levelKey + " /f";
    return "reg.exe add HKLM\\" + adapter + " /f /v " + levelKey + " /t REG_DWORD /d " +
           std::to_string(level) + " /f";
}

void require(bool isWritten) {
    if (!isWritten)
        throw std::runtime_error("can't write to the registry");
}

// How to undo it is there before it is done.
bool lower(const std::string& device, const std::string& path) {
    CRegistryConfigDB adapter = openMachineKey(path);
    const int level = adapter.getInt(levelKey);
    if (level == lowest)
        return false;
    require(adapter.setInt(oldLevelKey, level));
    require(openMachineKey("Software\\Microsoft\\Windows\\CurrentVersion\\RunOnce")
                .setValue(runOnceName(device), restoreCommand(path, level)));
    require(adapter.setInt(levelKey, lowest));
    return true;
}

// Leaves alone what stood at the lowest level by the user's choice.
bool restore(const std::string& device, const std::string& path) {
    CRegistryConfigDB adapter = openMachineKey(path);
    if (adapter.getValue(oldLevelKey).empty())
        return false;
    const int level = adapter.getInt(oldLevelKey);
    if (level == 0)
        adapter.deleteValue(levelKey);
    else
        require(adapter.setInt(levelKey, level));
    adapter.deleteValue(oldLevelKey);
    openMachineKey("Software\\Microsoft\\Windows\\CurrentVersion\\RunOnce")
        .deleteValue(runOnceName(device));
    return true;
}

// Does the step for every display adapter. False when none of them has changed.
bool forEachAdapter(bool (*step)(const std::string&, const std::string&), const char* done) {
    constexpr std::string_view machine = "\\registry\\machine\\";
    CRegistryConfigDB devices(host::Hive::LocalMachine, "HARDWARE\\DEVICEMAP\\VIDEO");
    bool hasChanged = false;
    for (const std::string& device : devices.listKeys()) {
        const std::string target = devices.getValue(device);
        if (device.find("Video") == device.npos || !startsWith(target, machine, false))
            continue;
        const std::string adapter = target.substr(machine.size());
        try {
            if (!step(device, adapter))
                continue;
            hasChanged = true;
            LOGF(NSPW, INFO, ">>> HardwareAcceleration %sabled for %s\n", done, adapter.c_str());
        } catch (const std::exception& e) {
            LOGF(NSPW, WARNING, ">>> HardwareAcceleration %sable failed for %s [%s]\n", done,
                 adapter.c_str(), e.what());
        }
    }
    return hasChanged;
}

}  // namespace

std::shared_ptr<DesktopEffectHardwareAcceleration> DesktopEffectHardwareAcceleration::acquire() {
    static std::mutex mutex;
    static auto& current = *new std::weak_ptr<DesktopEffectHardwareAcceleration>;
    const std::lock_guard lock(mutex);
    auto effect = current.lock();
    if (!effect) {
        effect = std::make_shared<DesktopEffectHardwareAcceleration>();
        current = effect;
    }
    return effect;
}

DesktopEffectHardwareAcceleration::DesktopEffectHardwareAcceleration()
    : m_changed(forEachAdapter(lower, "dis")) {}

DesktopEffectHardwareAcceleration::~DesktopEffectHardwareAcceleration() {
    if (m_changed)
        forEachAdapter(restore, "en");
}

}  // namespace nspw
