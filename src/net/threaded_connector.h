#pragma once

#include <chrono>
#include <functional>
#include <map>
#include <memory>

#include "net/connect_job.h"

namespace net {

// Runs connect jobs on threads of its own, in the order in which they were added: one after
// another, or some side by side. With a lead the next begins beside others only when the last of
// them has been silent for so long, or has failed.
//
//     connector.addJob(std::make_shared<ApplianceConnectJob>(route, request));
//     connector.run({.all = {60s}}, [&](ConnectJob& job, int result) {
//         if (result == Connected) {
//             socket = job.takeSocket();
//             connector.shutdown();
//         }
//     });
//
// Each job gets its share of the time that is left, so that the last one has its turn, too. What it
// does with sockets fails after that.
//
// Jobs of a higher rank are for the case that those below don't get there: they have to fail first,
// or to be at it for some seconds. From then on both are tried side by side.
//
// When run() returns, no callback runs any more. A job that doesn't notice its abort flag soon,
// because it asks for a host name for instance, is left behind and ends on its own.
class ThreadedConnector {
public:
    struct Limits {
        host::Wait all = {};                        // of the whole run
        std::chrono::milliseconds eachJob{35000};   // what each job is told
        size_t threads = 1;                         // for each rank
        std::chrono::milliseconds lead{0};          // of each job over the next beside it
        std::chrono::milliseconds headStart{5000};  // of each rank over the next
        std::chrono::milliseconds patience{500};    // with jobs that have been cancelled
    };

    // After each job, never two at a time.
    using OnResult = std::function<void(ConnectJob& job, int result)>;
    // When a thread is free and there is no job for it. Jobs that it adds are run; when it adds
    // none, the run ends with the jobs that are still at work. Results may come meanwhile. It has
    // to return soon after the flag is set.
    using OnIdle = std::function<void(const host::AbortFlag& abort)>;

    // Before a run, or from its OnIdle.
    void addJob(std::shared_ptr<ConnectJob> job, size_t rank = 0);

    // Returns when all is done or time is up, after shutdown(), and when the calling thread is
    // asked to stop or its SocketWatch is over.
    void run(const Limits& limits, OnResult onResult, OnIdle onIdle = {});

    // From a callback: ends the run. Jobs at work are cancelled, others don't start.
    void shutdown();

private:
    class Run;
    using Jobs = std::multimap<size_t, std::shared_ptr<ConnectJob>>;  // by rank

    Jobs m_pending;
    std::shared_ptr<Run> m_run;  // the current one
};

}  // namespace net
