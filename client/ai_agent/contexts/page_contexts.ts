/*
 * Gathers what is on the user's screen into texts for the model, and in lighter forms for choosing
 * a kind of context or for showing what goes along with a message. A full capture collects
 * registered contexts, screens of a running study session, the selection or the caret, and open
 * documents, in that order, then cuts the texts to a common limit of words. Notes are looked up
 * through `findSharedNote`, and those it does not return are left out. Sources get their sentences
 * numbered by a callback that the caller hands in, which passes through to the functions that read
 * the pages.
 */
import { idTag, readSharedOutline } from "#client/editor/note_views/shared_notes.ts";
import { findSharedNote, sharedLine, sharedName } from "#client/model/zib/shared_text.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { translate } from "#client/runtime/translate.ts";
import { type AIAgentContext, captureRegisteredContexts } from "#client/ui/registries/agent_contexts.ts";
import { type ScreenWithActions, screensWithActions } from "#client/ui/registries/screen_actions.ts";
import { agentWindow, pdfPages, studySession } from "../needs.ts";
import { markDrawnPages, wordsByPage } from "../tools/source_words.ts";
import { type AIAgentContextKind, classifyAIAgentContextKind } from "./context_kind.ts";
import { type AIAgentContextSnapshot, firstWords, MOST_WORDS, NOTES_ON_SOURCE, shareWords } from "./context_text.ts";
import { kindOfSource, namesOfSources } from "./source_names.ts";

const { UploadedFile } = BuiltInPowerupCode;
const MOST_LINES = 2000;
/** Those that the user reads, and what follows. The model reads on where it needs to. */
const PAGES_AROUND = 10;
/** Of an article or a transcript. */
const MOST_WORDS_OF_SOURCE = 6000;

/** One that is not open any more, since the chat has taken its place. Its sentences get their numbers with each message. */
const keptSource = /^(OPEN (?!DOCUMENT:)\w+: .*\n)([\s\S]*?)(?=^(?:SELECTED IN IT|NOTES ON IT):$)/m;

/** What the user looks at now, without anything private: what views tell of themselves, selected lines, open documents. */
export async function captureAIAgentContextSnapshot(
  attachedZibIds: readonly string[] = [],
  /** Of the pages of a source, so that the model can say where it has something from. */
  numberSentences = (pages: string) => pages,
): Promise<AIAgentContextSnapshot> {
  const documents = await Promise.all(
    agentWindow()
      .openDocumentIds()
      .map((id) => findSharedNote(id)),
  );
  const selected = await Promise.all(attachedZibIds.map((id) => findSharedNote(id)));
  // Only the words between the heading and the next "SELECTED IN IT:" or "NOTES ON IT:" line are
  // numbered; the heading stays as it was. A function does the replacing, so a "$" in the words is
  // not taken for a replacement pattern.
  const contexts = (await captureSharedContexts()).map((context) => ({
    ...context,
    text: context.text.replace(keptSource, (_, line, pages) => line + numberSentences(pages)),
  }));
  const session = studySession();
  if (session.current()) contexts.push(...screensWithActions().map(contextOfScreen));
  const shared = selected.filter((zib) => zib !== undefined);
  const open: AIAgentContext[] = [];
  // One after the other on purpose: the callback may count on from call to call, and this keeps
  // its numbers in the order of the documents.
  for (const document of documents) if (document) open.push(await contextOfDocument(document, numberSentences));
  // A selection wins over the caret, and the caret is looked for only when a document is open.
  const pointedAt = shared.length > 0 ? await contextOfSelection(shared) : open.length > 0 && (await contextOfCaret());
  contexts.push(...(pointedAt ? [pointedAt] : []), ...open);
  if (session.current()) contexts.push({ type: "study_plan", text: session.describe() });
  // The texts come back in the order of the contexts and are matched by index below, so the list
  // must not change in between.
  const texts = shareWords(
    contexts.map(({ text }) => text),
    MOST_WORDS,
  );
  // The first context becomes the primary one, so the order in which they were added above
  // decides. With none at all it is null.
  const [primary = null, ...others] = contexts.map((context, i) => ({ ...context, text: texts[i]! }));
  return {
    primary_context: primary,
    additional_contexts: others,
    ...(session.current() && { tool_sets: ["learning_session"] }),
  };
}

