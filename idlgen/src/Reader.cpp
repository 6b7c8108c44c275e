/*
 * Turns the text of a definition file or of the catalogue into the generator's structures. Scanner
 * first splits the whole text into tokens and hangs comments on the tokens below them; Parser then
 * walks the tokens, looking with next and moving on with take. Whatever can own a comment has to
 * call takeComment before its first take, since take rejects a token that still carries one.
 * Nothing is recovered: the first error is thrown as a Problem with file and line. The tokens end
 * with an empty one that take doesn't move past, so next is valid at the end, too.
 */
#include "Reader.h"

#include <cctype>
#include <set>
#include <utility>

namespace idlgen {
namespace {

struct Token {
    std::string text;  // empty at the end of the file
    // The lines above the token without their signs, joined by line breaks. It is emptied when its
    // owner takes it.
    std::string comment;
    int line;
    bool isFirst;  // of its line
};

const char* const strayComment = "this comment isn't attached to anything: put it directly above what it describes";

bool isWordCharacter(char c) {
    // The cast is needed because isalnum is undefined for negative values, which a plain char can
    // have outside ASCII.
    return std::isalnum(static_cast<unsigned char>(c)) || c == '_';
}

/// Splits a text into words, numbers and signs. A comment goes to the token in the line below it.
class Scanner {
public:
    enum class Comments { Attach, Drop };

    Scanner(const std::string& file, std::string_view text, Comments comments)
        : m_File(file),
          m_Text(text),
          m_Comments(comments) {}

    std::vector<Token> scan() {
        std::vector<Token> tokens;
        for (;;) {
            // The argument says whether the last token ended on the current line. If so, a comment
            // that follows before the next line break is an error.
            skipBlanks(!tokens.empty() && tokens.back().line == m_Line);
            const std::size_t length = tokenLength();
            // At the end of the text, 0 is passed as the line. No comment can reach it, since
            // m_CommentLine + 1 is at least 2, so a comment left over at the end is reported.
            requireCommentReaches(length == 0 ? 0 : m_Line);
            const bool isFirst = tokens.empty() || tokens.back().line != m_Line;
            // The comment moves into the token and m_Comment is empty again, ready for the next
            // one. The empty token at the end is stored as well; the parser relies on it.
            tokens.push_back({std::string(m_Text.substr(0, length)), std::exchange(m_Comment, {}), m_Line, isFirst});
            if (length == 0) {
                return tokens;
            }
            m_Text.remove_prefix(length);
        }
    }

private:
    void skipBlanks(bool behindText) {
        while (!m_Text.empty()) {
            if (m_Text.front() == '#') {
                // This is checked before the comment is read, so it holds in files whose comments
                // are dropped, too.
                if (behindText) {
                    throw Problem{m_File, m_Line, "put the comment on its own line, above what it describes"};
                }
                readComment();
            } else if (m_Text.front() == '\n') {
                ++m_Line;
                behindText = false;
                m_Text.remove_prefix(1);
            } else if (std::isspace(static_cast<unsigned char>(m_Text.front()))) {
                m_Text.remove_prefix(1);
            } else {
                return;
            }
        }
    }

    void readComment() {
        // The line break stays in the text, so that skipBlanks counts it.
        std::string_view line = m_Text.substr(0, m_Text.find('\n'));
        m_Text.remove_prefix(line.size());
        if (m_Comments == Comments::Drop) {
            return;
        }
        requireCommentReaches(m_Line);
        // Removes the sign and one blank behind it, if there is one; further blanks stay as
        // indentation. The size is checked first because a line may consist of the sign alone.
        line.remove_prefix(line.size() > 1 && line[1] == ' ' ? 2 : 1);
        m_Comment += m_Comment.empty() ? "" : "\n";
        m_Comment += line;
        m_CommentLine = m_Line;
    }

    void requireCommentReaches(int line) const {
        if (!m_Comment.empty() && m_CommentLine + 1 != line) {
            throw Problem{m_File, m_CommentLine, strayComment};
        }
    }

