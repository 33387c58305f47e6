// Is somebody there who talks as our scanners do?

#pragma once

#include <string>

#include "os/channel/os_cossocket.h"

// After a connect a scanner sends back the first text that it gets, with its NUL. True as well when
// the settings ask for no echo. a_word names the pipe for the log.
bool OsNetEcho(COsSocket& a_socket, const std::string& a_text, unsigned a_milliseconds,
               const char* a_word);

// True when a scanner takes a connection on the port of its lock. a_address gets the host's address
// as text, a_found whether TLS secured the connection; both may be null. Ports of 0 mean the usual.
bool OsNetPing(const char* a_host, int a_port, int a_retries, int a_milliseconds,
               EOSSOCKETTLS a_tls, EOSSOCKETTLS* a_found, std::string* a_address,
               bool a_logsMissing);
