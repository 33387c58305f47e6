#include "simulator/script.h"

#include <algorithm>
#include <charconv>
#include <fcntl.h>
#include <fstream>
#include <iterator>
#include <unistd.h>

using Arguments = std::string_view;

std::string_view RemoveFirstWord(Arguments* a_text)
{
    const size_t end = std::min(a_text->find(' '), a_text->size());
    const std::string_view word = a_text->substr(0, end);
    a_text->remove_prefix(std::min(a_text->find_first_not_of(' ', end), a_text->size()));
    return word;
}

std::optional<int> ParseUnsigned(std::string_view a_word)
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

static bool AddScriptRule(ComponentState* a_state, Arguments a_arguments)
{
    ScriptRule rule;
    rule.task = RemoveFirstWord(&a_arguments);
    Arguments behind = a_arguments;
    if (const std::optional<int> count = ParseUnsigned(RemoveFirstWord(&behind))) {
        rule.count = *count;
        a_arguments = behind;
    }
    rule.line = a_arguments;
    a_state->rules.push_back(rule);
    return !rule.line.empty();
}

static bool ClearScriptRules(ComponentState* a_state, Arguments)
{
    a_state->rules.clear();
    return true;
}

static bool SetReplyStatus(ComponentState* a_state, Arguments a_arguments)
{
    if (a_state->scriptEffects != nullptr) {
        a_state->scriptEffects->status = a_arguments;
    }
    return a_state->scriptEffects != nullptr && !a_arguments.empty();
}

static bool LoadReply(ComponentState* a_state, Arguments a_arguments)
{
    return a_state->scriptEffects != nullptr &&
           ReadFile(std::string(a_arguments), &a_state->scriptEffects->reply);
}

static bool DelayCommand(ComponentState* a_state, Arguments a_arguments)
{
    const std::optional<int> time = ParseUnsigned(a_arguments);
    if (a_state->scriptEffects != nullptr && time) {
        a_state->scriptEffects->delay = std::chrono::milliseconds(*time);
    }
    return a_state->scriptEffects != nullptr && time;
}

static bool HangInCommand(ComponentState* a_state, Arguments)
{
    if (a_state->scriptEffects != nullptr) {
        a_state->scriptEffects->isHanging = true;
    }
    return a_state->scriptEffects != nullptr;
}

static bool ReleaseHangingCommand(ComponentState* a_state, Arguments)
{
    a_state->isReleased = true;
    return true;
}

static bool SuppressReply(ComponentState* a_state, Arguments)
{
    if (a_state->scriptEffects != nullptr) {
        a_state->scriptEffects->isWithoutReply = true;
    }
    return a_state->scriptEffects != nullptr;
}

static bool DamageReply(ComponentState* a_state, Arguments a_arguments)
{
    if (a_state->scriptEffects != nullptr) {
        a_state->scriptEffects->faultSeed = ParseUnsigned(a_arguments).value_or(0);
    }
    return a_state->scriptEffects != nullptr && a_state->scriptEffects->faultSeed != 0;
}

static bool Log(ComponentState* a_state, Arguments a_arguments)
{
    if (a_state->log >= 0) {
        close(a_state->log);
    }
    const std::string path(a_arguments);
    a_state->log = open(path.c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0600);
    return a_state->log >= 0;
}

static bool ExecuteScriptFile(ComponentState* a_state, Arguments a_arguments)
{
    std::string lines;
    return ReadFile(std::string(a_arguments), &lines) && ExecuteScriptLines(a_state, lines).empty();
}

static bool ExecuteForComponent(ComponentState* a_state, Arguments a_arguments)
{
    return RemoveFirstWord(&a_arguments) != a_state->name ||
           ExecuteScriptLines(a_state, a_arguments).empty();
}

namespace {

struct Command {
    std::string_view word;
    bool (*run)(ComponentState* a_part, Arguments a_rest);
};

} // namespace

static constexpr Command s_commands[] = {
    {"on", AddScriptRule},        {"answer", SetReplyStatus},
    {"reply", LoadReply},         {"delay", DelayCommand},
    {"hang", HangInCommand},      {"release", ReleaseHangingCommand},
    {"mute", SuppressReply},      {"log", Log},
    {"for", ExecuteForComponent}, {"script", ExecuteScriptFile},
    {"spoil", DamageReply},       {"forget", ClearScriptRules},
};

static bool ExecuteLine(ComponentState* a_state, Arguments a_line)
{
    const std::string_view word = RemoveFirstWord(&a_line);
    a_line = a_line.substr(0, a_line.find_last_not_of(' ') + 1);
    const auto* command = std::find_if(std::begin(s_commands), std::end(s_commands),
                                       [&](const Command& each) { return each.word == word; });
    return command == std::end(s_commands) ? a_state->ExecuteScriptLineIfKnown(word, a_line)
                                           : command->run(a_state, a_line);
}

std::string ExecuteScriptLines(ComponentState* a_state, std::string_view a_lines)
{
    while (!a_lines.empty()) {
        const size_t end = std::min(a_lines.find('\n'), a_lines.size());
        const std::string_view line = a_lines.substr(0, end);
        a_lines.remove_prefix(std::min(end + 1, a_lines.size()));
        if (!line.empty() && !ExecuteLine(a_state, line)) {
            a_state->Log("can't do: " + std::string(line));
            return "can't do: " + std::string(line);
        }
    }
    return {};
}

ScriptEffects ExecuteScriptLinesForCommand(ComponentState* a_state, std::string_view a_command)
{
    ScriptEffects effects;
    if (!a_state->CanTriggerScriptLines(a_command)) {
        return effects;
    }
    std::vector<std::string> lines; // a copy, because a line may add rules
    for (ScriptRule& rule : a_state->rules) {
        if (rule.task == a_command && (++rule.commandCount == rule.count || rule.count == 0)) {
            lines.push_back(rule.line);
        }
    }
    a_state->scriptEffects = &effects;
    for (const std::string& line : lines) {
        ExecuteScriptLines(a_state, line);
    }
    a_state->scriptEffects = nullptr;
    return effects;
}