    std::size_t tokenLength() const {
        if (m_Text.empty()) {
            return 0;
        }
        const std::string_view start = m_Text.substr(0, 2);
        // These signs must be tested first. Otherwise "->" would come out as "-" and ">", and "::"
        // as two colons.
        if (start == "->" || start == "::") {
            return 2;
        }
        // A leading minus belongs to the number behind it, so "-5" is one token of length 2. Other
        // signs leave the length at 0 and are returned as one character, which is why
        // "list<list<string>>" ends in two separate ">" tokens.
        std::size_t length = start.front() == '-' ? 1 : 0;
        while (length < m_Text.size() && isWordCharacter(m_Text[length])) {
            ++length;
        }
        return length == 0 ? 1 : length;
    }

    // The file name and the text are borrowed from the caller and must outlive the scanner.
    const std::string& m_File;
    std::string_view m_Text;
    const Comments m_Comments;
    int m_Line = 1;
    std::string m_Comment;
    int m_CommentLine = -1;
};

/// Reads the grammar of interfaces/README.md by recursive descent.
class Parser {
public:
    Parser(const std::string& file, std::string_view text, Scanner::Comments comments)
        : m_File(file),
          m_Tokens(Scanner(file, text, comments).scan()) {}

    Definition definition() {
        Definition definition;
        definition.file = m_File;
        // The comment above the first word has to be taken before that word is, or take would
        // report it as stray.
        definition.comment = takeComment();
        definition.line = next().line;
        definition.isInterface = next().text == "interface";
        if (!definition.isInterface && next().text != "types") {
            failHere("'interface' or 'types'");
        }
        take();
        // The package is the return value, and the last part of the name goes straight into
        // definition.name.
        definition.package = dottedName(definition.name);
        while (accept(",")) {
            headerClause(definition);
        }
        while (!next().text.empty()) {
            statement(definition);
        }
        return definition;
    }

    Catalogue catalogue() {
        Catalogue catalogue{m_File, {}};
        Server server = Server::BusinessLogic;
        // The server and isLate come from the latest "served by" heading and hold for the entries
        // below it until the next heading. Entries before the first heading count as served by the
        // business logic.
        bool isLate = false;
        while (!next().text.empty()) {
            if (acceptWords("served by")) {
                server = serverName();
                // If something else follows the comma, isLate stays false and the missing colon is
                // reported.
                isLate = accept(",") && acceptWords("set through DuvodarUDImpl");
                expect(":");
            }
            CatalogueEntry entry{{}, {}, server, 0, 0, isLate, false, next().line};
            entry.package = dottedName(entry.name);
            entry.operationCount = count();
            expect("operations");
            entry.attributeCount = count();
            expect("attributes");
            entry.argumentsByValue = accept(",");
            if (entry.argumentsByValue && !acceptWords("arguments by value")) {
                fail("'arguments by value'");
            }
            catalogue.entries.push_back(std::move(entry));
        }
        return catalogue;
    }

private:
    void headerClause(Definition& definition) {
        if (definition.isInterface && acceptWords("served by")) {
            definition.server = serverName();
        } else if (definition.isInterface && acceptWords("arguments by value")) {
            definition.argumentsByValue = true;
        } else {
            // A collection has no clauses, so a comma behind its name ends up here.
            fail(definition.isInterface ? "'served by' or 'arguments by value'" : "a new line");
        }
    }

    Server serverName() {
        if (acceptWords("the application")) {
            return Server::Application;
        }
        if (!acceptWords("the business logic")) {
            fail("'the business logic' or 'the application'");
        }
        return Server::BusinessLogic;
    }

    void statement(Definition& definition) {
        // Statements need no closing sign, so the line break is what separates them. Without this
        // check, two on one line would be accepted.
        if (!next().isFirst) {
            failHere("the end of the line");
        }
        // The word only selects the method. It stays in place, because the method still has to
        // take the comment that hangs on it.
        const std::string word = next().text;
        if (definition.isInterface && word == "operation") {
            definition.operations.push_back(operation());
        } else if (definition.isInterface && word == "attribute") {
            definition.attributes.push_back(attribute());
        } else if (word == "record") {
            definition.types.push_back(type(TypeDefinition::Kind::Record));
        } else if (word == "enumeration") {
            definition.types.push_back(type(TypeDefinition::Kind::Enumeration));
        } else if (word == "variant") {
            definition.types.push_back(type(TypeDefinition::Kind::Variant));
        } else if (word == "alias") {
            definition.types.push_back(type(TypeDefinition::Kind::Alias));
        } else {
            failHere(definition.isInterface ? "'operation', 'attribute' or a type"
                                            : "'record', 'enumeration', 'variant' or 'alias'");
        }
    }

