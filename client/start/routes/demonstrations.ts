/*
 * Offers to try a feature and, once that is accepted, puts something on today's page and starts
 * the feature there. An entry supplies the texts of the question and the work to run afterwards.
 * That work takes one of two ways: a new line on which a slash command runs, or a new table whose
 * columns AI begins to fill. Both need today's document and stop quietly without it.
 */
import { createTable } from "#client/ai_agent/drafts/write_table.ts";
import { CommandLookup } from "#client/editor/commands/command_lookup.ts";
import { usableAction } from "#client/editor/commands/slash_command_controller.ts";
import { getTodaysDocument } from "#client/model/daily/daily_documents.ts";
import { tableAutofill } from "#client/model/tags/needs.ts";
import { createChildZib } from "#client/model/zib/new_zib.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { openToday } from "#client/window/documents/open_document.ts";
import { paneControllers } from "#client/window/panes/pane_focus.ts";
import { panes } from "#client/window/tabs/window_tabs.ts";

interface Demonstration {
  question: string;
  /** What is done by it. */
  says: string;
  run(): Promise<void>;
}

/**
 * Entries are functions so that translate runs when a demonstration is asked for, not when the
 * module loads. Their keys are the names that callers of demonstrate pass and need not match the
 * command: aiCardGeneration runs aiFlashcards.
 */
const demonstrations = {
  simpleTable: (): Demonstration => ({
    question: translate("Try a table?"),
    says: translate("It is made on today's page."),
    run: () => runOnLine("simpleTable", ""),
  }),
  voiceTyping: (): Demonstration => ({
    question: translate("Try voice typing?"),
    says: translate("Your microphone is switched on, and what you say is written on today's page."),
    run: () => runOnLine("voiceTyping", ""),
  }),
  askAi: (): Demonstration => ({
    question: translate("Try asking AI about a line?"),
    says: translate("A line to try it with is written on today's page."),
    run: () => runOnLine("askAi", translate("the heart has for chambers and pump blood thru the body")),
  }),
  aiCardGeneration: (): Demonstration => ({
    question: translate("Try flashcards by AI?"),
    says: translate("A short text is written on today's page, and AI makes cards of it. That uses AI credits."),
    run: () =>
      runOnLine(
        "aiFlashcards",
        translate(
          "The heart has four chambers. The right side sends blood to the lungs, the left side sends it to the rest of the body.",
        ),
      ),
  }),
  aiTable: (): Demonstration => ({
    ...filledTable(),
    run: () =>
      makeFilledTable(
        translate("Country"),
        [translate("Capital"), translate("Language")],
        [translate("Japan"), translate("Kenya"), translate("Brazil")],
      ),
  }),
  aiTableVocab: (): Demonstration => ({
    ...filledTable(),
    // The row names stay Spanish in any interface language, since the Translation column is about
    // them.
    run: () =>
      makeFilledTable(
        translate("Spanish word"),
        [translate("Translation"), translate("Example sentence")],
        ["la casa", "el puente", "caminar"],
      ),
  }),
};

/**
 * Stands below the table that uses it, which works because the entries call it only when they
 * themselves are called.
 */
const filledTable = () => ({
  question: translate("Try a table that AI fills in?"),
  says: translate("It is made on today's page. Filling it in uses AI credits."),
});

/**
 * What links of the web site show to somebody who has just come: at the end of today's page, on something to try it with. Any other page
 * can have the same link, so nothing happens before a press.
 */
export async function demonstrate(name: keyof typeof demonstrations): Promise<void> {
  const { question, says, run } = demonstrations[name]();
  if (await confirmUser(says, { title: question, acceptButtonLabel: translate("Try it") })) await run();
}

async function runOnLine(commandId: string, text: string): Promise<void> {
  const today = await getTodaysDocument();
  if (!today) return;
  // Without a text the line gets an empty key, not a key that holds an empty string. The line is
  // written before the page opens, so it is there for the command.
  await createChildZib(today, { [ZibFieldKeys.KEY]: text ? [text] : [] });
  await openToday();
  // Looked up after the opening, so the command works on the outline that has the focus by then.
  // With no focused pane the lookup is built without one.
  const outline = panes.focusedPaneId ? paneControllers.getNonReactive(panes.focusedPaneId) : undefined;
  const lookup = new CommandLookup(outline);
  // A command that is not usable here leaves the new line on the page and does nothing more.
  await usableAction(commandId, lookup)?.run(lookup);
}

/** AI writes all columns but the first. */
async function makeFilledTable(first: string, others: readonly string[], rowNames: readonly string[]): Promise<void> {
  const today = await getTodaysDocument();
  if (!today) return;
  const tag = await writeGuarantee("demoAITable", async () => {
    // For Country with Capital and Language this makes three columns, of which the last two are
    // marked for AI. The mark compares names, so another column named like the first would not be
    // filled. The rows begin with a name and no cells.
    const table = await createTable(
      {
        kind: "tag_table",
        state: "pending",
        title: first,
        knowledgeBaseId: today.owner,
        columns: [first, ...others].map((name) => ({ name, type: "text", shouldAIAutofill: name !== first })),
        rows: rowNames.map((name) => ({ name, cells: {} })),
      },
      {},
    );
    // The table gets its place on the page inside the same write guarantee as its creation, before
    // its tag is asked for.
    await table.setParent(today);
    return table.getTagForSearchPortalAsync();
  });
  await openToday();
  if (!tag) return;
  // The columns are started without waiting for one another, so the demonstration ends while they
  // may still be filling.
  for (const column of await tag.slotsOfThisTagAsync()) void tableAutofill().startColumn(column, tag);
}
