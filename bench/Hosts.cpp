#include "Hosts.h"

#include <fcntl.h>
#include <sched.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <cstdlib>

void Check(bool fOk, const char* pszWhat)
{
    if (fOk)
        return;
    std::fprintf(stderr, "%s failed\n", pszWhat);
    std::_Exit(1);
}

void Line::Write(const void* pBytes, std::size_t size) const
{
    Check(send(mnSocket, pBytes, size, MSG_NOSIGNAL) == static_cast<ssize_t>(size), "telling the others");
}

void Line::Read(void* pBytes, std::size_t size) const
{
    Check(recv(mnSocket, pBytes, size, MSG_WAITALL) == static_cast<ssize_t>(size), "hearing from the others");
}

Process::~Process()
{
    close(mnSocket);
    int nStatus = 0;
    Check(waitpid(mPid, &nStatus, 0) == mPid && nStatus == 0, "a measured process");
}

Hosts::Hosts()
{
    if (Join()) {
        mAddresses = {"10.70.0.1", "10.70.0.2"};
        return;
    }
    std::fprintf(stderr, "no network namespaces here: measuring over the loopback interface\n");
    mNamespaces = {-1, -1};
    mAddresses = {"127.0.0.1", "127.0.0.1"};
}

// The namespaces last as long as this process, which stays in the second one.
bool Hosts::Join()
{
    for (int& nNamespace : mNamespaces) {
        if (unshare(CLONE_NEWNET) != 0)
            return false;
        nNamespace = open("/proc/self/ns/net", O_RDONLY | O_CLOEXEC);
    }
    const std::string strOther =
        "/proc/" + std::to_string(getpid()) + "/fd/" + std::to_string(mNamespaces[0]);
    const std::string strHere = "ip link set lo up && ip link add bench1 type veth peer name bench0 netns " +
                                strOther +
                                " && ip addr add 10.70.0.2/24 brd + dev bench1 && ip link set bench1 up";
    const std::string strThere =
        "nsenter --net=" + strOther +
        " sh -c 'ip link set lo up && ip addr add 10.70.0.1/24 brd + dev bench0 && ip link set bench0 up'";
    return std::system((strHere + " && " + strThere).c_str()) == 0;
}

Process Hosts::Start(std::size_t host, const std::function<void(const Line&)>& fctMain) const
{
    int anEnds[2];
    Check(socketpair(AF_UNIX, SOCK_STREAM, 0, anEnds) == 0, "socketpair");
    std::fflush(nullptr);
    const pid_t pid = fork();
    Check(pid >= 0, "fork");
    if (pid == 0) {
        prctl(PR_SET_PDEATHSIG, SIGKILL);
        close(anEnds[0]);
        if (mNamespaces[host] >= 0)
            Check(setns(mNamespaces[host], CLONE_NEWNET) == 0, "setns");
        fctMain(Line(anEnds[1]));
        std::fflush(nullptr);
        std::_Exit(0);
    }
    close(anEnds[1]);
    return {pid, anEnds[0]};
}