    Operation operation() {
        Operation operation;
        operation.comment = takeComment();
        operation.line = take().line;
        operation.name = name();
        // Start is answered through onStart... unless "called back as" replaces the name below.
        operation.callback = "on" + operation.name;
        operation.arguments = members();
        if (accept("->")) {
            operation.results = members();
        }
        while (accept(",")) {
            if (acceptWords("refused with")) {
                operation.error.push_back(typeUse());
            } else if (acceptWords("called back as")) {
                operation.callback = name();
            } else {
                fail("'refused with' or 'called back as'");
            }
        }
        return operation;
    }

    Attribute attribute() {
        Attribute attribute;
        attribute.comment = takeComment();
        attribute.line = take().line;
        attribute.name = name();
        attribute.members = members();
        return attribute;
    }

    TypeDefinition type(TypeDefinition::Kind kind) {
        TypeDefinition type;
        type.kind = kind;
        type.comment = takeComment();
        type.line = take().line;
        type.name = name();
        if (kind == TypeDefinition::Kind::Alias) {
            expect("=");
            type.meaning = typeUse();
        } else if (kind == TypeDefinition::Kind::Enumeration) {
            type.enumerators = list<Enumerator>([this] { return enumerator(); });
        } else {
            type.members = members();
        }
        if (accept(",")) {
            if (!acceptWords("platform name")) {
                fail("'platform name'");
            }
            type.platformName = name();
            // At most one scope is read: "Lifecycle::State" is kept as a whole, and the emitters
            // split it.
            if (accept("::")) {
                type.platformName += "::" + name();
            }
        }
        return type;
    }

    std::vector<Member> members() {
        return list<Member>([this] { return member(); });
    }

    Member member() {
        Member member;
        member.comment = takeComment();
        member.line = next().line;
        // "secret" is a marker in "secret pin: string" but the member's name in "secret: string";
        // the colon behind it decides. Looking one token ahead is fine, as the final empty token
        // comes after any word.
        member.secret = next().text == "secret" && m_Tokens[m_Next + 1].text != ":";
        if (member.secret) {
            take();
        }
        member.name = name();
        expect(":");
        member.type = typeUse();
        member.takesOne = acceptWords("or one");
        if (accept("=")) {
            member.initial = name();
        }
        return member;
    }

    Enumerator enumerator() {
        Enumerator enumerator;
        enumerator.comment = takeComment();
        enumerator.line = next().line;
        enumerator.name = name();
        if (accept("=")) {
            // A token in a new line means that the number was left out. Otherwise the token is
            // kept as it is written, minus included.
            if (next().isFirst) {
                fail("a number");
            }
            enumerator.number = take().text;
        }
        return enumerator;
    }

    /// "(a, b, c)"; a comma may stand behind the last one, too.
    template <class Item, class ReadItem>
    std::vector<Item> list(ReadItem readItem) {
        std::vector<Item> items;
        expect("(");
        while (!accept(")")) {
            items.push_back(readItem());
            // Either a comma or the closing bracket has to follow an item. After a last comma, the
            // loop's condition finds the bracket and ends the list. The brackets are required even
            // around nothing.
            if (!accept(",") && next().text != ")") {
                fail("',' or ')'");
            }
        }
        return items;
    }

    /// "string", "Name", "Scope::Name", "com.corvane.navigation.Scope::Name", "list<...>" or "map<..., ...>"
    TypeUse typeUse() {
        TypeUse use;
        use.line = next().line;
        use.name = name();
        while (next().text == "." || next().text == "::") {
            use.name += take().text;
            use.name += name();
        }
        if (accept("<")) {
            // Arguments can have arguments themselves, so this calls itself. How many a type takes
            // isn't checked here.
            do {
                use.arguments.push_back(typeUse());
            } while (accept(","));
            expect(">");
        }
        return use;
    }

