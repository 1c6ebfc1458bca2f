/*
 * Checks records, which are classes whose attributes carry an id, an ordinal, a type and limits,
 * from their tables up to their text archives. A handful of small classes form the base: a chain
 * of printers that inherit from each other, one with a secret, one with rules of its own. The
 * fixture registers the chain, and fullPrinter() gives the object with all six attributes set that
 * many tests copy, archive, cut short or damage. Most expectations are exact texts, so they also
 * pin down the archive format and the messages.
 */
#include "dato/mo/record.h"

#include <gmock/gmock.h>

#include <cstring>
#include <random>

#include "dato/ar/archive_text.h"
#include "host/testing.h"
#include "runtime/clocks.h"

namespace office {

using namespace dato;
using ar::archiveToString;
using ar::unarchiveFromString;
using mo::Comparison;
using mo::MetaClass;
using Names = std::vector<std::string>;

// Serves as the value of Printer::owner, so that the tests have a record inside a record.
class Owner : public mo::Record<Owner, 2000> {
public:
    DATO_ATTRIBUTE(name, 1, 0, std::string);
};

// After the name come the id, which archives of attribute sets use, and the ordinal, which counts
// through the class. The two differ on purpose: lastUsed has id 5 but ordinal 2, and owner has the
// lower id 4 but ordinal 3.
class Printer : public mo::Record<Printer, 2001> {
public:
    DATO_ATTRIBUTE(queue, 1, 0, std::string, .required = true, .maxSize = 4);
    DATO_ATTRIBUTE(copies, 2, 1, int, .initial = 2, .minimum = 1);
    DATO_ATTRIBUTE(lastUsed, 5, 2, clocks::Seconds);
    DATO_ATTRIBUTE(owner, 4, 3, Owner);
};

// Its ids are its own, its ordinals count on.
class ColourPrinter : public mo::Record<ColourPrinter, 2002, Printer> {
public:
    // Id 1 is also that of Printer::queue. That is no conflict, as ids are looked up within one
    // class of the chain only.
    DATO_ATTRIBUTE(inks, 1, 4, Names, .maxSize = 2);
    DATO_ATTRIBUTE(glossy, 3, 5, bool, .initial = true);
};

// Adds nothing, as some messages do.
class PhotoPrinter : public mo::Record<PhotoPrinter, 2003, ColourPrinter> {};

class Locked : public mo::Record<Locked, 2005> {
public:
    DATO_ATTRIBUTE(user, 1, 0, std::string);
    // The mark changes what logs and error messages show. The archive still holds the real value.
    DATO_ATTRIBUTE(password, 2, 1, std::string, .isSecret = true);
};

class Room : public mo::Record<Room, 2006> {
public:
    // An empty text means that the value is right. Any other text becomes the reason in what
    // validate() reports.
    static std::string checkName(const mo::AttributeBase& name) {
        return name.matchText(mo::Match::BeginsWith, "R") ? "" : "Rooms begin with R.";
    }
    DATO_ATTRIBUTE(name, 1, 0, std::string, .check = checkName);
    DATO_ATTRIBUTE(seats, 2, 1, int);
    DATO_ATTRIBUTE(people, 3, 2, int);

    // For rules that span several attributes. One that isn't set takes part with its default, so
    // people = 1 without seats compares 1 > 0 and is reported.
    std::string check() const override { return *people > *seats ? "Some have to stand." : ""; }
};

// Stays out of the fixture's registration, so an archive that names its id 2004 can't be turned
// into an object.
class Unregistered : public mo::Record<Unregistered, 2004, Printer> {};

}  // namespace office

