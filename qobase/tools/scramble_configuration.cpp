// Writes a scrambled copy of a configuration file.
#include <qo/base/config/ScrambledFile.h>
#include <qo/base/os/File.h>

#include <iostream>

int main(int argc, char** argv) {
    if (argc != 3) {
        std::cerr << "usage: scramble_configuration PLAIN_FILE SCRAMBLED_FILE\n"
                     "Writes a scrambled copy of a configuration file, which the library loads like a plain one.\n"
                     "Scrambling only hides the contents from a casual reader. It is not encryption.\n";
        return 2;
    }
    auto text = qo::base::os::File::read(argv[1]);
    if (!text) {
        std::cerr << "scramble_configuration: can't read '" << argv[1] << "'\n";
        return 1;
    }
    qo::base::config::unscrambleFileContent(*text);  // a file that is scrambled twice can't be loaded
    if (!qo::base::config::writeScrambledFile(argv[2], *text)) {
        std::cerr << "scramble_configuration: can't write '" << argv[2] << "'\n";
        return 1;
    }
    return 0;
}
