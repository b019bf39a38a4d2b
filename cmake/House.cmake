# The house that the main build file describes: a library for each folder, a test program for the folder of the same
# path in tests/, and a check that no include leaves what the folder stands on.

# quick_headers(TARGET): the standard headers that most sources include are read once for all targets, which saves a
# fifth of the time. Builds under a sanitizer go without: they find the source that forgot to include one.
function(quick_headers target)
    if(FALWEN_SANITIZE)
        return()
    endif()
    if(NOT TARGET quick_headers)
        file(CONFIGURE OUTPUT ${CMAKE_BINARY_DIR}/generated/Quick.cpp CONTENT "")
        add_library(quick_headers OBJECT ${CMAKE_BINARY_DIR}/generated/Quick.cpp)
        target_precompile_headers(quick_headers PRIVATE <algorithm> <array> <cmath> <cstdint> <cstdio> <cstdlib>
            <cstring> <functional> <list> <map> <memory> <optional> <set> <span> <string> <string_view> <utility> <vector>)
    endif()
    target_precompile_headers(${target} REUSE_FROM quick_headers)
endfunction()

# join_sources(TARGET): in a joined build, one compilation takes eight sources, whose common headers are then read
# once. Sources of one library therefore share no names in their unnamed namespaces.
function(join_sources target)
    if(FALWEN_JOINED)
        set_target_properties(${target} PROPERTIES UNITY_BUILD ON UNITY_BUILD_BATCH_SIZE 8)
        # What GCC says of headers alone, it would now say of sources.
        target_compile_options(${target} PRIVATE -Wno-subobject-linkage)
    endif()
endfunction()

# house(FOLDER ... [ON BELOW ...]): folders that share one library, named falwen_ and the first of them. They stand
# on the libraries of the folders BELOW, and on all that those stand on.
function(house)
    cmake_parse_arguments(PARSE_ARGV 0 room "" "" "ON")
    set(folders ${room_UNPARSED_ARGUMENTS})
    set(seen ${folders})
    set(libraries)
    foreach(below ${room_ON})
        get_property(library GLOBAL PROPERTY FALWEN_LIBRARY_OF_${below})
        if(NOT library)
            message(FATAL_ERROR "${folders} cannot stand on ${below}: the table has no such folder before them")
        endif()
        get_property(seen_below GLOBAL PROPERTY FALWEN_SEEN_BY_${below})
        list(APPEND seen ${seen_below})
        list(APPEND libraries ${library})
    endforeach()
    list(REMOVE_DUPLICATES seen)

    list(GET folders 0 name)
    string(REPLACE "/" "_" name falwen_${name})
    set(sources)
    set(stamps)
    foreach(folder ${folders})
        set_property(GLOBAL PROPERTY FALWEN_LIBRARY_OF_${folder} ${name})
        set_property(GLOBAL PROPERTY FALWEN_SEEN_BY_${folder} ${seen})
        file(GLOB files CONFIGURE_DEPENDS ${folder}/*.cpp ${folder}/*.h)
        string(REPLACE "/" "_" stamp ${folder})
        set(stamp ${CMAKE_BINARY_DIR}/includes/${stamp})
        string(REPLACE ";" "," allowed "${seen}")
        add_custom_command(OUTPUT ${stamp}
            COMMAND ${CMAKE_COMMAND} -DFOLDER=${folder} -DALLOWED=${allowed} -DSTAMP=${stamp}
                -P ${CMAKE_SOURCE_DIR}/cmake/Includes.cmake
            WORKING_DIRECTORY ${CMAKE_SOURCE_DIR}
            DEPENDS ${files} ${CMAKE_SOURCE_DIR}/cmake/Includes.cmake
            COMMENT "Checking what ${folder}/ includes")
        list(APPEND sources ${files})
        list(APPEND stamps ${stamp})
    endforeach()
    list(FILTER sources EXCLUDE REGEX "/Main\\.cpp$")
    if(NOT sources MATCHES "\\.cpp")
        list(APPEND sources ${CMAKE_BINARY_DIR}/generated/Empty.cpp) # a library of headers alone has none to compile
        file(CONFIGURE OUTPUT ${CMAKE_BINARY_DIR}/generated/Empty.cpp CONTENT "")
    endif()
    add_library(${name} STATIC ${sources})
    target_include_directories(${name} PUBLIC ${CMAKE_SOURCE_DIR})
    target_link_libraries(${name} PUBLIC ${libraries})
    # Not with SDL's macros; and where the middleware's own strings are, GCC 12 then warns of what is right.
    if(NOT name MATCHES "platform|middleware|link")
        quick_headers(${name})
    endif()
    join_sources(${name})
    # A target of its own: as a part of the library it would wait for the libraries below.
    add_custom_target(${name}_includes DEPENDS ${stamps})
    add_dependencies(${name} ${name}_includes)
    set_property(GLOBAL APPEND PROPERTY FALWEN_HOUSE ${folders})
endfunction()

# The test programs: tests/render/console/*.cpp is test_render_console, linked with that folder's library.
function(house_tests)
    get_property(house GLOBAL PROPERTY FALWEN_HOUSE)
    foreach(folder ${house})
        file(GLOB sources CONFIGURE_DEPENDS tests/${folder}/*.cpp)
        if(sources)
            get_property(library GLOBAL PROPERTY FALWEN_LIBRARY_OF_${folder})
            test_program(${folder} ${library})
        endif()
    endforeach()
endfunction()

# Fails where a source stands in no folder that the build knows: it would be left out without a word. The further
# arguments are the folders that the house's table does not have.
function(house_has_all_sources)
    get_property(house GLOBAL PROPERTY FALWEN_HOUSE)
    set(known ${ARGN})
    foreach(folder ${house})
        list(APPEND known ${folder} tests/${folder})
    endforeach()
    file(GLOB tops LIST_DIRECTORIES true ${CMAKE_SOURCE_DIR}/*)
    foreach(top ${tops})
        if(IS_DIRECTORY ${top} AND NOT EXISTS ${top}/CMakeFiles)
            file(GLOB_RECURSE sources CONFIGURE_DEPENDS RELATIVE ${CMAKE_SOURCE_DIR} ${top}/*.cpp)
            foreach(source ${sources})
                get_filename_component(folder ${source} DIRECTORY)
                if(NOT folder IN_LIST known)
                    message(FATAL_ERROR "${source} would not be built: the house's table in CMakeLists.txt has no ${folder}")
                endif()
            endforeach()
        endif()
    endforeach()
endfunction()
