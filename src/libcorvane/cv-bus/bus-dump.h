#pragma once
// Messages as text for people, and as packets for programs that read captures.
#include "libcorvane/cv-bus/cv-bus.h"

CV_API_BEGIN
int bus_pcap_header(size_t snaplen, const char *os, const char *app, FILE *f);
int bus_message_pcap_frame(cv_bus_message *m, size_t snaplen, FILE *f);
CV_API_END
