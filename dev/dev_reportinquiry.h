// What the opened scanner can do, as the front end is told it.

#pragma once

#include <string>

class CDatabase;

std::string DevMakeReportInquiry(CDatabase& a_database);
