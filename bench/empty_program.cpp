// Baseline for start_programs: the least that a program can do to answer a line.
#include <unistd.h>

int main() {
    char byte = 0;
    while (::read(0, &byte, 1) == 1 && byte != '\n') {
    }
    return ::write(1, "x\n", 2) == 2 ? 0 : 1;
}