/** Views may show what was written about a note before that became private. */
async function captureSharedContexts(): Promise<AIAgentContext[]> {
  const contexts = await captureRegisteredContexts();
  // A context that names no document passes. The lookups are awaited first because `filter` cannot
  // wait for them.
  const areShared = await Promise.all(
    contexts.map(async ({ documentId }) => !documentId || (await findSharedNote(documentId)) !== undefined),
  );
  return contexts.filter((_, i) => areShared[i]);
}

/**
 * An action "rate" with the label "Rate" and the inputs "1" and "2" becomes "- rate: Rate (input:
 * one of 1, 2)". Without an input the brackets are left out.
 */
function contextOfScreen({ actions, details, title }: ScreenWithActions): AIAgentContext {
  const lines = actions.map(({ id, input, label }) => {
    const takes = typeof input === "object" ? `one of ${input.join(", ")}` : input;
    return `- ${id}: ${label}${takes ? ` (input: ${takes})` : ""}`;
  });
  const head = `SCREEN: ${title}\n${details}\nlearning_session_use_screen does these for the user:`;
  return { type: "study_session_screen", text: [head, ...lines].join("\n") };
}

/** What the user is at, without reading it. */
export async function captureContextKind(): Promise<AIAgentContextKind | null> {
  const registered = await captureRegisteredContexts();
  const open = await Promise.all(
    agentWindow()
      .openDocumentIds()
      .map((id) => findSharedNote(id)),
  );
  // The text stays empty, since only the kind is wanted and reading outlines would take time.
  const documents = open.flatMap((zib) => (zib ? { ...kindOfDocument(zib), text: "" } : []));
  // One open document at most counts, and it is primary only when no view has registered a
  // context.
  const [primary_context = null, ...additional_contexts] = [...registered, ...documents.slice(0, 1)];
  return classifyAIAgentContextKind({ primary_context, additional_contexts });
}

/**
 * Used for the full context and for the kind alone, so that both describe a document alike.
 */
const kindOfDocument = (document: ZibObject) => ({
  type: typeOfDocument(document),
  isHandwritten: document.isDrawing(),
  documentId: document._id,
  isFolder: document.isFolder(),
});

function typeOfDocument(document: ZibObject): string {
  // Tested first, so a drawing gives "visible_pages" even when it is a source file as well.
  if (document.isDrawing()) return "visible_pages";
  return document.isLearningSourceFile() ? "learning_source_file" : "visible_zibs";
}

/** Reactive. */
export const visibleDocumentIds = (): readonly string[] => agentWindow().openDocumentIds();

/**
 * What a view has registered comes with a name only; `zib` is set for open documents.
 */
export interface VisibleThing {
  name: string;
  /** Of a document. */
  zib?: ZibObject;
  /** Of a PDF: the one in view. */
  page?: number;
}

/** What goes along with a message, as the user knows it. */
export async function findVisibleThings(): Promise<VisibleThing[]> {
  const contexts = await captureSharedContexts();
  const documents = await Promise.all(visibleDocumentIds().map((id) => findSharedNote(id)));
  const shown = documents.map(async (zib): Promise<VisibleThing | undefined> => {
    if (!zib) return undefined;
    // Other documents have no page, so the PDF service is not asked about them.
    const inView = zib.hasPowerup(UploadedFile) ? await pdfPages().inView(zib) : undefined;
    return { zib, name: sharedName(zib) || translate("Untitled"), page: inView?.page };
  });
  const things = await Promise.all(shown);
  return [
    ...contexts.map(({ title, type }) => ({ name: title || nameOfContext(type) })),
    ...things.filter((thing) => thing !== undefined),
  ];
}

/**
 * Stands in for a missing title. Types without words of their own get the general ones at the end.
 */
function nameOfContext(type: string): string {
  if (type === "card") return translate("Flashcard");
  if (type === "practice_exam_question") return translate("The question on screen");
  if (type === "learn_summary") return translate("What you are learning");
  return type === "source_highlight" ? translate("The marked words") : translate("What is on screen");
}

