#include "simulator/script.h"

#include <algorithm>
#include <charconv>
#include <fcntl.h>
#include <fstream>
#include <iterator>
#include <unistd.h>

using Arguments = std::string_view;

std::string_view TakeWord(Arguments* a_rest)
{
    const size_t end = std::min(a_rest->find(' '), a_rest->size());
    const std::string_view word = a_rest->substr(0, end);
    a_rest->remove_prefix(std::min(a_rest->find_first_not_of(' ', end), a_rest->size()));
    return word;
}

std::optional<int> Number(std::string_view a_word)
{
    int number = 0;
    const char* end = a_word.data() + a_word.size();
    const auto [stop, error] = std::from_chars(a_word.data(), end, number);
    const bool isNumber = error == std::errc() && stop == end && number >= 0 && !a_word.empty();
    return isNumber ? std::optional(number) : std::nullopt;
}

bool ReadFile(const std::string& a_path, std::string* a_content)
{
    std::ifstream file(a_path, std::ios::binary);
    a_content->assign(std::istreambuf_iterator<char>(file), {});
    return file.is_open();
}

static bool On(Part* a_part, Arguments a_rest)
{
    Rule rule;
    rule.task = TakeWord(&a_rest);
    Arguments behind = a_rest;
    if (const std::optional<int> count = Number(TakeWord(&behind))) {
        rule.count = *count;
        a_rest = behind;
    }
    rule.line = a_rest;
    a_part->rules.push_back(rule);
    return !rule.line.empty();
}

static bool Forget(Part* a_part, Arguments)
{
    a_part->rules.clear();
    return true;
}

static bool Answer(Part* a_part, Arguments a_rest)
{
    if (a_part->wish != nullptr) {
        a_part->wish->status = a_rest;
    }
    return a_part->wish != nullptr && !a_rest.empty();
}

static bool Reply(Part* a_part, Arguments a_rest)
{
    return a_part->wish != nullptr && ReadFile(std::string(a_rest), &a_part->wish->reply);
}

static bool Delay(Part* a_part, Arguments a_rest)
{
    const std::optional<int> time = Number(a_rest);
    if (a_part->wish != nullptr && time) {
        a_part->wish->delay = std::chrono::milliseconds(*time);
    }
    return a_part->wish != nullptr && time;
}

static bool Hang(Part* a_part, Arguments)
{
    if (a_part->wish != nullptr) {
        a_part->wish->isHanging = true;
    }
    return a_part->wish != nullptr;
}

static bool Release(Part* a_part, Arguments)
{
    a_part->isReleased = true;
    return true;
}

static bool Mute(Part* a_part, Arguments)
{
    if (a_part->wish != nullptr) {
        a_part->wish->isMute = true;
    }
    return a_part->wish != nullptr;
}

static bool Spoil(Part* a_part, Arguments a_rest)
{
    if (a_part->wish != nullptr) {
        a_part->wish->faults = Number(a_rest).value_or(0);
    }
    return a_part->wish != nullptr && a_part->wish->faults != 0;
}

static bool Log(Part* a_part, Arguments a_rest)
{
    if (a_part->log >= 0) {
        close(a_part->log);
    }
    const std::string path(a_rest);
    a_part->log = open(path.c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0600);
    return a_part->log >= 0;
}

static bool Script(Part* a_part, Arguments a_rest)
{
    std::string lines;
    return ReadFile(std::string(a_rest), &lines) && DoLines(a_part, lines).empty();
}

static bool For(Part* a_part, Arguments a_rest)
{
    return TakeWord(&a_rest) != a_part->name || DoLines(a_part, a_rest).empty();
}

namespace {

struct Command {
    std::string_view word;
    bool (*run)(Part* a_part, Arguments a_rest);
};

} // namespace

static constexpr Command s_commands[] = {
    {"on", On},     {"answer", Answer},   {"reply", Reply}, {"delay", Delay},
    {"hang", Hang}, {"release", Release}, {"mute", Mute},   {"log", Log},
    {"for", For},   {"script", Script},   {"spoil", Spoil}, {"forget", Forget},
};

static bool DoLine(Part* a_part, Arguments a_line)
{
    const std::string_view word = TakeWord(&a_line);
    a_line = a_line.substr(0, a_line.find_last_not_of(' ') + 1);
    const auto* command = std::find_if(std::begin(s_commands), std::end(s_commands),
                                       [&](const Command& each) { return each.word == word; });
    return command == std::end(s_commands) ? a_part->DoLine(word, a_line)
                                           : command->run(a_part, a_line);
}

std::string DoLines(Part* a_part, std::string_view a_lines)
{
    while (!a_lines.empty()) {
        const size_t end = std::min(a_lines.find('\n'), a_lines.size());
        const std::string_view line = a_lines.substr(0, end);
        a_lines.remove_prefix(std::min(end + 1, a_lines.size()));
        if (!line.empty() && !DoLine(a_part, line)) {
            a_part->Log("can't do: " + std::string(line));
            return "can't do: " + std::string(line);
        }
    }
    return {};
}

Wish DoTaskLines(Part* a_part, std::string_view a_task)
{
    Wish wish;
    if (!a_part->Counts(a_task)) {
        return wish;
    }
    std::vector<std::string> lines; // a copy, because a line may add rules
    for (Rule& rule : a_part->rules) {
        if (rule.task == a_task && (++rule.seen == rule.count || rule.count == 0)) {
            lines.push_back(rule.line);
        }
    }
    a_part->wish = &wish;
    for (const std::string& line : lines) {
        DoLines(a_part, line);
    }
    a_part->wish = nullptr;
    return wish;
}
