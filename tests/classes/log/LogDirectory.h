// A directory for the log files of one test, and what they hold.
#pragma once

#include <algorithm>
#include <string>
#include <string_view>
#include <vector>

class LogDirectory {
  public:
    LogDirectory();
    ~LogDirectory();
    LogDirectory(const LogDirectory&) = delete;
    LogDirectory& operator=(const LogDirectory&) = delete;

    const std::string& Path() const { return mstrPath; }
    // Sorted.
    std::vector<std::string> Names() const;
    // Of a plain or a compressed file; fails the test when the file is damaged.
    std::string Read(const std::string& strName) const;
    // Calls use(line) for every line of all files.
    template <typename USE> void ForEachLine(USE&& use) const
    {
        for (const std::string& strName : Names()) {
            const std::string strText = Read(strName);
            for (std::size_t start = 0, end; start < strText.size(); start = end + 1) {
                end = std::min(strText.find('\n', start), strText.size());
                use(std::string_view(strText).substr(start, end - start));
            }
        }
    }

  private:
    std::string mstrPath;
};