async function contextOfSelection(zibs: readonly ZibObject[]): Promise<AIAgentContext> {
  const texts = await Promise.all(zibs.map((zib) => readSharedOutline(zib, MOST_LINES)));
  return { type: "selected_zibs", text: `SELECTED LINES:\n${texts.map(({ text }) => text).join("\n")}` };
}

/** Who asks about "this line" has left it for the chat. The title is no line of its own. */
async function contextOfCaret(): Promise<AIAgentContext | undefined> {
  const { focus, tree } = agentWindow().documentOutline() ?? {};
  const { zibId, portalId } = focus?.lastFocusedZib ?? {};
  // The line focused last may have left the outline since, so it counts only while the tree has a
  // node for it. Without a tree the lookup gives undefined, and no line is named.
  const isThere = zibId !== tree?.rootId && tree?.getNodeForZibAndPortal(zibId, portalId) !== undefined;
  const line = isThere ? await findSharedNote(zibId!) : undefined;
  return line && { type: "zib", text: `THE CARET IS IN THIS LINE: ${sharedLine(line)} ${idTag(line._id)}` };
}

/**
 * Puts the heading first, then the words of a source if there is one, then what the notes were
 * written from and the notes themselves.
 */
async function contextOfDocument(
  document: ZibObject,
  numberSentences: (pages: string) => string,
): Promise<AIAgentContext> {
  const { text: notes } = await readSharedOutline(document, MOST_LINES);
  const sources = await namesOfSources(document);
  const writtenFrom = sources.length > 0 ? `WRITTEN FROM: ${sources.join(", ")}\n` : "";
  // `words` follows the id directly, so it brings its own separator: a comma for a PDF, as in ",
  // 12 pages.", a line break for an article, a full stop for a drawing.
  const context = (kind: string, words = "") => ({
    ...kindOfDocument(document),
    text: `OPEN ${kind.toUpperCase()}: ${sharedName(document)} ${idTag(document._id)}${words}\n${writtenFrom}${notes}`,
  });
  // Comes before the check for a source, so the pages of a drawing are not read here; the model is
  // pointed to the tool instead.
  if (document.isDrawing())
    return context("drawing", `. read_handwritten_or_visual_pdf reads what is written on it.\n${NOTES_ON_SOURCE}`);
  const kind = kindOfSource(document);
  if (!kind) return context("document");
  const read = document.hasPowerup(UploadedFile) ? pagesInView : beginningOf;
  return context(kind, `${await read(document, numberSentences)}\n${NOTES_ON_SOURCE}`);
}

async function beginningOf(source: ZibObject, numberSentences: (pages: string) => string): Promise<string> {
  const { text, isCut } = firstWords(await wordsByPage(source), MOST_WORDS_OF_SOURCE);
  // The hint stays outside the callback, so it gets no number as if it were a sentence of the
  // source.
  return `\n${numberSentences(text)}${isCut ? "\n(find_quotes finds more of it.)" : ""}`;
}

async function pagesInView(pdf: ZibObject, numberSentences: (pages: string) => string): Promise<string> {
  const { page, selectedText } = (await pdfPages().inView(pdf)) ?? {};
  // Starts one page before the one in view: page 7 gives 6 to 15. Page 1, or no known page, gives
  // 1 to 10.
  const from = Math.max(1, (page ?? 1) - 1);
  // A PDF that cannot be read leaves an empty text and 0 pages, and the rest of the capture goes
  // on.
  const { text, pageCount } = await pdfPages()
    .read(pdf, from, from + PAGES_AROUND - 1)
    .catch(() => ({ text: "", pageCount: 0 }));
  const onScreen = page === undefined ? "" : ` On screen: page ${page}.`;
  const selected = selectedText ? `\nSELECTED IN IT:\n${selectedText}` : "";
  // Drawn pages are marked before the numbering. The selection is added after it and stays
  // unnumbered.
  return `, ${pageCount} pages.${onScreen} read_pdf reads the others.\n${numberSentences(await markDrawnPages(pdf, text))}${selected}`;
}