    /// Reads "com.corvane.navigation.Lifecycle"; gives the package back and puts the rest into last.
    std::string dottedName(std::string& last) {
        std::string package;
        last = name();
        // Each further dot shows that the last name belonged to the package.
        // "com.corvane.Lifecycle" first gives the package "com" with "corvane" as last, then
        // "com.corvane" with "Lifecycle".
        while (accept(".")) {
            package += (package.empty() ? "" : ".") + last;
            last = name();
        }
        if (package.empty()) {
            fail("'.', because a full name begins with its package");
        }
        return package;
    }

    std::string name() {
        const char first = next().text.empty() ? '\0' : next().text.front();
        // A new statement where a name is expected means that the current one is unfinished, so
        // fail reports it at the end of the line before, not at the innocent word.
        if (next().text.empty() || isAtStatement()) {
            fail("a name");
        }
        if (!isWordCharacter(first) || std::isdigit(static_cast<unsigned char>(first))) {
            failHere("a name");
        }
        return take().text;
    }

    std::size_t count() {
        // Four digits at most keep stoul within its range, and testing the characters keeps out
        // "-5", which stoul would accept and wrap around.
        if (next().text.empty() || next().text.size() > 4 ||
            next().text.find_first_not_of("0123456789") != std::string::npos) {
            fail("a count");
        }
        return std::stoul(take().text);
    }

    const Token& next() const { return m_Tokens[m_Next]; }

    const Token& take() {
        // The owner would have taken the comment already, so it stands above something that can't
        // have one. Its last line is directly above the token, hence the line minus one.
        if (!next().comment.empty()) {
            throw Problem{m_File, next().line - 1, strayComment};
        }
        // The index moves on, but the old token is returned. At the final token it stays where it
        // is. The list doesn't change its size after construction, so the reference remains valid.
        return m_Tokens[m_Next + 1 < m_Tokens.size() ? m_Next++ : m_Next];
    }

    std::string takeComment() { return std::exchange(m_Tokens[m_Next].comment, {}); }

    /// Whether a line begins like a statement. A member may be called like one of these words, but no name follows it.
    bool isAtStatement() const {
        static const std::set<std::string> words{"operation", "attribute", "record", "enumeration", "variant", "alias"};
        // In "record: string" a colon follows, so it is a member; in "record Image" a word
        // follows, so it is a statement. If the file ends behind the word, text[0] of the empty
        // token is '\0', which isn't a word character.
        return next().isFirst && words.count(next().text) != 0 && isWordCharacter(m_Tokens[m_Next + 1].text[0]);
    }

    bool accept(std::string_view text) {
        if (next().text != text) {
            return false;
        }
        take();
        return true;
    }

    bool acceptWords(std::string_view words) {
        const std::size_t start = m_Next;
        while (!words.empty()) {
            const std::string_view word = words.substr(0, words.find(' '));
            if (!accept(word)) {
                // Accepting a word changes nothing but the index, so setting it back undoes a
                // partial match, and the caller can try another phrase.
                m_Next = start;
                return false;
            }
            // Removes the word and the blank behind it. The last word has no blank, so min keeps
            // the step inside the text: "served by" shrinks by 7 to "by", then by 2 instead of 3.
            words.remove_prefix(std::min(word.size() + 1, words.size()));
        }
        return true;
    }

    void expect(const std::string& text) {
        if (!accept(text)) {
            fail("'" + text + "'");
        }
    }

    /// Something is missing. Before the first word of a line, it is missing at the end of the line before.
    [[noreturn]] void fail(const std::string& expected) const {
        if (next().isFirst && m_Next > 0) {
            throw Problem{m_File, m_Tokens[m_Next - 1].line, "expected " + expected + ", found the end of the line"};
        }
        failHere(expected);
    }

    /// The next word is wrong.
    [[noreturn]] void failHere(const std::string& expected) const {
        const std::string found = next().text.empty() ? "the end of the file" : "'" + next().text + "'";
        throw Problem{m_File, next().line, "expected " + expected + ", found " + found};
    }

    const std::string& m_File;
    std::vector<Token> m_Tokens;
    std::size_t m_Next = 0;
};

}  // namespace

Definition readDefinition(const std::string& file, std::string_view text) {
    return Parser(file, text, Scanner::Comments::Attach).definition();
}

// Comments are dropped here because catalogue() doesn't take any; attached ones would make take
// throw.
Catalogue readCatalogue(const std::string& file, std::string_view text) {
    return Parser(file, text, Scanner::Comments::Drop).catalogue();
}

}  // namespace idlgen
