// A service that tells the manager when it is ready, and then waits:
//     ready-service [SECONDS BEFORE [MORE TO TELL [SECONDS UNTIL IT TELLS THAT AGAIN]]]
#include "libcorvane/cv-daemon/readiness-message.h"

#include <stdlib.h>
#include <unistd.h>

int main(int argc, char *argv[]) {
    if (argc > 1)
        usleep(static_cast<useconds_t>(atof(argv[1]) * 1e6));
    if (cv_notify(0, "READY=1\nSTATUS=Waiting") <= 0)
        return EXIT_FAILURE;
    if (argc > 2)
        cv_notify(0, argv[2]);
    for (;;)
        if (argc > 3) {
            usleep(static_cast<useconds_t>(atof(argv[3]) * 1e6));
            cv_notify(0, argv[2]);
        } else
            pause();
}
