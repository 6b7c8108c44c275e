# Writes the source of ProtocolFiles.h:
#     cmake -DFOLDER=<folder of protocol files> -DOUTPUT=<source> -P Embed.cmake
file(GLOB files ${FOLDER}/*.json)
set(source "// Made by Embed.cmake from the files under protocol/.\n#include \"ProtocolFiles.h\"\n\n")
string(APPEND source "std::map<std::string, std::string_view> sample::protocolFiles() {\n    return {\n")
foreach(file ${files})
    get_filename_component(name ${file} NAME_WE)
    file(READ ${file} text)
    string(APPEND source "{\"${name}\", R\"json(${text})json\"},\n")
endforeach()
file(WRITE ${OUTPUT} "${source}    };\n}\n")
