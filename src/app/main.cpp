#include <cstdio>

int main()
{
    std::printf ("Tarv Network %s\n", TARV_VERSION);
}
