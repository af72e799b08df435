/*
 * Offers a fixed set of ready-made tags with columns, and turns a chosen one into a tag of the
 * user's own. There are two ways in: a click in the section of examples acts at once, while a link
 * first asks the user. Both end in the same function, which creates the tag or completes it under
 * one write guarantee and opens it afterwards.
 */
import { type ReactElement, useEffect, useRef, useState } from "react";
import { createTableOfTag } from "#client/model/tables/new_tables.ts";
import { configureSuggestedColumn, type SuggestedColumn } from "#client/model/tables/suggested_columns.ts";
import { createTag } from "#client/model/tags/all_tags.ts";
import { translate } from "#client/runtime/translate.ts";
import { createSetting, NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { ChevronDownIcon, ChevronUpIcon, TagIcon } from "#client/ui/icons/icons.ts";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { openDocument } from "#client/window/documents/open_document.ts";
import { writeInOpened } from "#client/window/panes/pane_carets.ts";

interface TagExample {
  name: string;
  columns: readonly SuggestedColumn[];
}

/**
 * Both helpers take names that are already translated. The name is also what a column is later
 * recognised by.
 */
const texts = (...names: string[]): SuggestedColumn[] => names.map((name) => ({ name, type: "text" }));
const choice = (name: string, ...options: string[]): SuggestedColumn => ({
  name,
  type: "single_select",
  options_for_select: options,
});

/** Tags that many people have, with what they write down for each. The ids stand in links. */
const tagExamples = (): Readonly<Record<string, TagExample>> => ({
  books: {
    name: translate("Books"),
    columns: [
      ...texts(translate("Author")),
      choice(translate("Status"), translate("To read"), translate("Reading"), translate("Read")),
      ...texts(translate("What stays with me")),
    ],
  },
  diseases: {
    name: translate("Diseases"),
    columns: texts(translate("Symptoms"), translate("Causes"), translate("Diagnosis"), translate("Treatment")),
  },
  vocabulary: {
    name: translate("Vocabulary"),
    columns: texts(translate("Translation"), translate("Example sentence")),
  },
  people: {
    name: translate("People"),
    columns: texts(translate("How we met"), translate("Birthday"), translate("Last talked about")),
  },
  events: {
    name: translate("Historical events"),
    columns: texts(translate("When"), translate("Where"), translate("Why it matters")),
  },
  drugs: {
    name: translate("Drugs"),
    columns: texts(translate("Class"), translate("Mechanism"), translate("Used for"), translate("Side effects")),
  },
  papers: {
    name: translate("Papers"),
    columns: texts(translate("Question"), translate("Method"), translate("Result"), translate("Open points")),
  },
  theorems: {
    name: translate("Theorems"),
    columns: texts(translate("Statement"), translate("Idea of the proof"), translate("Used in")),
  },
});

/** For links, which any web page can have. Answers whether there is such an example, and the user wants it. */
export async function openLinkedTagExample(id: string): Promise<boolean> {
  // Built at each call, so the names are in the language that translate gives at that moment.
  const examples = tagExamples();
  // The id comes from a link and can be any string. Only own keys count: "constructor", for one,
  // would otherwise find what every object inherits.
  if (!Object.hasOwn(examples, id)) return false;
  const { name } = examples[id];
  const question = translate("Make the tag “{{name}}”, with a table for what you write down?", { name });
  if (!(await confirmUser(question, { acceptButtonLabel: translate("Make tag") }))) return false;
  await openTagExample(examples[id]);
  return true;
}

/** The example becomes a tag of the user's own, or what is missing of it is added to theirs. */
async function openTagExample({ name, columns }: TagExample): Promise<void> {
  // Creating the tag, reading its columns and adding to them all happen inside one guarantee. The
  // tag is opened only after that has ended, and not at all if none was made.
  const tag = await writeGuarantee("openCommunityTag", async () => {
    const made = await createTag(name);
    if (!made) return undefined;
    // The columns the tag had before anything is added. They are compared by name: if "Books"
    // already has "Author", only the other two are added, and "Author" stays as it is.
    const present = new Set((await made.slotsOfThisTagAsync()).map((column) => column.getKeyAsString()));
    // Each column is finished before the next begins, so they are added in the order of the
    // example.
    for (const column of columns) if (!present.has(column.name)) await configureSuggestedColumn(made, column);
    // The set is not updated by the loop, so 0 means that the tag came without columns, although
    // it may have some by now. Only such a tag gets a table, and one that already had columns gets
    // no second one from here.
    if (present.size === 0) await createTableOfTag(made, 0, made);
    return made;
  });
  if (tag) void writeInOpened(openDocument(tag));
}

/**
 * While the section is closed. Once it is open, slice gets undefined as its end and gives all.
 */
const SHOWN_AT_FIRST = 3;

/**
 * Becomes true with the first click on an example, and the dot beside the first one then
 * disappears.
 */
const hasOpenedExample = createSetting<boolean>({
  key: "viewedCommunityTagExample",
  syncType: SettingSyncType.Sync,
  defaultValue: false,
});

interface TagExamplesProps {
  /** For who has no tags yet. */
  isOpenAtFirst: boolean;
  /** Somebody has asked for them. */
  comesIntoView?: boolean;
  /** The names of the user's own tags. */
  present?: ReadonlySet<string>;
}

export function TagExamples({ comesIntoView, isOpenAtFirst, present }: TagExamplesProps): ReactElement | null {
  // isOpenAtFirst counts only at mounting. To open the section by this prop later, the parent has
  // to mount it anew, for which the tags page changes its key.
  const [isOpen, setOpen] = useState(isOpenAtFirst);
  const isKnown = hasOpenedExample.useHook();
  const section = useRef<HTMLElement>(null);
  useEffect(() => {
    if (comesIntoView) section.current?.scrollIntoView({ behavior: "smooth" });
  }, [comesIntoView]);
  // Leaves out examples whose translated name the user already has as a tag. Without a set of
  // names all of them remain, and if the user has every one, the whole section is gone.
  const examples = Object.entries(tagExamples()).filter(([, { name }]) => !present?.has(name));
  if (examples.length === 0) return null;
  return (
    <section ref={section} className="mt-6 text-start">
      <h2 className="mb-2 font-semibold text-ui">{translate("Community Examples")}</h2>
      <ul className="flex flex-col gap-1">
        {examples.slice(0, isOpen ? undefined : SHOWN_AT_FIRST).map(([id, example], place) => (
          <li key={id}>
            <button
              type="button"
              className="flex w-full items-center gap-2.5 rounded-md px-3 py-2 text-start text-ui hover:zq-clr-background-secondary"
              onClick={() => {
                void hasOpenedExample.set(true, NOT_FOR_UNDO);
                void openTagExample(example);
              }}
            >
              <TagIcon size={16} />
              <span className="shrink-0 font-medium">{example.name}</span>
              <span className="min-w-0 truncate text-sm zq-clr-content-tertiary">
                {example.columns.map((column) => column.name).join(" · ")}
              </span>
              {place === 0 && !isKnown && <span className="size-1.5 shrink-0 rounded-full bg-(--content-accent)" />}
            </button>
          </li>
        ))}
      </ul>
      <Button
        kind="quiet"
        size="small"
        startEnhancer={isOpen ? ChevronUpIcon : ChevronDownIcon}
        onClick={() => setOpen(!isOpen)}
      >
        {isOpen ? translate("Show Less") : translate("Show More")}
      </Button>
    </section>
  );
}
