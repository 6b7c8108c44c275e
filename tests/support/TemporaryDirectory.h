#pragma once

#include <qo/base/os/Directory.h>
#include <qo/base/os/File.h>
#include <qo/base/os/Path.h>

#include <gtest/gtest.h>

#include <fstream>
#include <string>

/// A new directory that is removed, with all in it, when the object ends.
class TemporaryDirectory {
public:
    TemporaryDirectory() { EXPECT_TRUE(qo::base::os::Directory::create(m_Path)) << m_Path; }
    TemporaryDirectory(const TemporaryDirectory&) = delete;
    TemporaryDirectory& operator=(const TemporaryDirectory&) = delete;
    ~TemporaryDirectory() { qo::base::os::Directory::remove(m_Path); }

    const std::string& path() const { return m_Path; }
    std::string path(const std::string& name) const { return m_Path + "/" + name; }

    /// Creates the file and its directories. Returns its path.
    std::string write(const std::string& name, const std::string& content) const {
        qo::base::os::Directory::create(qo::base::os::File::splitPath(path(name)).directory);
        std::ofstream(path(name), std::ios::binary) << content;
        return path(name);
    }

private:
    const std::string m_Path = testing::TempDir() + qo::base::os::Path::makeUnique("test-%%%%%%%%%%%%");
};
