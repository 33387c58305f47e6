// The <reportinquiry> element, which describes the opened scanner to the front end.

#pragma once

#include <string>

class CDatabase;

// Returns a <reportinquiry> element, which describes what the scanner supports.
std::string DevCreateInquiryReport(CDatabase& a_database);
