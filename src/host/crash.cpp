#include "host/crash.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/fsuid.h>
#include <sys/mman.h>
#include <sys/syscall.h>
#include <ucontext.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <charconv>
#include <csignal>
#include <span>
#include <string>
#include <vector>

#include "host/files.h"

// Of the dynamic linker: where the first thread's stack begins. Above it lie the program's
// arguments and environment, which may hold passwords.
extern "C" void* __libc_stack_end;

// The handler runs in a process whose heap and locks may be broken. It only makes system calls,
// on what was prepared before.
namespace host {

namespace {

constexpr std::array crashes = {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGABRT};
constexpr size_t mostOfStack = 256 << 10, pageSize = 4096;
constexpr int longestUpload = 60'000;  // milliseconds

struct Plan {
    std::string dump, uploader;
    std::vector<std::string> environment;
    std::vector<char*> environmentPointers;
    const std::atomic<bool>& enabled;
};

std::atomic<const Plan*> plan = nullptr;  // never deleted, as a handler may be at work with it
std::array<struct sigaction, NSIG> previousActions;  // by signal

class DumpFile {
public:
    explicit DumpFile(const char* path)
        : m_file(open(path, O_WRONLY | O_CREAT | O_EXCL | O_NOFOLLOW | O_CLOEXEC, 0600)) {}

    DumpFile& operator<<(std::string_view text) {
        write(text.data(), text.size());
        return *this;
    }
    DumpFile& operator<<(uintptr_t number) {
        char digits[2 * sizeof number];
        const char* const end = std::to_chars(digits, digits + sizeof digits, number, 16).ptr;
        return *this << "0x" << std::string_view(digits, end);
    }
    // Stops without harm where the memory ends; false when it doesn't even begin. The system call
    // itself, as a sanitizer would object to reading a whole stack.
    bool write(const void* bytes, size_t size) {
        return syscall(SYS_write, m_file, bytes, size) > 0;
    }
    void copy(const char* path) {
        const int from = open(path, O_RDONLY | O_CLOEXEC);
        char buffer[4096];
        for (ssize_t size; (size = read(from, buffer, sizeof buffer)) > 0;)
            write(buffer, size);
        close(from);
    }

private:
    int m_file;  // the process ends soon
};

size_t sizeOfStack(uintptr_t from) {
    const auto end = reinterpret_cast<uintptr_t>(__libc_stack_end);
    return from < end ? std::min(end - from, mostOfStack) : mostOfStack;
}

void writeDump(int signal, const siginfo_t& info, const mcontext_t& context) {
#ifdef __x86_64__
    const auto& registers = context.gregs;
    uintptr_t stack = context.gregs[REG_RSP];
#else
    const std::span registers(&context.fault_address, &context.pstate);
    uintptr_t stack = context.sp;
#endif
    DumpFile dump(plan.load()->dump.c_str());
    dump << "signal " << uintptr_t(signal) << " at " << reinterpret_cast<uintptr_t>(info.si_addr)
         << "\nregisters, in the order of mcontext_t:";
    for (const auto value : registers)
        dump << " " << uintptr_t(value);
    dump << "\nmemory:\n";
    dump.copy("/proc/self/maps");
    dump << "stack, bytes from " << stack << ":\n";
    // One that was used up has left its memory.
    for (int i = 0; i < 16 && !dump.write(reinterpret_cast<const void*>(stack), sizeOfStack(stack));
         ++i) {
        stack = (stack | (pageSize - 1)) + 1;
        dump << "missing; from " << stack << ":\n";
    }
}

[[noreturn]] void executeUploader() {
    for (int number = 1; number < NSIG; ++number)
        signal(number, SIG_DFL);
    sigset_t none;
    sigemptyset(&none);
    sigprocmask(SIG_SETMASK, &none, nullptr);
    close_range(STDERR_FILENO + 1, ~0U, CLOSE_RANGE_CLOEXEC);

    const Plan& ours = *plan;
    const char* const arguments[] = {"-sendcrash", ours.dump.c_str(), nullptr};
    execve(ours.uploader.c_str(), const_cast<char* const*>(arguments),
           ours.environmentPointers.data());
    _exit(127);
}

void upload() {
    const pid_t uploader = _Fork();  // fork() would wait for the heap's locks
    if (uploader == 0)
        executeUploader();
    pollfd end{int(syscall(SYS_pidfd_open, uploader, 0)), POLLIN, 0};
    if (uploader > 0 && end.fd >= 0)
        poll(&end, 1, longestUpload);
}

void handle(int signal, siginfo_t* info, void* context) {
    if (!plan.load()->enabled) {
        sigaction(signal, &previousActions[signal], nullptr);
        raise(signal);  // arrives when this returns
        return;
    }
    static std::atomic_flag isHandled;
    while (isHandled.test_and_set())
        pause();  // another thread was first and will end the process
    // The thread may act for a user, who can neither write the dump nor read it.
    setfsgid(getegid());
    setfsuid(geteuid());
    writeDump(signal, *info, static_cast<const ucontext_t*>(context)->uc_mcontext);
    upload();
    _exit(128 + signal);
}

// Untouched, its memory costs nothing.
class AlternateStack {
public:
    AlternateStack() {
        stack_t present;
        if (sigaltstack(nullptr, &present) != 0 || !(present.ss_flags & SS_DISABLE))
            return;  // a sanitizer has made one
        void* const memory =
            mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
        if (memory == MAP_FAILED)
            return;
        m_memory = memory;
        const stack_t stack{memory, 0, size};
        sigaltstack(&stack, nullptr);
    }
    ~AlternateStack() {
        if (!m_memory)
            return;
        const stack_t none{nullptr, SS_DISABLE, 0};
        sigaltstack(&none, nullptr);
        munmap(m_memory, size);
    }

private:
    static constexpr size_t size = 64 << 10;

    void* m_memory = nullptr;
};

}  // namespace

void handleCrashes(std::string_view folder, std::string_view uploader,
                   const std::atomic<bool>& enabled) {
    auto* const next = new Plan{
        std::string(folder) + randomName() + ".dmp", std::string(uploader), {}, {}, enabled};
    for (char** variable = environ; *variable; ++variable)
        next->environment.emplace_back(*variable);
    for (std::string& variable : next->environment)
        next->environmentPointers.push_back(variable.data());
    next->environmentPointers.push_back(nullptr);

    const bool isFirst = !plan.exchange(next);
    prepareThreadForCrash();
    struct sigaction action{};
    action.sa_sigaction = handle;
    action.sa_flags = SA_SIGINFO | SA_ONSTACK;
    sigfillset(&action.sa_mask);
    for (const int signal : crashes)
        sigaction(signal, &action, isFirst ? &previousActions[signal] : nullptr);
}

void prepareThreadForCrash() {
    thread_local const AlternateStack stack;
}

}  // namespace host
