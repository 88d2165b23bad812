# The standard library doesn't tell the compiler which of its functions acquire and release a lock. So the build uses
# copies of two of its headers that do. Code that accesses guarded data (base/guarded.h) without the lock then fails to
# compile. If a header has another form than expected, the program is built without this check.
execute_process(COMMAND ${CMAKE_CXX_COMPILER} -std=c++20 -x c++ -M -include mutex /dev/null
                OUTPUT_VARIABLE used COMMAND_ERROR_IS_FATAL ANY)
set(acquires "__attribute__((acquire_capability(__m)))")
set(acquires_itself "__attribute__((acquire_capability()))")
set(releases "__attribute__((release_capability()))")

# annotate_locks(NAME PATTERN REPLACEMENT…): writes the copy of a header with these changes.
function(annotate_locks name)
    string(REGEX MATCH "/[^ ]*/${name}" original "${used}")
    if(original)
        file(READ "${original}" text)
    endif()
    while(ARGN)
        list(POP_FRONT ARGN pattern replacement)
        string(REGEX REPLACE "${pattern}" "${replacement}" changed "${text}")
        if("${changed}" STREQUAL "${text}")
            message(WARNING "Locks aren't checked: ${name} has another form here: ${pattern}")
            set(has_other_form TRUE PARENT_SCOPE)
            return()
        endif()
        set(text "${changed}")
    endwhile()
    file(CONFIGURE OUTPUT ${CMAKE_BINARY_DIR}/locks/${name} CONTENT "@text@" @ONLY)
endfunction()

set(lock_functions
    "(\n +lock\\(\\))" "\\1 ${acquires_itself}"
    "(\n +unlock\\(\\))" "\\1 ${releases}")
annotate_locks(bits/std_mutex.h
    "class mutex " "class __attribute__((capability(\"mutex\"))) mutex "
    "class lock_guard" "class __attribute__((scoped_lockable)) lock_guard"
    "(explicit lock_guard\\(mutex_type& __m\\))" "\\1 ${acquires}"
    "(~lock_guard\\(\\))" "\\1 ${releases}"
    "(try_lock\\(\\) noexcept)" "\\1 __attribute__((try_acquire_capability(true)))"
    ${lock_functions})
# Functions that only try to acquire the lock count as acquiring it, since callers check the result.
annotate_locks(bits/unique_lock.h
    "class unique_lock" "class __attribute__((scoped_lockable)) unique_lock"
    "(unique_lock\\(mutex_type& __m(, try_to_lock_t)?\\))" "\\1 ${acquires}"
    "(unique_lock\\(mutex_type& __m,[ \t\n]+const chrono::[a-z_]+<[A-Za-z_]+, [A-Za-z_]+>& [a-z_]+\\))" "\\1 ${acquires}"
    "(~unique_lock\\(\\))" "\\1 ${releases}"
    ${lock_functions})
if(NOT has_other_form)
    include_directories(BEFORE SYSTEM ${CMAKE_BINARY_DIR}/locks)
    add_compile_options(-Wthread-safety)
endif()
