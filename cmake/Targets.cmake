# A library is the sources of its folder. Its public headers lie in inc/<name>; its private ones beside
# the sources, where only the library itself and its tests see them. What it links, it names.
function(duz_library name)
    file(GLOB sources CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/${name}/*.cpp)
    string(REPLACE "/" "_" target ${name})
    add_library(${target} STATIC ${sources})
    target_link_libraries(${target} PUBLIC ${ARGN})
    # Only the folder's own public headers are added here; the others come with the libraries it links.
    set(view ${PROJECT_BINARY_DIR}/inc/${target})
    file(MAKE_DIRECTORY ${view})
    get_filename_component(parent ${view}/${name} DIRECTORY)
    file(MAKE_DIRECTORY ${parent})
    file(CREATE_LINK ${PROJECT_SOURCE_DIR}/inc/${name} ${view}/${name} SYMBOLIC)
    target_include_directories(${target} PUBLIC ${view} PRIVATE ${PROJECT_SOURCE_DIR}/${name})
endfunction()

# Every tests/<name>/*Test.cpp is a program of its own, so that one that crashes hides no other.
# Other sources of the folder are fixtures that all of them share.
function(duz_tests name)
    string(REPLACE "/" "_" target ${name})
    file(GLOB tests CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/tests/${name}/*Test.cpp)
    file(GLOB fixtures CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/tests/${name}/*.cpp)
    list(REMOVE_ITEM fixtures ${tests} "")
    if(fixtures)
        add_library(fixtures_${target} STATIC ${fixtures})
        target_link_libraries(fixtures_${target} PUBLIC ${target} GTest::gtest)
        target_include_directories(fixtures_${target} PRIVATE ${PROJECT_SOURCE_DIR}/${name})
    endif()
    foreach(source ${tests})
        get_filename_component(stem ${source} NAME_WE)
        set(program test_${target}_${stem})
        add_executable(${program} ${source})
        target_link_libraries(${program} PRIVATE $<TARGET_NAME_IF_EXISTS:fixtures_${target}> ${target}
                              GTest::gtest GTest::gtest_main)
        target_include_directories(${program} PRIVATE ${PROJECT_SOURCE_DIR}/${name})
        gtest_discover_tests(${program} TEST_PREFIX ${target}. DISCOVERY_MODE PRE_TEST PROPERTIES TIMEOUT 300)
    endforeach()
endfunction()
