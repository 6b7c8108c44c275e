// Reads the definitions below a folder, checks them as a whole and writes the code that follows from them:
//     idlgen <folder of definitions> <output folder>

#include "Emitters.h"
#include "Layout.h"
#include "Model.h"
#include "Reader.h"

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <iterator>

namespace {

using namespace idlgen;
namespace fs = std::filesystem;

// Binary mode keeps the bytes as they are, which the comparison in write relies on. A file that
// can't be opened gives an empty text, not an error.
std::string readFile(const fs::path& file) {
    std::ifstream stream(file, std::ios::binary);
    return {std::istreambuf_iterator<char>(stream), std::istreambuf_iterator<char>()};
}

/// All definitions; those that can't be read become problems. The place of a file has to say what it defines.
std::vector<Definition> readDefinitions(const fs::path& folder, std::vector<Problem>& problems) {
    std::vector<fs::path> files;
    for (const fs::directory_entry& entry : fs::recursive_directory_iterator(folder)) {
        if (entry.path().extension() == ".interface" || entry.path().extension() == ".types") {
            files.push_back(entry.path());
        }
    }
    // The order of a directory iterator is unspecified; sorting makes the order of definitions and
    // problems repeatable.
    std::sort(files.begin(), files.end());

    std::vector<Definition> definitions;
    for (const fs::path& file : files) {
        try {
            Definition definition = readDefinition(file.string(), readFile(file));
            // An interface com.corvane.navigation.Map has to be in
            // com/corvane/navigation/Map.interface below the folder. The comparison uses
            // generic_string, which has forward slashes on every platform.
            std::string place = definition.fullName();
            std::replace(place.begin(), place.end(), '.', '/');
            place += definition.isInterface ? ".interface" : ".types";
            if (place != file.lexically_relative(folder).generic_string()) {
                problems.push_back(
                    {file.string(), definition.line, "'" + definition.fullName() + "' belongs into " + place});
            }
            // Must stay behind the last use of the definition, as the move empties it.
            definitions.push_back(std::move(definition));
        } catch (const Problem& problem) {
            // Costs only this one file; the loop goes on, so a single run reports the problems of
            // all files.
            problems.push_back(problem);
        }
    }
    return definitions;
}

/// Leaves a file alone that is as it should be, so that nothing is compiled again for it.
bool write(const fs::path& file, const std::string& text) {
    if (fs::exists(file) && readFile(file) == text) {
        return true;
    }
    fs::create_directories(file.parent_path());
    std::ofstream stream(file, std::ios::binary);
    // The flush brings out write errors while good can still see them; the destructor would drop
    // them silently.
    stream << text << std::flush;
    return stream.good();
}

// Returns the exit code, so that generate can end with it directly.
int report(const std::vector<Problem>& problems) {
    for (const Problem& problem : problems) {
        std::cerr << problem.file << ':' << problem.line << ": " << problem.text << '\n';
    }
    return 1;
}

// Works in stages, and each starts only if the one before found no problem. Definitions and
// catalogue form one stage, so their problems are reported together.
int generate(const fs::path& definitions, const fs::path& target) {
    std::vector<Problem> problems;
    std::vector<Definition> read = readDefinitions(definitions, problems);
    Catalogue catalogue;
    try {
        const fs::path file = definitions / "catalogue";
        catalogue = readCatalogue(file.string(), readFile(file));
    } catch (const Problem& problem) {
        problems.push_back(problem);
    }
    if (!problems.empty()) {
        return report(problems);
    }
    const Model model(std::move(read), std::move(catalogue));
    if (!model.problems().empty()) {
        return report(model.problems());
    }
    const Layout layout(model);
    if (!layout.problems().empty()) {
        return report(layout.problems());
    }

    // All texts are made before the first is written, so an exception from an emitter leaves the
    // output folder untouched. If a write fails, the files before it stay, and the next run skips
    // those that are still right. Outputs of earlier runs that are no longer generated aren't
    // removed.
    Outputs outputs;
    emitSdkHeaders(layout, outputs);
    emitPlatformTypes(model, outputs);
    emitJsonTables(model, outputs);
    emitCallAdaptors(model, outputs);
    emitSdkObject(model, outputs);
    for (const Output& output : outputs) {
        if (!write(target / output.path, output.text)) {
            std::cerr << "can't write " << (target / output.path).string() << '\n';
            return 1;
        }
    }
    return 0;
}

}  // namespace

// Exit code 2 means wrong usage, 1 a problem or failed run, 0 success. Exceptions such as the one
// fill throws for a place without a value, or a filesystem error for a missing folder, end up
// here.
int main(int argumentCount, char** arguments) {
    if (argumentCount != 3) {
        std::cerr << "usage: idlgen <folder of definitions> <output folder>\n";
        return 2;
    }
    try {
        return generate(arguments[1], arguments[2]);
    } catch (const std::exception& error) {
        std::cerr << "idlgen: " << error.what() << '\n';
        return 1;
    }
}
