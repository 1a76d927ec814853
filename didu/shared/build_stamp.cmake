# didu_build_stamp(<target> <libraries>...): gives the target the texts that library_version.h
# declares. They are written anew whenever one of the libraries was.
if(NOT CMAKE_SCRIPT_MODE_FILE)
    function(didu_build_stamp target)
        set(stamp ${CMAKE_CURRENT_BINARY_DIR}/${target}_stamp.cpp)
        set(script ${CMAKE_CURRENT_FUNCTION_LIST_FILE})
        add_custom_command(OUTPUT ${stamp} DEPENDS ${ARGN} ${script}
            COMMAND ${CMAKE_COMMAND} -D STAMP=${stamp} -P ${script} VERBATIM)
        target_sources(${target} PRIVATE ${stamp})
    endfunction()
    return()
endif()

execute_process(COMMAND git describe --tags --long --always --dirty
    WORKING_DIRECTORY ${CMAKE_CURRENT_LIST_DIR}
    OUTPUT_VARIABLE description OUTPUT_STRIP_TRAILING_WHITESPACE ERROR_QUIET)
if(NOT description)
    set(description unknown) # built from an archive of the sources
endif()
string(TIMESTAMP time "%Y-%m-%dT%H:%M:%SZ" UTC)
file(WRITE ${STAMP}
"extern const char didu_build_description[] = \"${description}\";
extern const char didu_build_time[] = \"${time}\";
extern const char didu_build_local_time[] = __DATE__ \" \" __TIME__;
")