namespace {

using namespace office;

struct RecordTest : testing::Test {
    // Naming the last class of the chain is enough, as making a meta class first makes that of its
    // base. The classes below Printer and ColourPrinter are thus known by id as well.
    RecordTest() { mo::registerClasses<PhotoPrinter>(); }
};
using MetaClasses = RecordTest;
using Attributes = RecordTest;
using Objects = RecordTest;
using ObjectArchives = RecordTest;
using AttributeSets = RecordTest;

// Sets all six attributes, each to something other than its default: copies is 3 instead of 2,
// glossy false instead of true. The texts contain '=', a tab and '|', which the archive uses
// itself, so a round trip also tests the escaping.
ColourPrinter fullPrinter() {
    ColourPrinter printer;
    printer.queue.set("a=b");
    printer.copies.set(3);
    printer.lastUsed.set(60);
    printer.owner.value().name.set("Ada\t|");
    printer.inks.set({"cyan"});
    printer.glossy.set(false);
    return printer;
}

// Gives the message of the UnarchiveError that reading the text as a T has to end with.
template <class T>
std::string errorOf(const std::string& text) {
    return host::failureOf<ar::UnarchiveError>([&] { unarchiveFromString<T>(text); });
}

TEST_F(MetaClasses, describeTheTable) {
    auto& colour = MetaClass<ColourPrinter>::instance();
    EXPECT_EQ(colour.name(), "office::ColourPrinter");
    // Four attributes from Printer and two of its own. PhotoPrinter adds none and so has the same
    // six.
    EXPECT_EQ(colour.attributeCount(), 6u);
    EXPECT_EQ(MetaClass<PhotoPrinter>::instance().attributeCount(), 6u);

    // By ordinal the whole chain is searched: 1 leads into Printer, 4 is the first of
    // ColourPrinter, and 6 is one past the end. By id or name only the class itself is.
    EXPECT_EQ(colour.findAttribute(1)->meta.name, "copies");
    EXPECT_EQ(colour.findAttribute(4)->meta.name, "inks");
    EXPECT_EQ(colour.findAttribute(6), nullptr);
    EXPECT_EQ(colour.findAttributeById(1)->meta.name, "inks");
    EXPECT_EQ(colour.findAttributeById(2), nullptr) << "belongs to the base";
    EXPECT_EQ(colour.findAttributeByName("queue"), nullptr) << "belongs to the base";

    // The chain goes from a class to its bases, so PhotoPrinter, which derives from this one,
    // isn't in it.
    EXPECT_EQ(colour.findInChain(2001), &MetaClass<Printer>::instance());
    EXPECT_EQ(colour.findInChain(2003), nullptr);
}

TEST_F(Attributes, readAsTheirDefaultUntilSet) {
    Printer printer;
    EXPECT_FALSE(printer.copies.isSet());
    EXPECT_EQ(*printer.copies, 2);
    // Asking for value() to change it marks the attribute as set and starts from the default, so 2
    // + 5 gives 7.
    printer.copies.value() += 5;
    EXPECT_TRUE(printer.copies.isSet());
    EXPECT_EQ(*printer.copies, 7);
    // Leaves an attribute alone that is set already, so the 7 stays.
    printer.copies.applyDefault();
    EXPECT_EQ(*printer.copies, 7);
    printer.copies.clear();
    EXPECT_FALSE(printer.copies.isSet());
    EXPECT_EQ(*printer.copies, 2);
}

TEST_F(Attributes, copyTheirStateAlongWithTheValue) {
    Printer source, target;
    // An empty text that was set is not the same as no text, and the copy has to keep the
    // difference.
    source.queue.set("");
    target.copies.set(9);
    // The 9 goes too, because the source has no copies set: the target reads as the default again.
    target = source;
    EXPECT_TRUE(target.queue.isSet());
    EXPECT_FALSE(target.copies.isSet());
    EXPECT_EQ(*target.copies, 2);

    // With true, a source that isn't set hands over its default, and the target counts as set from
    // then on. Compare the plain assignment above, which left it unset.
    target.copies.copyFrom(source.copies, true);
    EXPECT_TRUE(target.copies.isSet());
    EXPECT_EQ(*target.copies, 2);
    EXPECT_THROW(target.copies.assign(source.queue), std::bad_cast);

    // Between two attributes of a type only the value moves.
    Owner owner;
    owner.name.set("lab");
    // The target keeps its own description, so its name and limits stay those of queue.
    target.queue = owner.name;
    EXPECT_EQ(target.queue.meta().name, "queue");
    EXPECT_EQ(*target.queue, "lab");
}

TEST_F(Attributes, compareWithOthersOfTheirType) {
    Printer less, more;
    less.copies.set(1);  // the other's default is 2
    const std::tuple<Comparison, bool, bool, bool> cases[] = {
        // how, less to more, more to less, less to itself
        {Comparison::Equal, false, false, true},   {Comparison::Differs, true, true, false},
        {Comparison::Greater, false, true, false}, {Comparison::GreaterOrEqual, false, true, true},
        {Comparison::Less, true, false, false},    {Comparison::LessOrEqual, true, false, true},
        {Comparison(0), false, false, false},      {Comparison(7), false, false, false},
    };
    for (const auto& [how, lessToMore, moreToLess, toItself] : cases) {
        EXPECT_EQ(less.copies.compare(how, more.copies), lessToMore) << int(how);
        EXPECT_EQ(more.copies.compare(how, less.copies), moreToLess) << int(how);
        EXPECT_EQ(less.copies.compare(how, less.copies), toItself) << int(how);
        // Attributes of different types never compare as true, not even with Differs.
        EXPECT_FALSE(less.copies.compare(how, more.queue)) << int(how);
    }
    // Both owners are equal, yet the answer is false: a type without an order fails every question
    // about order, also one that allows equality.
    EXPECT_FALSE(less.owner.compare(Comparison::LessOrEqual, more.owner)) << "has no order";
}

// Goes through all ordinals with std::any as the carrier. The source has everything set, since
// toAny() of an unset attribute gives its default and the difference would be lost on the way.
TEST_F(Attributes, canBeMovedWithoutKnowingTheirType) {
    const ColourPrinter source = fullPrinter();
    ColourPrinter target;
    for (unsigned i = 0; i < source.metaClass().attributeCount(); ++i)
        target.attribute(i).fromAny(source.attribute(i).toAny());
    EXPECT_EQ(target, source);
    // The type has to match exactly; a number in a text isn't converted.
    EXPECT_THROW(target.copies.fromAny(std::string("3")), std::bad_any_cast);
    // An empty any stands for "not set" and clears the attribute.
    target.copies.fromAny({});
    EXPECT_FALSE(target.copies.isSet());
    EXPECT_EQ(std::any_cast<int>(target.copies.toAny()), 2) << "its default";
}

TEST_F(Attributes, findPartsOfTexts) {
    Owner owner;
    owner.name.set("Ada Lovelace");
    for (const auto& [how, text, expected] : {std::tuple{mo::Match::Contains, "a L", true},
                                              {mo::Match::Contains, "al", false},
                                              {mo::Match::BeginsWith, "Ada", true},
                                              {mo::Match::BeginsWith, "Love", false},
                                              {mo::Match::EndsWith, "lace", true},
                                              {mo::Match::EndsWith, "Love", false},
                                              {mo::Match(0), "Ada", false}})
        EXPECT_EQ(owner.name.matchText(how, text), expected) << int(how) << text;
    // An empty text is part of every text, but a number isn't a text and so matches nothing.
    EXPECT_FALSE(Printer().copies.matchText(mo::Match::Contains, ""));
}

// set() takes values outside the limits without complaint. Only validate() finds them, and it
// reports all of them at once in the order of the ordinals.
TEST_F(Objects, reportAllThatIsWrong) {
    ColourPrinter printer;
    EXPECT_EQ(mo::validate(printer), "queue is not valid:\n\tNo value was given.");
    // These sit exactly on the limits: four characters, the minimum of 1 and two inks. Each of the
    // values below is one step beyond.
    printer.queue.set("1234");
    printer.copies.set(1);
    printer.inks.set({"cyan", "black"});
    EXPECT_EQ(mo::validate(printer), "");

    printer.queue.set("12345");
    printer.copies.set(0);
    printer.inks.set({"cyan", "black", "red"});
    EXPECT_EQ(mo::validate(printer),
              "queue is not valid:\n\tThe length cannot be longer than 4.\n"
              "copies is not valid:\n\tThe value must be at least 1.\n"
              "inks is not valid:\n\tThe length cannot be longer than 2.");
}

TEST_F(Objects, reportWhatOnlyTheirClassKnows) {
    Room room;
    // The empty default of name wouldn't begin with R, but the check of an attribute runs only
    // when it is set.
    EXPECT_EQ(mo::validate(room), "") << "only a name that is set has to be right";
    room.name.set("12");
    room.people.set(1);
    // What the class itself reports follows the attributes and has no heading with a name.
    EXPECT_EQ(mo::validate(room), "name is not valid:\n\tRooms begin with R.\nSome have to stand.");
    room.name.set("R12");
    room.seats.set(1);
    EXPECT_EQ(mo::validate(room), "");
}

TEST_F(Objects, describeThemselvesForTheLog) {
    Printer printer;
    printer.queue.set("a|b");
    // A '^' marks a default that was not set. A '|' inside a value gets a backslash, as otherwise
    // it would end the value.
    EXPECT_EQ(mo::describeObject(printer),
              "office::Printer:queue=a\\|b|copies=^2|lastUsed=^0|"
              "owner=^office::Owner|2000|\t");
}

TEST_F(Objects, keepTheirSecrets) {
    Locked locked;
    // An unset secret shows its empty default. The stars appear only once there is something to
    // hide.
    EXPECT_EQ(mo::describeObject(locked), "office::Locked:user=^|password=^|");
    locked.user.set("Ada");
    locked.password.set("hunter2");
    EXPECT_EQ(mo::describeObject(locked), "office::Locked:user=Ada|password=****|");

    std::string text = archiveToString(locked);
    EXPECT_EQ(unarchiveFromString<Locked>(text), locked);
    // Turns the name into "xpassword", which the class doesn't have. Position 41 is just behind
    // "xpassword=", where the real password begins, so the message has to put stars in place of
    // the text it would quote there.
    text.insert(text.find("password"), "x");
    EXPECT_EQ(errorOf<Locked>(text),
              "error unarchiving -- unknown attribute of office::Locked [near position 41 '****']");
}

TEST_F(Objects, copyAndMarkSelectedAttributes) {
    const ColourPrinter source = fullPrinter();
    mo::AttributeSet<ColourPrinter> all;
    // Goes by whether an attribute is set, not by its value. The set lists its names in the order
    // of the ordinals.
    mo::markSetAttributes(source, all);
    EXPECT_EQ(all.toString(),
              "AttributeSet<office::ColourPrinter> "
              "[queue,copies,lastUsed,owner,inks,glossy]");

    ColourPrinter target;
    // Not part of the selection, so it must stay true although the source says false.
    target.glossy.set(true);
    mo::AttributeSet<ColourPrinter> selection;
    selection.set(Printer::i_copies::ordinal);
    selection.set(ColourPrinter::i_inks::ordinal);
    mo::copyAttributes(target, source, selection);
    // The descriptions are compared because their '^' also tells apart what is set from what only
    // reads the same by default.
    EXPECT_EQ(mo::describeObject(target), mo::describeObject([] {
                  ColourPrinter expected;
                  expected.copies.set(3);
                  expected.inks.set({"cyan"});
                  expected.glossy.set(true);
                  return expected;
              }()));
}

TEST_F(ObjectArchives, holdWhatIsSetLevelByLevel) {
    // Begins with the class itself and goes on with its base, each level with name, id and the
    // attributes set there, closed by a tab. The owner is a level inside its attribute, hence two
    // tabs at the end. Within values only '|' is escaped; '=' and the tab stay as they are.
    EXPECT_EQ(archiveToString(fullPrinter()),
              "|Loffice::ColourPrinter|2002|inks=[1|cyan|]glossy=0|\t"
              "office::Printer|2001|queue=a=b|copies=3|lastUsed=60|"
              "owner=office::Owner|2000|name=Ada\t\\||\t\t");
    EXPECT_EQ(archiveToString(Owner()), "|Loffice::Owner|2000|\t");

    EXPECT_EQ(unarchiveFromString<ColourPrinter>(archiveToString(fullPrinter())), fullPrinter());
    // What isn't written reads back as not set, rather than as set to the default.
    EXPECT_FALSE(unarchiveFromString<Printer>(archiveToString(Printer())).copies.isSet());
}

TEST_F(ObjectArchives, mayHoldOnlyAPart) {
    mo::AttributeSet<Printer> selection;
    selection.set(Printer::i_copies::ordinal);
    std::string text;
    ar::Archiver out(text);
    mo::writeToArchive(out, fullPrinter(), selection);
    // The set decides the class: a ColourPrinter written with a set for Printer becomes an archive
    // of a Printer, without the level of the derived class.
    EXPECT_EQ(text, "|Loffice::Printer|2001|copies=3|\t");
    // An Owner isn't a Printer, so the ordinals of the set mean nothing to it.
    EXPECT_THROW(mo::writeToArchive(out, Owner(), selection), std::runtime_error);
}

TEST_F(ObjectArchives, replaceWhatTheObjectHeldAlsoWhenTheyAreOfItsBase) {
    Printer base;
    base.copies.set(8);
    const std::string text = archiveToString(base);

    // Starts with all attributes set. The archive has only a Printer level with copies = 8, so
    // inks and glossy must be cleared although it has no level for their class.
    ColourPrinter printer = fullPrinter();
    ar::Unarchiver in(text);
    in >> printer;
    ColourPrinter expected;
    expected.copies.set(8);
    EXPECT_EQ(mo::describeObject(printer), mo::describeObject(expected));
}

TEST_F(ObjectArchives, failWhereTheyCannotBeUnderstood) {
    const std::string text = archiveToString(fullPrinter());
    // Cuts the text at each place before its end. Even without just the final tab it has to fail.
    for (size_t size = 0; size < text.size(); ++size)
        EXPECT_THROW(unarchiveFromString<ColourPrinter>(text.substr(0, size)), ar::UnarchiveError)
            << size;

    for (const std::string bad : {
             "|LOwner|2000|nickname=x|\t",  // unknown name
             "|LOwner|2000|name|\t",        // no value
             "|LOwner|2001|\t",             // another class
             "|B\x05Owner\x8F\x50\t",       // binary
         })
        EXPECT_THROW(unarchiveFromString<Owner>(bad), ar::UnarchiveError) << bad;
}

// An item may take a hundred times the memory of its text. A text doesn't.
TEST_F(ObjectArchives, holdNoLongerListsThanDeclared) {
    ColourPrinter printer = fullPrinter();
    // The maxSize of a text isn't enforced while reading, so these 13 characters come back whole;
    // finding them is left to validate(). For lists it is: two inks may pass, the third may not.
    printer.queue.set("longer than 4");
    printer.inks.set({"cyan", "black"});
    EXPECT_EQ(unarchiveFromString<ColourPrinter>(archiveToString(printer)), printer);
    printer.inks.value().push_back("red");
    EXPECT_THAT(errorOf<ColourPrinter>(archiveToString(printer)),
                testing::HasSubstr("more than 2 items"));
}

TEST_F(ObjectArchives, surviveDamage) {
    // The fixed seed makes each run damage the same places, so a failure can be repeated.
    std::mt19937 random(1);
    const std::string text = archiveToString(fullPrinter());
    const std::string alphabet = "|\\=\t[](,)0123456789aL";
    for (int round = 0; round < 20'000; ++round) {
        std::string damaged = text;
        // Leaves the first two characters alone, so the damage lands behind the head "|L". The
        // replacements are mostly characters with a meaning in the format, which lead further into
        // the parser than random bytes would.
        for (int i = 0; i < 3; ++i)
            damaged[2 + random() % (text.size() - 2)] = alphabet[random() % alphabet.size()];
        // Damaged text may still be readable, so success is fine too. Anything thrown other than
        // an UnarchiveError fails the test.
        try {
            unarchiveFromString<ColourPrinter>(damaged);
        } catch (const ar::UnarchiveError&) {
        }
    }
}

TEST_F(ObjectArchives, makeObjectsOfTheClassTheyName) {
    const std::string text = archiveToString(fullPrinter());
    ar::Unarchiver in(text);
    // Null means that the archive is well formed but its class doesn't fit or isn't known.
    // Position 2, behind "|L", is where reading began, so the same archive can be tried with
    // another type, as happens next.
    EXPECT_EQ(mo::readFromArchive<Owner>(in), nullptr);
    EXPECT_EQ(mo::readFromArchive<PhotoPrinter>(in), nullptr) << "a base isn't enough";
    EXPECT_EQ(in.position(), 2u);

    const std::unique_ptr<Printer> printer = mo::readFromArchive<Printer>(in);
    ASSERT_TRUE(printer);
    // Asked for as a Printer, but made as the ColourPrinter that the archive names.
    EXPECT_EQ(*printer, fullPrinter());
    EXPECT_EQ(in.position(), text.size());

    // The base level would be known, but the object would have to be an Unregistered, so there is
    // none.
    const std::string unknown = "|LUnregistered|2004|\tPrinter|2001|\t";
    ar::Unarchiver fromUnknown(unknown);
    EXPECT_EQ(mo::readFromArchive<Printer>(fromUnknown), nullptr);
    EXPECT_EQ(fromUnknown.position(), 2u);

    // Lacks only the last tab. A failure also puts the position back to where it began.
    const std::string half = text.substr(0, text.size() - 1);
    ar::Unarchiver fromHalf(half);
    EXPECT_THROW(mo::readFromArchive<Printer>(fromHalf), ar::UnarchiveError);
    EXPECT_EQ(fromHalf.position(), 2u);
}

TEST_F(AttributeSets, travelAsIdsByClass) {
    mo::AttributeSet<ColourPrinter> set;
    EXPECT_EQ(archiveToString(set), "|LAASB2002|[0|]");
    set.set(Printer::i_lastUsed::ordinal);
    set.set(Printer::i_owner::ordinal);
    set.set(ColourPrinter::i_glossy::ordinal);
    // Holds the number of classes, then for each its id and a counted list of attribute ids.
    // lastUsed and owner are 5 and 4 there, in the order of their ordinals 2 and 3; glossy is 3
    // under its own class.
    EXPECT_EQ(archiveToString(set), "|LAASB2002|[2|(2001|,[2|5|4|])(2002|,[1|3|])]");
    EXPECT_EQ(unarchiveFromString<mo::AttributeSet<ColourPrinter>>(archiveToString(set)), set);
}

TEST_F(AttributeSets, ofNoClassTakeThatOfAnArchive) {
    mo::AttributeSetBase set;
    // The largest 32-bit number stands for "no class".
    EXPECT_EQ(archiveToString(set), "|LAASB4294967295|");
    EXPECT_EQ(set.toString(), "<none>");
    const auto read = [](const std::string& text, mo::AttributeSetBase& to) {
        // Starts behind the prefix, so the set has to be read from the middle of a text.
        ar::Unarchiver in(text, strlen("before"));
        in >> to;
    };
    const std::string text = "before|LAASB2002|[1|(2001|,[1|2|])]";
    read(text, set);
    EXPECT_EQ(set.toString(), "AttributeSet<office::ColourPrinter> [copies]");
    mo::AttributeSetBase other;
    // A set without a class depends on the archive for one, and no class has the id 7.
    EXPECT_THROW(read("before|LAASB7|[0|]", other), ar::UnarchiveError);

    auto& registry = mo::MetaClassRegistry::instance();
    // The text that was read a moment ago fails now, so the class is looked up in the registry
    // each time.
    registry.remove(MetaClass<ColourPrinter>::instance());
    EXPECT_THROW(read(text, other), ar::UnarchiveError);
    // Must be put back: a meta class adds itself only when it is made, which happens once per
    // process, and later tests need it.
    registry.add(MetaClass<ColourPrinter>::instance());
}

TEST_F(AttributeSets, takeWhatTheyKnowOfOthers) {
    // Ids are taken class by class and unknown ones are dropped: of 99, 1 and 7 only 1 remains,
    // which is inks. If a class appears twice, its first list counts, so glossy with id 3 isn't
    // added in the fourth case.
    const std::pair<std::string, std::string> cases[] = {
        {"|LAASB2001|[1|(2001|,[1|2|])]", "copies"},        // a set of the base
        {"|LAASB2002|[1|(2002|,[3|99|1|7|])]", "inks"},     // unknown ids
        {"|LAASB7|[2|(7|,[1|1|])(2002|,[1|1|])]", "inks"},  // unknown class
        {"|LAASB2002|[2|(2002|,[1|1|])(2002|,[1|3|])]", "inks"},
        {"|LAASB4294967295|", ""},
    };
    for (const auto& [text, names] : cases)
        EXPECT_EQ(unarchiveFromString<mo::AttributeSet<ColourPrinter>>(text).toString(),
                  "AttributeSet<office::ColourPrinter> [" + names + "]");

    using testing::HasSubstr;
    using Set = mo::AttributeSet<ColourPrinter>;
    const std::string where = "dato::mo::AttributeSetBase::readFromArchive -- ";
    EXPECT_THAT(errorOf<Set>("|LAAS"),
                HasSubstr(where + "for AttributeSet failed to read magic chars"));
    EXPECT_THAT(errorOf<Set>("|LAASC2002|[0|]"),
                HasSubstr(where + "for AttributeSet incorrect magic chars [AASC]"));
    // Unlike the third case above, there is no list for 2002 or its base beside the unknown class
    // 7, so this is an error and not an empty set.
    EXPECT_THAT(errorOf<Set>("|LAASB7|[1|(7|,[1|1|])]"),
                HasSubstr(where + "found no relation between serialized AttributeSet data and "
                                  "expected class type 2002"));
}

TEST_F(AttributeSets, combineByOrdinal) {
    mo::AttributeSet<Printer> base;
    base.set(1);
    // A set of the base fits without conversion, as derived classes only add ordinals behind those
    // of the base.
    mo::AttributeSet<ColourPrinter> all = base;
    EXPECT_EQ(all, base);
    EXPECT_TRUE(mo::AttributeSet<Printer>() < base);
    // Both hold just ordinal 1 here, and equal sets aren't less.
    EXPECT_FALSE(base < all);

    all.setAll();
    EXPECT_TRUE(base < all);
    EXPECT_TRUE(all.test(5));
    EXPECT_FALSE(all.test(6));
    // Leaves the ordinals 0 and 2 to 5. The base has only 1, so nothing is common to both
    // afterwards.
    all.subtract(base);
    EXPECT_FALSE(all.test(1));
    all.intersect(base);
    EXPECT_FALSE(all.any());
}

}  // namespace
