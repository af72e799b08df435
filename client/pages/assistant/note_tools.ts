/*
 * Gives an assistant a table of tools by which it searches, lists, reads and writes notes of the
 * current knowledge base. The texts given to a tool pass through its run, which resolves ids with
 * findNote and answers with a text, or with a text and the note that was written to. Markdown on
 * its way into notes goes through linesOfAssistant, both for added lines and for a changed one, so
 * that no tool has to treat pictures itself. Failures are thrown as errors whose messages the
 * assistant can read.
 */
import { linesOfModel, readSentLine, withTexts, writeSentLine } from "#client/ai/ask/sent_lines.ts";
import { isOwnFile, linkTo } from "#client/ai_agent/drafts/draft_lines.ts";
import type { CopiedLine } from "#client/editor/clipboard/copied_lines.ts";
import { idTag, readSharedOutline } from "#client/editor/note_views/shared_notes.ts";
import { createZibsFromLineTree } from "#client/editor/outline/pasting/paste_into_zib.ts";
import { getTodaysDocument } from "#client/model/daily/daily_documents.ts";
import { createDocument } from "#client/model/documents/new_documents.ts";
import { isRichTextImageItem } from "#client/model/rich_text/elements.ts";
import { loadReferencedZibs } from "#client/model/rich_text/plain_text.ts";
import { findSharedNote, isShared, sharedLine, sharedName } from "#client/model/zib/shared_text.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { RichTextItem } from "#client/records/rich_text.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { searchRows } from "#client/search/search.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { getTinygraphForCurrentKB } from "#client/storage/tinygraph/tiny_graph_cache.ts";

/** What an assistant can do with the notes of the current knowledge base. */
export interface NoteTool {
  name: string;
  /** For the assistant, as are the texts about the parameters. */
  description: string;
  /** All of them are texts. */
  parameters: Record<string, { about: string; isOptional?: true }>;
  /** Offered only where the user lets assistants write. */
  writes?: "adds" | "changes";
  /** Answers what the assistant reads. A failure's message goes there too. */
  run(given: Record<string, string>): Promise<string | WrittenByTool>;
}

/** What the assistant reads, and the note in or below which it has written. */
export interface WrittenByTool {
  text: string;
  /**
   * writeForAssistant looks above this note for the document that its notice names. An answer that
   * is a plain string gets no notice and so no button to undo.
   */
  note: ZibObject;
}

const FOUND_AT_ONCE = 30;
/**
 * Stands in the tool's description and cuts the list, so what the assistant is told and what it
 * gets stay the same number.
 */
const LISTED_DOCUMENTS = 200;
/** A longer note is read in parts. */
const MOST_LINES = 2000;

/**
 * Shared by the tools that take a note. add_notes spreads it to make it optional, which leaves
 * this object as it is for the others.
 */
const id = { about: "The id of a note or of any line" };
const text = { about: "Markdown. Lines that begin with '- ' and are indented make an outline." };

export const noteTools: readonly NoteTool[] = [
  {
    name: "search_notes",
    description: "Finds notes and lines by their words, the best match first.",
    parameters: { query: { about: "Words, or beginnings of words" } },
    async run({ query }) {
      const hits = await searchRows(query, { numResults: FOUND_AT_ONCE });
      // The index has all names written out, private ones too.
      const found = await notes().findManyAsync(hits.flatMap((hit) => (hit.type === "zib" ? hit.zibId : [])));
      // A hit that may not be shared, or has no line to show, becomes an empty array, which flat()
      // removes. So fewer lines than hits can come back, and when none is left the assistant reads
      // a sentence instead of an empty text.
      const lines = found.map(async (zib) => {
        // sharedLine is not awaited, so the notes that this text refers to have to be loaded
        // before it is called.
        await loadReferencedZibs(zib.getText(), zib.owner);
        const line = isShared(zib) && sharedLine(zib);
        const path = line && (await pathOf(zib));
        // A note with an empty path gets no bracket. One with the path "A / B" reads as its line,
        // then "(in A / B)", then its id.
        return line ? `- ${line}${path && ` (in ${path})`} ${idTag(zib._id)}` : [];
      });
      return (await Promise.all(lines)).flat().join("\n") || "Nothing was found.";
    },
  },
  {
    name: "list_documents",
    description: `The ${LISTED_DOCUMENTS} documents that were edited last.`,
    parameters: {},
    async run() {
      const graph = getTinygraphForCurrentKB();
      await graph.waitUntilLoaded();
      const documents = graph.getNoteRecords().filter((note) => note.is_document);
      // Newest first. The filter above has made a new array, so sorting in place leaves the
      // graph's own records in their order.
      documents.sort((a, b) => b.updated_at_estimate - a.updated_at_estimate);
      const shown = documents.slice(0, LISTED_DOCUMENTS).map((note) => note.number_id);
      // Unshared documents drop out after the cut, not before it: if 15 of the newest 200 are not
      // shared, 185 are listed and no older ones move up.
      const zibs = (await notes().findManyFromNumberIdsAsync(shown)).filter(isShared);
      return zibs.map((zib) => `- ${sharedName(zib)} ${idTag(zib._id)}`).join("\n") || "There are no documents.";
    },
  },
  {
    name: "read_note",
    description: "A note with everything below it, as Markdown. Each line ends with its id.",
    parameters: { id },
    async run(given) {
      const zib = await findNote(given.id);
      const path = await pathOf(zib);
      return (path && `In ${path}\n\n`) + (await readOutline(zib));
    },
  },
  {
    name: "add_notes",
    description: "Adds lines at the end of a note. Without an id they are added to today's page.",
    parameters: { id: { ...id, isOptional: true }, text },
    writes: "adds",
    async run(given) {
      // An empty id counts as none and leads to today's page. An id that finds nothing throws in
      // findNote, so the lines don't land on today's page by mistake.
      const target = given.id ? await findNote(given.id) : await getTodaysDocument();
      if (!target) throw new Error("Today's page could not be made.");
      const added = await addLines(given.text, target);
      const ids = added?.createdHierarchy.map(({ zib }) => idTag(zib._id)).join(" ");
      return { text: `Added below "${sharedName(target)}": ${ids}`, note: target };
    },
  },
  {
    name: "create_document",
    description: "Makes a new document.",
    parameters: { title: { about: "Its name" }, text: { ...text, isOptional: true } },
    writes: "adds",
    async run(given) {
      const document = await createDocument(currentKnowledgeBaseId(), {
        fields: { [ZibFieldKeys.KEY]: [given.title] },
      });
      // A missing text and an empty one both leave the document with its title alone.
      if (given.text) {
        await addLines(given.text, document);
      }
      return { text: `Created "${given.title}" ${idTag(document._id)}`, note: document };
    },
  },
  {
    name: "change_line",
    description: "Gives one line another text. What is below the line stays.",
    parameters: { id, text: { about: "One line of Markdown, without the id" } },
    writes: "changes",
    async run(given) {
      const zib = await findNote(given.id);
      // Refused before anything is parsed or written, so the line stays as it was.
      if (zib.isPowerup()) throw new Error("This line belongs to Kessaro and cannot be changed.");
      // Takes the same reader as addLines, so a foreign picture becomes a link here as well. Text
      // that does not come out as one line ends in the error below, before the write.
      const line = await readSentLine(zib, given.text, { read: linesOfAssistant });
      if (!line) throw new Error("The text must be one line.");
      await writeSentLine("assistant.changeLine", zib, line);
      return { text: `Changed ${idTag(zib._id)}`, note: zib };
    },
  },
];

/**
 * Looked up at each call, so a tool works on the knowledge base that is current when it runs. The
 * table above may use it although it is declared later, because the run functions are called only
 * after this module has been evaluated.
 */
const notes = () => getZibCollection(currentKnowledgeBaseId());

/**
 * A stranger's page may tell an assistant to write down what it has read as the address of a picture, whose host would learn of it
 * as soon as the note is shown. So pictures of the web come as links.
 */
const linesOfAssistant = async (markdown: string, hasTables = false): Promise<CopiedLine[]> =>
  (await linesOfModel(markdown, { hasTables })).map((line) =>
    withTexts(line, (items) => items.map(withoutForeignPicture)),
  );

const addLines = async (markdown: string, target: ZibObject) =>
  createZibsFromLineTree("assistant.addNotes", await linesOfAssistant(markdown, true), target);

/**
 * Pictures that are the user's own files and items of other kinds pass unchanged.
 */
const withoutForeignPicture = (item: RichTextItem): RichTextItem =>
  isRichTextImageItem(item) && !isOwnFile(item.url) ? linkTo(item.url) : item;

/**
 * Throws instead of returning nothing, so the tools can use the result without a check.
 */
async function findNote(zibId: string): Promise<ZibObject> {
  const zib = await findSharedNote(zibId);
  if (!zib) throw new Error(`There is no note with the id "${zibId}".`);
  return zib;
}

/**
 * Leaves out the last entry of the ancestors: three entries A, B and C give "A / B", and a single
 * one gives an empty string, which the callers take as no path to show.
 */
const pathOf = async (zib: ZibObject): Promise<string> =>
  (await zib.getAncestorsAsync()).slice(0, -1).map(sharedName).join(" / ");

async function readOutline(zib: ZibObject): Promise<string> {
  // When the outline was cut at MOST_LINES, the number of all lines below is put in front, so the
  // assistant knows that it has read a part and can ask again with the id of a line further down.
  const { text, isCut } = await readSharedOutline(zib, MOST_LINES);
  return isCut ? `There are ${zib.numDescendants()} lines below this note. Read them in parts:\n${text}` : text;
}
